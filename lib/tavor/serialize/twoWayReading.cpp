// The reading walk for visitors that work in both directions. It reads what twoWayWriting.cpp wrote, and
// counts the levels of a value as that does; storedValue_test.cpp holds the two together.

#include <tavor/serializeVisitor.h>

#include <algorithm>
#include <map>
#include <stdexcept>
#include <type_traits>
#include <utility>
#include <vector>

#include <boost/unordered/unordered_flat_map.hpp>

#include <lumarin/exception.h>

#include <tavor/fault.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "linkTable.h"
#include "tavor/types/kinds.h"
#include "tavor/values/throwFault.h"
#include "twoWayWalk.h"

namespace Tavor {
namespace {

// Counts come from outside: before any item is read, there is room for this many at most.
const int MAX_RESERVE = 4096;

class Deserializer {
public:
   Deserializer(SerializeVisitor* visitor, Version* version, const WalkLimits& limits)
      : _visitor(visitor), _version(version), _limits(limits) {}

   MissingFields& GetMissingFields() { return _missingFields; }

   void ReadRoot(Type* type, Lumarin::Ref<Any>& result) {
      RefuseAny(type);
      ReadValue(Referrer(), type, result);
   }

private:
   void ReadValue(Referrer referrer, Type* declaredType, Lumarin::Ref<Any>& result) {
      const ValueDepth level = _limits.Descend();
      Type* type = GetCompatible(declaredType, _version);
      switch (Type::Kind kind = type->GetKind()) {
         case Type::KIND_ANY: ReadAny(referrer, result); break;
         case Type::KIND_ENUM: {
            std::string tag;
            if (ReadPrimitive(referrer, tag))
               ConvertTag(type, referrer, [&](EnumType* enumType) { enumType->StringToEnum(tag, result); });
            break;
         }
         case Type::KIND_DATA_OBJECT:
         case Type::KIND_FAULT:
            ReadObject(referrer, Lumarin::NarrowToType<DataObjectType>(type), false, result);
            break;
         case Type::KIND_MANAGED_OBJECT: ReadReference(referrer, result); break;
         case Type::KIND_ARRAY:
            ReadArray(referrer, Lumarin::NarrowToType<ArrayType>(type)->GetItemType(), result);
            break;
         default:
            VisitPrimitiveKind(kind, [&](auto row) {
               typename decltype(row)::Value value = {};
               bool set = ReadPrimitive(referrer, value);
               result = set ? new Primitive<typename decltype(row)::Value>(std::move(value)) : nullptr;
            });
      }
   }

   template<class T>
   bool ReadPrimitive(Referrer& referrer, T& value) {
      bool set = false;
      _visitor->Value(&referrer, AsStored(value), set);
      Note(set);
      Note(value);
      return set;
   }

   template<class Convert>
   void ConvertTag(Type* type, const Referrer& referrer, Convert convert) {
      try {
         convert(Lumarin::NarrowToType<EnumType>(type));
      } catch (const Lumarin::InvalidArgumentException&) {
         FailAsMissing(type, referrer);
      }
   }

   // Within an any, a fault that a property declares belongs to the value around it. What another any holds
   // is a value of its own.
   void ReadAny(Referrer& referrer, Lumarin::Ref<Any>& result, bool isFault = false) {
      Type* type = nullptr;
      bool set = false;
      _visitor->BeginAny(&referrer, &type, set);
      Note(set ? type : nullptr);
      if (set) {
         RefuseAny(type);
         if (!_isInAny)
            ReadOutermostAny(type, result);
         else if (isFault)
            ReadValue(Referrer(), type, result);
         else
            ReadInAny(type, result);
      }
      _visitor->EndAny(&referrer, type);
   }

   void ReadInAny(Type* type, Lumarin::Ref<Any>& result) {
      _links.BeginInner();
      ReadValue(Referrer(), type, result);
      _links.Resolve();
   }

