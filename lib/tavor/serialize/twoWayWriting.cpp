// The writing walk for visitors that work in both directions. It counts the levels of a value as its reader,
// twoWayReading.cpp, does; storedValue_test.cpp holds the two together.

#include <tavor/serializeVisitor.h>

#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include <qadel/core/faults.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "tavor/types/kinds.h"
#include "tavor/values/throwFault.h"
#include "twoWayWalk.h"
#include "visitorBase.h"

namespace Tavor {
namespace {

// Flag of a walk: a required array without a value is passed over.
const int SKIP_UNSET_ARRAYS = 1;

// A link is written as the object that it leads to, with all that this links to: a few objects could become
// endlessly many. So much text may come of links, and some for each byte that the value takes in a request.
const unsigned long long MOST_LINKED_TEXT = 8000000;
const int LINKED_TEXT_FOR_A_BYTE = 25;

// How long a value is in a request, at least. Links are short there.
class RequestMeter : public SerializationVisitorBase {
public:
   static unsigned long long Measure(Any* value) {
      const Lumarin::Ref<RequestMeter> meter(new RequestMeter());
      try {
         SerializeObj(value, meter, 0);
      } catch (const Lumarin::Exception&) {
         // It may lack what the version doesn't know.
      }
      return meter->_size;
   }

   void BeginDataObject(Field*, Any*) override { _size += TAG; }
   void StringValue(Field*, const std::string& value) override { _size += TAG + value.size(); }
   void BinaryValue(Field*, const Binary& value) override { _size += TAG + value.size(); }
   void MoRefValue(Field*, MoRef* value) override { _size += TAG + value->GetId().size(); }
   void LinkValue(Field*, const std::string& key) override { _size += TAG + key.size(); }

private:
   static const int TAG = 4;
   unsigned long long _size = TAG;
};

class Serializer {
public:
   Serializer(Any* root, SerializeVisitor* visitor, Version* version, int flags)
      : _root(root),
        _visitor(visitor),
        _observer(dynamic_cast<PropertyObserver*>(visitor)),
        _version(version),
        _flags(flags) {}

   void WriteValue(Referrer referrer, Type* type, Any* value) {
      const ValueDepth level = _limits.Descend();
      if (value != nullptr)
         CountIfLinked(0);
      type = GetCompatible(type, _version);
      switch (Type::Kind kind = type->GetKind()) {
         case Type::KIND_ANY: WriteAny(referrer, value); break;
         case Type::KIND_ENUM: WriteEnum(referrer, Lumarin::NarrowToType<EnumType>(type), value); break;
         case Type::KIND_DATA_OBJECT:
         case Type::KIND_FAULT:
            WriteObject(referrer, Lumarin::NarrowToType<DataObjectType>(type), value);
            break;
         case Type::KIND_MANAGED_OBJECT: WriteReference(referrer, value); break;
         case Type::KIND_ARRAY:
            WriteArray(referrer, Lumarin::NarrowToType<ArrayType>(type)->GetItemType(), value);
            break;
         default:
            VisitPrimitiveKind(kind, [&](auto row) {
               typedef typename decltype(row)::Value T;
               WritePrimitive(referrer, Lumarin::NarrowToType<Primitive<T>>(value)->GetValue(), true);
            });
      }
   }

private:
   // Text that a link leads to; a store repeats the path to it.
   void CountIfLinked(std::size_t size) {
      if (_openLinks == 0)
         return;
      _linkedText += 50 + 10 * _limits.GetDepth() + size;
      if (_linkedText <= MOST_LINKED_TEXT)
         return;
      if (_rootSize == 0)
         _rootSize = RequestMeter::Measure(_root);
      if (_linkedText > MOST_LINKED_TEXT + LINKED_TEXT_FOR_A_BYTE * _rootSize)
         throw Lumarin::InvalidArgumentException("links that lead to too much");
   }

   // By value: the visitor gets a copy that it may change.
   template<class T>
   void WritePrimitive(Referrer& referrer, T value, bool set) {
      if (set)
         CountIfLinked(GetPrimitiveExtraSize(value));
      _visitor->Value(&referrer, AsStored(value), set);
   }

   void WriteAny(Referrer& referrer, Any* value) {
      bool set = value != nullptr;
      Type* type = set ? GetCompatible(value->_GetType(), _version) : nullptr;
      _visitor->BeginAny(&referrer, &type, set);
      if (set)
         WriteValue(Referrer(), type, value);
      _visitor->EndAny(&referrer, type);
   }

