// The types that no catalogue describes, because all catalogues rest on them.

#include <lumarin/exception.h>

#include <tavor/array.h>
#include <tavor/fault.h>
#include <tavor/managedType.h>
#include <tavor/typeImpl.h>

namespace Tavor {

#define VERSION0 "qadel.version.version0"
#define VERSION1 "qadel.version.version1"
#define VERSION2 "qadel.version.version2"

const TypeInfo gAnyTypeInfo = {Type::KIND_ANY, "anyType", "anyType", VERSION0};
const TypeInfo gBoolTypeInfo = {Type::KIND_BOOLEAN, "boolean", "boolean", VERSION0};
const TypeInfo gByteTypeInfo = {Type::KIND_BYTE, "byte", "byte", VERSION0};
const TypeInfo gShortTypeInfo = {Type::KIND_SHORT, "short", "short", VERSION0};
const TypeInfo gIntTypeInfo = {Type::KIND_INT, "int", "int", VERSION0};
const TypeInfo gLongTypeInfo = {Type::KIND_LONG, "long", "long", VERSION0};
const TypeInfo gFloatTypeInfo = {Type::KIND_FLOAT, "float", "float", VERSION0};
const TypeInfo gDoubleTypeInfo = {Type::KIND_DOUBLE, "double", "double", VERSION0};
const TypeInfo gStringTypeInfo = {Type::KIND_STRING, "string", "string", VERSION0};
const TypeInfo gDateTimeTypeInfo = {Type::KIND_DATE_TIME, "qadel.DateTime", "dateTime", VERSION0};
const TypeInfo gUriTypeInfo = {Type::KIND_URI, "qadel.URI", "anyURI", VERSION2};
const TypeInfo gBinaryTypeInfo = {Type::KIND_BINARY, "qadel.Binary", "base64Binary", VERSION2};
const TypeInfo gTypeNameTypeInfo = {Type::KIND_TYPE_NAME, "qadel.TypeName", "string", VERSION0};
const TypeInfo gMethodNameTypeInfo = {Type::KIND_METHOD_NAME, "qadel.MethodName", "string", VERSION0};
const TypeInfo gPropertyPathTypeInfo = {Type::KIND_PROPERTY_PATH, "qadel.PropertyPath", "string", VERSION0};
const TypeInfo gQadelManagedObjectTypeInfo = {Type::KIND_MANAGED_OBJECT, "qadel.ManagedObject",
                                              "ManagedObject", VERSION0};
const TypeInfo gMoRefTypeInfo = {Type::KIND_MANAGED_OBJECT, "ManagedObjectReference",
                                 "ManagedObjectReference", VERSION0};
const TypeInfo gQadelDataObjectTypeInfo = {Type::KIND_DATA_OBJECT, "qadel.DataObject", "DataObject",
                                           VERSION0};
const TypeInfo gQadelMethodFaultTypeInfo = {Type::KIND_FAULT, "qadel.MethodFault", "MethodFault", VERSION0};
const TypeInfo gQadelRuntimeFaultTypeInfo = {Type::KIND_FAULT, "qadel.RuntimeFault", "RuntimeFault",
                                             VERSION0};

namespace {

const PropertyTypeInfo NO_PROPERTIES[] = {{nullptr, nullptr, nullptr, nullptr, -1, VERSION0}};
const MethodTypeInfo NO_METHODS[] = {{}};

template<class T>
DataArrayBase* CreateArray() {
   return new DataArray<T>();
}

template<class T>
DataObject* Create() {
   return new T();
}

const DataTypeInfo DATA_OBJECT_INFO = {
   &gQadelDataObjectTypeInfo, nullptr, NO_PROPERTIES, nullptr, nullptr, nullptr, nullptr, nullptr,
   &CreateArray<DataObject>};

const ManagedTypeInfo MANAGED_OBJECT_INFO = {
   &gQadelManagedObjectTypeInfo, nullptr, NO_PROPERTIES, NO_METHODS, nullptr, nullptr, nullptr};

enum FaultField { FAULT_CAUSE, FAULT_MESSAGE };

const PropertyTypeInfo FAULT_PROPERTIES[] = {
   {"faultCause", nullptr, nullptr, &gQadelMethodFaultTypeInfo, F_OPTIONAL, VERSION1},
   {"faultMessage", nullptr, nullptr, &gQadelLocalizableMessageTypeInfo, F_ARRAY | F_OPTIONAL, VERSION1},
   {nullptr, nullptr, nullptr, nullptr, -1, VERSION0}};

void GetFaultField(DataObject* object, int index, void* out) {
   const MethodFault* fault = Lumarin::NarrowToType<MethodFault>(object);
   Lumarin::Ref<Any>& value = *static_cast<Lumarin::Ref<Any>*>(out);
   switch (index) {
      case FAULT_CAUSE: value = fault->GetFaultCause(); return;
      case FAULT_MESSAGE: value = fault->GetFaultMessage(); return;
      default: Lumarin::PanicNotReached("lib/tavor/types/builtinTypes", __LINE__);
   }
}

void SetFaultField(DataObject* object, int index, void* in) {
   MethodFault* fault = Lumarin::NarrowToType<MethodFault>(object);
   Any* value = *static_cast<Any**>(in);
   switch (index) {
      case FAULT_CAUSE: fault->SetFaultCause(Lumarin::NarrowToType<MethodFault>(value)); return;
      case FAULT_MESSAGE:
         fault->SetFaultMessage(Lumarin::NarrowToType<DataArray<LocalizableMessage>>(value));
         return;
      default: Lumarin::PanicNotReached("lib/tavor/types/builtinTypes", __LINE__);
   }
}

bool IsFaultFieldSet(DataObject* object, int index) {
   const MethodFault* fault = Lumarin::NarrowToType<MethodFault>(object);
   switch (index) {
      case FAULT_CAUSE: return fault->GetFaultCause() != nullptr;
      case FAULT_MESSAGE: return !fault->GetFaultMessage()->IsEmpty();
      default: Lumarin::PanicNotReached("lib/tavor/types/builtinTypes", __LINE__);
   }
}

void UnsetFaultField(DataObject* object, int index) {
   Any* none = nullptr;
   SetFaultField(object, index, &none);
}

const DataTypeInfo METHOD_FAULT_INFO = {&gQadelMethodFaultTypeInfo,
                                        &gQadelDynamicDataTypeInfo,
                                        FAULT_PROPERTIES,
                                        &GetFaultField,
                                        &SetFaultField,
                                        &IsFaultFieldSet,
                                        &UnsetFaultField,
                                        &Create<MethodFault>,
                                        &CreateArray<MethodFault>};

const DataTypeInfo RUNTIME_FAULT_INFO = {
   &gQadelRuntimeFaultTypeInfo, &gQadelMethodFaultTypeInfo, NO_PROPERTIES, nullptr, nullptr, nullptr, nullptr,
   &Create<RuntimeFault>,       &CreateArray<RuntimeFault>};

template<class T>
Type* CreateType() {
   return new TypeImpl(GetTypeInfo<T>());
}

template<>
Type* CreateType<DataObject>() {
   return CreateDataObjectType(&DATA_OBJECT_INFO);
}

template<>
Type* CreateType<MethodFault>() {
   return CreateDataObjectType(&METHOD_FAULT_INFO);
}

template<>
Type* CreateType<RuntimeFault>() {
   return CreateDataObjectType(&RUNTIME_FAULT_INFO);
}

template<>
Type* CreateType<ManagedObject>() {
   return CreateManagedObjectType(&MANAGED_OBJECT_INFO);
}

}  // namespace

#define TAVOR_DEFINE_BUILTIN_TYPE(T, record)     \
   template<>                                    \
   Type* GetType<T>() {                          \
      static Type* const type = CreateType<T>(); \
      return type;                               \
   }
TAVOR_BUILTIN_TYPES(TAVOR_DEFINE_BUILTIN_TYPE)
#undef TAVOR_DEFINE_BUILTIN_TYPE

template<>
Type* GetType<char>() {
   return GetType<signed char>();
}

}  // namespace Tavor
