/*
 * Helpers around XML nodes and text: they step from node to element, recognise nil elements,
 * escape text on its way to a Writer and check URIs. The checks work byte by byte on unsigned
 * values, so that bytes of UTF-8 above 0x7f do not turn negative.
 */
#include <cstdio>
#include <cstring>
#include <memory>

#include <libxml/uri.h>

#include <lumarin/xml.h>

namespace Lumarin {
namespace Xml {

namespace {

// The given node counts too, so callers that want a later element pass the sibling.
ElementNode* SkipToElement(Node* node) {
   ElementNode* element = nullptr;
   while (node && !(element = dynamic_cast<ElementNode*>(node)))
      node = node->GetNextSibling();
   return element;
}

bool StandsForItself(unsigned char byte) {
   return byte < ' ' ? byte == '\t' || byte == '\n' : byte != '&' && byte != '<' && byte != '>';
}

std::string Escape(unsigned char byte) {
   switch (byte) {
      case '&': return "&amp;";
      case '<': return "&lt;";
      case '>': return "&gt;";
      // Written as a reference because a parser would turn a bare carriage return into a newline.
      case '\r': return "&#13;";
   }
   char text[4];
   std::snprintf(text, sizeof text, "%%%02x", byte);
   return text;
}

}  // namespace

ElementNode* GetFirstChildElement(const Node* node) {
   return node ? SkipToElement(node->GetFirstChild()) : nullptr;
}

ElementNode* GetNextSiblingElement(const Node* node) {
   return node ? SkipToElement(node->GetNextSibling()) : nullptr;
}

bool IsNil(const ElementNode* element) {
   static const QName* const nil = new QName("http://www.w3.org/2001/XMLSchema-instance", "nil");
   std::string value;
   // The second lookup finds the attribute when its prefix was never declared and so stayed in the
   // name.
   return (element->GetAttribute(*nil, value) || element->GetAttribute("xsi:nil", value)) &&
          (value == "true" || value == "1");
}

void WriteText(Writer* writer, const std::string& text) {
   // Everything before this index has been written. For "a<b" the writer gets "a", "&lt;" and "b".
   std::size_t written = 0;
   for (std::size_t i = 0; i < text.size(); ++i) {
      if (!StandsForItself(text[i])) {
         std::string escaped = Escape(text[i]);
         writer->Write(text.data() + written, static_cast<int>(i - written));
         writer->Write(escaped.data(), static_cast<int>(escaped.size()));
         written = i + 1;
      }
   }
   writer->Write(text.data() + written, static_cast<int>(text.size() - written));
}

void ValidateAnyURI(const std::string& uri) {
   std::string escaped;
   for (unsigned char byte : uri) {
      // strchr also finds the terminating null, hence the test of byte before it.
      if (byte > 0x7f || (byte && std::strchr(" \t\n\r\"<>\\^`{|}", byte))) {
         char text[4];
         std::snprintf(text, sizeof text, "%%%02X", byte);
         escaped += text;
      } else {
         escaped += byte;
      }
   }
   std::unique_ptr<xmlURI, decltype(&xmlFreeURI)> parsed(xmlParseURI(escaped.c_str()), xmlFreeURI);
   // The parser stops at a null byte, so a text that holds one is refused by its length.
   if (!parsed || std::strlen(escaped.c_str()) != escaped.size())
      throw InvalidArgumentException(uri);
}

}  // namespace Xml
}  // namespace Lumarin
