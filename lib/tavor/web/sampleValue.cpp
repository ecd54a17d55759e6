// Made-up values, which show a person what a parameter is made of.

#include <tavor/debugBrowseAdapter.h>

#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

using Lumarin::NarrowToType;
using Lumarin::Ref;

const int MAX_DEPTH = 10;
const int MAX_DEPTH_OF_OPTIONALS = 3;

template<class T>
T GetPrimitiveSample(bool isItem) {
   if constexpr (std::is_same_v<T, std::string>)
      return isItem ? "string" : "";
   else if constexpr (std::is_same_v<T, Uri>)
      return Uri("http://www.example.com/firmware");
   else if constexpr (std::is_same_v<T, Binary>)
      return {0xDE, 0xAD, 0xC0, 0xDE};
   else if constexpr (std::is_same_v<T, TypeName>)
      return isItem ? "TypeName" : "Type Name";
   else if constexpr (std::is_same_v<T, MethodName>)
      return isItem ? "MethodName" : "Method Name";
   else if constexpr (std::is_same_v<T, PropertyPath>)
      return PropertyPath(isItem ? "Property.Path" : "Property Path");
   else
      return T();  // false, 0, or the start of 1970
}

// The target of a link would have to stand elsewhere in the value, under a key that isn't empty.
bool IsLeftOut(DataProperty* property, int depth) {
   const std::string& name = property->GetName();
   return property->IsOptional() && (depth > MAX_DEPTH_OF_OPTIONALS || name == "dynamicProperty" ||
                                     name == "dynamicType" || property->IsLink());
}

Ref<Any> CreateSampleObject(DataObjectType* type, int depth) {
   Ref<Any> object;
   type->CreateInstance(object);
   for (DataProperty* property : type->GetProperties()) {
      Ref<Any> value;
      if (!IsLeftOut(property, depth))
         CreateSampleAny(property->GetType(), depth + 1, value);
      if (value != nullptr)
         property->SetAny(NarrowToType<DataObject>(object), value);
   }
   return object;
}

Ref<Any> CreateSampleArray(ArrayType* type, int depth) {
   Type* itemType = type->GetItemType();
   const Type::Kind kind = itemType->GetKind();
   Ref<Any> array;
   if (kind == Type::KIND_ENUM) {
      EnumType* enumType = NarrowToType<EnumType>(itemType);
      enumType->StringArrayToEnumArray(Ref<Array<std::string>>(new Array<std::string>{enumType->GetTag(0)}),
                                       array);
   } else if (IsPrimitiveKind(kind)) {
      VisitPrimitiveKind(kind, [&](auto row) {
         typedef typename decltype(row)::Value T;
         array = new Array<T>({GetPrimitiveSample<T>(true)});
      });
   } else if (kind != Type::KIND_ARRAY) {
      const bool isObject = kind == Type::KIND_DATA_OBJECT || kind == Type::KIND_FAULT;
      Ref<Any> item;
      CreateSampleAny(itemType, isObject ? depth + 1 : depth, item);
      if (item != nullptr) {
         type->CreateInstance(array);
         NarrowToType<DataArrayBase>(array)->CheckedAppend(item);
      }
   }
   return array;
}

}  // namespace

void CreateSampleAny(Type* type, int depth, Ref<Any>& result) {
   result = nullptr;
   if (depth > MAX_DEPTH)
      return;
   switch (const Type::Kind kind = type->GetKind()) {
      case Type::KIND_ANY: result = new Primitive<std::string>("TYPE::ANY"); break;
      case Type::KIND_ENUM: {
         EnumType* enumType = NarrowToType<EnumType>(type);
         enumType->StringToEnum(enumType->GetTag(0), result);
         break;
      }
      case Type::KIND_DATA_OBJECT:
      case Type::KIND_FAULT: result = CreateSampleObject(NarrowToType<DataObjectType>(type), depth); break;
      case Type::KIND_MANAGED_OBJECT:
         result = new MoRef(NarrowToType<ManagedObjectType>(type), "MOID", std::string("Server GUID"));
         break;
      case Type::KIND_ARRAY: result = CreateSampleArray(NarrowToType<ArrayType>(type), depth); break;
      default:
         VisitPrimitiveKind(kind, [&](auto row) {
            typedef typename decltype(row)::Value T;
            result = new Primitive<T>(GetPrimitiveSample<T>(false));
         });
   }
}

}  // namespace Tavor
