#include <climits>
#include <map>
#include <memory>
#include <mutex>
#include <type_traits>
#include <vector>

#include <expat.h>
#include <libxml/parser.h>

#include "xml_tree.h"

namespace Lumarin {
namespace Xml {

namespace {

// Both are far beyond real documents. They keep the cost of a hostile one in line with its length: later
// steps climb to an element's ancestors and compare its attributes with each other.
const int MAX_DEPTH = 1000;
const int MAX_ATTRIBUTES = 1000;

const xmlChar* ToXml(const char* text) {
   return reinterpret_cast<const xmlChar*>(text);
}

const char* GetPrefix(const xmlNs* declaration) {
   return declaration->prefix ? reinterpret_cast<const char*>(declaration->prefix) : "";
}

struct FreeDocument {
   void operator()(xmlDocPtr document) const { xmlFreeDoc(document); }
};
struct FreeParser {
   void operator()(XML_Parser parser) const { XML_ParserFree(parser); }
};

// libxml2 sets itself up on first use, which two threads must not do at the same time.
void SetUpLibrary() {
   static std::once_flag once;
   std::call_once(once, [] {
      xmlInitParser();
      xmlDictFree(xmlDictCreate());
   });
}

// Builds libxml2's tree from what expat reports. Served requests are read with expat, and a signature must
// not be checked on what another parser makes of the same text.
class TreeBuilder {
public:
   TreeBuilder();

   // The caller owns the document. A builder builds once.
   xmlDocPtr Build(const std::string& text);

private:
   void StartElement(const char* name, const char** attributes);
   void EndElement();
   void AddNode(xmlNodePtr node);
   void Refuse(const char* message);

   // Puts the declarations among the attributes in force and returns them as a list.
   xmlNsPtr Declare(const char** attributes);

   // What the prefix stands for in this place, or null.
   xmlNsPtr FindDeclaration(std::string_view prefix) const;

   // The text in the document's dictionary.
   xmlChar* Intern(std::string_view name) const;

