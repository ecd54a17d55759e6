#pragma once

#include <string_view>

#include <libxml/tree.h>

#include <lumarin/xml.h>

// The door between the nodes of lumarin/xml.h and those of libxml2 behind them.

namespace Lumarin {
namespace Xml {

inline std::string_view View(const xmlChar* text) {
   return text ? reinterpret_cast<const char*>(text) : std::string_view();
}

// A name as written, taken apart at its colon. "xmlns" and "xmlns:..." declare a prefix, the first one the
// empty prefix.
struct SplitName {
   std::string_view prefix, local;
   explicit SplitName(std::string_view written);
   bool IsDeclaration() const { return (prefix.empty() ? local : prefix) == "xmlns"; }
   std::string_view GetDeclaredPrefix() const { return prefix.empty() ? prefix : local; }
};

// Takes the document over.
void WrapDocument(xmlDocPtr document, Ref<Node>& out);

// Throws InvalidArgumentException for null and for a node of another maker.
xmlNodePtr GetTreeNode(const Node* node);

// The wrapper of libxml2's element. The neighbour is any node of the same document.
ElementNode* WrapElement(const Node* neighbour, xmlNodePtr element);

std::string GetValue(const xmlAttr* attribute);

// The node after `node` in document order that is still below `top`, or null. `top` is no attribute.
xmlNodePtr GetNextBelow(xmlNodePtr top, xmlNodePtr node);

}  // namespace Xml
}  // namespace Lumarin
