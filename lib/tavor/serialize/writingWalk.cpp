// The writing walk. It keeps its own stack, so that the depth of a value costs no call frames.

#include <tavor/serialize.h>

#include <vector>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <boost/unordered_map.hpp>

#include <qadel/core/faults.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/serialize";

// Where a value sits. The root value of a walk without a field sits nowhere: visitors get a null field for
// it.
struct Place {
   Field field;
   bool isRoot;

   Field* GetField() { return isRoot ? nullptr : &field; }
   const std::string& GetName() const {
      static const std::string nameless;
      return field._field == nullptr ? nameless : field._field->GetName();
   }
};

const Place ROOT = {{nullptr, -1}, true};

// A property as the walk needs it, looked up once for all objects of a type.
struct PropertyPlan {
   DataProperty* property;
   Type::Kind kind;
   bool isOptional;
   bool mayBeMissing;   // a required array that is left out when it has no value
   bool isTypeVisible;  // to the version; for primitives only, the others depend on the value
};

class VisitorSerializer {
public:
   VisitorSerializer(SerializationVisitor* visitor, unsigned flags) : _visitor(visitor), _flags(flags) {
      LUMARIN_ASSERT(visitor != nullptr, "sv != __null", SOURCE);
   }

   void Serialize(Any* value, Place place) {
      if (value == nullptr)
         return;
      DataField* field = place.field._field;
      _version = _visitor->Begin(place.GetField(), value);
      if (field == nullptr)
         Visit(value, place, value->_GetType());
      else if (_version == nullptr || field->IsVisible(_version))
         Visit(value, place, field->GetType());
      while (!_open.empty())
         Continue();
      _visitor->End(place.GetField());
   }

private:
   // A data object, fault or array whose end is due after its remaining children.
   struct Container {
      Lumarin::Ref<Any> value;
      Place place;
      Type::Kind kind;
      int next;
      int count;
      const std::vector<PropertyPlan>* properties;  // null for an array
      Type* itemType;                               // of an array
   };

   void Visit(Any* value, Place place, Type* type) {
      if (value == nullptr) {
         _visitor->UnsetValue(place.GetField());
         return;
      }
      type = GetVisibleType(type);
      while (type != nullptr && type->GetKind() == Type::KIND_ANY)
         type = GetVisibleType(value->_GetType());
      if (type == nullptr)
         return;
      switch (Type::Kind kind = type->GetKind()) {
         case Type::KIND_ENUM: VisitEnum(value, place, Lumarin::NarrowToType<EnumType>(type)); break;
         case Type::KIND_DATA_OBJECT:
            if (place.field._field != nullptr && place.field._field->IsLink())
               VisitLink(value, place);
            else
               OpenObject(value, place, kind);
            break;
         case Type::KIND_FAULT: OpenObject(value, place, kind); break;
         case Type::KIND_MANAGED_OBJECT:
            _visitor->MoRefValue(place.GetField(), Lumarin::NarrowToType<MoRef>(value));
            break;
         case Type::KIND_ARRAY: OpenArray(value, place, type); break;
         default:
            VisitPrimitiveKind(kind, [&](auto row) {
               typedef typename decltype(row)::Value T;
               row.Write(_visitor, place.GetField(), Lumarin::NarrowToType<Primitive<T>>(value)->GetValue());
            });
      }
   }

   void VisitEnum(Any* value, Place place, EnumType* type) {
      const std::string* tag;
      try {
         tag = &type->EnumToString(value);
      } catch (const Lumarin::InvalidArgumentException&) {
         throw Lumarin::NotInitializedException(type->GetName(), place.GetName());
      }
      _visitor->EnumValue(place.GetField(), type, *tag);
   }

   void VisitLink(Any* value, Place place) {
      DataObject* object = Lumarin::NarrowToType<DataObject>(value);
      DataProperty* keyProperty = object->_GetDataType()->GetProperty("key");
      LUMARIN_ASSERT(keyProperty != nullptr, "keyProp != __null", SOURCE);
      const std::string key = keyProperty->GetString(object);
      if (key.empty())
         throw Lumarin::NotInitializedException("DO link key");
      _visitor->LinkValue(place.GetField(), key);
   }

