#pragma once

#include <lumarin/xml.h>

#include <tavor/fault.h>

namespace Tavor {

// The fault that a Fault element of a reply holds.
void ParseFaultNode(Lumarin::Xml::ElementNode* fault, Version* version, Lumarin::Ref<MethodFault>& out);

}  // namespace Tavor
