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
#include "textLimit.h"
#include "twoWayWalk.h"

namespace Tavor {
namespace {

// Flag of a walk: a required array without a value is passed over.
const int SKIP_UNSET_ARRAYS = 1;

// Walks a value depth first and tells the visitor of its parts. WriteValue picks a method by kind;
// WriteAny, WriteArray and WriteProperty lead back to it for what they hold. Levels, absent items
// and linked text are counted over the whole walk, so a new root value needs a new object.
class Serializer {
public:
   // A visitor that is no PropertyObserver leaves `_observer` null, and then no property is held
   // back.
   Serializer(Any* root, SerializeVisitor* visitor, Version* version, int flags)
      : _visitor(visitor),
        _observer(dynamic_cast<PropertyObserver*>(visitor)),
        _version(version),
        _flags(flags),
        _linkedText(root) {}

   void WriteValue(Referrer referrer, Type* type, Any* value) {
      // Held until the method returns, so siblings share a level and only nesting adds up. The
      // 200th level still passes and the 201st throws, which also ends a walk round a circle of
      // objects.
      const ValueDepth level = _limits.Descend();
      if (value != nullptr)
         CountIfLinked(0);
      // The kind below is that of the type the version knows, which may be a base of the one
      // passed in.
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
   // Outside links nothing is counted. Below one, a call adds 50 and the size of the text: an id
   // of 10 characters makes 60.
   void CountIfLinked(std::size_t size) {
      if (_openLinks > 0)
         _linkedText.Count(50 + size);
   }

   // By value: the visitor gets a copy that it may change.
   template<class T>
   void WritePrimitive(Referrer& referrer, T value, bool set) {
      if (set)
         CountIfLinked(GetPrimitiveExtraSize(value));
      // Names and paths go out as plain strings, by reference to this method's own copy, so a
      // change by the visitor does not reach the object.
      _visitor->Value(&referrer, AsStored(value), set);
   }

   // BeginAny gets the address of `type`, and what stands there afterwards is used for the content
   // and for EndAny. The content takes a level of its own: an int in an any takes two.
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
         // A value the enumeration has no name for is reported like one that was never set, with
         // the place where it stands.
         FailAsMissing(type, referrer);
      }
      WritePrimitive(referrer, tag, true);
   }

