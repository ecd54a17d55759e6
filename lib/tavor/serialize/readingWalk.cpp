// The reading walk: builds a value from what a visitor finds.

#include "readingWalk.h"

#include <algorithm>
#include <optional>
#include <vector>

#include <lumarin/exception.h>
#include <lumarin/log.h>

#include <qadel/core/faults.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "secrets.h"
#include "tavor/types/kinds.h"
#include "tavor/values/throwFault.h"
#include "valueDepth.h"

namespace Tavor {
namespace {

// How many items an announced count makes room for at once. More come as they are read.
const int MAX_RESERVE = 4096;

// Builds a value by asking the visitor for what the type leads it to expect. `ReadValue` branches
// by kind, and objects, arrays and Anys come back to it for what they contain. Links are only
// noted in the table on the way, and set when the value that holds them ends.
class VisitorDeserializer {
public:
   // The table belongs to the caller, who decides whether the links stay after the reading.
   VisitorDeserializer(DeserializationVistor* visitor, MissingFields* missingFields, LinkTable& links,
                       const ObjectCounter& count = nullptr)
      : _visitor(visitor), _missingFields(missingFields), _links(links), _count(count) {}

   void Deserialize(Lumarin::Ref<Any>& result) {
      // Takes `_version` by reference; what it holds afterwards limits the types and properties
      // that are read. Without a type, `result` stays as it was.
      Type* type = _visitor->Begin(_version);
      try {
         if (type != nullptr)
            ReadValue(nullptr, type, result);
      } catch (const Lumarin::NotInitializedException&) {
         // The one thrown in `ReadObject` names a type and a property and quotes nothing that was
         // read, so it may pass even from within a secret.
         throw;
      } catch (const Lumarin::Exception&) {
         if (IsInSecret())  // any other exception may quote the text that it is about
            throw Lumarin::InvalidArgumentException(_path.back().property->GetName() + " " + NOT_SHOWN);
         throw;
      }
      _visitor->End();
      std::string unknownKey;
      // Comes last, because a link may precede its object. At the outermost value, a key without
      // an object is an error.
      if (!_links.Resolve(&unknownKey))
         ThrowSystemError(unknownKey);
   }

private:
   // An object that is being read, and which of its properties.
   struct Step {
      Lumarin::Ref<DataObject> object;
      DataProperty* property;
      std::optional<SecretScope> scope;  // of the property; kept, since each link within it asks
   };

   // Works from the root inwards and fills in only the scopes that are lacking: with three steps
   // of which two are known, only the third calls `Enter`. `ReadObject` clears the scope of its
   // own step for each property, while those further out remain valid.
   bool IsInSecret() {
      SecretScope scope;
      for (Step& step : _path) {
         if (!step.scope)
            step.scope = scope.Enter(step.object, step.property);
         scope = *step.scope;
      }
      return scope.IsSecret();
   }

   // Leaves `result` alone when nothing is there.
   void ReadValue(Field* field, Type* type, Lumarin::Ref<Any>& result) {
      // Keeps track of the nesting, since each level of the value is a level of recursion here and
      // what the visitor finds decides how deep it goes.
      ValueDepth level(_depth);
      type = GetCompatibleType(type, _version);
      if (type == nullptr)
         return;
      switch (Type::Kind kind = type->GetKind()) {
         case Type::KIND_ANY: ReadAny(field, result); break;
         case Type::KIND_ENUM: {
            std::string tag;
            if (_visitor->EnumValue(field, tag))
               Lumarin::NarrowToType<EnumType>(type)->StringToEnum(tag, result);
            break;
         }
         case Type::KIND_DATA_OBJECT:
            // The visitor may find another type than the declared one, and the object is created
            // with the type found. The call that ends it comes even if there is no object, so that
            // the calls stay in pairs.
            if (Type* dynamicType = _visitor->BeginDataObject(field))
               ReadObject(dynamicType, result);
            _visitor->EndDataObject(field);
            break;
         case Type::KIND_FAULT: ReadFault(field, result); break;
         case Type::KIND_MANAGED_OBJECT: {
            Lumarin::Ref<MoRef> reference;
            if (_visitor->MoRefValue(field, reference))
               result = reference;
            break;
         }
         case Type::KIND_ARRAY: ReadArray(field, Lumarin::NarrowToType<ArrayType>(type), result); break;
         default:
            // A row joins a kind with its C++ type and the matching calls, which lets one body
            // serve all primitive kinds.
            VisitPrimitiveKind(kind, [&](auto row) {
               typename decltype(row)::Value value = {};
               // A primitive that isn't there gives null, whatever `result` held.
               result = nullptr;
               if (row.Read(_visitor, field, value))
                  result = new Primitive<typename decltype(row)::Value>(std::move(value));
            });
      }
   }

