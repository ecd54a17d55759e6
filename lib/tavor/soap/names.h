#pragma once

#include <cstring>

namespace Tavor {
namespace SoapParse {

const char SOAP_ENVELOPE_NAMESPACE[] = "http://schemas.xmlsoap.org/soap/envelope/";
const char XSI_NAMESPACE[] = "http://www.w3.org/2001/XMLSchema-instance";

// No reader takes more, and so no writer writes more: values and handlers are released one inside the other.
const int MAX_ELEMENT_DEPTH = 1000;

inline bool IsSoapElement(const char* namespaceUri, const char* localName, const char* expectedName) {
   return std::strcmp(localName, expectedName) == 0 &&
          std::strcmp(namespaceUri, SOAP_ENVELOPE_NAMESPACE) == 0;
}

}  // namespace SoapParse
}  // namespace Tavor