   void OpenObject(Any* value, Place place, Type::Kind kind) {
      DataObject* object = Lumarin::NarrowToType<DataObject>(value);
      if (kind == Type::KIND_FAULT)
         _visitor->BeginFault(place.GetField(), Lumarin::NarrowToType<MethodFault>(value));
      else
         _visitor->BeginDataObject(place.GetField(), value);
      const std::vector<PropertyPlan>& properties = GetPlan(object->_GetDataType());
      // All are looked at before the first is visited; of several missing ones, the last is named.
      for (auto plan = properties.rbegin(); plan != properties.rend(); ++plan)
         if (!plan->isOptional && !plan->mayBeMissing && !plan->property->IsSet(object))
            FailAsMissing(plan->property);
      _open.push_back({value, place, kind, 0, static_cast<int>(properties.size()), &properties, nullptr});
   }

   void OpenArray(Any* value, Place place, Type* type) {
      // Only the declaration knows the values of a dynamic enumeration from ints.
      Type* itemType = Lumarin::NarrowToType<ArrayType>(type)->GetItemType();
      if (itemType->GetKind() != Type::KIND_ENUM)
         itemType = Lumarin::NarrowToType<ArrayType>(value->_GetType())->GetItemType();
      _visitor->BeginArray(place.GetField(), value);
      if (itemType->GetKind() == Type::KIND_ENUM) {
         VisitEnumItems(value, place, Lumarin::NarrowToType<EnumType>(itemType));
      } else if (IsPrimitiveKind(itemType->GetKind())) {
         VisitPrimitiveItems(value, place, itemType->GetKind());
      } else {
         LUMARIN_ASSERT(itemType->GetKind() != Type::KIND_ARRAY, "kind != ARRAY", SOURCE);
         int count = Lumarin::NarrowToType<DataArrayBase>(value)->GetLength();
         _open.push_back({value, place, Type::KIND_ARRAY, 0, count, nullptr, itemType});
         return;
      }
      _visitor->EndArray(place.GetField());
   }

   void VisitPrimitiveItems(Any* value, Place place, Type::Kind kind) {
      VisitPrimitiveKind(kind, [&](auto row) {
         const auto* array = Lumarin::NarrowToType<Array<typename decltype(row)::Value>>(value);
         for (int i = 0; i < array->GetLength(); i++) {
            Field field = {place.field._field, i};
            row.Write(_visitor, &field, array->GetAt(i));
         }
      });
   }

   void VisitEnumItems(Any* value, Place place, EnumType* type) {
      try {
         Lumarin::Ref<Array<std::string>> tags;
         type->EnumArrayToStringArray(value, tags);
         for (int i = 0; i < tags->GetLength(); i++) {
            Field field = {place.field._field, i};
            _visitor->EnumValue(&field, type, tags->GetAt(i));
         }
      } catch (const Lumarin::InvalidArgumentException&) {
         throw Fault::SystemError::Exception(new Fault::SystemError(type->GetName()));
      }
   }

   // Visits the next child of the innermost container, or ends it.
   void Continue() {
      Container& container = _open.back();
      if (container.next == container.count) {
         Container ended = std::move(container);
         _open.pop_back();
         End(ended);
         return;
      }
      int index = container.next++;  // the visit may move the container
      if (container.properties != nullptr) {
         VisitProperty(static_cast<DataObject*>(container.value.Get()), (*container.properties)[index]);
         return;
      }
      Any* item = static_cast<DataArrayBase*>(container.value.Get())->GetAt(index);
      Visit(item, {{container.place.field._field, index}, false}, container.itemType);
   }

   void End(Container& container) {
      Field* field = container.place.GetField();
      if (container.kind == Type::KIND_ARRAY) {
         _visitor->EndArray(field);
      } else if (container.kind == Type::KIND_FAULT) {
         if (_flags & F_FAULT_MSG)
            VisitMessage(static_cast<MethodFault*>(container.value.Get()));
         _visitor->EndFault(field);
      } else {
         _visitor->EndDataObject(field);
      }
   }