   void ReadAny(Field* field, Lumarin::Ref<Any>& result) {
      if (Type* dynamicType = _visitor->BeginAny(field)) {
         // An Any has to say what it holds. The type Any again would lead straight back to this
         // method with nothing learned.
         if (dynamicType->GetKind() == Type::KIND_ANY) {
            if (field == nullptr || field->_field == nullptr)
               throw Lumarin::InvalidArgumentException();
            throw Lumarin::InvalidArgumentException(field->_field->GetName());
         }
         // Links in here try the objects of this value first, and those that lead out of it wait
         // for the value around it. While an inner value is open, `Resolve` can't return false, so
         // its answer isn't needed.
         _links.BeginInner();
         ReadValue(field, dynamicType, result);
         _links.Resolve();
      }
      _visitor->EndAny(field);
   }

   void ReadFault(Field* field, Lumarin::Ref<Any>& result) {
      std::string message;
      if (Type* dynamicType = _visitor->BeginFault(field, message)) {
         ReadObject(dynamicType, result);
         // The object may be lacking although a type was found: `ReadObject` creates nothing if no
         // type fits the version.
         if (result != nullptr)
            Lumarin::NarrowToType<MethodFault>(result)->SetMsg(message);
      }
      _visitor->EndFault(field);
   }

   void ReadObject(Type* type, Lumarin::Ref<Any>& result) {
      type = GetCompatibleType(type, _version);
      if (type == nullptr)
         return;
      DataObjectType* dataType = Lumarin::NarrowToType<DataObjectType>(type);
      dataType->CreateInstance(result);
      DataObject* object = Lumarin::NarrowToType<DataObject>(result);
      // Called before any property is read, so a callback that throws stops the reading before the
      // objects further in are created.
      if (_count)
         _count(object->_GetSize([](unsigned size) { return size; }));
      // Noted before the properties, so that `EndObject` can tell what came from within this
      // object.
      const LinkTable::Place place = _links.GetPlace();
      _path.push_back({object, nullptr, {}});
      for (DataProperty* property : dataType->GetProperties()) {
         _path.back().property = property;
         // The scope belonged to the property before.
         _path.back().scope.reset();
         // The visitor isn't asked for a property that the version doesn't have. If it is
         // required, the caller finds it in the list of missing fields, provided there is one, and
         // no exception is thrown.
         if (_version != nullptr && !property->IsVisible(_version)) {
            if (_missingFields != nullptr && !property->IsOptional())
               _missingFields->push_back({property, object});
         } else if (!ReadProperty(property, object) && !property->IsOptional()) {
            // A visible, required property must have a value. An array without items counts as
            // none, so a required array needs at least one.
            throw Lumarin::NotInitializedException(property->GetType()->GetName(), property->GetName());
         }
      }
      _path.pop_back();
      _links.EndObject(place);
   }

   // Whether the property has a value.
   bool ReadProperty(DataProperty* property, DataObject* object) {
      Field field = {property, -1};
      Type* type = property->GetType();
      Type::Kind kind = type->GetKind();
      // Enums and primitives go straight into the object, without the boxed value that `ReadValue`
      // would make.
      if (kind == Type::KIND_ENUM) {
         std::string tag;
         bool isPresent = _visitor->EnumValue(&field, tag);
         if (isPresent)
            property->SetEnum(object, tag);
         return isPresent;
      }
      if (IsPrimitiveKind(kind))
         return VisitPrimitiveKind(kind, [&](auto row) {
            typename decltype(row)::Value value = {};
            bool isPresent = row.Read(_visitor, &field, value);
            if (isPresent)
               row.Set(property, object, value);
            return isPresent;
         });
      // Links are written as keys, except that references to managed objects are read like other
      // values.
      if (property->IsLink() && kind != Type::KIND_MANAGED_OBJECT)
         return ReadLink(property, object);

      Lumarin::Ref<Any> value;
      ReadValue(&field, type, value);
      if (value == nullptr)
         return false;
      property->SetObject(object, value);
      // From here on links can lead to it, also those that were read before it.
      if (property->IsLinkable())
         _links.AddLinkable(value);
      return kind != Type::KIND_ARRAY || !Lumarin::NarrowToType<Collection>(value)->IsEmpty();
   }

   bool ReadLink(DataProperty* property, DataObject* object) {
      Field field = {property, -1};
      std::vector<std::string> keys;
      std::string key;
      if (property->GetType()->GetKind() == Type::KIND_ARRAY) {
         int count = _visitor->BeginArray(&field);
         for (int i = 0; i < count; i++) {
            // Keeps the key of the previous item from being taken for this one's.
            key.clear();
            // Each announced item must give a key, because a gap would shift the items after it.
            if (!_visitor->LinkValue(&field, key))
               ThrowSystemError(property->GetName());
            keys.push_back(key);
         }
         _visitor->EndArray(&field);
      } else if (_visitor->LinkValue(&field, key)) {
         keys.push_back(key);
      }
      // An empty array of links counts as no value, just like a single link that isn't there.
      if (keys.empty())
         return false;
      // The flag keeps the key out of the message in case no object has it.
      _links.AddLink(object, property, std::move(keys), IsInSecret());
      return true;
   }

