/*
 * Keeps what goes along with a request: named objects, a user agent and authentication data, all
 * behind the one lock of the context. Methods whose names end in NoLock leave the locking to the
 * caller; the others take the lock themselves and copy data in or out. Objects that a setter or
 * Clear drops are moved to locals declared before the guard, so that their release, which may run
 * other code, comes after unlocking. Merging builds a third context from copies of two.
 */
#include <tavor/requestContext.h>

#include <map>

#include <lumarin/crypto.h>
#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <quillet/saml_token.h>

#include <tavor/any.h>

namespace Tavor {

const long long RequestContext::DEFAULT_REQUEST_LIFETIME_SECONDS = 60;

namespace {

typedef Lumarin::System::ScopedLock ScopedLock;

const int HOLDER_OF_KEY = 1;  // a token that counts only together with a key

class RequestContextImpl : public virtual RequestContext, public Lumarin::System::LockableObjectImpl {
public:
   void LookupObject(const std::string& name, Lumarin::Ref<Any>& out) override;
   void LookupObjectNoLock(const std::string& name, Lumarin::Ref<Any>& out) override;
   void SetObject(const std::string& name, Any* value) override;
   void GetObjectKeys(std::set<std::string>& out) override;
   void GetObjectKeysNoLock(std::set<std::string>& out) override;
   void SetUserAgent(const std::string& userAgent) override;
   std::string GetUserAgent() override;
   void SetAuthnInfo(const AuthnInfo& info) override;
   AuthnInfo GetAuthnInfo() override;
   // The reference points into the context, so it is good only while the caller holds the lock:
   // SetAuthnInfo swaps the data behind it.
   const AuthnInfo& GetAuthnInfoNoLock() const override { return _content.authnInfo; }
   void Merge(RequestContext* other, Lumarin::Ref<RequestContext>& out) override;
   void Clear() override;

private:
   // All that Merge combines sits in one struct, so that GetContent can copy it in a single locked
   // step.
   struct Content {
      Lumarin::RefMap<std::string, Any> objects;
      std::string userAgent;
      AuthnInfo authnInfo;
   };

   Content GetContent();

   Content _content;  // guarded by the object's own lock, like the next
   // The place of what was removed last. So the end of a scope needs no memory to bring a value back.
   Lumarin::RefMap<std::string, Any>::node_type _removed;
};

void RequestContextImpl::LookupObject(const std::string& name, Lumarin::Ref<Any>& out) {
   Lumarin::Ref<Any> found;  // what `out` held goes after the lock
   {
      ScopedLock guard(this);
      LookupObjectNoLock(name, found);
   }
   out = found;
}

// Gives null for an unknown name. The assignment may release what `out` held while the lock is
// still taken, which is why LookupObject passes a fresh local.
void RequestContextImpl::LookupObjectNoLock(const std::string& name, Lumarin::Ref<Any>& out) {
   LUMARIN_ASSERT(IsLocked(), "this->IsLocked()", "lib/tavor/types/requestContext");
   auto found = _content.objects.find(name);
   out = found == _content.objects.end() ? nullptr : found->second;
}

// Adds or removes, but doesn't replace: a value for a name in use throws, so the old one must
// first be taken out with null. Null for an unknown name does nothing.
void RequestContextImpl::SetObject(const std::string& name, Any* value) {
   const Lumarin::Ref<Any> held(value);  // new values are released when they are refused
   Lumarin::Ref<Any> removed;            // goes after the lock
   ScopedLock guard(this);
   auto found = _content.objects.find(name);
   if (found == _content.objects.end()) {
      // An empty node handle has no key to read, so that is tested first. The insertion leaves
      // _removed empty again.
      if (value != nullptr && !_removed.empty() && _removed.key() == name) {
         _removed.mapped() = value;
         _content.objects.insert(std::move(_removed));
      } else if (value != nullptr) {
         _content.objects.emplace(name, value);
      }
      return;
   }
   if (value != nullptr)
      throw Lumarin::AlreadyExistsException();
   // This frees the node that was kept before, under the lock. Its value has been null since the
   // swap below, so no object is released here.
   _removed = _content.objects.extract(found);
   std::swap(_removed.mapped(), removed);
}

void RequestContextImpl::GetObjectKeys(std::set<std::string>& out) {
   ScopedLock guard(this);
   GetObjectKeysNoLock(out);
}

// Adds to what `out` already holds.
void RequestContextImpl::GetObjectKeysNoLock(std::set<std::string>& out) {
   LUMARIN_ASSERT(IsLocked(), "this->IsLocked()", "lib/tavor/types/requestContext");
   for (const auto& entry : _content.objects)
      out.insert(entry.first);
}

void RequestContextImpl::SetUserAgent(const std::string& userAgent) {
   ScopedLock guard(this);
   _content.userAgent = userAgent;
}

std::string RequestContextImpl::GetUserAgent() {
   ScopedLock guard(this);
   return _content.userAgent;
}

void RequestContextImpl::SetAuthnInfo(const AuthnInfo& info) {
   // Refused before anything changes. A null token passes, with or without a key.
   if (info.token != nullptr && info.token->GetConfirmationType() == HOLDER_OF_KEY &&
       info.signingKey == nullptr)
      throw Lumarin::InvalidArgumentException(
         "Incomplete AuthnInfo: a Signing Key must be provided with Holder-of-Key tokens");
   AuthnInfo replaced = info;
   ScopedLock guard(this);
   std::swap(_content.authnInfo, replaced);
}

AuthnInfo RequestContextImpl::GetAuthnInfo() {
   ScopedLock guard(this);
   return _content.authnInfo;
}

RequestContextImpl::Content RequestContextImpl::GetContent() {
   ScopedLock guard(this);
   return _content;
}

// Works on copies, so that no two contexts are locked at once.
void RequestContextImpl::Merge(RequestContext* other, Lumarin::Ref<RequestContext>& out) {
   Lumarin::Ref<RequestContextImpl> merged = new RequestContextImpl;
   merged->_content = Lumarin::NarrowToType<RequestContextImpl>(other)->GetContent();
   // Own content is laid over that of `other`: own {a: 1} and other {a: 2, b: 3} give {a: 1, b:
   // 3}.
   const Content own = GetContent();
   for (const auto& [name, value] : own.objects)
      merged->_content.objects[name] = value;
   if (!own.userAgent.empty())
      merged->_content.userAgent = own.userAgent;
   // Token and key move together, so that a token isn't paired with the key of the other context.
   if (own.authnInfo.token != nullptr)
      merged->_content.authnInfo = own.authnInfo;
   out = merged;
}

// Drops the named objects only; the user agent and the authentication data stay.
void RequestContextImpl::Clear() {
   Lumarin::RefMap<std::string, Any> removed;  // go after the lock
   ScopedLock guard(this);
   removed.swap(_content.objects);
}

}  // namespace

void CreateRequestContext(Lumarin::Ref<RequestContext>& out) {
   out = new RequestContextImpl;
}

void CreateRequestContext(Lumarin::RequestContext* oldContext, Version*, Lumarin::Ref<RequestContext>& out) {
   LUMARIN_ASSERT(oldContext == nullptr, "oldContext == __null", "lib/tavor/types/requestContext");
   CreateRequestContext(out);
}

}  // namespace Tavor