   void WriteEnum(Referrer& referrer, EnumType* type, Any* value) {
      std::string tag;
      try {
         tag = type->EnumToString(value);
      } catch (const Lumarin::InvalidArgumentException&) {
         FailAsMissing(type, referrer);
      }
      WritePrimitive(referrer, tag, true);
   }

   void WriteReference(Referrer& referrer, Any* value) {
      std::string typeName, moId;
      bool set = value != nullptr;
      if (set) {
         MoRef* reference = Lumarin::NarrowToType<MoRef>(value);
         typeName = GetCompatible(reference->GetMoType(), _version)->GetName();
         moId = reference->GetId();
         CountIfLinked(moId.size());
      }
      _visitor->Value(&referrer, typeName, moId, set);
   }

   void WriteObject(Referrer& referrer, DataObjectType* declaredType, Any* value) {
      bool set = value != nullptr;
      Type* dynamicType = set ? value->_GetType() : declaredType;
      DataObjectType* type = Lumarin::NarrowToType<DataObjectType>(GetCompatible(dynamicType, _version));
      if (!type->IsA(declaredType))
         ThrowInvalidType(declaredType->GetName());
      Lumarin::Ref<DataObject> object = Lumarin::NarrowToType<DataObject>(value);
      _visitor->BeginDataObject(&referrer, &type, set);
      if (set) {
         for (DataProperty* property : type->GetProperties())
            if (_version == nullptr || property->IsVisible(_version))
               WriteObservedProperty(property, object);
         if (type->GetKind() == Type::KIND_FAULT) {
            Referrer message("msg");
            WritePrimitive(message, Lumarin::NarrowToType<MethodFault>(value)->GetMsg(), true);
         }
      }
      _visitor->EndDataObject(&referrer, type);
   }

   void WriteObservedProperty(DataProperty* property, DataObject* object) {
      if (_observer != nullptr)
         _observer->BeginProperty(object, property);
      WriteProperty(property, object);
      if (_observer != nullptr)
         _observer->EndProperty();
   }

   void WriteProperty(DataProperty* property, DataObject* object) {
      Type* type = property->GetType();
      Type::Kind kind = type->GetKind();
      bool isArray = kind == Type::KIND_ARRAY;
      bool set = property->IsSet(object);
      Referrer referrer(property->GetName());
      if (!set) {
         if (!property->IsOptional() && !(isArray && (_flags & SKIP_UNSET_ARRAYS)))
            throw Lumarin::NotInitializedException(type->GetName(), property->GetName());
         if (isArray) {
            _limits.Descend();  // the reader goes there to look
            return;
         }
      }
      if (kind == Type::KIND_ENUM) {
         WritePrimitive(referrer, set ? property->GetEnum(object) : std::string(), set);
      } else if (kind == Type::KIND_STRING && (property->IsStringLink() || property->IsSecret())) {
         std::string text = set ? property->GetString(object) : std::string();
         if (!property->IsStringLink()) {
            CountIfLinked(text.size());
            _visitor->ValueSecret(&referrer, text, set);
         } else if (set)
            WriteLink(referrer, property->GetStringLinkType(), text);
      } else if (IsPrimitiveKind(kind)) {
         VisitPrimitiveKind(kind, [&](auto row) {
            typedef typename decltype(row)::Value T;
            WritePrimitive(referrer, set ? T(row.Get(property, object)) : T(), set);
         });
      } else {
         Lumarin::Ref<Any> value;
         if (set)
            property->GetObject(object, value);
         if (property->IsLinkable() && !(_flags & SKIP_UNSET_ARRAYS))
            CheckKeys(value);
         _openLinks += property->IsLink();
         if (isArray && property->IsStringLink())
            WriteLinks(referrer,
                       Lumarin::NarrowToType<ArrayType>(property->GetStringLinkType())->GetItemType(),
                       Lumarin::NarrowToType<Array<std::string>>(value));
         else if (set && (kind == Type::KIND_FAULT || kind == Type::KIND_MANAGED_OBJECT))
            WriteAsIfInAny(referrer, type, value);
         else
            WriteValue(referrer, type, value);
         _openLinks -= property->IsLink();
      }
   }