   // It has objects of its own, also for the anys within it: whoever changes a property of one managed object
   // changes no other's.
   void ReadOutermostAny(Type* type, Lumarin::Ref<Any>& result) {
      auto around = std::exchange(_shared, {});
      const int openLinks = std::exchange(_openLinks, 0);
      _isInAny = true;
      ReadInAny(type, result);
      _isInAny = false;
      for (const auto& [key, copy] : _shared)  // for links to what stands nowhere else
         _links.AddLinkable(Lumarin::NarrowToType<DataObject>(copy), *key);
      _links.Resolve();
      _links.Keep();
      _openLinks = openLinks;
      _shared = std::move(around);
   }

   void ReadReference(Referrer& referrer, Lumarin::Ref<Any>& result) {
      std::string typeName, moId;
      bool set = false;
      result = nullptr;
      _visitor->Value(&referrer, typeName, moId, set);
      Note(typeName);
      Note(moId);
      if (!set || (typeName.empty() && moId.empty()))
         return;
      ManagedObjectType* type = dynamic_cast<ManagedObjectType*>(GetTypeMap()->GetType(typeName));
      if (type == nullptr)
         ThrowInvalidType(typeName);
      result = new MoRef(type, moId);
   }

   void ReadObject(Referrer& referrer, DataObjectType* declaredType, bool isLinkable,
                   Lumarin::Ref<Any>& result) {
      DataObjectType* type = Lumarin::NarrowToType<DataObjectType>(GetCompatible(declaredType, _version));
      bool set = false;
      _visitor->BeginDataObject(&referrer, &type, set);
      if (!type->IsA(declaredType))
         throw Lumarin::TypeMismatchException(declaredType->GetName());
      result = nullptr;
      Note(set ? type : nullptr);
      if (set && isLinkable)
         ReadLinkableObject(referrer, type, result);
      else if (set && _linkKeys != nullptr)
         ReadSharedObject(referrer, type, nullptr, result);
      else if (set)
         ReadNewObject(referrer, type, nullptr, result);
      else if (_linkKeys != nullptr)
         _linkKeys->push_back(LinkTable::ABSENT);
      _visitor->EndDataObject(&referrer, type);
   }

   void ReadNewObject(const Referrer& place, DataObjectType* type, const std::string* linkableKey,
                      Lumarin::Ref<Any>& result) {
      type->CreateInstance(result);
      const LinkTable::Place begin = _links.GetPlace();
      ReadProperties(place, type, Lumarin::NarrowToType<DataObject>(result), linkableKey);
      _links.EndObject(begin);
   }

   // The key comes first.
   void ReadLinkableObject(const Referrer& place, DataObjectType* type, Lumarin::Ref<Any>& result) {
      const ValueDepth level = _limits.Descend();
      std::string key;
      ReadRequiredPrimitive(type->GetProperty("key"), "key", key);
      if (key.empty())
         throw Lumarin::NotInitializedException(GetType<std::string>()->GetName(), "key");
      ReadSharedObject(place, type, &key, result);
   }

   // A linkable object and the links to it are each written in full. What was one object says the same in all
   // these places, and is one again.
   //
   // In an any, though, equal objects in two places stay two: a watcher changes each by its own path. Links
   // find theirs as over SOAP, but by a key that stands for all that the object says.
   void ReadSharedObject(const Referrer& place, DataObjectType* type, const std::string* linkableKey,
                         Lumarin::Ref<Any>& result) {
      const std::size_t begin = _sharedText.size();
      const LinkTable::Place links = _links.GetPlace();
      _openShared++;
      Note(type);
      ReadNewObject(place, type, linkableKey, result);
      _openShared--;
      const std::string* key =
         &_keys.try_emplace(_sharedText.substr(begin), std::to_string(_keys.size())).first->second;
      if (_isInAny && _openLinks == 0) {
         _links.AddLinkable(Lumarin::NarrowToType<DataObject>(result), *key);
      } else if (const auto [known, isNew] = _shared.try_emplace(key, result); !isNew) {
         result = known->second;
         _links.DropLinks(links);
      }
      if (_linkKeys != nullptr)
         _linkKeys->push_back(*key);
      _sharedText.resize(begin);
      Note(key);
   }