   void ReadArray(Field* field, ArrayType* type, Lumarin::Ref<Any>& result) {
      int count = _visitor->BeginArray(field);
      // Where the type is known without it, an empty array is no value.
      bool isTyped = field != nullptr && field->_field != nullptr && field->_arrayIndex < 0 &&
                     field->_field->GetType()->GetKind() != Type::KIND_ANY;
      // Elsewhere, such as at the root or in an Any, an empty array is a value, since its type
      // tells something. A negative count is treated as 0 there.
      if (count <= 0 && isTyped)
         result = nullptr;
      else
         ReadItems(field, type, std::max(count, 0), result);
      _visitor->EndArray(field);
   }

   void ReadItems(Field* field, ArrayType* type, int count, Lumarin::Ref<Any>& result) {
      Type* itemType = type->GetItemType();
      Type::Kind kind = itemType->GetKind();
      // One `Field` serves all the items: the loops raise its index, so the visitor can tell which
      // one is wanted.
      Field item = {field == nullptr ? nullptr : field->_field, 0};
      if (kind == Type::KIND_ARRAY) {
         LogArrayOfArrays(item._field, itemType);
         ThrowSystemError("internal error");
      }
      if (kind == Type::KIND_ENUM) {
         // The tags are gathered as text and converted together, as the enum type itself makes the
         // typed array.
         Lumarin::Ref<Array<std::string>> tags = new Array<std::string>();
         for (; item._arrayIndex < count; item._arrayIndex++) {
            std::string tag;
            // The answer is ignored: an item that isn't there stays an empty tag, and the array
            // keeps its announced length.
            _visitor->EnumValue(&item, tag);
            tags->Append(tag);
         }
         Lumarin::NarrowToType<EnumType>(itemType)->StringArrayToEnumArray(tags, result);
      } else if (IsPrimitiveKind(kind)) {
         VisitPrimitiveKind(kind, [&](auto row) {
            typedef typename decltype(row)::Value T;
            Lumarin::Ref<Array<T>> array = new Array<T>();
            // The count is only announced and may exceed what follows. For a count of 1000000,
            // room is made for 4096 items, and the array grows as more are read.
            array->Reserve(std::min(count, MAX_RESERVE));
            for (; item._arrayIndex < count; item._arrayIndex++) {
               T value = {};
               // An item that isn't there keeps the default value, such as 0 for a number.
               row.Read(_visitor, &item, value);
               array->Append(value);
            }
            result = array;
         });
      } else {
         Lumarin::Ref<Any> value;
         type->CreateInstance(value);
         DataArrayBase* array = Lumarin::NarrowToType<DataArrayBase>(value);
         array->Reserve(std::min(count, MAX_RESERVE));
         for (; item._arrayIndex < count; item._arrayIndex++) {
            Lumarin::Ref<Any> element;
            // An item that isn't there leaves `element` null, which `CheckedAppend` gets all the
            // same.
            ReadValue(&item, itemType, element);
            array->CheckedAppend(element);
         }
         // Assigned only once all the items are read, so an exception on the way leaves `result`
         // alone.
         result = value;
      }
   }

   // The details go to the log, as the exception that follows says only "internal error". At the
   // root there is no field to name.
   static void LogArrayOfArrays(DataField* field, Type* itemType) {
      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      LUMARIN_LOG(logger, Lumarin::Service::Logger::Error, "Failed to deserialize an array: type=%1",
                  static_cast<int>(itemType->GetKind()));
      if (field != nullptr)
         LUMARIN_LOG(logger, Lumarin::Service::Logger::Error, "Field name: %1 Field type: %2 Array type: %3",
                     field->GetName(), field->GetType()->GetName(), itemType->GetName());
   }

   const Lumarin::Ref<DeserializationVistor> _visitor;
   MissingFields* const _missingFields;  // null when the caller doesn't ask
   // While it is null, no property is held back for its version.
   Lumarin::Ref<Version> _version;
   std::vector<Step> _path;  // from the root; an exception leaves it as it was
   LinkTable& _links;
   const ObjectCounter _count;  // empty when nobody asks
   int _depth = 0;
};

// If reading throws, `Keep` isn't reached, and the table takes back the links it has set when it
// goes. After a success they stay, and the caller has the result to hold.
void ReadAndKeepLinks(DeserializationVistor* visitor, MissingFields* missing, Lumarin::Ref<Any>& result) {
   LinkTable links;
   VisitorDeserializer(visitor, missing, links).Deserialize(result);
   links.Keep();
}

}  // namespace

void DeserializeObj(DeserializationVistor* visitor, Lumarin::Ref<Any>& result) {
   ReadAndKeepLinks(visitor, nullptr, result);
}

void DeserializeObj(DeserializationVistor* visitor, MissingFields& missing, Lumarin::Ref<Any>& result) {
   ReadAndKeepLinks(visitor, &missing, result);
}

// The links stay in the caller's table and are undone with it, unless the caller calls `Keep`
// first. Required properties that the version doesn't have are passed over without a record.
void DeserializeObj(DeserializationVistor* visitor, LinkTable& links, const ObjectCounter& count,
                    Lumarin::Ref<Any>& result) {
   VisitorDeserializer(visitor, nullptr, links, count).Deserialize(result);
}

}  // namespace Tavor
