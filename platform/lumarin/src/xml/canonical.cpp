#include <map>
#include <set>

#include "signature.h"
#include "tree.h"

namespace Lumarin {
namespace Xml {
namespace Security {

namespace {

const xmlChar NO_NAMESPACE[] = "";
const xmlChar UNKNOWN_NAMESPACE[] = "\1";  // differs from all that a document can declare

// What stands for a byte in a text or in an attribute's value; empty for the byte itself.
std::string_view Escape(char byte, bool isValue) {
   switch (byte) {
      case '&': return "&amp;";
      case '<': return "&lt;";
      case '\r': return "&#xD;";
      case '>': return isValue ? "" : "&gt;";
      case '"': return isValue ? "&quot;" : "";
      case '\t': return isValue ? "&#x9;" : "";
      case '\n': return isValue ? "&#xA;" : "";
   }
   return "";
}

// Writes one canonical form. libxml2 would do that too, but climbs to the document's top for each name and
// prefix, and leaves the namespaces' own special characters as they are.
class CanonicalWriter {
public:
   CanonicalWriter(const xmlNode* part, const Prefixes* partPrefixes)
      : _part(part), _partPrefixes(partPrefixes) {
      if (_partPrefixes)  // the text will stand in other documents, perhaps below a default namespace
         _inForce[""] = UNKNOWN_NAMESPACE;
   }
   std::string Write(const xmlNode* top, const Prefixes& inclusive) {
      WriteWith(inclusive, top);
      return std::move(_text);
   }

private:
   // Namespaces by prefix, in the order in which they are declared.
   typedef std::map<std::string_view, const xmlChar*> Declarations;

   // Those of the element that are written even where nothing uses them.
   Declarations GetInclusive(const xmlNode* element) const;
   void WriteWith(const Prefixes& inclusive, const xmlNode* top);
   template<class T>  // xmlNode or xmlAttr
   void AddUsed(const T* node, Declarations& declarations);
   void WriteElement(const xmlNode* element, Declarations declarations);
   void WriteAttributes(const xmlNode* element);
   void WriteChildren(const xmlNode* element);
   template<class T>
   void WriteName(const T* node);
   void WriteEscaped(std::string_view text, bool isValue);

   const xmlNode* const _part;
   const Prefixes* const _partPrefixes;  // null when the part is left out
   std::set<std::string_view> _inclusive;
   Declarations _inForce = {{"", NO_NAMESPACE}, {"xml", XML_XML_NAMESPACE}};  // where the text ends so far
   std::size_t _names = 0, _used = 0;  // how many names, and the length of their namespaces
   std::string _text;
};

void CanonicalWriter::WriteWith(const Prefixes& inclusive, const xmlNode* top) {
   std::set<std::string_view> others(inclusive.begin(), inclusive.end());
   _inclusive.swap(others);
   Declarations declarations;
   for (const xmlNode* above = top; above && above->type == XML_ELEMENT_NODE; above = above->parent)
      declarations.merge(GetInclusive(above));
   if (_inclusive.count("#default"))
      declarations.emplace("", NO_NAMESPACE);  // that there is none counts as well
   WriteElement(top, declarations);
   _inclusive.swap(others);
}

CanonicalWriter::Declarations CanonicalWriter::GetInclusive(const xmlNode* element) const {
   Declarations declarations;
   for (const xmlNs* declaration = element->nsDef; declaration; declaration = declaration->next) {
      const std::string_view prefix = View(declaration->prefix);
      if (_inclusive.count(prefix.empty() ? "#default" : prefix))
         declarations[prefix] = declaration->href;  // "xmlns:" may repeat "xmlns": the last counts
   }
   return declarations;
}

// A namespace that stands in the document once may have to be written for each name. Real documents stay far
// below these figures.
template<class T>
void CanonicalWriter::AddUsed(const T* node, Declarations& declarations) {
   ++_names;
   if (node->ns) {
      _used += xmlStrlen(node->ns->href);
      declarations.emplace(View(node->ns->prefix), node->ns->href);
   } else {
      // Where xmlns:p="" has ended a prefix, the name must not look as if it still had its namespace.
      const std::string_view prefix = SplitName(View(node->name)).prefix;
      if (!prefix.empty() && _inForce.count(prefix))
         declarations.emplace(prefix, NO_NAMESPACE);
   }
   if (_used > 2000000 + 100 * _names)
      throw SignatureRefusedException("Too many namespaces are declared");
}

void CanonicalWriter::WriteElement(const xmlNode* element, Declarations declarations) {
   AddUsed(element, declarations);
   if (!element->ns)
      declarations.emplace("", NO_NAMESPACE);
   for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next)
      AddUsed(attribute, declarations);

   _text += '<';
   WriteName(element);
   for (auto& [prefix, ns] : declarations) {
      const xmlChar*& inForce = _inForce[prefix];
      if (!xmlStrEqual(inForce ? inForce : NO_NAMESPACE, ns)) {
         _text.append(prefix.empty() ? " xmlns" : " xmlns:").append(prefix).append("=\"");
         WriteEscaped(View(ns), true);
         _text += '"';
      }
      std::swap(inForce, ns);
   }
   WriteAttributes(element);
   _text += '>';
   WriteChildren(element);
   _text += "</";
   WriteName(element);
   _text += '>';
   for (const auto& [prefix, ns] : declarations)
      _inForce[prefix] = ns;
}

void CanonicalWriter::WriteAttributes(const xmlNode* element) {
   std::multimap<std::pair<std::string_view, std::string_view>, const xmlAttr*> sorted;
   for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next) {
      const std::string_view ns = attribute->ns ? View(attribute->ns->href) : "";
      sorted.emplace(std::make_pair(ns, View(attribute->name)), attribute);
   }
   for (const auto& [name, attribute] : sorted) {
      _text += ' ';
      WriteName(attribute);
      _text += "=\"";
      WriteEscaped(GetValue(attribute), true);
      _text += '"';
   }
}

void CanonicalWriter::WriteChildren(const xmlNode* element) {
   for (const xmlNode* child = element->children; child; child = child->next) {
      if (child == _part) {
         if (_partPrefixes)
            WriteWith(*_partPrefixes, child);
      } else if (child->type == XML_ELEMENT_NODE) {
         WriteElement(child, GetInclusive(child));
      } else if (child->type == XML_TEXT_NODE) {
         WriteEscaped(View(child->content), false);
      } else if (child->type == XML_PI_NODE) {
         const std::string_view data = View(child->content);
         _text.append("<?")
            .append(View(child->name))
            .append(data.empty() ? "" : " ")
            .append(data)
            .append("?>");
      }
   }
}

template<class T>
void CanonicalWriter::WriteName(const T* node) {
   if (node->ns && node->ns->prefix)
      _text.append(View(node->ns->prefix)) += ':';
   _text += View(node->name);
}

void CanonicalWriter::WriteEscaped(std::string_view text, bool isValue) {
   for (char byte : text) {
      const std::string_view escaped = Escape(byte, isValue);
      if (escaped.empty())
         _text += byte;
      else
         _text += escaped;
   }
}

}  // namespace

std::string GetCanonicalForm(const ElementNode* element, const Prefixes& prefixes, const ElementNode* part,
                             const Prefixes* partPrefixes) {
   const xmlNode* top = GetTreeNode(element);
   if (!top->doc)
      throw InvalidArgumentException(element->GetName() + " is in no document");
   return CanonicalWriter(part ? GetTreeNode(part) : nullptr, partPrefixes).Write(top, prefixes);
}

}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
