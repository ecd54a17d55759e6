#include "pathUpdate.h"

#include <vector>

#include <tavor/box.h>
#include "cacheLog.h"
#include "linkedCopy.h"
#include "tavor/serialize/valueDepth.h"
#include "tavor/soap/text.h"
#include "tavor/values/arrayStep.h"
#include "tavor/values/parts.h"
#include "tavor/watch/valueAtPath.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::NarrowToType;
using Lumarin::Ref;
using Lumarin::Service::Logger;
typedef Core::PropertyCollector::Change Change;

// Each change may hang a value below the last one. Without an end to that, copying or releasing the whole
// would run out of stack. A level is a field or an item.
const int MOST_LEVELS = 2 * MAX_VALUE_DEPTH;

// How often a batch may have one value looked through for what links lead to. Only changes that move objects,
// with others between them that follow a text link, ask for it again.
const int MOST_SEARCHES = 100;

std::string DescribeMissingItem(const ArrayStep& step, Type* itemType) {
   const bool isText = step.GetForm() == KeyForm::Text;
   const char* format = isText ? "No string found for key %1" : "No int found for %1";
   if (step.GetKeyField() != nullptr)
      format = isText ? "No data object found for key %1" : "No data object found for %1";
   else if (itemType->GetKind() == Type::KIND_MANAGED_OBJECT)
      format = "Moref %1 not found";
   return MessageFormatter::ASPrint(format, step.GetKeyText());
}

// Whether the object stands in the value, at most so many levels deep. Where links lead doesn't count.
bool IsWithin(Any* value, DataObject* object, int levels) {
   bool isWithin = value == object;
   if (!isWithin && levels > 0)
      ForEachPart(value, [&](DataField* property, Any* next) {
         if (!isWithin && next != nullptr && (property == nullptr || !property->IsLink()))
            isWithin = IsWithin(next, object, levels - 1);
      });
   return isWithin;
}

class PathWalk {
public:
   PathWalk(MoRef* object, Any* rootVal, Change* change, LinkTargets& targets)
      : _object(object),
        _root(rootVal),
        _change(change),
        _path(change->GetName()),
        _value(change->GetVal()),
        _targets(targets) {}

   PathUpdate Run();

private:
   Any* FollowLink(const std::string& key);
   void FindLinkables(Any* value, DataField* field, int levels);
   void CheckDepth() const;
   PathUpdate AssignField(DataObject* holder, DataProperty* field) const;
   PathUpdate AddItem(Any* array, const ArrayStep& step) const;
   PathUpdate ModifyArray(Any* array, const ArrayStep& step, int index) const;
   void CheckReplacement(const ArrayStep& step) const;

   MoRef* const _object;
   Any* const _root;
   Change* const _change;
   const PropertyPath& _path;
   Any* const _value;            // may be null
   Ref<DataObject> _behindLink;  // the last object on the way, once a link that isn't a text has led there
   LinkTargets& _targets;        // in the whole value
};

PathUpdate PathWalk::Run() {
   Ref<Any> current = _root;
   DataField* field = _object->GetMoType()->GetProperty(_path.PrefixPath(0));  // the last one passed
   if (field == nullptr)
      RefusePath(_path);
   unsigned next = _path.NextPos(0);
   for (int level = 0; current != nullptr && next != PropertyPath::NO_POS && level < MOST_LEVELS; level++) {
      const unsigned pos = std::exchange(next, _path.NextPos(next));
      const bool isLast = next == PropertyPath::NO_POS;
      if (ArrayType* arrayType = GetArrayType(current, field)) {
         Type* itemType = arrayType->GetItemType();
         const ArrayStep step(_path, pos, itemType);
         if (step.IsLength())
            return {};
         if (isLast && _change->GetOp() == Change::Op::Add)
            return AddItem(current, step);
         const int index = step.Find(current);
         if (index < 0)
            return {false, DescribeMissingItem(step, itemType)};
         if (isLast)
            return ModifyArray(current, step, index);
         current = step.GetItem(current, index);
         continue;
      }
      if (field->IsStringLink())
         current = FollowLink(Unbox<std::string>(current));
      const Ref<DataObject> holder = dynamic_cast<DataObject*>(current.Get());
      if (field->IsLink() || _behindLink != nullptr)
         _behindLink = holder;
      const bool namesField = holder != nullptr && _path[pos - 1] == '.';
      DataProperty* const property =
         namesField ? holder->_GetDataType()->GetProperty(_path.GetIdentifier(pos)) : nullptr;
      if (property == nullptr)
         break;
      if (isLast)
         return AssignField(holder, property);
      if (property->IsStringLink() && !property->IsArray())
         property->GetAny(holder, current);
      else
         property->GetObject(holder, current);
      field = property;
   }
   RefusePath(_path);
}

