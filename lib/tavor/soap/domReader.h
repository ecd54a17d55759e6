#pragma once

// What the readers of parsed documents share. The reader of values itself is public: `soapDeserialize.h`.

#include <string>

#include <lumarin/xml.h>

#include <tavor/soapDeserialize.h>

namespace Tavor {

// The first text in an element; "" when there is none.
std::string GetElementText(const Lumarin::Xml::ElementNode* element);

}  // namespace Tavor
