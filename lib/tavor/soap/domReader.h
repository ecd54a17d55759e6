#pragma once

// What the readers of parsed documents share. The reader of values itself is public: `soapDeserialize.h`.

#include <string>

#include <lumarin/xml.h>

#include <tavor/soapDeserialize.h>

namespace Tavor {

// The first text in an element; "" when there is none.
std::string GetElementText(const Lumarin::Xml::ElementNode* element);

// Whether the reader has taken all that stands below `top`, texts too. What a document has beyond the fields
// of its values is passed over, so who reads what people type asks.
bool HasReadAll(SoapDeserializationVistor* reader, const Lumarin::Xml::Node* top);

}  // namespace Tavor
