#pragma once

#include <list>
#include <string>

#include <boost/shared_ptr.hpp>

#include <lumarin/crypto.h>
#include <lumarin/visibility.h>
#include <lumarin/xml.h>

// Tokens of the single sign-on service: SAML 2.0 assertions, in which a trusted service says who somebody is.

namespace LUMARIN_PUBLIC Quillet {

// A program that calls with a token derives a class for it, which gives what the service issued. Tokens do
// not change, so any thread may ask.
class SamlToken {
public:
   virtual ~SamlToken() {}

   // The assertion. It declares all prefixes that it uses and can stand anywhere in another document.
   //
   // To learn whom it names, parse it and go down from the root, child by child: "Subject", then "NameID".
   //
   //    document->GetRootElement()->FindChild("Subject")->FindChild("NameID")     // each may be null
   //
   // Never search the text for a name. The key information of the signature isn't signed itself, and whoever
   // holds the token can write anything there.
   virtual std::string GetXml() const = 0;

   // 1 when the sender must prove that it holds the key in the assertion, 0 for any other confirmation.
   virtual int GetConfirmationType() const = 0;
};

// The token of an assertion that a caller sent. Throws a Lumarin::Exception that says what is wrong unless
//
// - it is signed as a whole, and this very element is what was signed,
// - the unsigned parts of its signature hold no element of an assertion,
// - a trusted certificate, or one that leads to a trusted one, made the signature and is valid now,
// - the assertion is valid now, give or take the tolerance in seconds.
//
// An empty list trusts nobody.
boost::shared_ptr<const SamlToken> CreateSamlTokenFromDom(
   Lumarin::Xml::ElementNode* assertion,
   const std::list<Lumarin::Ref<const Lumarin::Crypto::Certificate>>& trusted, long long clockTolerance);

}  // namespace Quillet