   // Adds to the text by which the innermost shared object is known: what was read for it, and in place of
   // the shared objects within it, which texts they have.
   template<class T>
   void Note(const T& value) {
      if (_openShared == 0)
         return;
      if constexpr (std::is_trivially_copyable_v<T>) {
         _sharedText.append(reinterpret_cast<const char*>(&value), sizeof value);
      } else {
         Note(value.size());
         _sharedText.append(value.begin(), value.end());
      }
   }

   // `place` is where the object sits.
   void ReadProperties(const Referrer& place, DataObjectType* type, DataObject* object,
                       const std::string* linkableKey) {
      for (DataProperty* property : type->GetProperties()) {
         if (_version != nullptr && !property->IsVisible(_version)) {
            if (!property->IsOptional())
               _missingFields.push_back({property, object});
            continue;
         }
         bool isKey = linkableKey != nullptr && property->GetName() == "key" && !property->IsStringLink() &&
                      property->GetType()->GetKind() == Type::KIND_STRING;
         if (isKey) {
            Note(true);
            Note(*linkableKey);
            property->SetString(object, *linkableKey);
         } else {
            ReadProperty(place, property, object);
         }
      }
      if (type->GetKind() == Type::KIND_FAULT) {
         std::string message;
         Referrer referrer("msg");
         ReadPrimitive(referrer, message);
         Lumarin::NarrowToType<MethodFault>(object)->SetMsg(message);
      }
   }

   // `property` may be null for a value that no property declares.
   template<class T>
   bool ReadRequiredPrimitive(DataProperty* property, const std::string& name, T& value) {
      Referrer referrer(name);
      bool set = ReadPrimitive(referrer, value);
      if (!set && property != nullptr && !property->IsOptional())
         throw Lumarin::NotInitializedException(property->GetType()->GetName(), name);
      return set;
   }

   void ReadProperty(const Referrer& place, DataProperty* property, DataObject* object) {
      const std::string& name = property->GetName();
      Type* type = property->GetType();
      Type::Kind kind = type->GetKind();
      Referrer referrer(name);
      if (kind == Type::KIND_STRING && property->IsStringLink()) {
         std::string key;
         if (ReadLink(referrer, Lumarin::NarrowToType<DataObjectType>(property->GetStringLinkType()), key))
            property->SetString(object, key);
      } else if (kind == Type::KIND_ENUM) {
         std::string tag;
         if (ReadRequiredPrimitive(property, name, tag))
            ConvertTag(type, referrer, [&](EnumType*) { property->SetEnum(object, tag); });
      } else if (IsPrimitiveKind(kind)) {
         VisitPrimitiveKind(kind, [&](auto row) {
            typename decltype(row)::Value value = {};
            if (ReadRequiredPrimitive(property, name, value))
               row.Set(property, object, value);
         });
      } else {
         ReadObjectProperty(place, referrer, property, object);
      }
   }

