#include <climits>
#include <cstdio>
#include <memory>
#include <mutex>

#include <libxml/SAX2.h>
#include <libxml/parser.h>
#include <libxml/parserInternals.h>

#include "xml_tree.h"

namespace Lumarin {
namespace Xml {

namespace {

const int kMaxDepth = 1000;

// Why a text was refused: the first reason counts. Filled from libxml2's callbacks, which no exception may
// leave.
struct Refusal {
   char message[256] = "";
   int line = 0;

   void Set(const char* reason, int where) {
      if (!message[0]) {
         std::snprintf(message, sizeof message, "%s", reason);
         line = where;
      }
   }
};

Refusal* GetRefusal(void* parser) {
   return static_cast<Refusal*>(static_cast<xmlParserCtxtPtr>(parser)->_private);
}

void Refuse(void* parser, const char* reason) {
   GetRefusal(parser)->Set(reason, xmlSAX2GetLineNumber(parser));
   xmlStopParser(static_cast<xmlParserCtxtPtr>(parser));
}

void OnError(void* parser, xmlErrorPtr error) {
   if (error->level == XML_ERR_FATAL) {
      GetRefusal(parser)->Set(error->message, error->line);
   }
}

void OnDoctype(void* parser, const xmlChar*, const xmlChar*, const xmlChar*) {
   Refuse(parser, "A DOCTYPE is not allowed");
}

void OnStartElement(void* parser, const xmlChar* name, const xmlChar* prefix, const xmlChar* uri,
                    int namespaceCount, const xmlChar** namespaces, int attributeCount, int defaultedCount,
                    const xmlChar** attributes) {
   if (static_cast<xmlParserCtxtPtr>(parser)->nodeNr >= kMaxDepth) {
      Refuse(parser, "Elements are nested too deep");
      return;
   }
   xmlSAX2StartElementNs(parser, name, prefix, uri, namespaceCount, namespaces, attributeCount,
                         defaultedCount, attributes);
}

struct FreeParser {
   void operator()(xmlParserCtxtPtr parser) const { xmlFreeParserCtxt(parser); }
};
struct FreeDocument {
   void operator()(xmlDocPtr document) const { xmlFreeDoc(document); }
};

// The whole text. The reader may throw, so it is not called from inside libxml2.
std::string ReadAll(Reader* reader) {
   std::string text;
   char buffer[16384];
   int count;
   while ((count = reader->Read(buffer, sizeof buffer)) >= 0) {
      text.append(buffer, count);
   }
   return text;
}

class XMLHandlerImpl : public XMLHandler, public ObjectImpl {};

class XMLParserImpl : public XMLParser, public ObjectImpl {
public:
   void Parse(Reader* reader, Ref<Node>& out) override;
};

void XMLParserImpl::Parse(Reader* reader, Ref<Node>& out) {
   static std::once_flag initialized;
   std::call_once(initialized, xmlInitParser);

   std::string text = ReadAll(reader);
   if (text.size() > INT_MAX) {
      throw XMLParseException("The document is too long", 0);
   }
   std::unique_ptr<xmlParserCtxt, FreeParser> parser(xmlNewParserCtxt());
   Refusal refusal;
   parser->_private = &refusal;
   parser->sax->serror = OnError;
   parser->sax->internalSubset = OnDoctype;
   parser->sax->startElementNs = OnStartElement;
   // Without HUGE, a text longer than 10 MB is cut off and called well-formed.
   std::unique_ptr<xmlDoc, FreeDocument> document(
      xmlCtxtReadMemory(parser.get(), text.data(), static_cast<int>(text.size()), nullptr, nullptr,
                        XML_PARSE_NONET | XML_PARSE_NOCDATA | XML_PARSE_HUGE));
   if (!document || parser->disableSAX) {
      std::string message = refusal.message[0] ? refusal.message : "Malformed document";
      throw XMLParseException(message.substr(0, message.find_last_not_of('\n') + 1), refusal.line);
   }
   WrapDocument(document.release(), out);
}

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

// There is one kind of handler, and it has nothing to say.
void CreateXMLParser(XMLHandler*, Ref<XMLParser>& out) {
   out = new XMLParserImpl;
}

void CreateXMLParserPool(Ref<XMLParserPool>& out) {
   out = new XMLParserPoolImpl;
}

}  // namespace Xml
}  // namespace Lumarin