   void WriteReference(Referrer& referrer, Any* value) {
      std::string typeName, moId;
      bool set = value != nullptr;
      // A null reference is still told to the visitor, with both strings empty and `set` false.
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
      // The value's own type counts, not the declared one, so a derived object keeps its
      // additional properties as far as the version knows them.
      Type* dynamicType = set ? value->_GetType() : declaredType;
      DataObjectType* type = Lumarin::NarrowToType<DataObjectType>(GetCompatible(dynamicType, _version));
      // The nearest type the version knows may lie above the declared one. Such an object cannot
      // stand here, and it is refused before the visitor hears of it.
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

   // EndProperty follows only a property that was begun and written to its end; an exception from
   // WriteProperty skips it.
   void WriteObservedProperty(DataProperty* property, DataObject* object) {
      if (_observer != nullptr && !_observer->BeginProperty(object, property))
         return;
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
         // A required property without a value ends the walk, unless it is an array and the flag
         // allows for that.
         if (!property->IsOptional() && !(isArray && (_flags & SKIP_UNSET_ARRAYS)))
            throw Lumarin::NotInitializedException(type->GetName(), property->GetName());
         if (isArray) {
            // The temporary takes a level and gives it back at once. Nothing is written, but at
            // level 200 even an unset array throws.
            _limits.Descend();  // the reader goes there to look
            return;
         }
      }
      if (kind == Type::KIND_ENUM) {
         WritePrimitive(referrer, set ? property->GetEnum(object) : std::string(), set);
      } else if (kind == Type::KIND_STRING && (property->IsStringLink() || property->IsSecret())) {
         std::string text = set ? property->GetString(object) : std::string();
         // A string that is both link and secret goes out as a link. An unset secret is told with
         // `set` false, an unset link not at all.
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
         // Stays null for an unset optional property; WriteValue then reports it to the visitor as
         // not set.
         Lumarin::Ref<Any> value;
         if (set)
            property->GetObject(object, value);
         // The flag that passes over unset arrays also turns this check off. It comes before the
         // visitor hears of the value.
         if (property->IsLinkable() && !(_flags & SKIP_UNSET_ARRAYS))
            CheckKeys(value);
         // A counter and not a flag, because links nest: a link inside a linked object raises it
         // from 1 to 2, and leaving the inner one must not stop the counting for the outer.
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
      // Arrays are checked item by item before any of them is written, so a late item without a
      // key fails the whole array at its start.
      if (const DataArrayBase* array = dynamic_cast<const DataArrayBase*>(value)) {
         for (int i = 0; i < array->GetLength(); i++)
            CheckKeys(array->GetAt(i));
      } else if (DataObject* object = Lumarin::NarrowToType<DataObject>(value)) {
         DataProperty* key = Lumarin::NarrowToType<DataObjectType>(GetCompatible(value->_GetType(), _version))
                                ->GetProperty("key");
         // The key must be set and visible to the version. A string key must also not be empty;
         // for other kinds being set is enough.
         if (key == nullptr || !key->IsSet(object) || (_version != nullptr && !key->IsVisible(_version)) ||
             (key->GetType()->GetKind() == Type::KIND_STRING && key->GetString(object).empty()))
            throw Lumarin::NotInitializedException(GetType<std::string>()->GetName(), "key");
      }
   }

   // The reader takes faults and references for what an any holds, which is a level more.
   void WriteAsIfInAny(Referrer& referrer, Type* type, Any* value) {
      // With 198 levels open, this one is the 199th and the value itself the 200th, which passes.
      // With 199 open, WriteValue throws.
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
      // Checked first, so that the visitor never begins an array of a refused length.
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
         // WriteProperty has already dealt with unset arrays, so this meets a null that came by
         // another way, such as a property that is set but yields no array.
         FailAsMissing(itemType->GetArrayType(), referrer);
      }
      Type::Kind kind = itemType->GetKind();
      if (kind == Type::KIND_ENUM) {
         // All tags are looked up before BeginArray, so one bad item fails the array before the
         // visitor hears of it.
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
            // Absent items are added up over all arrays of the walk. One within the limit goes on
            // to WriteValue as null and keeps its index.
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
         // Items do not pass through WriteValue, so they take no level: an array of ints needs
         // just the one for itself.
         WritePrimitive<T>(item, array->GetAt(i), true);
      }
      _visitor->EndArray(&referrer, itemType);
   }

   SerializeVisitor* const _visitor;
   PropertyObserver* const _observer;  // the visitor, or null
   const Lumarin::Ref<Version> _version;
   const int _flags;
   WalkLimits _limits;
   int _openLinks = 0;  // those that lead to what is being written
   TextLimit _linkedText;
};

}  // namespace

// A null root leaves the visitor without any call, even Begin. If the walk throws, End is not
// called.
void SerializeObject(Any* value, SerializeVisitor* visitor, Version* version, int flags) {
   if (value == nullptr)
      return;
   Serializer serializer(value, visitor, version, flags);
   // Looked up before Begin, so a root type that the version cannot take fails before any output.
   Type* type = GetCompatible(value->_GetType(), version);
   bool set = true;
   visitor->Begin(true, &type, set);
   serializer.WriteValue(Referrer(), type, value);
   visitor->End(true, type);
}

// Without flags a required array must have a value, and linkable objects are checked for their
// keys.
void SerializeObject(Any* value, SerializeVisitor* visitor, Version* version) {
   SerializeObject(value, visitor, version, 0);
}

}  // namespace Tavor