   void ReadObjectProperty(const Referrer& place, Referrer& referrer, DataProperty* property,
                           DataObject* object) {
      Type* type = property->GetType();
      Type::Kind kind = type->GetKind();
      bool isArray = kind == Type::KIND_ARRAY;
      std::vector<std::string> keys;
      const auto keysAround = std::exchange(_linkKeys, property->IsLink() ? &keys : nullptr);
      _openLinks += property->IsLink();
      Lumarin::Ref<Any> value;
      if (isArray && property->IsStringLink()) {
         ReadLinks(referrer, Lumarin::NarrowToType<ArrayType>(property->GetStringLinkType())->GetItemType(),
                   value);
      } else if (isArray && property->IsLinkable()) {
         ReadLinkables(referrer, Lumarin::NarrowToType<ArrayType>(type)->GetItemType(), value);
      } else if (kind == Type::KIND_DATA_OBJECT && property->IsLinkable()) {
         ReadObject(referrer, Lumarin::NarrowToType<DataObjectType>(type), true, value);
      } else {
         if (isArray || kind == Type::KIND_DATA_OBJECT) {
            ReadValue(referrer, type, value);
         } else {  // faults and references stand in the store as what an any holds
            const ValueDepth level = _limits.Descend();
            ReadAny(referrer, value, kind == Type::KIND_FAULT);
         }
         if (value == nullptr && !property->IsOptional())
            FailAsMissing(type, place);
      }
      _openLinks -= property->IsLink();
      _linkKeys = keysAround;
      if (_isInAny && !keys.empty() && HoldsObjects(isArray, value))
         return _links.AddLink(object, property, std::move(keys), false);
      // An array that nobody asks for need not exist.
      if (!isArray || !property->IsOptional() || property->IsSet(object) ||
          !static_cast<Collection*>(value.Get())->IsEmpty())
         property->SetObject(object, value);
   }

   // Then a link has one key for each. Those of types made at run time may hold other values, too.
   static bool HoldsObjects(bool isArray, Any* value) {
      return isArray ? dynamic_cast<DataObjectArrayBase*>(value) != nullptr
                     : dynamic_cast<DataObject*>(value) != nullptr;
   }

   int BeginArray(Referrer& referrer, Type* itemType) {
      int count = 0;
      _visitor->BeginArray(&referrer, itemType, count);
      if (count < 0)
         throw std::length_error("array length " + std::to_string(count));
      _limits.CheckLength(count);
      Note(count);
      return count;
   }

   void ReadArray(Referrer& referrer, Type* itemType, Lumarin::Ref<Any>& result) {
      itemType = GetCompatible(itemType, _version);
      Type::Kind kind = itemType->GetKind();
      if (kind == Type::KIND_ENUM) {
         Lumarin::Ref<Array<std::string>> tags = ReadPrimitiveItems<std::string>(referrer, itemType);
         ConvertTag(itemType, referrer, [&](EnumType* type) { type->StringArrayToEnumArray(tags, result); });
      } else if (IsPrimitiveKind(kind)) {
         VisitPrimitiveKind(kind, [&](auto row) {
            result = ReadPrimitiveItems<typename decltype(row)::Value>(referrer, itemType);
         });
      } else {
         ReadItems(referrer, itemType, result,
                   [&](int i, Lumarin::Ref<Any>& element) { ReadValue(Referrer(i), itemType, element); });
      }
   }

   template<class T>
   Lumarin::Ref<Array<T>> ReadPrimitiveItems(Referrer& referrer, Type* itemType) {
      int count = BeginArray(referrer, itemType);
      Lumarin::Ref<Array<T>> array = new Array<T>();
      array->Reserve(std::min(count, MAX_RESERVE));
      for (int i = 0; i < count; i++) {
         Referrer item(i);
         T value = {};
         _limits.CheckItem(ReadPrimitive(item, value));
         array->Append(value);
      }
      _visitor->EndArray(&referrer, itemType);
      return array;
   }

   template<class ReadItem>
   void ReadItems(Referrer& referrer, Type* itemType, Lumarin::Ref<Any>& result, ReadItem readItem) {
      int count = BeginArray(referrer, itemType);
      Lumarin::Ref<Any> value;
      itemType->GetArrayType()->CreateInstance(value);  // throws for arrays of arrays
      DataArrayBase* array = Lumarin::NarrowToType<DataArrayBase>(value);
      array->Reserve(std::min(count, MAX_RESERVE));
      for (int i = 0; i < count; i++) {
         Lumarin::Ref<Any> element;
         readItem(i, element);
         _limits.CheckItem(element != nullptr);
         array->CheckedAppend(element);
      }
      result = value;
      _visitor->EndArray(&referrer, itemType);
   }