   std::unique_ptr<std::remove_pointer_t<XML_Parser>, FreeParser> _parser;
   std::unique_ptr<xmlDoc, FreeDocument> _document;
   xmlNodePtr _parent;  // of what comes next
   int _depth = 0;
   std::string _text;                                                        // comes in pieces
   std::map<std::string, std::vector<xmlNsPtr>, std::less<>> _declarations;  // by prefix, the innermost last
   const char* _refusal = nullptr;
};

TreeBuilder::TreeBuilder()
   : _parser(XML_ParserCreate(nullptr)),
     _document(xmlNewDoc(ToXml("1.0"))),
     _parent(reinterpret_cast<xmlNodePtr>(_document.get())) {
   _document->dict = xmlDictCreate();
   XML_Parser parser = _parser.get();
   XML_SetUserData(parser, this);
   XML_SetStartElementHandler(parser, [](void* self, const char* name, const char** attributes) {
      static_cast<TreeBuilder*>(self)->StartElement(name, attributes);
   });
   XML_SetEndElementHandler(parser,
                            [](void* self, const char*) { static_cast<TreeBuilder*>(self)->EndElement(); });
   XML_SetCharacterDataHandler(parser, [](void* self, const char* text, int length) {
      static_cast<TreeBuilder*>(self)->_text.append(text, length);
   });
   XML_SetCommentHandler(parser, [](void* self, const char* text) {
      auto* builder = static_cast<TreeBuilder*>(self);
      builder->AddNode(xmlNewDocComment(builder->_document.get(), ToXml(text)));
   });
   XML_SetProcessingInstructionHandler(parser, [](void* self, const char* target, const char* data) {
      auto* builder = static_cast<TreeBuilder*>(self);
      builder->AddNode(xmlNewDocPI(builder->_document.get(), ToXml(target), ToXml(data)));
   });
   XML_SetStartDoctypeDeclHandler(parser, [](void* self, const char*, const char*, const char*, int) {
      static_cast<TreeBuilder*>(self)->Refuse("A DOCTYPE is not allowed");
   });
}

xmlDocPtr TreeBuilder::Build(const std::string& text) {
   if (text.size() > INT_MAX)
      throw XMLParseException("The document is too long", 0);
   if (XML_Parse(_parser.get(), text.data(), static_cast<int>(text.size()), XML_TRUE) != XML_STATUS_OK) {
      throw XMLParseException(_refusal ? _refusal : XML_ErrorString(XML_GetErrorCode(_parser.get())),
                              static_cast<int>(XML_GetCurrentLineNumber(_parser.get())));
   }
   return _document.release();
}

void TreeBuilder::Refuse(const char* message) {
   _refusal = message;
   XML_StopParser(_parser.get(), XML_FALSE);
}

xmlChar* TreeBuilder::Intern(std::string_view name) const {
   return const_cast<xmlChar*>(
      xmlDictLookup(_document->dict, ToXml(name.data()), static_cast<int>(name.size())));
}

xmlNsPtr TreeBuilder::Declare(const char** attributes) {
   xmlNsPtr first = nullptr;
   xmlNsPtr* next = &first;
   for (; *attributes; attributes += 2) {
      SplitName name(attributes[0]);
      if (!name.IsDeclaration())
         continue;
      std::string prefix(name.GetDeclaredPrefix());
      // Null for the prefix "xml", which needs no declaration.
      *next = xmlNewNs(nullptr, ToXml(attributes[1]), prefix.empty() ? nullptr : ToXml(prefix.c_str()));
      if (*next) {
         _declarations[prefix].push_back(*next);
         next = &(*next)->next;
      }
   }
   return first;
}

xmlNsPtr TreeBuilder::FindDeclaration(std::string_view prefix) const {
   if (prefix == "xml")
      return xmlSearchNs(_document.get(), _parent, ToXml("xml"));
   auto found = _declarations.find(prefix);
   if (found == _declarations.end() || found->second.empty() || !found->second.back()->href[0])
      return nullptr;
   return found->second.back();
}

void TreeBuilder::AddNode(xmlNodePtr node) {
   if (!_text.empty()) {
      int length = static_cast<int>(_text.size());
      xmlAddChild(_parent, xmlNewDocTextLen(_document.get(), ToXml(_text.data()), length));
      _text.clear();
   }
   if (node)
      xmlAddChild(_parent, node);
}

void TreeBuilder::StartElement(const char* name, const char** attributes) {
   if (_depth == MAX_DEPTH) {
      Refuse("Elements are nested too deep");
      return;
   }
   if (XML_GetSpecifiedAttributeCount(_parser.get()) > 2 * MAX_ATTRIBUTES) {
      Refuse("An element has too many attributes");
      return;
   }
   xmlNsPtr declarations = Declare(attributes);
   // A prefix without declaration stays in the name.
   SplitName split(name);
   xmlNsPtr declaration = FindDeclaration(split.prefix);
   xmlNodePtr element =
      xmlNewDocNodeEatName(_document.get(), declaration, Intern(declaration ? split.local : name), nullptr);
   element->nsDef = declarations;
   for (; *attributes; attributes += 2) {
      split = SplitName(attributes[0]);
      if (!split.IsDeclaration()) {
         declaration = split.prefix.empty() ? nullptr : FindDeclaration(split.prefix);
         xmlNewNsPropEatName(element, declaration, Intern(declaration ? split.local : attributes[0]),
                             ToXml(attributes[1]));
      }
   }
   AddNode(element);
   _parent = element;
   ++_depth;
}

void TreeBuilder::EndElement() {
   if (_refusal)
      return;  // expat may still report the end of the element that was refused
   AddNode(nullptr);
   for (xmlNsPtr declaration = _parent->nsDef; declaration; declaration = declaration->next)
      _declarations[GetPrefix(declaration)].pop_back();
   _parent = _parent->parent;
   --_depth;
}

// The reader may throw, so it is not called from inside a parser.
std::string ReadAll(Reader* reader) {
   std::string text;
   char buffer[16384];
   int count;
   while ((count = reader->Read(buffer, sizeof buffer)) >= 0)
      text.append(buffer, count);
   return text;
}

// There is one kind of handler, and it has nothing to say.
class XMLHandlerImpl : public XMLHandler, public ObjectImpl {};

class XMLParserImpl : public XMLParser, public ObjectImpl {
public:
   void Parse(Reader* reader, Ref<Node>& out) override {
      SetUpLibrary();
      std::string text = ReadAll(reader);
      WrapDocument(TreeBuilder().Build(text), out);
   }
};

class XMLParserPoolImpl : public XMLParserPool, public ObjectImpl {
public:
   void GetParser(Ref<XMLParser>& out) override { out = new XMLParserImpl; }
};

}  // namespace

XMLParseException::XMLParseException(const std::string& message, int line)
   : Exception(message), _line(line) {}

int XMLParseException::GetLine() const {
   return _line;
}

void CreateXMLDocumentHandler(Ref<XMLHandler>& out) {
   out = new XMLHandlerImpl;
}

void CreateXMLParser(XMLHandler*, Ref<XMLParser>& out) {
   out = new XMLParserImpl;
}

void CreateXMLParserPool(Ref<XMLParserPool>& out) {
   out = new XMLParserPoolImpl;
}

}  // namespace Xml
}  // namespace Lumarin
