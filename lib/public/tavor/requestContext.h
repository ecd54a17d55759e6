#pragma once

// What travels with a call besides its arguments: named values, the caller's user agent, who the caller is.
//
// A context has a lock of its own, which each operation takes. A reader that wants several values from one
// moment locks the context and uses the `NoLock` forms.

#include <set>
#include <string>

#include <lumarin/lock.h>
#include <boost/shared_ptr.hpp>

#include <tavor/visibility.h>

namespace Lumarin {
namespace Crypto {
class PrivateKey;
}
}  // namespace Lumarin

namespace Quillet {
class SamlToken;
}

namespace TAVOR_PUBLIC Tavor {

class Any;
class Version;

struct AuthnInfo {
   boost::shared_ptr<const Quillet::SamlToken> token;
   Lumarin::Ref<Lumarin::Crypto::PrivateKey> signingKey;  // signs the requests
   long long requestLifetime = 0;  // of a signed request, in seconds; 0 is the default below
};

class RequestContext : public virtual Lumarin::System::LockableObject {
public:
   static const long long DEFAULT_REQUEST_LIFETIME_SECONDS;  // 60

   // `out` is the stored value itself, or null.
   virtual void LookupObject(const std::string& name, Lumarin::Ref<Any>& out) = 0;
   virtual void LookupObjectNoLock(const std::string& name, Lumarin::Ref<Any>& out) = 0;
   // Null removes the value. A name that has one throws `AlreadyExistsException`: remove it first.
   virtual void SetObject(const std::string& name, Any* value) = 0;
   // Both add to `out`.
   virtual void GetObjectKeys(std::set<std::string>& out) = 0;
   virtual void GetObjectKeysNoLock(std::set<std::string>& out) = 0;
   virtual void SetUserAgent(const std::string& userAgent) = 0;
   virtual std::string GetUserAgent() = 0;
   // A holder-of-key token without a signing key throws `InvalidArgumentException`.
   virtual void SetAuthnInfo(const AuthnInfo& info) = 0;
   virtual AuthnInfo GetAuthnInfo() = 0;
   virtual const AuthnInfo& GetAuthnInfoNoLock() const = 0;
   // A new context: what `other` holds, and over it what this one holds.
   virtual void Merge(RequestContext* other, Lumarin::Ref<RequestContext>& out) = 0;
   // Removes the named values only.
   virtual void Clear() = 0;
};

void CreateRequestContext(Lumarin::Ref<RequestContext>& out);
// For callers that pass on a context of the platform: `oldContext` must be null.
void CreateRequestContext(Lumarin::RequestContext* oldContext, Version* version,
                          Lumarin::Ref<RequestContext>& out);

}  // namespace Tavor