   // The message text is no property: it goes through a field made up for it.
   void VisitMessage(MethodFault* fault) {
      static const PropertyTypeInfo info = {
         "msg", nullptr, nullptr, &gStringTypeInfo, F_OPTIONAL, "qadel.version.version0"};
      static const auto* const messageField = new Lumarin::Ref<DataField>(CreateDataField(&info));
      Field field = {*messageField, -1};
      _visitor->StringValue(&field, fault->GetMsg());
   }

   void VisitProperty(DataObject* object, const PropertyPlan& plan) {
      DataProperty* property = plan.property;
      Place place = {{property, -1}, false};
      if (plan.isOptional && !property->IsSet(object)) {
         _visitor->UnsetValue(&place.field);
         return;
      }
      if (plan.kind == Type::KIND_ENUM) {
         if (plan.isTypeVisible)
            VisitEnumProperty(object, property);
      } else if (IsPrimitiveKind(plan.kind)) {
         if (plan.isTypeVisible)
            VisitPrimitiveKind(plan.kind, [&](auto row) {
               row.Write(_visitor, &place.field, typename decltype(row)::Value(row.Get(property, object)));
            });
      } else {
         Lumarin::Ref<Any> value;
         property->GetObject(object, value);
         if (value != nullptr)
            Visit(value, place, plan.kind == Type::KIND_ARRAY ? property->GetType() : value->_GetType());
         else if (plan.isOptional)
            _visitor->UnsetValue(&place.field);
         else if (!plan.mayBeMissing)
            FailAsMissing(property);
      }
   }

   void VisitEnumProperty(DataObject* object, DataProperty* property) {
      Field field = {property, -1};
      EnumType* type = Lumarin::NarrowToType<EnumType>(property->GetType());
      std::string tag;
      try {
         tag = property->GetEnum(object);
      } catch (const Lumarin::InvalidArgumentException&) {
         throw Lumarin::NotInitializedException(type->GetName(), property->GetName());
      }
      _visitor->EnumValue(&field, type, tag);
   }

   [[noreturn]] void FailAsMissing(DataProperty* property) {
      throw Lumarin::NotInitializedException(property->GetType()->GetName(), property->GetName());
   }

   Type* GetVisibleType(Type* type) {
      if (_version == nullptr)
         return type;
      auto found = _visibleTypes.find(type);
      if (found == _visibleTypes.end())
         found = _visibleTypes.emplace(type, GetCompatibleType(type, _version)).first;
      return found->second;
   }

   const std::vector<PropertyPlan>& GetPlan(DataObjectType* type) {
      auto [plan, isNew] = _plans.try_emplace(type);
      if (isNew)
         for (DataProperty* property : type->GetProperties())
            if (_version == nullptr || property->IsVisible(_version)) {
               Type* propertyType = property->GetType();
               Type::Kind kind = propertyType->GetKind();
               bool mayBeMissing = kind == Type::KIND_ARRAY && !(_flags & F_REQUIRE_ARRAYS);
               bool isTypeVisible = IsPrimitiveKind(kind) && GetVisibleType(propertyType) != nullptr;
               plan->second.push_back({property, kind, property->IsOptional(), mayBeMissing, isTypeVisible});
            }
      return plan->second;
   }

   const Lumarin::Ref<SerializationVisitor> _visitor;
   const unsigned _flags;
   Lumarin::Ref<Version> _version;
   std::vector<Container> _open;
   // What the version makes of each type.
   boost::unordered_map<Type*, Type*> _visibleTypes;
   boost::unordered_map<DataObjectType*, std::vector<PropertyPlan>> _plans;
};

}  // namespace

void SerializeObj(Any* value, SerializationVisitor* visitor, unsigned flags) {
   VisitorSerializer(visitor, flags).Serialize(value, ROOT);
}

void SerializeDataField(DataField* field, Any* value, SerializationVisitor* visitor, unsigned flags) {
   VisitorSerializer(visitor, flags).Serialize(value, {{field, -1}, false});
}

}  // namespace Tavor
