/*
 * Passes the calls made on a stub to its adapter, each with a request context drawn from the
 * calling thread and from the stub. The thread's context lives in a thread-local slot, and scope
 * objects on the stack put a value into it and bring the former one back when they end. Such
 * scopes must end on the thread that began them, in reverse order, while the context they changed
 * is still in the slot.
 */
#include "stub.h"

#include <utility>

#include <lumarin/crypto.h>
#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/thread.h>

#include <tavor/Primitive.h>
#include <tavor/managedType.h>
#include <tavor/moRef.h>
#include <tavor/version.h>

namespace Tavor {

namespace {

// What this thread adds to all its calls. Made by the first scope, and kept when that has ended. Exit
// handlers make calls too, and would find a thread_local destroyed.
int GetContextKey() {
   // Reserved once, by the first caller; the language makes other threads wait for it.
   static const int key = Lumarin::System::ReserveTlsKey();
   return key;
}

void SetThreadContext(RequestContext* context) {
   Lumarin::System::GetThisThread()->SetTls(GetContextKey(), context);
}

// Null takes the value away.
void ReplaceObject(const std::string& key, Any* value) {
   RequestContext* context = FindThreadContext();
   LUMARIN_ASSERT(context != nullptr, "requestContext != __null", "lib/tavor/types/stub");
   // SetObject throws for a name in use, so the old value has to go first. If `value` is null, the
   // second call finds nothing to do.
   context->SetObject(key, nullptr);
   context->SetObject(key, value);
}

}  // namespace

RequestContext* FindThreadContext() {
   return Lumarin::NarrowToType<RequestContext>(Lumarin::System::GetThisThread()->GetTls(GetContextKey()));
}

NoThreadContextScope::NoThreadContextScope() : _hidden(FindThreadContext()) {
   SetThreadContext(nullptr);
}

NoThreadContextScope::~NoThreadContextScope() {
   // Overwrites whatever context the thread was given in between.
   SetThreadContext(_hidden);
}

void StubAdapter::Terminate(const Lumarin::Exception*) {
   throw Lumarin::NotSupportedException();
}

StubImpl::StubImpl(const std::string& moId, StubAdapter* adapter, RequestContext* context)
   : _moId(moId), _adapter(adapter), _requestContext(context) {}

MoRef* StubImpl::_GetRef() {
   // The reference is made on first use. The result of InstallIfNull is returned, not the new
   // object, as another thread may have been first.
   if (MoRef* ref = _moRef.Get())
      return ref;
   return _moRef.InstallIfNull(new MoRef(Lumarin::NarrowToType<ManagedObjectType>(_GetType()), _moId));
}

void StubImpl::_Unregistered() {}

// The local holds a merged context alive during the call. It is null if neither the thread nor the
// stub has a context.
void StubImpl::_Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) {
   Lumarin::Ref<RequestContext> context;
   GetEffectiveRequestContext(method->GetVersion(), context);
   _adapter->Invoke(_GetRef(), method, args, context, result);
}

void StubImpl::_Invoke_Task(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) {
   Lumarin::Ref<RequestContext> context;
   GetEffectiveRequestContext(method->GetVersion(), context);
   _adapter->Invoke_Task(_GetRef(), method, args, context, result);
}

void StubImpl::_StartInvoke(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                            const InvokeCompletion& completion,
                            Lumarin::Ref<Lumarin::System::ScheduledItem>& item) {
   // Looked up before the adapter takes over, so the context is that of the thread that starts the
   // call, wherever the completion runs.
   Lumarin::Ref<RequestContext> context;
   GetEffectiveRequestContext(method->GetVersion(), context);
   _adapter->StartInvoke(_GetRef(), method, args, context, completion, item);
}

void StubImpl::_StartInvoke_Task(ManagedMethod* method, Lumarin::RefVector<Any>& args,
                                 const InvokeCompletion& completion,
                                 Lumarin::Ref<Lumarin::System::ScheduledItem>& item) {
   Lumarin::Ref<RequestContext> context;
   GetEffectiveRequestContext(method->GetVersion(), context);
   _adapter->StartInvoke_Task(_GetRef(), method, args, context, completion, item);
}

StubAdapter* StubImpl::_GetStubAdapter() {
   return _adapter;
}

RequestContext* StubImpl::_GetRequestContext() {
   return _requestContext;
}

void StubImpl::_SetRequestContext(RequestContext* context) {
   _requestContext = context;
}

void StubImpl::GetEffectiveRequestContext(Version*, Lumarin::Ref<RequestContext>& out) {
   RequestContext* threadContext = FindThreadContext();
   // The thread's values win: with k=1 in the thread and k=2 in the stub, the call sees k=1. A
   // merged context is a snapshot, but a single one is passed on itself, so later changes to it
   // show.
   if (threadContext != nullptr && _requestContext != nullptr)
      threadContext->Merge(_requestContext, out);
   else
      out = threadContext != nullptr ? threadContext : _requestContext.Get();
}

InvokeContextOnStack::InvokeContextOnStack() : _active(false) {}

InvokeContextOnStack::InvokeContextOnStack(Version* version, const std::string& key, const std::string& value)
   : _active(true), _key(key), _version(version) {
   Lumarin::Ref<RequestContext> context = FindThreadContext();
   if (context == nullptr) {
      CreateRequestContext(nullptr, version, context);
      SetThreadContext(context);
   }
   // Must come before the replacement. Null means that the key was absent, and the destructor then
   // removes it. If an outer scope set "a" and this one sets "b", "a" is what comes back.
   context->LookupObject(key, _previous);
   ReplaceObject(key, new Primitive<std::string>(value));
}

InvokeContextOnStack::~InvokeContextOnStack() {
   // Putting the value back reuses the map node just taken out, so this needs no allocation that
   // could throw from a destructor.
   if (_active)
      ReplaceObject(_key, _previous);
}

void InvokeContextOnStack::Reset(const std::string& key, const std::string& value) {
   // The same key keeps its _previous. By way of the swap below, the end of the old scope would
   // overwrite the new value with the one from before both.
   if (_active && key == _key) {
      ReplaceObject(key, new Primitive<std::string>(value));
      return;
   }
   // After the swap `next` holds the old key, and its destructor restores that on return.
   InvokeContextOnStack next(_version, key, value);
   Swap(next);
}

void InvokeContextOnStack::Unset() {
   // Takes over the active state and restores the value when it goes out of scope. This object is
   // then inactive, so its own destructor does nothing.
   InvokeContextOnStack none;
   Swap(none);
}

void InvokeContextOnStack::Swap(InvokeContextOnStack& other) {
   std::swap(_active, other._active);
   std::swap(_key, other._key);
   std::swap(_previous, other._previous);
}

void ClearTlsRequestContext() {
   SetThreadContext(nullptr);
}

}  // namespace Tavor
