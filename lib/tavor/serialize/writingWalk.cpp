// The writing walk. It keeps its own stack, so that the depth of a value costs no call frames.

#include <tavor/serialize.h>

#include <forward_list>
#include <vector>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <boost/unordered/unordered_flat_map.hpp>

#include <qadel/core/faults.h>
#include <tavor/knownCast.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "tavor/types/kinds.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/serialize/writingWalk";

// Where a value sits. The root value of a walk without a field sits nowhere: visitors get a null field for
// it.
struct Place {
   Field field;
   bool isRoot;

   Field* GetField() { return isRoot ? nullptr : &field; }
   bool IsLink() const { return field._field != nullptr && field._field->IsLink(); }
   const std::string& GetName() const {
      static const std::string nameless;
      return field._field == nullptr ? nameless : field._field->GetName();
   }
};

const Place ROOT = {{nullptr, -1}, true};

// A property as the walk needs it, looked up once for all objects of a type.
struct PropertyPlan {
   DataProperty* property;
   DataField* field;  // the same
   Type::Kind kind;
   bool isOptional;
   bool mayBeMissing;   // a required array that is left out when it has no value
   bool isTypeVisible;  // to the version; for primitives only, the others depend on the value
};

// And a type, for all its values.
struct TypePlan {
   Type* type;
   Type* visible;               // the type itself or its nearest base that the version knows; null for none
   Type::Kind kind;             // of that
   bool hasProperties = false;  // they are looked up with the first object
   std::vector<PropertyPlan> properties = {};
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
         Visit(value, place, GetPlan(value->_GetType()));
      else if (_version == nullptr || field->IsVisible(_version))
         Visit(value, place, GetPlan(field->GetType()));
      if (!_open.empty())
         _open.front().holder = value;  // perhaps the only reference
      while (!_open.empty())
         Continue();
      _visitor->End(place.GetField());
   }

