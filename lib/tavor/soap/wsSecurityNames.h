#pragma once

#include <lumarin/xml.h>

#include "names.h"

// What signed requests are made of, by name.

namespace Tavor {
namespace WsSecurity {

struct Name {
   const char* ns;
   const char* local;
   operator Lumarin::Xml::QName() const { return {ns, local}; }
};

constexpr const char* SOAP = SoapParse::SOAP_ENVELOPE_NAMESPACE;
constexpr char WSSE[] = "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-secext-1.0.xsd";
constexpr char WSSE11[] = "http://docs.oasis-open.org/wss/oasis-wss-wssecurity-secext-1.1.xsd";
constexpr char WSU[] = "http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss-wssecurity-utility-1.0.xsd";

constexpr Name ENVELOPE = {SOAP, "Envelope"};
constexpr Name HEADER = {SOAP, "Header"};
constexpr Name BODY = {SOAP, "Body"};
constexpr Name SECURITY = {WSSE, "Security"};
constexpr Name TIMESTAMP = {WSU, "Timestamp"};
constexpr Name CREATED = {WSU, "Created"};
constexpr Name EXPIRES = {WSU, "Expires"};
constexpr Name ID = {WSU, "Id"};
constexpr Name SIGNATURE = {"http://www.w3.org/2000/09/xmldsig#", "Signature"};
constexpr Name ASSERTION = {"urn:oasis:names:tc:SAML:2.0:assertion", "Assertion"};
constexpr Name TOKEN_TYPE = {WSSE11, "TokenType"};

// Where the signature's key is: in the assertion with the ID that a key identifier of this type holds.
constexpr char SAML_TOKEN[] = "http://docs.oasis-open.org/wss/oasis-wss-saml-token-profile-1.1#SAMLV2.0";
constexpr char SAML_ID[] = "http://docs.oasis-open.org/wss/oasis-wss-saml-token-profile-1.1#SAMLID";
constexpr char HOLDER_OF_KEY[] = "urn:oasis:names:tc:SAML:2.0:cm:holder-of-key";

}  // namespace WsSecurity
}  // namespace Tavor
