#pragma once

// Types of managed objects, with their methods and properties.
//
// Managed properties are read-only. Each has a getter method, "GetX" or for a boolean "IsX", that is called
// like any declared method but has no name on the wire.

#include <string>

#include <tavor/field.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedProperty;

class ManagedMethod : public virtual Lumarin::Object {
public:
   virtual ManagedObjectType* GetMoType() = 0;
   virtual const std::string& GetName() = 0;
   virtual const std::string& GetFullyQualifiedName() = 0;  // type name.method name
   virtual const std::string& GetWsdlName() = 0;
   // The privilege that a caller needs on an object of exactly `type`. A subtype is not the type: it gets the
   // method's general privilege.
   virtual const std::string& GetPrivilegeId(ManagedObjectType* type) = 0;
   // The property that this method gets; null for a declared method.
   virtual ManagedProperty* GetManagedProperty() = 0;
   // Both replace `out`.
   virtual void GetParameters(Lumarin::RefVector<DataField>& out) = 0;
   virtual DataField* GetResult() = 0;  // null when it returns nothing
   virtual void GetFaults(Lumarin::RefVector<DataObjectType>& out) = 0;
   virtual bool IsTask() = 0;
   virtual bool IsInternal() = 0;
   // Runs the method on a served object or a stub. A served object may have its own way (`InvokeMixin`).
   virtual void Invoke(ManagedObject* object, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) = 0;
   virtual Version* GetVersion() = 0;
   virtual bool IsVisible(Version* version) = 0;
   virtual Type* GetTaskType() = 0;
   // Calls the operation of the object's class. A missing argument, or one of the wrong type, throws
   // `TypeMismatchException` before the operation is called.
   virtual void Dispatch(ManagedObject* object, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) = 0;
};

class ManagedProperty : public virtual DataField {
public:
   virtual ManagedObjectType* GetMoType() = 0;
   virtual ManagedMethod* GetAccessor() = 0;
   virtual ManagedMethod* GetMutator() = 0;  // null: managed properties have no setter
};

// Look-ups find what the type declares before what it inherits, and give null for an unknown name.
class ManagedObjectType : public virtual Type {
public:
   ManagedObjectType* GetBaseType() override = 0;
   virtual ManagedProperty* GetProperty(const std::string& name) = 0;
   virtual ManagedMethod* GetMethod(const std::string& name) = 0;
   virtual ManagedMethod* GetWsdlMethod(const std::string& wsdlName) = 0;
   // Both replace `out`, and list the inherited ones first.
   virtual void GetProperties(Lumarin::RefVector<ManagedProperty>& out) = 0;
   virtual void GetMethods(Lumarin::RefVector<ManagedMethod>& out, bool includeBase) = 0;
   // True for null, where every chain of bases ends.
   virtual bool IsA(ManagedObjectType* other) = 0;
   virtual void CreateStub(const std::string& moId, StubAdapter* adapter, Lumarin::Ref<Stub>& out) = 0;
   virtual void CreateStub(const std::string& moId, StubAdapter* adapter, RequestContext* context,
                           Lumarin::Ref<Stub>& out) = 0;
};

}  // namespace Tavor
