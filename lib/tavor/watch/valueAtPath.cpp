#include "valueAtPath.h"

#include <algorithm>
#include <set>

#include <tavor/array.h>
#include <tavor/server.h>
#include "tavor/values/arrayStep.h"
#include "tavor/values/parts.h"

namespace Tavor {
namespace {

using Lumarin::Ref;

const unsigned NO_POS = PropertyPath::NO_POS;

// The field that the component at `pos` names; refuses the path when `type` has none.
DataProperty* GetField(DataObjectType* type, const PropertyPath& path, unsigned pos) {
   DataProperty* field = type && path[pos - 1] == '.' ? type->GetProperty(path.GetIdentifier(pos)) : nullptr;
   if (!field)
      RefusePath(path);
   return field;
}

std::string DemandLinkKey(Any* target, const PropertyPath& path) {
   std::string key;
   if (!GetLinkKey(target, key))
      RefusePath(path);
   return key;
}

// The key of a link's target, or the keys of an array of them.
Ref<Any> ReadLinks(Any* value, const PropertyPath& path) {
   DataArrayBase* targets = dynamic_cast<DataArrayBase*>(value);
   if (!targets)
      return new Primitive<std::string>(DemandLinkKey(value, path));
   Ref<Array<std::string>> keys = new Array<std::string>();
   keys->Reserve(targets->GetLength());
   for (int i = 0; i < targets->GetLength(); i++)
      keys->Append(DemandLinkKey(targets->GetAt(i), path));
   return keys;
}

// A value that brings the type along for which it was declared.
template<class Plain>
class WithType : public Plain {
public:
   WithType(const Plain& value, Type* type) : Plain(value), _type(type) {}
   Type* _GetType() const override { return _type; }
   Any* _Clone() const override { return new WithType(*this); }

private:
   Type* const _type;
};

// The keys of all links in a value, and of the objects that they may lead to. Whoever reads the value by
// itself doesn't know that the field around it is linkable: no link within leads to the value or to its
// items.
struct LinkKeys {
   std::set<std::string> links;
   std::set<std::string> within;
   std::set<std::string> outermost;

