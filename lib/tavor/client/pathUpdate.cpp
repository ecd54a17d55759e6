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

std::string DescribeMissingItem(const ArrayStep& step, Type* itemType) {
   const bool isText = step.GetForm() == KeyForm::Text;
   const char* format = isText ? "No string found for key %1" : "No int found for %1";
   if (step.GetKeyField() != nullptr)
      format = isText ? "No data object found for key %1" : "No data object found for %1";
   else if (itemType->GetKind() == Type::KIND_MANAGED_OBJECT)
      format = "Moref %1 not found";
   return MessageFormatter::ASPrint(format, step.GetKeyText());
}

// Whether the object stands in the value, at most `levels` deep. Where links lead doesn't count.
bool IsWithin(Any* value, DataObject* object, int levels) {
   bool isWithin = value == object;
   if (!isWithin && levels > 0)
      ForEachPart(value, [&](DataField* property, Any* next) {
         if (!isWithin && next != nullptr && (property == nullptr || !property->IsLink()))
            isWithin = IsWithin(next, object, levels - 1);
      });
   return isWithin;
}

// Calls `take(key, target)` for all in the part that text links may lead to. False when the part has more
// levels than it may have.
template<class Take>
bool ForEachLinkable(Any* part, DataField* field, int levels, const Take& take) {
   if (part == nullptr)
      return true;
   if (levels <= 0)
      return false;
   std::string key;
   if (field->IsLinkable() && GetLinkKey(part, key))
      take(key, LinkTarget{part, levels});
   bool isAll = true;
   ForEachPart(part, [&](DataField* property, Any* next) {
      if (property == nullptr || !property->IsLink())
         isAll = isAll && ForEachLinkable(next, property == nullptr ? field : property, levels - 1, take);
   });
   return isAll;
}

// Empty when the object isn't there.
LinkTargets::node_type TakeOut(LinkTargets& targets, const std::string& key, Any* object) {
   for (auto [place, end] = targets.equal_range(key); place != end; ++place)
      if (place->second.object == object)
         return targets.extract(place);
   return {};
}

class PathWalk {
public:
   PathWalk(MoRef* object, Any* rootVal, Change* change, LinkTargetsOfValues& targets)
      : _object(object),
        _root(rootVal),
        _change(change),
        _path(change->GetName()),
        _value(change->GetVal()),
        _property(object->GetMoType()->GetProperty(_path.PrefixPath(0))),
        _targets(targets) {}

   PathUpdate Run();

private:
   Any* FollowLink(const std::string& key);
   void CheckDepth() const;
   LinkTargets* FindTargetsToUpdate() const;
   void UpdateTargets(Any* old, Any* part, DataField* field) const;
   void UpdateTargetKey(DataObject* target, const std::string& oldKey) const;
   PathUpdate AssignField(DataObject* holder, DataProperty* field) const;
   PathUpdate AddItem(Any* array, const ArrayStep& step) const;
   PathUpdate ModifyArray(Any* array, const ArrayStep& step, int index) const;
   void CheckReplacement(const ArrayStep& step) const;

   MoRef* const _object;
   Any* const _root;
   Change* const _change;
   const PropertyPath& _path;
   Any* const _value;              // may be null
   Ref<DataObject> _behindLink;    // the last object on the way, once a link that isn't a text has led there
   DataField* const _property;     // of the whole value
   DataField* _field = _property;  // the last one passed
   int _levels = MOST_LEVELS;      // that the value may have from here on; says nothing behind such a link
   LinkTargetsOfValues& _targets;
};

