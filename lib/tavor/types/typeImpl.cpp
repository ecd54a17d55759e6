/*
 * Gives types their common part: names, kind, version and the array type that belongs to each. An
 * array type is made when first asked for, is owned by its item type and makes array instances to
 * suit the item's kind. Types ignore reference counting, so whoever creates one decides how long
 * it lives. Visibility by version is decided here too, with a walk up the base types to find one
 * that a version knows.
 */
#include <tavor/typeImpl.h>

#include <lumarin/exception.h>

#include <tavor/array.h>
#include <tavor/version.h>

#include "kinds.h"

namespace Tavor {

const char* const sWsdlArrayPrefix = "ArrayOf";
// Must match the length of the prefix above.
const int sWsdlArrayPrefixLen = 7;

namespace {

class ArrayTypeImpl : public virtual ArrayType, public TypeImpl {
public:
   // An item type with the WSDL name "string" gives "ArrayOfString". The version is the item's, so
   // both are visible to the same versions.
   explicit ArrayTypeImpl(Type* itemType)
      : TypeImpl(itemType->GetName() + sArraySuffix,
                 sWsdlArrayPrefix + CapitalizeSymbol(itemType->GetWsdlName()), KIND_ARRAY,
                 itemType->GetVersion()),
        _itemType(itemType) {}

   Type* GetItemType() override { return _itemType; }
   void CreateInstance(Lumarin::Ref<Any>& out) override;

private:
   Type* const _itemType;
};

void ArrayTypeImpl::CreateInstance(Lumarin::Ref<Any>& out) {
   const Kind kind = _itemType->GetKind();
   switch (kind) {
      case KIND_ANY: out = new DataArray<Any>(); return;
      case KIND_ENUM: Lumarin::NarrowToType<EnumType>(_itemType)->CreateArrayInstance(out); return;
      case KIND_DATA_OBJECT:
      case KIND_FAULT: {
         Lumarin::Ref<DataArrayBase> array;
         Lumarin::NarrowToType<DataObjectType>(_itemType)->CreateArrayInstance(array);
         out = array;
         return;
      }
      // Arrays of managed objects hold references to them, not the objects.
      case KIND_MANAGED_OBJECT: out = new DataArray<MoRef>(); return;
      // An array type has an array type of its own, but no instance of that can be made.
      case KIND_ARRAY: throw Lumarin::NotSupportedException();
      default:
         VisitPrimitiveKind(kind, [&out](auto row) { out = new Array<typename decltype(row)::Value>(); });
   }
}

}  // namespace

TypeImpl::TypeImpl(const TypeInfo* info)
   : TypeImpl(info->name, info->wsdlName, info->kind, GetVersionMap()->GetVersion(info->version)) {}

TypeImpl::TypeImpl(const std::string& name, const std::string& wsdlName, Kind kind, Version* version)
   : _name(name), _wsdlName(wsdlName), _kind(kind), _arrayType(nullptr), _version(version) {}

TypeImpl::~TypeImpl() {
   // A static_cast can't go down from a virtual base, hence the dynamic one. Null is fine for both
   // the cast and delete.
   delete dynamic_cast<ArrayTypeImpl*>(_arrayType.load());
}

// A Ref to a type neither keeps it alive nor deletes it.
void TypeImpl::IncRef() const {}

void TypeImpl::DecRef() const {}

int TypeImpl::GetRefCount() const {
   return 1;
}

std::string TypeImpl::ToString() const {
   return _name;
}

const std::string& TypeImpl::GetName() {
   return _name;
}

const std::string& TypeImpl::GetWsdlName() {
   return _wsdlName;
}

Type::Kind TypeImpl::GetKind() {
   return _kind;
}

ArrayType* TypeImpl::GetArrayType() {
   if (ArrayType* arrayType = _arrayType.load(std::memory_order_acquire))
      return arrayType;
   auto made = new ArrayTypeImpl(this);
   ArrayType* installed = nullptr;
   // Threads may race to here. One pointer wins and stays until the destructor; a loser gets it in
   // `installed` and deletes its own, so all callers see the same array type.
   if (_arrayType.compare_exchange_strong(installed, made))
      return made;
   delete made;
   return installed;
}

Version* TypeImpl::GetVersion() {
   return _version;
}

bool TypeImpl::IsVisible(Version* version) {
   // Without a version everything is visible.
   return version == nullptr || version->IsCompatible(_version);
}

Type* TypeImpl::GetBaseType() {
   return nullptr;
}

Type* GetCompatibleType(Type* type, Version* version) {
   // Ends with null if neither the type nor a base of it is visible.
   while (type != nullptr && !type->IsVisible(version))
      type = type->GetBaseType();
   return type;
}

std::string CapitalizeSymbol(const std::string& symbol) {
   std::string capitalized = symbol;
   // Reading [0] of an empty string is allowed and gives a zero character, which stays as it is.
   if (capitalized[0] >= 'a' && capitalized[0] <= 'z')  // whatever the host's locale is
      capitalized[0] += 'A' - 'a';
   return capitalized;
}

}  // namespace Tavor
