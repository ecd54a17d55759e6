/*
 * Writes a SOAP call with a SAML assertion and a timestamp in its security header, signs such a
 * call, and makes a request context that carries the same kind of credentials. The text from
 * GetRequest goes to SignRequest, while MakeSigningContext serves code that signs for itself. Both
 * ways need the holder whose certificate stands in the assertion, since that key has to make the
 * signature.
 */
#pragma once

#include <string>

#include <quillet/saml_token.h>
#include <boost/make_shared.hpp>

#include <tavor/requestContext.h>
#include <tavor/wsSecurity.h>

#include "support/signing.h"

// Requests as clients write and sign them.

namespace TestSupport {

// A call with its security header, before it is signed. It is valid between the two times, seconds from now.
inline std::string GetRequest(const std::string& assertion, const std::string& argument = "10",
                              int created = 0, int expires = 60) {
   // The assertion and the argument are pasted in without escaping, so both must already be
   // well-formed XML. A negative `expires` gives a request that is already out of date.
   return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
          "<soapenv:Envelope xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\""
          " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\""
          " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n<soapenv:Header>\n"
          "<wsse:Security"
          " xmlns:wsse=\"http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-secext-1.0.xsd\""
          " xmlns:wsse11=\"http://docs.oasis-open.org/wss/oasis-wss-wssecurity-secext-1.1.xsd\""
          " xmlns:wsu=\"http://docs.oasis-open.org/wss/2004/01/"
          "oasis-200401-wss-wssecurity-utility-1.0.xsd\">" +
          assertion + "<wsu:Timestamp><wsu:Created>" + GetTime(created) + "</wsu:Created><wsu:Expires>" +
          GetTime(expires) +
          "</wsu:Expires></wsu:Timestamp></wsse:Security>\n</soapenv:Header>\n<soapenv:Body>\n"
          "<Transfer xmlns=\"urn:demo\"><_this type=\"Account\">a</_this><amount xsi:type=\"xsd:string\">" +
          argument + "</amount></Transfer></soapenv:Body>\n</soapenv:Envelope>";
}

// Returns the signed text and leaves `request` as it was, so one request can be signed by several
// holders.
inline std::string SignRequest(const std::string& request, const Identity& holder) {
   Lumarin::Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(request, reader);
   Lumarin::Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   Lumarin::Ref<Tavor::RequestSigner> signer(new Tavor::RequestSigner);
   signer->SignRequest(reader, holder.GetKey(), writer);
   return writer->ToString();
}

class IssuedToken : public Quillet::SamlToken {
public:
   // The XML is kept as given and not parsed, so a damaged assertion can be carried as well.
   explicit IssuedToken(const std::string& xml) : _xml(xml) {}
   std::string GetXml() const override { return _xml; }
   int GetConfirmationType() const override { return 1; }

private:
   const std::string _xml;
};

// The context of a client to whom the service has issued a token.
inline Lumarin::Ref<Tavor::RequestContext> MakeSigningContext(const Identity& service,
                                                              const Identity& holder) {
   Tavor::AuthnInfo info;
   // Two keys take part: the service signs the assertion, and the holder's key, set next, signs
   // the requests. The assertion names the holder's certificate, which ties the two together.
   info.token = boost::make_shared<IssuedToken>(SignAssertion(GetAssertion(holder), service));
   info.signingKey = holder.GetKey();
   Lumarin::Ref<Tavor::RequestContext> context;
   Tavor::CreateRequestContext(context);
   context->SetAuthnInfo(info);
   return context;
}

}  // namespace TestSupport
