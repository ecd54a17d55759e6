#include <climits>
#include <cstdlib>
#include <map>
#include <memory>
#include <mutex>
#include <type_traits>
#include <vector>

#include <expat.h>
#include <libxml/parser.h>

#include "tree.h"

namespace Lumarin {
namespace Xml {

namespace {

// Both are far beyond real documents. They keep the cost of a hostile one in line with its length: later
// steps climb to an element's ancestors and compare its attributes with each other.
const int MAX_DEPTH = 1000;
const int MAX_ATTRIBUTES = 1000;

// A node takes some 170 bytes, however short its text is. An attribute is two: its name and its value.
const int MAX_NODES = 1100000;

template<class T>
T* Made(T* part) {
   if (!part)
      throw std::bad_alloc();
   return part;
}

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
      // At the exit libxml2 would free its locks, under threads that still read. It does so only while it
      // frees memory by the system's own function.
      xmlFree = [](void* memory) { std::free(memory); };
      xmlInitParser();
      xmlDictFree(xmlDictCreate());
   });
}

// Builds libxml2's tree from what expat reports. Served requests are read with expat, and a signature must
// not be checked on what another parser makes of the same text.
class TreeBuilder {
public:
   explicit TreeBuilder(int maxNodes);

   // The caller owns the document. A builder builds once.
   xmlDocPtr Build(const std::string& text);

private:
   struct Refusal {
      const char* message;
   };

   // Runs a step for one of expat's handlers. What it throws ends the parse:
   // no exception passes through expat.
   template<class Step>
   static void Handle(void* self, Step step);

   void StartElement(const char* name, const char** attributes);
   void EndElement();
   void AddText();  // what has come since the last node
   void AddNode(xmlNodePtr node);
   void Count(int nodes);

   // Puts the declarations among the attributes in force, as those of the element.
   void Declare(xmlNodePtr element, const char** attributes);

   // What the prefix stands for in this place, or null.
   xmlNsPtr FindDeclaration(std::string_view prefix) const;

   // The text in the document's dictionary.
   xmlChar* Intern(std::string_view name) const;

   std::unique_ptr<std::remove_pointer_t<XML_Parser>, FreeParser> _parser;
   std::unique_ptr<xmlDoc, FreeDocument> _document;
   xmlNodePtr _parent;  // of what comes next
   int _depth = 0;
   int _nodesLeft;
   std::string _text;                                                        // comes in pieces
   std::map<std::string, std::vector<xmlNsPtr>, std::less<>> _declarations;  // by prefix, the innermost last
   const char* _refusal = nullptr;
};

template<class Step>
void TreeBuilder::Handle(void* self, Step step) {
   TreeBuilder& builder = *static_cast<TreeBuilder*>(self);
   if (builder._refusal)
      return;  // expat may still report the end of the element that was refused
   try {
      step(builder);
      return;
   } catch (const Refusal& refusal) {
      builder._refusal = refusal.message;
   } catch (const std::bad_alloc&) {
      builder._refusal = XML_ErrorString(XML_ERROR_NO_MEMORY);
   }
   XML_StopParser(builder._parser.get(), XML_FALSE);
}

