#pragma once

// Values as texts in the nodes of a Dorn tree: references as "type name:id", all else in the form of
// configSerialize.h, which names its own type. Both adapters write and read with it.
//
// A wire is a context of its own; make one for each operation. Paths may be relative to its current path.
// Errors of the database are thrown as `DornError`. What is read may come from a stranger.

#include <string>

#include <dorn/dorn_context.h>
#include <lumarin/dorn_svc.h>

#include <tavor/fault.h>
#include <tavor/field.h>
#include <tavor/moRef.h>

namespace Tavor {

class DornWire : public DornContext {
public:
   explicit DornWire(Lumarin::Dorn::DornSvc* svc) : DornContext(svc->GetDb()) {}

   // Null is an unset node. Reading throws the fault `InvalidRequest` for a text without ":", and
   // `InvalidType` when it names no managed type.
   void PutMoRef(const std::string& path, Any* value);
   void GetMoRef(const std::string& path, Lumarin::Ref<MoRef>& out);

   // The value has the type that the text names, whatever `type` is, and may be null.
   void PutField(const std::string& path, Type* type, Any* value);
   void GetField(const std::string& path, Type* type, Lumarin::Ref<Any>& out);

   // Whether there is anything to write or read; an empty array counts as nothing. Where there is nothing but
   // the field is required, they throw `NotInitializedException`.
   bool CanPutField(const std::string& path, DataField* field, Any* value);
   bool CanGetField(const std::string& path, DataField* field);

   // An argument or a result, under "#" and its name, by those rules. Where there is nothing, null is read,
   // or an empty array. For arguments the limits are tighter than for results: a short text must not become a
   // large value.
   void PutNamed(DataField* field, Any* value);
   void GetArgument(DataField* field, Lumarin::Ref<Any>& out) { GetNamed(field, true, out); }
   void GetResult(DataField* field, Lumarin::Ref<Any>& out) { GetNamed(field, false, out); }

   // The outcome of a command that failed. The caller has begun a transaction.
   void PutFault(const std::string& entry, MethodFault* fault);

private:
   void GetNamed(DataField* field, bool isArgument, Lumarin::Ref<Any>& out);
};

}  // namespace Tavor