PathUpdate PathWalk::Run() {
   Ref<Any> current = _root;
   if (_property == nullptr)
      RefusePath(_path);
   unsigned next = _path.NextPos(0);
   for (int level = 0; current != nullptr && next != PropertyPath::NO_POS && level < MOST_LEVELS;
        level++, _levels--) {
      const unsigned pos = std::exchange(next, _path.NextPos(next));
      const bool isLast = next == PropertyPath::NO_POS;
      if (ArrayType* arrayType = GetArrayType(current, _field)) {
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
      if (_field->IsStringLink())
         current = FollowLink(Unbox<std::string>(current));
      const Ref<DataObject> holder = dynamic_cast<DataObject*>(current.Get());
      if (_field->IsLink() || _behindLink != nullptr)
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
      _field = property;
   }
   RefusePath(_path);
}

// Null when the key leads nowhere.
Any* PathWalk::FollowLink(const std::string& key) {
   const auto [known, isNew] = _targets.try_emplace(_root);
   LinkTargets& targets = known->second;
   const auto note = [&](const std::string& own, const LinkTarget& target) { targets.emplace(own, target); };
   if (isNew && !ForEachLinkable(_root, _property, MOST_LEVELS, note))
      RefusePath(_path);  // a link is a short way to any depth
   const auto found = targets.lower_bound(key);
   if (found == targets.end() || found->first != key)
      return nullptr;
   _levels = found->second.levels;
   return found->second.object;
}

// A link may have led into another value, where this walk can't tell how deep an object lies. So nothing that
// has parts is hung below it.
void PathWalk::CheckDepth() const {
   const bool hasParts =
      KnownCast<DataObject>(_value) != nullptr || KnownCast<DataArrayBase>(_value) != nullptr;
   if (_behindLink != nullptr && hasParts && !IsWithin(_root, _behindLink, MOST_LEVELS))
      RefusePath(_path);
}

// Null when no change has followed a text link in the value yet.
LinkTargets* PathWalk::FindTargetsToUpdate() const {
   if (_behindLink != nullptr)
      _targets.clear();  // the change may be in any of the values
   const auto known = _targets.find(_root);
   return known == _targets.end() ? nullptr : &known->second;
}

// A part has taken the place of another, one level below the current one; either may be null. Where a key is
// there twice, the object that came last is meant: the other may be about to go.
void PathWalk::UpdateTargets(Any* old, Any* part, DataField* field) const {
   LinkTargets* const targets = FindTargetsToUpdate();
   if (targets == nullptr || field->IsLink())
      return;
   ForEachLinkable(old, field, MOST_LEVELS, [&](const std::string& key, const LinkTarget& target) {
      TakeOut(*targets, key, target.object);
   });
   const auto note = [&](const std::string& key, const LinkTarget& target) {
      targets->emplace_hint(targets->lower_bound(key), key, target);
   };
   if (!ForEachLinkable(part, field, _levels - 1, note))
      _targets.erase(_root);  // the next change that follows a link is refused
}

void PathWalk::UpdateTargetKey(DataObject* target, const std::string& oldKey) const {
   LinkTargets* const targets = FindTargetsToUpdate();
   if (targets == nullptr)
      return;
   LinkTargets::node_type node = TakeOut(*targets, oldKey, target);
   if (node.empty())
      _targets.erase(_root);  // it had no key
   else if (GetLinkKey(target, node.key()))
      targets->insert(targets->lower_bound(node.key()), std::move(node));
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
   const bool isTargetKey =
      field->GetName() == "key" && (_field->IsLinkable() || _field->IsLink() || _field->IsStringLink());
   std::string oldKey;
   if (isTargetKey)
      GetLinkKey(holder, oldKey);
   try {
      field->SetAny(holder, value);
      if (isTargetKey)
         UpdateTargetKey(holder, oldKey);
      else if (!IsPrimitiveKind(field->GetType()->GetKind()))
         UpdateTargets(old, value, field);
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
   if (DataArrayBase* items = dynamic_cast<DataArrayBase*>(array))
      items->CheckedAppend(_value);
   else if (step.GetForm() == KeyForm::Int)
      NarrowToType<Array<int>>(array)->Append(Unbox<int>(_value));
   else
      NarrowToType<Array<std::string>>(array)->Append(Unbox<std::string>(_value));
   UpdateTargets(nullptr, _value, _field);
   return {true, ""};
}

PathUpdate PathWalk::ModifyArray(Any* array, const ArrayStep& step, int index) const {
   DataArrayBase* items = dynamic_cast<DataArrayBase*>(array);
   const Ref<Any> old = items == nullptr ? nullptr : items->GetAt(index);
   if (_change->GetOp() == Change::Op::Remove) {
      if (items != nullptr)
         items->RemoveAt(index);
      else if (step.GetForm() == KeyForm::Int)
         NarrowToType<Array<int>>(array)->RemoveAt(index);
      else
         NarrowToType<Array<std::string>>(array)->RemoveAt(index);
      UpdateTargets(old, nullptr, _field);
      UnsetLastLinks(old);
      return {true, ""};
   }
   if (items == nullptr || _value == nullptr)  // an int or a text is its own key, and can't become another
      RefusePath(_path);
   CheckReplacement(step);
   if (AreEqualAnys(old, _value))
      return {};
   CheckDepth();
   items->CheckedSetAt(index, _value);
   UpdateTargets(old, _value, _field);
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

PathUpdate ApplyPropertyPathUpdate(MoRef* object, Any* rootVal, Change* change,
                                   LinkTargetsOfValues& targets) {
   return PathWalk(object, rootVal, change, targets).Run();
}

}  // namespace Tavor