// Null when the key leads nowhere.
Any* PathWalk::FollowLink(const std::string& key) {
   if (_targets.objects.empty()) {
      if (_targets.searches++ == MOST_SEARCHES)
         RefusePath(_path);
      FindLinkables(_root, nullptr, MOST_LEVELS);
   }
   const auto found = _targets.objects.find(key);
   return found == _targets.objects.end() ? nullptr : found->second.Get();
}

void PathWalk::FindLinkables(Any* value, DataField* field, int levels) {
   if (levels == 0)  // a link is a short way to any depth
      RefusePath(_path);
   std::string key;
   if (field != nullptr && field->IsLinkable() && GetLinkKey(value, key))
      _targets.objects.emplace(std::move(key), value);
   ForEachPart(value, [&](DataField* property, Any* part) {
      if (part != nullptr && (property == nullptr || !property->IsLink()))
         FindLinkables(part, property == nullptr ? field : property, levels - 1);
   });
}

// A link may have led into another value, and nobody knows here how deep an object lies there. So nothing
// that has parts is hung below it.
void PathWalk::CheckDepth() const {
   const bool hasParts =
      KnownCast<DataObject>(_value) != nullptr || KnownCast<DataArrayBase>(_value) != nullptr;
   if (_behindLink != nullptr && hasParts && !IsWithin(_root, _behindLink, MOST_LEVELS))
      RefusePath(_path);
}

PathUpdate PathWalk::AssignField(DataObject* holder, DataProperty* field) const {
   if (_change->GetOp() != Change::Op::Assign)
      RefusePath(_path);
   Ref<Any> value = _value;
   ConvertToDeclaredKind(field->GetType(), field->GetVersion(), value);
   Ref<Any> old;
   field->GetAny(holder, old);
   if (AreEqualAnys(old, value))
      return {};
   CheckDepth();
   if (field->GetName() == "key" || !(field->IsStringLink() || IsPrimitiveKind(field->GetType()->GetKind())))
      _targets.objects.clear();
   try {
      field->SetAny(holder, value);
      UnsetLastLinks(old);
      return {true, ""};
   } catch (const Lumarin::TypeMismatchException&) {
      const std::string error =
         MessageFormatter::ASPrint("Wrong property type %1 for %2 (%3):\n%4",
                                   _value == nullptr ? "(null)" : _value->_GetType()->GetName(),
                                   field->GetName(), _path, ShowChange(_object, _change));
      LUMARIN_LOG(GetPropCacheLogger(), Logger::Error, "%1", error);
      return {false, error};
   }
}

PathUpdate PathWalk::AddItem(Any* array, const ArrayStep& step) const {
   if (_value == nullptr)
      RefusePath(_path);
   CheckDepth();
   _targets.objects.clear();
   if (DataArrayBase* items = dynamic_cast<DataArrayBase*>(array))
      items->CheckedAppend(_value);
   else if (step.GetForm() == KeyForm::Int)
      NarrowToType<Array<int>>(array)->Append(Unbox<int>(_value));
   else
      NarrowToType<Array<std::string>>(array)->Append(Unbox<std::string>(_value));
   return {true, ""};
}

PathUpdate PathWalk::ModifyArray(Any* array, const ArrayStep& step, int index) const {
   DataArrayBase* items = dynamic_cast<DataArrayBase*>(array);
   const Ref<Any> old = items == nullptr ? nullptr : items->GetAt(index);
   if (_change->GetOp() == Change::Op::Remove) {
      _targets.objects.clear();
      if (items != nullptr)
         items->RemoveAt(index);
      else if (step.GetForm() == KeyForm::Int)
         NarrowToType<Array<int>>(array)->RemoveAt(index);
      else
         NarrowToType<Array<std::string>>(array)->RemoveAt(index);
      UnsetLastLinks(old);
      return {true, ""};
   }
   if (items == nullptr || _value == nullptr)  // an int or a text is its own key, and can't become another
      RefusePath(_path);
   CheckReplacement(step);
   if (AreEqualAnys(old, _value))
      return {};
   CheckDepth();
   _targets.objects.clear();
   items->CheckedSetAt(index, _value);
   UnsetLastLinks(old);
   return {true, ""};
}

void PathWalk::CheckReplacement(const ArrayStep& step) const {
   const Type::Kind kind = _value->_GetType()->GetKind();
   if (step.GetKeyField() == nullptr) {
      if (dynamic_cast<MoRef*>(_value) == nullptr)
         RefusePath(_path);
   } else if (kind != Type::KIND_DATA_OBJECT && kind != Type::KIND_FAULT) {
      LUMARIN_LOG(GetPropCacheLogger(), Logger::Error,
                  "Object must be either a data object or a fault, but it is %1", static_cast<int>(kind));
      RefusePath(_path);
   }
}

}  // namespace

PathUpdate ApplyPropertyPathUpdate(MoRef* object, Any* rootVal, Change* change, LinkTargets& targets) {
   return PathWalk(object, rootVal, change, targets).Run();
}

}  // namespace Tavor
