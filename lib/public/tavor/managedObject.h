#pragma once

// Managed objects: what clients call. Server-side implementations and client stubs share this interface.

#include <lumarin/object.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

class Any;
class ManagedMethod;
class MoRef;
class Type;

class ManagedObject : public virtual Lumarin::Object {
public:
   virtual Type* _GetType() = 0;
   virtual MoRef* _GetRef() = 0;
   // The object was taken off its server.
   virtual void _Unregistered() = 0;
};

// The served side of a managed object. A class that wants to see all its calls overrides `_Invoke`.
class InvokeMixin : public virtual ManagedObject {
public:
   virtual void _Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result);
};

}  // namespace Tavor
