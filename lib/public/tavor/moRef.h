#pragma once

// A reference to a managed object: its type and its id. It never changes.
//
// Two references are equal when their ids are, whatever their types and servers.

#include <string>

#include <tavor/any.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedObjectType;

class MoRef : public Any {
public:
   MoRef(ManagedObjectType* type, const std::string& id);
   MoRef(ManagedObjectType* type, const std::string& id, const Lumarin::Optional<std::string>& serverGuid);

   // The type of the object referred to.
   ManagedObjectType* GetMoType() const { return _type; }
   const std::string& GetId() const { return _id; }
   // The server that holds the object, where that is told.
   const Lumarin::Optional<std::string>& GetServerGuid() const { return _serverGuid; }

   Type* _GetType() const override;
   unsigned _GetSize(SizeFn sizeFn) const override;
   Any* _Clone() const override;
   bool _IsEqual(Any* other, bool partial) const override;
   void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const override;
   std::string ToString() const override;  // "type name:id"

private:
   ManagedObjectType* const _type;
   const std::string _id;
   const Lumarin::Optional<std::string> _serverGuid;
};

// References that stand for the same object are one key, in containers too.
bool operator==(const Lumarin::Ref<MoRef>& a, const Lumarin::Ref<MoRef>& b);
bool operator!=(const Lumarin::Ref<MoRef>& a, const Lumarin::Ref<MoRef>& b);
std::size_t hash_value(const Lumarin::Ref<MoRef>& ref);

}  // namespace Tavor
