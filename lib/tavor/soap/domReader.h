#pragma once

// What the readers of parsed documents share. The reader of values itself is public: `soapDeserialize.h`.

#include <string>

#include <lumarin/xml.h>

#include <tavor/soapDeserialize.h>

namespace Tavor {

// The first text in an element; "" when there is none.
std::string GetElementText(const Lumarin::Xml::ElementNode* element);

// Whether the reader has taken all that stands below `top`, texts too. It passes over what belongs to no
// field, so ask this where people have typed the document: they may have mistyped a name.
bool HasReadAll(SoapDeserializationVistor* reader, const Lumarin::Xml::Node* top);

}  // namespace Tavor
