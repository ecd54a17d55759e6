#pragma once

// Signed requests: a caller proves that a SAML token is its own.
//
// The token names the caller's certificate and is signed by a token service. The caller signs the body and a
// timestamp of each request with the private key that goes with the certificate. On the client side that
// happens by itself once the request context has the token and the key. On the server side a host installs
// the certificates of the token services that it trusts, and a method that wants to know its caller asks:
//
//    Lumarin::RefList<const Lumarin::Crypto::Certificate> trusted;
//    GetStsCertificates(trusted);
//    boost::shared_ptr<const Quillet::SamlToken> token;
//    if (!GetCurrentActivation()->FindSamlToken(trusted, token)) ...
//
// Nobody else looks at the security header: a request with a forged one reaches every method that does not
// ask. `GetXml` in quillet/saml_token.h tells how to find the caller's name in the token.
//
// Only body and timestamp are signed. The SOAPAction and the version in the header are not: whoever forwards
// a signed call can have it run in another version that the host serves. Nor is the meaning of a prefix that
// only the values of xsi:type use. A request can be sent again until it expires.

#include <string>

#include <lumarin/crypto.h>
#include <lumarin/log.h>
#include <lumarin/xml.h>
#include <boost/shared_ptr.hpp>

#include <tavor/visibility.h>

namespace Quillet {
class SamlToken;
}

namespace TAVOR_PUBLIC Tavor {

// The trusted token services of this process, none at first. Any thread may read and replace the list.
//
// Everybody to whom one of these has issued a certificate can make tokens, too. So list the services' own
// certificates, not that of an authority which also serves others.
void GetStsCertificates(Lumarin::RefList<const Lumarin::Crypto::Certificate>& out);
void SetStsCertificates(const Lumarin::RefList<const Lumarin::Crypto::Certificate>& certificates);

// Checks one received request. The text must outlive the helper, which one thread uses at a time.
//
// A request that lacks a part, or has it twice, throws `InvalidArgumentException`; one that is no XML throws
// `XMLParseException`.
class WsSecurityHelper : public Lumarin::ObjectImpl {
public:
   // The tolerance, in seconds, is for clocks that differ from ours.
   WsSecurityHelper(Lumarin::Service::Logger* logger, const std::string& requestText,
                    long long clockTolerance);

   // False when the request has no token. Throws when it has one that is not signed by a trusted service or
   // not valid now.
   bool FindSamlToken(const Lumarin::RefList<const Lumarin::Crypto::Certificate>& stsCerts,
                      boost::shared_ptr<const Quillet::SamlToken>& token);

   // Whether the holder of the token's key signed this body, at a time that is not over yet. The token itself
   // is not checked here.
   bool VerifyRequestSignature();

private:
   bool IsCurrent(const Lumarin::Xml::ElementNode* timestamp) const;

   Lumarin::Service::Logger* const _logger;
   const std::string& _requestText;
   const long long _clockTolerance;
   Lumarin::Ref<Lumarin::Xml::Document> _document;
   Lumarin::Xml::ElementNode* _security;
   Lumarin::Xml::ElementNode* _body;
};

// Signs requests that are written already, header included, with the token and a timestamp in it. Any thread
// may use it.
class RequestSigner : public Lumarin::ObjectImpl {
public:
   RequestSigner();
   explicit RequestSigner(Lumarin::Xml::XMLParserPool* pool);

   // Throws `InvalidArgumentException` when the envelope lacks a part. Nothing is written then.
   void SignRequest(Lumarin::Reader* envelope, const Lumarin::Crypto::PrivateKey* key, Lumarin::Writer* out);

private:
   const Lumarin::Ref<Lumarin::Xml::XMLParserPool> _pool;
};

}  // namespace Tavor
