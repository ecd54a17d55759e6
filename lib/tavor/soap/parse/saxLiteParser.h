#pragma once

// Reads a document in chunks and hands each element to a handler.
//
// The owner fills the parser's buffers from its own source and passes them on as they come:
//
//    parser.Start(&rootHandler);
//    while ((count = reader->Read(parser.GetBuffer(), parser.GetBufferSize())) >= 0)
//       if (!parser.ParseBuffer(count, false, error))
//          return false;
//    return parser.ParseBuffer(0, true, error);
//
// Documents may come from anybody: depth and number of elements are limited, definitions of entities and
// attributes are refused, and the work grows in line with the size. Nothing is thrown for what a document
// holds. A failure ends the parse; `error` then tells why, and for each open element what its handler was
// doing and where.

#include <string>
#include <vector>

#include "contextHandler.h"
#include "namespaceScopes.h"

struct XML_ParserStruct;

namespace Tavor {
namespace SoapParse {

class SAXLiteParser {
public:
   // A limit of 0 is none.
   SAXLiteParser(int bufferSize, int maxDepth, int maxElementCount);
   SAXLiteParser(const SAXLiteParser&) = delete;
   ~SAXLiteParser();

   // Declares a prefix for the whole document. Before `Start`.
   void PredefineNamespaceName(const char* prefix, const char* uri);
   // The root handler chooses the handler of the document element, and is told of the document's end.
   void Start(ContextHandler* rootHandler);

   int GetBufferSize() const { return _bufferSize; }
   char* GetBuffer();  // throws `std::bad_alloc` when a document has used up the memory
   // Parses what the owner wrote into the last buffer. After false the parser is done. The final buffer may
   // hold text too, which spares counting its lines.
   bool ParseBuffer(int length, bool isFinal, std::string& error);
   // Ends the parse from outside, when there is no more to read.
   void Abort(std::string& error);

   // The last error that was one of syntax; "" for none.
   const std::string& GetXmlErrorText() const { return _xmlErrorText; }
   int GetXmlErrorLine() const { return _xmlErrorLine; }

private:
   struct Context {
      long long line, column;  // of the start tag
      ContextHandler* handler;
      int declarations;  // how many namespaces the element declared
   };
   // A name taken apart. The texts are those of the document, or of the declarations in force.
   struct Name {
      const char* written;
      const char* local;
      NamespaceScopes::Namespace ns;

      bool HasUndefinedPrefix() const { return local != written && *ns.uri == '\0'; }
      bool IsXsi(const char* name) const;
   };
   struct Attribute {
      Name name;
      const char* value;
      bool isXsiType;
   };
   struct Callbacks;  // where the XML library calls us

   void Reset();
   void Prepare();
   void StartElement(const char* name, const char** attributes);
   void EndElement();
   void Characters(const char* data, int length);
   void RefuseDefinition(const char* kind, const char* name);

   bool CheckLimits();
   bool ReadAttributes(const char* element, const char** attributes, int& declarations);
   Name ResolveName(const char* written) const;
   bool RefuseUndefinedPrefix(const char* what, const Name& name);
   bool OpenContext(const char* element, int declarations);
   bool CloseContext();
   bool CheckAttributePrefixes();
   bool SetXsiType(ContextHandler* handler);
   bool SetAttributes(ContextHandler* handler, bool areOfChild);

   // Calls `call` and says whether it succeeded. What it throws becomes a message that names the operation
   // and its subject; only the one for an unknown exception has the brackets.
   template<class Call>
   bool Guard(const char* operation, const char* subject, const char* brackets, Call call);
   void DescribeException(const char* operation, const char* subject, const char* brackets);
   void Stop();
   void FlushContexts();

   XML_ParserStruct* const _parser;
   const int _bufferSize;
   const int _maxDepth;
   const int _maxElementCount;
   int _elementCount = 0;
   long long _byteCount = 0;
   bool _isComplete = false;              // the document was read to its end
   std::string* _errorMessage = nullptr;  // while the parser runs
   bool _hasBuffer = false;
   bool _stopped = false;
   std::vector<Context> _contexts;      // the root's, then one for each open element
   std::vector<Attribute> _attributes;  // of the element that is being opened, but for declarations
   NamespaceScopes _namespaces;
   std::string _xmlErrorText;
   int _xmlErrorLine = 0;
};

}  // namespace SoapParse
}  // namespace Tavor
