#pragma once

#include <atomic>

#include <tavor/field.h>

namespace Tavor {

// A field that is described by a static record: a property, a parameter or a result.
class DataFieldImpl : public virtual DataField, public Lumarin::ObjectImpl {
public:
   explicit DataFieldImpl(const PropertyTypeInfo* info);
   explicit DataFieldImpl(const ParamTypeInfo* info);

   Type* GetType() override {
      Type* type = _type.load(std::memory_order_acquire);
      return type != nullptr ? type : FindType();
   }
   const std::string& GetName() override { return _name; }
   const std::string& GetWsdlName() override { return _name; }
   const std::string& GetPrivilegeId() override { return _privilegeId; }
   bool IsOptional() override { return HasFlag(F_OPTIONAL); }
   const std::string& GetMsgIdFormat() override { return _msgIdFormat; }
   bool IsPrimitive() override;
   bool IsReadOnly() override { return HasFlag(F_READONLY); }
   bool IsLink() override { return HasFlag(F_LINK); }
   bool IsStringLink() override { return HasFlag(F_STRING_LINK); }
   Type* GetStringLinkType() override;
   bool IsLinkable() override { return HasFlag(F_LINKABLE); }
   bool IsArray() override { return HasFlag(F_ARRAY); }
   bool IsList() override { return HasFlag(F_LIST); }
   bool IsSet() override { return HasFlag(F_SET); }
   bool IsMap() override { return HasFlag(F_MAP); }
   Version* GetVersion() override { return _version; }
   bool IsVisible(Version* version) override;
   bool IsSecret() override { return HasFlag(F_SECRET); }

private:
   DataFieldImpl(const char* name, const char* privilegeId, const char* msgIdFormat, const TypeInfo* type,
                 int flags, const char* version);

   bool HasFlag(FieldFlag flag) const { return (_flags & flag) != 0; }
   Type* FindType();

   const std::string _name;
   const std::string _privilegeId;
   const std::string _msgIdFormat;
   const TypeInfo* const _typeInfo;  // null only for the result of a method that returns nothing
   const int _flags;
   Version* const _version;
   // Both are found when first asked for. They differ for a string link, whose values are texts.
   std::atomic<Type*> _declaredType{nullptr};
   std::atomic<Type*> _type{nullptr};  // is set last
};

}  // namespace Tavor
