/*
 * Holds the table of types that the compiler knows without reading a definition, and hands out
 * pointers to them. Make fills one row. GetBuiltInTypes builds the table on its first call and
 * returns the same list from then on, in the order of the rows. The pointers are not const, so a
 * change made through one is seen by all who use the list.
 */
#include "builtin.h"

namespace Qadel {
namespace {

// The record is C++ source text and not a pointer, which is why void passes the word "nullptr".
// Fields that are not set here keep their defaults.
Type Make(Type::Kind kind, const char* name, const char* wireName, const char* cppName, const char* record,
          int version) {
   Type type;
   type.kind = kind;
   type.name = name;
   type.wireName = wireName;
   type.cppName = cppName;
   type.record = record;
   // A version of 2 gives "qadel.version.version2". Only the name is set.
   type.since.name = "qadel.version.version" + std::to_string(version);
   return type;
}

}  // namespace

const std::vector<Type*>& GetBuiltInTypes() {
   // The array never grows or moves, so the addresses taken below stay good.
   static Type types[] = {
      Make(Type::VOID, "void", "", "void", "nullptr", 0),
      Make(Type::ANY, "any", "anyType", "Tavor::Any", "Tavor::gAnyTypeInfo", 0),
      Make(Type::VALUE, "boolean", "boolean", "bool", "Tavor::gBoolTypeInfo", 0),
      Make(Type::VALUE, "byte", "byte", "signed char", "Tavor::gByteTypeInfo", 0),
      Make(Type::VALUE, "short", "short", "short", "Tavor::gShortTypeInfo", 0),
      Make(Type::VALUE, "int", "int", "int", "Tavor::gIntTypeInfo", 0),
      Make(Type::VALUE, "long", "long", "long long", "Tavor::gLongTypeInfo", 0),
      Make(Type::VALUE, "float", "float", "float", "Tavor::gFloatTypeInfo", 0),
      Make(Type::VALUE, "double", "double", "double", "Tavor::gDoubleTypeInfo", 0),
      Make(Type::VALUE, "string", "string", "std::string", "Tavor::gStringTypeInfo", 0),
      Make(Type::VALUE, "qadel.DateTime", "dateTime", "Lumarin::System::DateTime", "Tavor::gDateTimeTypeInfo",
           0),
      Make(Type::VALUE, "qadel.URI", "anyURI", "Tavor::Uri", "Tavor::gUriTypeInfo", 2),
      Make(Type::VALUE, "qadel.Binary", "base64Binary", "Tavor::Binary", "Tavor::gBinaryTypeInfo", 2),
      Make(Type::VALUE, "qadel.TypeName", "string", "Tavor::TypeName", "Tavor::gTypeNameTypeInfo", 0),
      Make(Type::VALUE, "qadel.MethodName", "string", "Tavor::MethodName", "Tavor::gMethodNameTypeInfo", 0),
      Make(Type::VALUE, "qadel.PropertyPath", "string", "Tavor::PropertyPath", "Tavor::gPropertyPathTypeInfo",
           0),
      Make(Type::DATA, "qadel.DataObject", "DataObject", "Tavor::DataObject",
           "Tavor::gQadelDataObjectTypeInfo", 0),
      Make(Type::FAULT, "qadel.MethodFault", "MethodFault", "Tavor::MethodFault",
           "Tavor::gQadelMethodFaultTypeInfo", 0),
      Make(Type::FAULT, "qadel.RuntimeFault", "RuntimeFault", "Tavor::RuntimeFault",
           "Tavor::gQadelRuntimeFaultTypeInfo", 0),
      Make(Type::MANAGED, "qadel.ManagedObject", "ManagedObject", "Tavor::ManagedObject",
           "Tavor::gQadelManagedObjectTypeInfo", 0),
   };
   // Runs once. The lambda needs no capture, because the array is static.
   static const std::vector<Type*> list = [] {
      std::vector<Type*> pointers;
      for (Type& type : types)
         pointers.push_back(&type);
      return pointers;
   }();
   return list;
}

}  // namespace Qadel