private:
   // A data object, fault or array whose end is due after its remaining children.
   struct Container {
      Container(Any* value, const Place& place, Type::Kind kind, int count)
         : value(value), place(place), kind(kind), count(count) {}

      Any* value;
      Lumarin::Ref<Any> holder;  // null for an item, which its array holds
      Place place;
      Type::Kind kind;
      int count;
      int next = 0;
      const PropertyPlan* properties = nullptr;  // of a data object or fault
      TypePlan* itemType = nullptr;              // of an array
   };

   void Visit(Any* value, Place& place, TypePlan& declared) {
      if (value == nullptr) {
         _visitor->UnsetValue(place.GetField());
         return;
      }
      TypePlan& plan = declared.kind == Type::KIND_ANY ? GetPlan(value->_GetType()) : declared;
      Type* type = plan.visible;
      if (type == nullptr)
         return;
      switch (plan.kind) {
         case Type::KIND_ENUM: VisitEnum(value, place, KnownNarrow<EnumType>(type)); break;
         case Type::KIND_DATA_OBJECT:
            if (place.IsLink())
               VisitLink(value, place);
            else
               OpenObject(value, place, plan);
            break;
         case Type::KIND_FAULT: OpenObject(value, place, plan); break;
         case Type::KIND_MANAGED_OBJECT:
            _visitor->MoRefValue(place.GetField(), Lumarin::NarrowToType<MoRef>(value));
            break;
         case Type::KIND_ARRAY: OpenArray(value, place, type); break;
         default:
            VisitPrimitiveKind(plan.kind, [&](auto row) {
               typedef typename decltype(row)::Value T;
               row.Write(_visitor, place.GetField(), Lumarin::NarrowToType<Primitive<T>>(value)->GetValue());
            });
      }
   }

   void VisitEnum(Any* value, Place& place, EnumType* type) {
      const std::string* tag;
      try {
         tag = &type->EnumToString(value);
      } catch (const Lumarin::InvalidArgumentException&) {
         throw Lumarin::NotInitializedException(type->GetName(), place.GetName());
      }
      _visitor->EnumValue(place.GetField(), type, *tag);
   }

   void VisitLink(Any* value, Place& place) {
      DataObject* object = Lumarin::NarrowToType<DataObject>(value);
      DataProperty* keyProperty = object->_GetDataType()->GetProperty("key");
      LUMARIN_ASSERT(keyProperty != nullptr, "keyProp != __null", SOURCE);
      const std::string key = keyProperty->GetString(object);
      if (key.empty())
         throw Lumarin::NotInitializedException("DO link key");
      _visitor->LinkValue(place.GetField(), key);
   }

   void OpenObject(Any* value, Place& place, TypePlan& declared) {
      Type* type = value->_GetType();
      const std::vector<PropertyPlan>& properties =
         GetProperties(type == declared.type ? declared : GetPlan(type), value);
      if (declared.kind == Type::KIND_FAULT)
         _visitor->BeginFault(place.GetField(), Lumarin::NarrowToType<MethodFault>(value));
      else
         _visitor->BeginDataObject(place.GetField(), value);
      // All are looked at before the first is visited; of several missing ones, the last is named.
      for (auto plan = properties.rbegin(); plan != properties.rend(); ++plan)
         if (!plan->isOptional && !plan->mayBeMissing &&
             !plan->property->IsSet(static_cast<DataObject*>(value)))
            FailAsMissing(plan->property);
      Open(value, place, declared.kind, static_cast<int>(properties.size())).properties = properties.data();
   }

   // A value that holds itself would be opened again and again, for ever. That shows soon: it then also
   // stands halfway down the stack.
   Container& Open(Any* value, const Place& place, Type::Kind kind, int count) {
      if (!_open.empty() && _open[_open.size() / 2].value == value && !place.IsLink())
         throw Lumarin::InvalidArgumentException("a value of type " + value->_GetType()->GetName() +
                                                 " holds itself");
      return _open.emplace_back(value, place, kind, count);
   }

   void OpenArray(Any* value, Place& place, Type* type) {
      // Only the declaration knows the values of a dynamic enumeration from ints.
      Type* itemType = KnownNarrow<ArrayType>(type)->GetItemType();
      if (itemType->GetKind() != Type::KIND_ENUM)
         itemType = KnownNarrow<ArrayType>(value->_GetType())->GetItemType();
      _visitor->BeginArray(place.GetField(), value);
      if (itemType->GetKind() == Type::KIND_ENUM) {
         VisitEnumItems(value, place, KnownNarrow<EnumType>(itemType));
      } else if (IsPrimitiveKind(itemType->GetKind())) {
         VisitPrimitiveItems(value, place, itemType->GetKind());
      } else {
         LUMARIN_ASSERT(itemType->GetKind() != Type::KIND_ARRAY, "kind != ARRAY", SOURCE);
         int count = Lumarin::NarrowToType<DataArrayBase>(value)->GetLength();
         Open(value, place, Type::KIND_ARRAY, count).itemType = &GetPlan(itemType);
         return;
      }
      _visitor->EndArray(place.GetField());
   }

   void VisitPrimitiveItems(Any* value, Place& place, Type::Kind kind) {
      VisitPrimitiveKind(kind, [&](auto row) {
         const auto* array = Lumarin::NarrowToType<Array<typename decltype(row)::Value>>(value);
         for (int i = 0; i < array->GetLength(); i++) {
            Field field = {place.field._field, i};
            row.Write(_visitor, &field, array->GetAt(i));
         }
      });
   }

   void VisitEnumItems(Any* value, Place& place, EnumType* type) {
      try {
         Lumarin::Ref<Array<std::string>> tags;
         type->EnumArrayToStringArray(value, tags);
         for (int i = 0; i < tags->GetLength(); i++) {
            Field field = {place.field._field, i};
            _visitor->EnumValue(&field, type, tags->GetAt(i));
         }
      } catch (const Lumarin::InvalidArgumentException&) {
         ThrowSystemError(type->GetName());
      }
   }

   // Visits the children of the innermost container until one of them is opened, or ends it.
   void Continue() {
      const std::size_t depth = _open.size();
      Container& container = _open.back();  // opening another may move it
      while (container.next < container.count) {
         const int index = container.next++;
         if (container.kind == Type::KIND_ARRAY) {
            Place place = {{container.place.field._field, index}, false};
            Visit(static_cast<DataArrayBase*>(container.value)->GetAt(index), place, *container.itemType);
         } else {
            VisitProperty(static_cast<DataObject*>(container.value), container.properties[index]);
         }
         if (_open.size() > depth)
            return;
      }
      End(container);
      _open.pop_back();
   }

   void End(Container& container) {
      Field* field = container.place.GetField();
      if (container.kind == Type::KIND_ARRAY) {
         _visitor->EndArray(field);
      } else if (container.kind == Type::KIND_FAULT) {
         if (_flags & F_FAULT_MSG)
            VisitMessage(static_cast<MethodFault*>(container.value));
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
      Place place = {{plan.field, -1}, false};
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
         VisitObjectProperty(object, plan, place);
      }
   }

   void VisitObjectProperty(DataObject* object, const PropertyPlan& plan, Place& place) {
      Lumarin::Ref<Any> value;
      plan.property->GetObject(object, value);
      if (value != nullptr) {
         const std::size_t depth = _open.size();
         Visit(value, place,
               GetPlan(plan.kind == Type::KIND_ARRAY ? plan.field->GetType() : value->_GetType()));
         if (_open.size() > depth)
            _open.back().holder = std::move(value);
      } else if (plan.isOptional) {
         _visitor->UnsetValue(&place.field);
      } else if (!plan.mayBeMissing) {
         FailAsMissing(plan.property);
      }
   }

   void VisitEnumProperty(DataObject* object, DataProperty* property) {
      Field field = {property, -1};
      EnumType* type = KnownNarrow<EnumType>(property->GetType());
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

   TypePlan& GetPlan(Type* type) {
      const auto found = _plansByType.find(type);
      if (found != _plansByType.end())
         return *found->second;
      Type* visible = GetCompatibleType(type, _version);
      _plans.push_front({type, visible, (visible == nullptr ? type : visible)->GetKind()});
      return *_plansByType.emplace(type, &_plans.front()).first->second;
   }

   // Throws for a value that is no data object. Asking the first of its type is enough.
   const std::vector<PropertyPlan>& GetProperties(TypePlan& plan, Any* value) {
      if (plan.hasProperties)
         return plan.properties;
      const auto& properties = Lumarin::NarrowToType<DataObject>(value)->_GetDataType()->GetProperties();
      plan.properties.reserve(properties.size());
      for (DataProperty* property : properties) {
         if (_version != nullptr && !property->IsVisible(_version))
            continue;
         Type* type = property->GetType();
         const Type::Kind kind = type->GetKind();
         const bool mayBeMissing = kind == Type::KIND_ARRAY && !(_flags & F_REQUIRE_ARRAYS);
         const bool isTypeVisible = IsPrimitiveKind(kind) && GetCompatibleType(type, _version) != nullptr;
         plan.properties.push_back(
            {property, property, kind, property->IsOptional(), mayBeMissing, isTypeVisible});
      }
      plan.hasProperties = true;
      return plan.properties;
   }

   const Lumarin::Ref<SerializationVisitor> _visitor;
   const unsigned _flags;
   Lumarin::Ref<Version> _version;
   std::vector<Container> _open;
   std::forward_list<TypePlan> _plans;
   boost::unordered_flat_map<Type*, TypePlan*> _plansByType;
};

}  // namespace

void SerializeObj(Any* value, SerializationVisitor* visitor, unsigned flags) {
   VisitorSerializer(visitor, flags).Serialize(value, ROOT);
}

void SerializeDataField(DataField* field, Any* value, SerializationVisitor* visitor, unsigned flags) {
   VisitorSerializer(visitor, flags).Serialize(value, {{field, -1}, false});
}

}  // namespace Tavor
