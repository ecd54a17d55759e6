#pragma once

#include <cstring>

#include "tavor/serialize/valueDepth.h"

namespace Tavor {
namespace SoapParse {

const char SOAP_ENVELOPE_NAMESPACE[] = "http://schemas.xmlsoap.org/soap/envelope/";
const char XSI_NAMESPACE[] = "http://www.w3.org/2001/XMLSchema-instance";

// No reader takes more, and so no writer writes more: values and handlers are released one inside the other.
const int MAX_ELEMENT_DEPTH = MAX_VALUE_DEPTH;
const int ENVELOPE_DEPTH = 3;  // elements around a result

// Names are short, and most that differ do so at once: these loops are over before the C library has begun.
inline bool IsSameName(const char* a, const char* b) {
   for (; *a == *b; a++, b++)
      if (*a == '\0')
         return true;
   return false;
}

// What follows the last colon, or all of the name.
inline const char* GetLocalPart(const char* name) {
   const char* local = name;
   for (; *name != '\0'; name++)
      if (*name == ':')
         local = name + 1;
   return local;
}

inline bool IsSoapElement(const char* namespaceUri, const char* localName, const char* expectedName) {
   return std::strcmp(localName, expectedName) == 0 &&
          std::strcmp(namespaceUri, SOAP_ENVELOPE_NAMESPACE) == 0;
}

}  // namespace SoapParse
}  // namespace Tavor