   // The reader refuses a linkable object without a key.
   void CheckKeys(Any* value) {
      if (const DataArrayBase* array = dynamic_cast<const DataArrayBase*>(value)) {
         for (int i = 0; i < array->GetLength(); i++)
            CheckKeys(array->GetAt(i));
      } else if (DataObject* object = Lumarin::NarrowToType<DataObject>(value)) {
         DataProperty* key = Lumarin::NarrowToType<DataObjectType>(GetCompatible(value->_GetType(), _version))
                                ->GetProperty("key");
         if (key == nullptr || !key->IsSet(object) || (_version != nullptr && !key->IsVisible(_version)) ||
             (key->GetType()->GetKind() == Type::KIND_STRING && key->GetString(object).empty()))
            throw Lumarin::NotInitializedException(GetType<std::string>()->GetName(), "key");
      }
   }

   // The reader takes faults and references for what an any holds, which is a level more.
   void WriteAsIfInAny(Referrer& referrer, Type* type, Any* value) {
      const ValueDepth level = _limits.Descend();
      WriteValue(referrer, type, value);
   }

   void WriteLink(Referrer referrer, Type* type, std::string key) {
      std::string typeName = type->GetName();
      bool set = true;
      CountIfLinked(key.size());
      _visitor->ValueLink(&referrer, typeName, key, set);
   }

   int BeginArray(Referrer& referrer, Type* itemType, int length) {
      _limits.CheckLength(length);
      _visitor->BeginArray(&referrer, itemType, length);
      return length;
   }

   void WriteLinks(Referrer& referrer, Type* type, Array<std::string>* keys) {
      Type* visibleType = GetCompatible(type, _version);
      const int length = BeginArray(referrer, visibleType, keys->GetLength());
      for (int i = 0; i < length; i++)
         WriteLink(Referrer(i), visibleType, keys->GetAt(i));
      _visitor->EndArray(&referrer, type);
   }

   void WriteArray(Referrer& referrer, Type* itemType, Any* value) {
      if (value == nullptr) {
         if (_flags & SKIP_UNSET_ARRAYS)
            return;
         FailAsMissing(itemType->GetArrayType(), referrer);
      }
      Type::Kind kind = itemType->GetKind();
      if (kind == Type::KIND_ENUM) {
         Lumarin::Ref<Array<std::string>> tags;
         try {
            Lumarin::NarrowToType<EnumType>(itemType)->EnumArrayToStringArray(value, tags);
         } catch (const Lumarin::InvalidArgumentException&) {
            FailAsMissing(itemType, referrer);
         }
         WritePrimitiveItems(referrer, itemType, tags.Get());
      } else if (IsPrimitiveKind(kind)) {
         VisitPrimitiveKind(kind, [&](auto row) {
            WritePrimitiveItems(referrer, itemType,
                                Lumarin::NarrowToType<Array<typename decltype(row)::Value>>(value));
         });
      } else {
         Lumarin::Ref<DataArrayBase> array = Lumarin::NarrowToType<DataArrayBase>(value);
         itemType = GetCompatible(itemType, _version);
         const int length = BeginArray(referrer, itemType, array->GetLength());
         for (int i = 0; i < length; i++) {
            _limits.CheckItem(array->GetAt(i) != nullptr);
            WriteValue(Referrer(i), itemType, array->GetAt(i));
         }
         _visitor->EndArray(&referrer, itemType);
      }
   }

   template<class T>
   void WritePrimitiveItems(Referrer& referrer, Type* itemType, Array<T>* array) {
      const int length = BeginArray(referrer, itemType, array->GetLength());
      for (int i = 0; i < length; i++) {
         Referrer item(i);
         WritePrimitive<T>(item, array->GetAt(i), true);
      }
      _visitor->EndArray(&referrer, itemType);
   }

   Any* const _root;
   SerializeVisitor* const _visitor;
   PropertyObserver* const _observer;  // the visitor, or null
   const Lumarin::Ref<Version> _version;
   const int _flags;
   WalkLimits _limits;
   int _openLinks = 0;  // those that lead to what is being written
   unsigned long long _linkedText = 0;
   unsigned long long _rootSize = 0;  // in a request; 0 until somebody asks
};

}  // namespace

void SerializeObject(Any* value, SerializeVisitor* visitor, Version* version, int flags) {
   if (value == nullptr)
      return;
   Serializer serializer(value, visitor, version, flags);
   Type* type = GetCompatible(value->_GetType(), version);
   bool set = true;
   visitor->Begin(true, &type, set);
   serializer.WriteValue(Referrer(), type, value);
   visitor->End(true, type);
}

void SerializeObject(Any* value, SerializeVisitor* visitor, Version* version) {
   SerializeObject(value, visitor, version, 0);
}

}  // namespace Tavor
