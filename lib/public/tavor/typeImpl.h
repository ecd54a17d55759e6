#pragma once

// What all type descriptors have in common. Generated enumerations derive from it; hosts have no other use
// for it.

#include <atomic>
#include <string>

#include <tavor/typeInfo.h>

namespace TAVOR_PUBLIC Tavor {

class TypeImpl : public virtual Type {
public:
   explicit TypeImpl(const TypeInfo* info);
   TypeImpl(const std::string& name, const std::string& wsdlName, Kind kind, Version* version);
   virtual ~TypeImpl();

   // Types are not counted.
   void IncRef() const override;
   void DecRef() const override;
   int GetRefCount() const override;
   std::string ToString() const override;  // the name

   const std::string& GetName() override;
   const std::string& GetWsdlName() override;
   Kind GetKind() override;
   ArrayType* GetArrayType() override;
   Version* GetVersion() override;
   bool IsVisible(Version* version) override;
   Type* GetBaseType() override;

private:
   const std::string _name;
   const std::string _wsdlName;
   const Kind _kind;
   std::atomic<ArrayType*> _arrayType;  // made when first asked for
   Version* const _version;
};

}  // namespace Tavor
