#pragma once

// Reads values in SOAP form from a parsed document.
//
// One pass forward: each field takes the next element if it has the field's name; else it is absent. The
// document outlives the reader.

#include <string>

#include <lumarin/xml.h>

#include <tavor/serialize.h>

namespace Tavor {

class SoapDeserializationVistor : public virtual DeserializationVistor {
public:
   // Starts again at another element. A null type is "any".
   virtual void Reset(Lumarin::Xml::ElementNode* start, Type* type) = 0;
};

// Reads from `start` and the elements beside it. Without a version, the start element names it. A fault at
// the root stands in a wrapper, with its message, or is the start element itself.
void CreateSoapDeserializationVisitor(Version* version, Lumarin::Xml::ElementNode* start,
                                      Lumarin::Ref<SoapDeserializationVistor>& result, Type* type,
                                      bool rootFaultWrapped);

// The first text in an element; "" when there is none.
std::string GetElementText(const Lumarin::Xml::ElementNode* element);

// Raises the InvalidRequest fault.
[[noreturn]] void ThrowInvalidRequest(const std::string& message);

}  // namespace Tavor