   void Gather(Any* value, DataField* field, bool isWithin = false) {
      DataObject* object = KnownCast<DataObject>(value);
      std::string key;
      if (object && (field->IsLink() || field->IsLinkable()) && GetLinkKey(object, key))
         (field->IsLink() ? links : isWithin ? within : outermost).insert(key);
      if (object && field->IsLink())
         return;
      ForEachPart(value,
                  [&](DataField* own, Any* part) { Gather(part, own ? own : field, isWithin || own); });
   }
};

}  // namespace

ArrayType* GetArrayType(Any* value, DataField* field) {
   ArrayType* type = dynamic_cast<ArrayType*>(value->_GetType());
   const bool isVague = type && type->GetItemType() == GetType<DataObject>() && field->IsArray();
   return isVague ? Lumarin::NarrowToType<ArrayType>(field->GetType()) : type;
}

Ref<Any> TakeTypeAlong(Any* value, DataField* field) {
   Type* const type = value->_GetType();
   if (type == GetType<int>() && field->GetType()->GetKind() == Type::KIND_ENUM)
      return new WithType<Primitive<int>>(*static_cast<Primitive<int>*>(value), field->GetType());
   const bool isArray =
      type == GetType<int>()->GetArrayType() && field->GetType()->GetKind() == Type::KIND_ARRAY;
   if (isArray && field->GetType() != type)
      return new WithType<Array<int>>(*static_cast<Array<int>*>(value), field->GetType());
   return value;
}

bool ExtractValueAtPropertyPath(Any* value, ManagedProperty* property, const PropertyPath& path,
                                Ref<Any>& result, PathWalks* walks) {
   return ExtractVisibleValueAtPropertyPathInt(value, property, path, nullptr, result, false, walks);
}

bool ExtractVisibleValueAtPropertyPath(Any* value, ManagedProperty* property, const PropertyPath& path,
                                       Version* version, Ref<Any>& result) {
   return ExtractVisibleValueAtPropertyPathInt(value, property, path, version, result, false);
}

bool ExtractVisibleValueAtPropertyPathInt(Any* value, ManagedProperty* property, const PropertyPath& path,
                                          Version* version, Ref<Any>& result, bool pathOnly,
                                          PathWalks* walks) {
   Ref<Any> current = value;
   DataField* own;
   DataField*& field = walks ? walks->field : own;  // only its value can be unset
   field = property;
   bool isLink = field->IsLink();
   unsigned pos = path.NextPos(0);
   for (; pos != NO_POS && current; pos = path.NextPos(pos)) {
      if (DataObject* object = dynamic_cast<DataObject*>(current.Get())) {
         DataProperty* next = GetField(object->_GetDataType(), path, pos);
         if (version && !next->IsVisible(version))
            throw InvisiblePropertyException(path);
         const Ref<Any> holder = current;
         next->GetAny(object, current);
         field = next;
         isLink = field->IsLink();
         continue;
      }
      ArrayType* arrayType = GetArrayType(current, field);
      if (!arrayType)
         RefusePath(path);
      if (!arrayType->IsVisible(version))  // the caller has nothing where it stands
         throw InvisiblePropertyException(path);
      const ArrayStep step(path, pos, arrayType->GetItemType());
      if (step.IsLength()) {
         current = new Primitive<int>(Lumarin::NarrowToType<Collection>(current)->GetLength());
         isLink = false;
         continue;
      }
      if (pathOnly && path.NextPos(pos) == NO_POS)
         return false;
      const int index = walks ? walks->items.Find(current, step) : step.Find(current);
      if (index < 0)
         return false;
      current = step.GetItem(current, index);
   }
   if (pathOnly)
      return false;

   if (!current && field->GetType()->GetKind() == Type::KIND_ARRAY)
      Lumarin::NarrowToType<ArrayType>(field->GetType())->CreateInstance(current);
   if (isLink && current)
      current = ReadLinks(current, path);
   else if (current)
      current = TakeTypeAlong(current, field);
   if (value && current && current != value)
      if (Activation* activation = GetCurrentActivation())
         activation->_keptAlive.insert(value);
   result = std::move(current);
   return pos == NO_POS;
}

Type* GetTypeAtPropertyPath(ManagedProperty* property, const PropertyPath& path, Version* version,
                            bool& isLink) {
   if (!property)
      RefusePath(path);
   isLink = property->IsLink();
   Type* type = property->GetType();
   for (unsigned pos = 0; !version || type->IsVisible(version);) {
      pos = path.NextPos(pos);
      if (pos == NO_POS)
         return type;
      if (isLink)
         RefusePath(path);
      if (ArrayType* arrayType = dynamic_cast<ArrayType*>(type)) {
         const ArrayStep step(path, pos, arrayType->GetItemType());
         if (version && step.GetKeyField() && !step.GetKeyField()->IsVisible(version))
            break;
         type = step.IsLength() ? GetType<int>() : arrayType->GetItemType();
      } else {
         DataProperty* field = GetField(dynamic_cast<DataObjectType*>(type), path, pos);
         isLink = field->IsLink();
         type = field->GetType();
      }
   }
   return nullptr;
}

bool ToldParts::Add(Any* part, DataField* field) {
   LinkKeys keys;
   keys.Gather(part, field);
   if (field->IsLink() ||
       !std::includes(keys.within.begin(), keys.within.end(), keys.links.begin(), keys.links.end()))
      return false;
   _parts.insert(part);
   _linkables.merge(keys.within);
   _linkables.merge(keys.outermost);
   return true;
}

bool ToldParts::AreLinkedFrom(Any* value, DataField* field) const {
   std::string key;
   if (field->IsLink() && KnownCast<DataObject>(value))
      return GetLinkKey(value, key) && _linkables.count(key);
   if (_linkables.empty() || _parts.count(value))
      return false;
   bool areLinked = false;
   ForEachPart(value, [&](DataField* own, Any* part) {
      areLinked = areLinked || AreLinkedFrom(part, own ? own : field);
   });
   return areLinked;
}

bool GetLinkKey(Any* value, std::string& key) {
   DataObject* object = dynamic_cast<DataObject*>(value);
   DataProperty* field = object ? object->_GetDataType()->GetProperty("key") : nullptr;
   if (!field || !field->IsSet(object))
      return false;
   key = field->GetString(object);
   return true;
}

}  // namespace Tavor
