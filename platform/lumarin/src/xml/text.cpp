/*
 * Helpers around the text of XML documents: stepping from element to element, reading xsi:nil,
 * writing escaped character data and checking URIs. WriteText relies on MeasureCharacter to tell
 * which bytes may be written as they are.
 */
#include <cstdio>
#include <cstring>
#include <memory>

#include <libxml/uri.h>

#include <lumarin/xml.h>

#include "base/unicode.h"
#include "tree.h"

namespace Lumarin {
namespace Xml {

namespace {

// Texts on the way get no wrappers, which would take as much memory as short texts themselves.
ElementNode* SkipToElement(const Node* neighbour, xmlNodePtr node) {
   while (node && node->type != XML_ELEMENT_NODE)
      node = node->next;
   return node ? WrapElement(neighbour, node) : nullptr;
}

bool IsMarkup(char byte) {
   return byte == '&' || byte == '<' || byte == '>' || byte == '\r';
}

std::string Escape(unsigned char byte) {
   switch (byte) {
      case '&': return "&amp;";
      case '<': return "&lt;";
      case '>': return "&gt;";
      case '\r': return "&#13;";
   }
   // Room for the percent sign, two digits and the closing zero. The byte is unsigned, so 0xff
   // gives "%ff" and is not widened to a negative number.
   char text[4];
   std::snprintf(text, sizeof text, "%%%02x", byte);
   return text;
}

}  // namespace

ElementNode* GetFirstChildElement(const Node* node) {
   return node ? SkipToElement(node, GetTreeNode(node)->children) : nullptr;
}

ElementNode* GetNextSiblingElement(const Node* node) {
   return node ? SkipToElement(node, GetTreeNode(node)->next) : nullptr;
}

// The second lookup goes by the written name and so also finds xsi:nil where the prefix xsi was
// never declared. The QName is never freed, so it stays usable until the process ends.
bool IsNil(const ElementNode* element) {
   static const QName* const nil = new QName("http://www.w3.org/2001/XMLSchema-instance", "nil");
   std::string value;
   return (element->GetAttribute(*nil, value) || element->GetAttribute("xsi:nil", value)) &&
          (value == "true" || value == "1");
}

// Returns the length in bytes, or 0 for what XML 1.0 does not allow. A replacement character that
// is really written in the text, as EF BF BD, is told apart from one that only reports malformed
// UTF-8.
std::size_t MeasureCharacter(const std::string& text, std::size_t position) {
   std::size_t end = position;
   const char32_t point = ReadCodePoint(text, end);
   const bool isControl = point < ' ' && point != '\t' && point != '\n' && point != '\r';
   const bool isMalformed = point == REPLACEMENT && text.compare(position, 3, "\xEF\xBF\xBD") != 0;
   return isControl || isMalformed || point == 0xFFFE || point == 0xFFFF ? 0 : end - position;
}

// Unchanged bytes are collected and written in one go. For "a<b" the writer gets "a", "&lt;" and
// "b". A bad character costs one byte, written like "%01", and reading resumes at the next byte.
void WriteText(Writer* writer, const std::string& text) {
   std::size_t written = 0;
   for (std::size_t i = 0; i < text.size();) {
      const std::size_t length = IsMarkup(text[i]) ? 0 : MeasureCharacter(text, i);
      i += length;
      if (length == 0) {
         const std::string escaped = Escape(text[i]);
         writer->Write(text.data() + written, static_cast<int>(i - written));
         writer->Write(escaped.data(), static_cast<int>(escaped.size()));
         written = ++i;
      }
   }
   writer->Write(text.data() + written, static_cast<int>(text.size() - written));
}

// An anyURI may hold characters that a plain URI may not, so these are escaped before parsing: "a
// b" is parsed as "a%20b". A zero byte is kept, ends the C string early and is refused by the
// comparison of lengths.
void ValidateAnyURI(const std::string& uri) {
   std::string escaped;
   for (unsigned char byte : uri) {
      if (byte > 0x7f || (byte && std::strchr(" \t\n\r\"<>\\^`{|}", byte))) {
         char text[4];
         std::snprintf(text, sizeof text, "%%%02X", byte);
         escaped += text;
      } else {
         escaped += byte;
      }
   }
   std::unique_ptr<xmlURI, decltype(&xmlFreeURI)> parsed(xmlParseURI(escaped.c_str()), xmlFreeURI);
   if (!parsed || std::strlen(escaped.c_str()) != escaped.size())
      throw InvalidArgumentException(uri);
}

}  // namespace Xml
}  // namespace Lumarin