   void ReadLinkables(Referrer& referrer, Type* itemType, Lumarin::Ref<Any>& result) {
      const ValueDepth level = _limits.Descend();
      ReadItems(referrer, itemType, result, [&](int i, Lumarin::Ref<Any>& element) {
         Referrer item(i);
         ReadObject(item, Lumarin::NarrowToType<DataObjectType>(itemType), true, element);
      });
   }

   // Whether a link is stored. Its key is not looked up.
   bool ReadLink(Referrer& referrer, DataObjectType* declaredType, std::string& key) {
      std::string typeName;
      bool set = false;
      _visitor->ValueLink(&referrer, typeName, key, set);
      Note(set);
      Note(key);
      if (!set || (typeName.empty() && key.empty()))
         return false;
      DataObjectType* type = dynamic_cast<DataObjectType*>(GetTypeMap()->GetType(typeName));
      if (type == nullptr)
         ThrowInvalidType(typeName);
      if (!type->IsA(declaredType))
         throw Lumarin::TypeMismatchException(typeName);
      return true;
   }

   void ReadLinks(Referrer& referrer, Type* declaredType, Lumarin::Ref<Any>& result) {
      DataObjectType* itemType = Lumarin::NarrowToType<DataObjectType>(GetCompatible(declaredType, _version));
      int count = BeginArray(referrer, itemType);
      Lumarin::Ref<Array<std::string>> keys = new Array<std::string>();
      keys->Reserve(std::min(count, MAX_RESERVE));
      std::string key;
      for (int i = 0; i < count; i++) {
         Referrer item(i);
         if (!ReadLink(item, itemType, key))
            FailAsMissing(itemType, referrer);
         keys->Append(key);
      }
      _visitor->EndArray(&referrer, itemType);
      result = keys;
   }

   // "anyType" is a name that can be looked up, but no value has that type.
   static void RefuseAny(Type* type) {
      if (type->GetKind() == Type::KIND_ANY)
         throw Lumarin::TypeMismatchException(type->GetName());
   }

   SerializeVisitor* const _visitor;
   const Lumarin::Ref<Version> _version;
   // Objects that are one wherever they say the same, by their keys. Each outermost any has its own: the
   // copies that links hold, and what is in them.
   boost::unordered_flat_map<const std::string*, Lumarin::Ref<Any>> _shared;
   bool _isInAny = false;
   int _openLinks = 0;                        // within that any
   std::map<std::string, std::string> _keys;  // of all objects that are linkable or linked to, by their texts
   std::string _sharedText;                   // of those being read, the innermost last
   int _openShared = 0;
   LinkTable _links;                               // of the outermost any
   std::vector<std::string>* _linkKeys = nullptr;  // of the property that is being read, if it is a link
   MissingFields _missingFields;
   WalkLimits _limits;
};

}  // namespace

void DeserializeObject(Lumarin::Ref<Any>& result, SerializeVisitor* visitor, ResultFilter* filter,
                       Version* version) {
   DeserializeObject(result, visitor, filter, version, WalkLimits());
}

void DeserializeObject(Lumarin::Ref<Any>& result, SerializeVisitor* visitor, ResultFilter* filter,
                       Version* version, const WalkLimits& limits) {
   Deserializer deserializer(visitor, version, limits);
   Type* type = nullptr;
   bool set = false;
   visitor->Begin(false, &type, set);
   if (set)
      deserializer.ReadRoot(type, result);
   visitor->End(false, type);
   if (filter != nullptr && !deserializer.GetMissingFields().empty())
      filter->FilterResult(nullptr, nullptr, deserializer.GetMissingFields(), nullptr);
}

}  // namespace Tavor
