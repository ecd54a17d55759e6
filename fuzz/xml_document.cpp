// Any bytes are either a document or an XMLParseException.

#include <cstddef>
#include <cstdint>

#include <lumarin/stream.h>
#include <lumarin/xml.h>

using namespace Lumarin;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
   Ref<Xml::XMLHandler> handler;
   Xml::CreateXMLDocumentHandler(handler);
   Ref<Xml::XMLParser> parser;
   Xml::CreateXMLParser(handler, parser);
   Ref<Reader> text;
   // The explicit size keeps NUL bytes in the text instead of ending it at the first one.
   CreateStringReader(std::string(reinterpret_cast<const char*>(bytes), size), text);
   // Only the parser's own exception is swallowed; one of another type leaves the function
   // uncaught, which the fuzzer reports as a crash.
   try {
      Ref<Xml::Node> document;
      parser->Parse(text, document);
   } catch (const Xml::XMLParseException&) {
   }
   return 0;
}
