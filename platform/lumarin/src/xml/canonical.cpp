#include <memory>

#include <libxml/c14n.h>
#include <libxml/xmlerror.h>

#include "signature.h"
#include "tree.h"

namespace Lumarin {
namespace Xml {
namespace Security {

namespace {

// Changes one link of a tree for the time of a scope.
class ScopedLink {
public:
   ScopedLink(xmlNodePtr& link, xmlNodePtr value) : _link(link), _old(link) { _link = value; }
   ScopedLink(const ScopedLink&) = delete;
   ~ScopedLink() { _link = _old; }

private:
   xmlNodePtr& _link;
   const xmlNodePtr _old;
};

// Keeps this thread's complaints of libxml2, which quote the document, from standard error.
class ScopedSilence {
public:
   ScopedSilence() : _handler(xmlStructuredError), _context(xmlStructuredErrorContext) {
      xmlSetStructuredErrorFunc(nullptr, [](void*, xmlErrorPtr) {});
   }
   ScopedSilence(const ScopedSilence&) = delete;
   ~ScopedSilence() { xmlSetStructuredErrorFunc(_context, _handler); }

private:
   const xmlStructuredErrorFunc _handler;
   void* const _context;
};

// Adds up what libxml2 compares on its way: every name, and every prefix to declare, with the declarations in
// force and with the attributes beside it. And what it may write: each name's namespace, however often that
// stood in the document. Both could grow with the square of a hostile document's length, before anybody knows
// who sent it.
class CostMeter {
public:
   explicit CostMeter(std::size_t prefixes) : _prefixes(prefixes) {}

   // The second argument is the length of all prefixes that are declared above the element.
   void Add(const xmlNode* element, long long declared) {
      declared += GetDeclaredLength(element);
      long long names = 1, beside = 0;
      _written += GetNamespaceLength(element);
      for (const xmlAttr* attribute = element->properties; attribute; attribute = attribute->next) {
         ++names;
         const int length = GetNamespaceLength(attribute);
         beside += xmlStrlen(attribute->name) + length;
         _written += length;
      }
      _names += names;
      _compared += (names + _prefixes) * (declared + beside);
      for (const xmlNode* child = element->children; child && IsInLineWithLength(); child = child->next)
         if (child->type == XML_ELEMENT_NODE)
            Add(child, declared);
   }

   // Real documents stay far below these figures.
   bool IsInLineWithLength() const {
      return _compared <= 10000000 + 1000 * _names && _written <= 2000000 + 100 * _names;
   }

   static long long GetDeclaredLength(const xmlNode* element) {
      long long length = 0;
      for (const xmlNs* declaration = element->nsDef; declaration; declaration = declaration->next)
         length += 1 + xmlStrlen(declaration->prefix);
      return length;
   }

private:
   template<class T>  // xmlNode or xmlAttr
   static int GetNamespaceLength(const T* node) {
      return node->ns ? xmlStrlen(node->ns->href) : 0;
   }

   const long long _prefixes;
   long long _names = 0, _compared = 0, _written = 0;
};

void CheckCost(const xmlNode* top, std::size_t prefixes) {
   long long declared = 0;
   for (const xmlNode* above = top->parent; above && above->type == XML_ELEMENT_NODE; above = above->parent)
      declared += CostMeter::GetDeclaredLength(above);
   CostMeter meter(prefixes);
   meter.Add(top, declared);
   if (!meter.IsInLineWithLength())
      throw SignatureRefusedException("Too many namespaces are declared");
}

xmlNodePtr& GetLinkTo(xmlNodePtr node) {
   return node->prev ? node->prev->next : node->parent->children;
}

}  // namespace

std::string GetCanonicalForm(const ElementNode* element, const Prefixes& prefixes,
                             const ElementNode* without) {
   xmlNodePtr top = GetTreeNode(element);
   if (!top->doc)
      throw InvalidArgumentException(element->GetName() + " is in no document");
   CheckCost(top, prefixes.size());
   // libxml2 writes whole documents, or asks about every node of one. For this moment the element is all that
   // its document has, so the cost is that of the element.
   ScopedLink onlyChild(top->doc->children, top);
   ScopedLink lastChild(top->next, nullptr);
   xmlNodePtr hidden = without ? GetTreeNode(without) : nullptr;
   xmlNodePtr none = nullptr;
   ScopedLink skipHidden(hidden ? GetLinkTo(hidden) : none, hidden ? hidden->next : nullptr);

   std::vector<xmlChar*> inclusive;
   for (const std::string& prefix : prefixes)
      inclusive.push_back(reinterpret_cast<xmlChar*>(const_cast<char*>(prefix.c_str())));
   inclusive.push_back(nullptr);
   ScopedSilence silence;
   std::unique_ptr<xmlOutputBuffer, decltype(&xmlOutputBufferClose)> out(xmlAllocOutputBuffer(nullptr),
                                                                         xmlOutputBufferClose);
   if (xmlC14NExecute(top->doc, nullptr, nullptr, XML_C14N_EXCLUSIVE_1_0, inclusive.data(), 0, out.get()) < 0)
      throw SignatureRefusedException(element->GetName() + " has no canonical form");
   return std::string(reinterpret_cast<const char*>(xmlOutputBufferGetContent(out.get())),
                      xmlOutputBufferGetSize(out.get()));
}

}  // namespace Security
}  // namespace Xml
}  // namespace Lumarin
