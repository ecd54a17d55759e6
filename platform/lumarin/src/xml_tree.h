#pragma once

#include <libxml/tree.h>

#include <lumarin/xml.h>

// The door between the nodes of lumarin/xml.h and those of libxml2 behind them.

namespace Lumarin {
namespace Xml {

// Takes the document over.
void WrapDocument(xmlDocPtr document, Ref<Node>& out);

// Throws InvalidArgumentException for null and for a node that this layer did not make.
xmlNodePtr GetTreeNode(const Node* node);

// The node after `node` in document order that is still below `top`, or null. `top` is no attribute.
xmlNodePtr GetNextBelow(xmlNodePtr top, xmlNodePtr node);

}  // namespace Xml
}  // namespace Lumarin