TreeBuilder::TreeBuilder(int maxNodes)
   : _parser(Made(XML_ParserCreate(nullptr))),
     _document(Made(xmlNewDoc(ToXml("1.0")))),
     _parent(reinterpret_cast<xmlNodePtr>(_document.get())),
     _nodesLeft(maxNodes) {
   _document->dict = Made(xmlDictCreate());
   XML_Parser parser = _parser.get();
   XML_SetUserData(parser, this);
   XML_SetStartElementHandler(parser, [](void* self, const char* name, const char** attributes) {
      Handle(self, [=](TreeBuilder& builder) { builder.StartElement(name, attributes); });
   });
   XML_SetEndElementHandler(parser, [](void* self, const char*) {
      Handle(self, [](TreeBuilder& builder) { builder.EndElement(); });
   });
   XML_SetCharacterDataHandler(parser, [](void* self, const char* text, int length) {
      Handle(self, [=](TreeBuilder& builder) { builder._text.append(text, length); });
   });
   XML_SetCommentHandler(parser, [](void* self, const char* text) {
      Handle(self, [=](TreeBuilder& builder) {
         builder.AddText();
         builder.AddNode(xmlNewDocComment(builder._document.get(), ToXml(text)));
      });
   });
   XML_SetProcessingInstructionHandler(parser, [](void* self, const char* target, const char* data) {
      Handle(self, [=](TreeBuilder& builder) {
         builder.AddText();
         builder.AddNode(xmlNewDocPI(builder._document.get(), ToXml(target), ToXml(data)));
      });
   });
   XML_SetStartDoctypeDeclHandler(parser, [](void* self, const char*, const char*, const char*, int) {
      Handle(self, [](TreeBuilder&) { throw Refusal{"A DOCTYPE is not allowed"}; });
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

void TreeBuilder::Count(int nodes) {
   if (nodes > _nodesLeft)
      throw Refusal{"The document has too many nodes"};
   _nodesLeft -= nodes;
}

xmlChar* TreeBuilder::Intern(std::string_view name) const {
   return const_cast<xmlChar*>(
      Made(xmlDictLookup(_document->dict, ToXml(name.data()), static_cast<int>(name.size()))));
}

void TreeBuilder::Declare(xmlNodePtr element, const char** attributes) {
   xmlNsPtr* next = &element->nsDef;
   for (; *attributes; attributes += 2) {
      SplitName name(attributes[0]);
      if (!name.IsDeclaration() || name.GetDeclaredPrefix() == "xml")  // which needs no declaration
         continue;
      std::string prefix(name.GetDeclaredPrefix());
      *next = Made(xmlNewNs(nullptr, ToXml(attributes[1]), prefix.empty() ? nullptr : ToXml(prefix.c_str())));
      _declarations[prefix].push_back(*next);
      next = &(*next)->next;
   }
}

xmlNsPtr TreeBuilder::FindDeclaration(std::string_view prefix) const {
   if (prefix == "xml")
      return xmlSearchNs(_document.get(), _parent, ToXml("xml"));
   auto found = _declarations.find(prefix);
   if (found == _declarations.end() || found->second.empty() || !found->second.back()->href[0])
      return nullptr;
   return found->second.back();
}

void TreeBuilder::AddText() {
   if (_text.empty())
      return;
   AddNode(xmlNewDocTextLen(_document.get(), ToXml(_text.data()), static_cast<int>(_text.size())));
   Made(_parent->last->content);
   _text.clear();
}

// The document owns the node before anything can fail.
void TreeBuilder::AddNode(xmlNodePtr node) {
   xmlAddChild(_parent, Made(node));
   Count(1);
}

void TreeBuilder::StartElement(const char* name, const char** attributes) {
   const int namesAndValues = XML_GetSpecifiedAttributeCount(_parser.get());
   if (_depth == MAX_DEPTH)
      throw Refusal{"Elements are nested too deep"};
   if (namesAndValues > 2 * MAX_ATTRIBUTES)
      throw Refusal{"An element has too many attributes"};
   Count(namesAndValues);
   AddText();
   xmlNodePtr element = xmlNewDocNodeEatName(_document.get(), nullptr, Intern(name), nullptr);
   AddNode(element);
   Declare(element, attributes);
   // A prefix without declaration stays in the name.
   SplitName split(name);
   element->ns = FindDeclaration(split.prefix);
   if (element->ns && !split.prefix.empty())
      element->name = Intern(split.local);
   for (; *attributes; attributes += 2) {
      split = SplitName(attributes[0]);
      if (!split.IsDeclaration()) {
         xmlNsPtr declaration = split.prefix.empty() ? nullptr : FindDeclaration(split.prefix);
         xmlChar* written = Intern(declaration ? split.local : attributes[0]);
         Made(Made(xmlNewNsPropEatName(element, declaration, written, ToXml(attributes[1])))->children);
      }
   }
   _parent = element;
   ++_depth;
}

void TreeBuilder::EndElement() {
   AddText();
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
      WrapDocument(TreeBuilder(_maxNodes).Build(text), out);
   }
   void SetMaxNodes(int count) override { _maxNodes = count; }

private:
   int _maxNodes = MAX_NODES;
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
