#include "saxLiteParser.h"

#include <cstring>
#include <random>

#include <expat.h>
#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include "tavor/soap/names.h"

namespace Tavor {
namespace SoapParse {
namespace {

const char* const SOURCE = "lib/tavor/soapParse/saxLiteParser";

// The prefix that an attribute declares: "" for the default namespace, null for an ordinary attribute.
const char* GetDeclaredPrefix(const char* attribute) {
   if (attribute[0] != 'x' || std::strncmp(attribute, "xmlns", 5) != 0)
      return nullptr;
   if (attribute[5] == ':')
      return attribute + 6;
   return attribute[5] == '\0' ? attribute + 5 : nullptr;
}

bool IsXsiType(const char* ns, const char* local) {
   return std::strcmp(local, "type") == 0 && std::strcmp(ns, XSI_NAMESPACE) == 0;
}

}  // namespace

struct SAXLiteParser::Callbacks {
   static void StartElement(void* self, const char* name, const char** attributes) {
      static_cast<SAXLiteParser*>(self)->StartElement(name, attributes);
   }
   static void EndElement(void* self, const char*) { static_cast<SAXLiteParser*>(self)->EndElement(); }
   static void Characters(void* self, const char* data, int length) {
      static_cast<SAXLiteParser*>(self)->Characters(data, length);
   }
   static void EntityDeclaration(void* self, const char* name, int, const char*, int, const char*,
                                 const char*, const char*, const char*) {
      static_cast<SAXLiteParser*>(self)->RefuseDefinition("entity", name);
   }
   static void AttributeDeclaration(void* self, const char*, const char* name, const char*, const char*,
                                    int) {
      static_cast<SAXLiteParser*>(self)->RefuseDefinition("attribute", name);
   }
};

SAXLiteParser::SAXLiteParser(int bufferSize, int maxDepth, int maxElementCount)
   : _parser(XML_ParserCreate_MM(nullptr, nullptr, nullptr)),
     _bufferSize(bufferSize),
     _maxDepth(maxDepth),
     _maxElementCount(maxElementCount) {
   LUMARIN_ASSERT(bufferSize > 0, "bufferSize > 0", SOURCE);
   if (_parser == nullptr)
      throw std::bad_alloc();
   Prepare();
}

SAXLiteParser::~SAXLiteParser() {
   XML_ParserFree(_parser);
}

void SAXLiteParser::Reset() {
   XML_ParserReset(_parser, nullptr);
   Prepare();
}

void SAXLiteParser::Prepare() {
   // Left to itself, each parser asks the system for a random number.
   static const unsigned long hashSalt = std::random_device()() | 1;
   XML_SetHashSalt(_parser, hashSalt);
   XML_SetUserData(_parser, this);
   XML_SetElementHandler(_parser, Callbacks::StartElement, Callbacks::EndElement);
   XML_SetCharacterDataHandler(_parser, Callbacks::Characters);
   XML_SetEntityDeclHandler(_parser, Callbacks::EntityDeclaration);
   XML_SetAttlistDeclHandler(_parser, Callbacks::AttributeDeclaration);
}

void SAXLiteParser::PredefineNamespaceName(const char* prefix, const char* uri) {
   LUMARIN_ASSERT(_contexts.empty(), "_contexts.empty()", SOURCE);
   _namespaces[prefix] = {uri};
}

void SAXLiteParser::Start(ContextHandler* rootHandler) {
   LUMARIN_ASSERT(_contexts.empty(), "_contexts.empty()", SOURCE);
   LUMARIN_ASSERT(rootHandler != nullptr, "rootHandler != __null", SOURCE);
   _elementCount = 0;
   _contexts.push_back({static_cast<long long>(XML_GetCurrentLineNumber(_parser)),
                        static_cast<long long>(XML_GetCurrentColumnNumber(_parser)), rootHandler, 0});
}

char* SAXLiteParser::GetBuffer() {
   void* buffer = XML_GetBuffer(_parser, _bufferSize);
   if (buffer == nullptr)
      throw std::bad_alloc();
   _hasBuffer = true;
   return static_cast<char*>(buffer);
}

bool SAXLiteParser::ParseBuffer(int length, bool isFinal, std::string& error) {
   LUMARIN_ASSERT(_hasBuffer, "_lastBuffer != __null", SOURCE);
   LUMARIN_ASSERT(!_contexts.empty(), "!_contexts.empty()", SOURCE);
   LUMARIN_ASSERT(length >= 0, "length >= 0", SOURCE);
   _stopped = false;
   _errorMessage = &error;
   if (length > 0 || isFinal) {
      bool isWellFormed = XML_ParseBuffer(_parser, length, isFinal) == XML_STATUS_OK;
      if (!isWellFormed && !_stopped) {
         const char* text = XML_ErrorString(XML_GetErrorCode(_parser));
         _xmlErrorText = text == nullptr ? "" : text;
         _xmlErrorLine = static_cast<int>(XML_GetCurrentLineNumber(_parser));
         error += text == nullptr ? "\nUnknown error result from expat parser"
                                  : "\nError returned by expat parser: " + _xmlErrorText;
         Stop();
      } else if (isWellFormed && !_stopped && isFinal) {
         CloseContext();
      }
   }
   _hasBuffer = false;
   _errorMessage = nullptr;
   if (_stopped)
      Reset();
   return !_stopped;
}

void SAXLiteParser::Abort(std::string& error) {
   LUMARIN_ASSERT(_errorMessage == nullptr, "_errorMessage == __null", SOURCE);
   _errorMessage = &error;
   FlushContexts();
   _errorMessage = nullptr;
   Reset();
}

void SAXLiteParser::Stop() {
   XML_StopParser(_parser, XML_FALSE);
   _stopped = true;
   FlushContexts();
}

// What was going on in each open element, the innermost first.
void SAXLiteParser::FlushContexts() {
   std::string& error = *_errorMessage;
   for (; !_contexts.empty(); _contexts.pop_back()) {
      const Context& context = _contexts.back();
      error += '\n';
      try {
         context.handler->AbortContext(error);
      } catch (const Lumarin::Exception& e) {
         Describe(error, "Unexpected exception from AbortContext: %1", e);
      } catch (...) {
         error += "Unknown exception from AbortContext()";
      }
      Describe(error, "\nat line %1, column %2", context.line, context.column);
   }
}

template<class Call>
bool SAXLiteParser::Guard(const char* operation, const char* subject, const char* brackets, Call call) {
   try {
      return call();
   } catch (const Lumarin::Exception& e) {
      Describe(*_errorMessage, "Unexpected exception %1%2: %3", operation, subject, e);
   } catch (...) {
      Describe(*_errorMessage, "Unknown exception %1%2%3", operation, subject, brackets);
   }
   return false;
}

void SAXLiteParser::StartElement(const char* name, const char** attributes) {
   if (_stopped)
      return;
   int declarations = 0;
   Name resolved;
   bool isGood = CheckLimits() && DeclareNamespaces(attributes, declarations) &&
                 RefuseNil(name, attributes) && ResolveName(name, ELEMENT, resolved) &&
                 OpenContext(resolved, attributes, declarations);
   if (!isGood)
      Stop();
}

bool SAXLiteParser::CheckLimits() {
   if (_maxElementCount > 0 && ++_elementCount > _maxElementCount)
      return Refuse(*_errorMessage, "XML document element count exceeds configured maximum %1",
                    _maxElementCount);
   if (_maxDepth > 0 && static_cast<int>(_contexts.size()) > _maxDepth)
      return Refuse(*_errorMessage, "XML element depth exceeds configured maximum %1", _maxDepth);
   return true;
}

bool SAXLiteParser::DeclareNamespaces(const char** attributes, int& count) {
   for (; *attributes != nullptr; attributes += 2) {
      const char* prefix = GetDeclaredPrefix(attributes[0]);
      if (prefix == nullptr)
         continue;
      const char* uri = attributes[1];
      if (*prefix != '\0' && *uri == '\0')
         return Refuse(*_errorMessage, "Definition for namespace prefix \"%1\" has empty value", prefix);
      auto declared = _namespaces.try_emplace(prefix).first;
      declared->second.push_back(uri);
      _declaredPrefixes.push_back(&declared->first);
      if (*prefix == '\0')
         _defaultNamespace = &declared->second.back();
      count++;
   }
   return true;
}

void SAXLiteParser::DropNamespaces(int count) {
   for (; count > 0; count--) {
      auto declared = _namespaces.find(*_declaredPrefixes.back());
      _declaredPrefixes.pop_back();
      declared->second.pop_back();
      if (declared->first.empty())
         _defaultNamespace = declared->second.empty() ? nullptr : &declared->second.back();
      if (declared->second.empty())
         _namespaces.erase(declared);
   }
}

const std::string* SAXLiteParser::FindNamespace(std::string_view prefix) const {
   if (prefix.empty())
      return _defaultNamespace;
   auto declared = _namespaces.find(prefix);
   return declared == _namespaces.end() || declared->second.empty() ? nullptr : &declared->second.back();
}

// No element may say that it has no value.
bool SAXLiteParser::RefuseNil(const char* element, const char** attributes) {
   for (; *attributes != nullptr; attributes += 2) {
      std::string_view name = attributes[0];
      if (name.size() < 3 || name.substr(name.size() - 3) != "nil")
         continue;
      const char* colon = std::strrchr(attributes[0], ':');
      if (std::strcmp(colon == nullptr ? attributes[0] : colon + 1, "nil") != 0)
         continue;
      std::size_t prefixLength = colon == nullptr ? 0 : colon - attributes[0];
      const std::string* ns = FindNamespace(std::string_view(attributes[0], prefixLength));
      if (ns == nullptr || *ns != XSI_NAMESPACE)
         continue;
      return Refuse(*_errorMessage, "\nAttribute %1 not allowed on element %2, which is not nillable.",
                    attributes[0], element);
   }
   return true;
}

// Attributes without a prefix take the default namespace, as elements do.
bool SAXLiteParser::ResolveName(const char* written, NameKind kind, Name& name) {
   const char* colon = std::strrchr(written, ':');
   std::string_view prefix(written, colon == nullptr ? 0 : colon - written);
   const std::string* ns = FindNamespace(prefix);
   if (colon != nullptr && (ns == nullptr || ns->empty()))
      return Refuse(*_errorMessage,
                    kind == ELEMENT ? "Element tag %1 uses an undefined namespace prefix %2"
                                    : "Attribute name %1 uses an undefined namespace prefix %2",
                    written, std::string(prefix));
   name = {written, ns == nullptr ? "" : ns->c_str(), colon == nullptr ? written : colon + 1};
   return true;
}

bool SAXLiteParser::OpenContext(const Name& name, const char** attributes, int declarations) {
   ContextHandler* parent = _contexts.back().handler;
   ContextHandler* child = nullptr;
   bool hasAttributes = *attributes != nullptr;
   _attributes.clear();
   bool isSelected = Guard("from SelectContextHandler", "", "()", [&] {
      if (hasAttributes && parent->UsesChildAttributes() &&
          !(ResolveAttributes(attributes) && SetAttributes(parent, true)))
         return false;
      child = parent->SelectContextHandler(name.written, name.ns, name.local, *_errorMessage);
      return child != nullptr;
   });
   if (!isSelected)
      return false;
   _contexts.push_back({static_cast<long long>(XML_GetCurrentLineNumber(_parser)),
                        static_cast<long long>(XML_GetCurrentColumnNumber(_parser)), child, declarations});
   bool usesXsiType = hasAttributes && child->UsesXsiType();
   bool usesAttributes = hasAttributes && child->UsesAttributes();
   if ((usesXsiType || usesAttributes) && _attributes.empty() && !ResolveAttributes(attributes))
      return false;
   if (usesXsiType && !SetXsiType(child))
      return false;
   if (usesAttributes && !SetAttributes(child, false))
      return false;
   return Guard("from StartContext", "", "()", [&] { return child->StartContext(*_errorMessage); });
}

// Leaves out those that declare namespaces.
bool SAXLiteParser::ResolveAttributes(const char** attributes) {
   for (; *attributes != nullptr; attributes += 2) {
      Name name;
      if (GetDeclaredPrefix(attributes[0]) != nullptr)
         continue;
      if (!ResolveName(attributes[0], ATTRIBUTE, name))
         return false;
      _attributes.push_back({name, attributes[1], IsXsiType(name.ns, name.local)});
   }
   return true;
}

bool SAXLiteParser::SetXsiType(ContextHandler* handler) {
   for (const Attribute& attribute : _attributes)
      if (attribute.isXsiType && !Guard("setting XSI type", "", "",
                                        [&] { return handler->SetXsiType(attribute.value, *_errorMessage); }))
         return false;
   return true;
}

// The xsi:type never comes this way.
bool SAXLiteParser::SetAttributes(ContextHandler* handler, bool areOfChild) {
   for (const auto& [name, value, isXsiType] : _attributes) {
      if (isXsiType)
         continue;
      bool isGood = Guard("setting attribute ", name.written, "", [&, &name = name, &value = value] {
         return areOfChild
                   ? handler->SetChildAttribute(name.written, name.ns, name.local, value, *_errorMessage)
                   : handler->SetAttribute(name.written, name.ns, name.local, value, *_errorMessage);
      });
      if (!isGood)
         return false;
   }
   return true;
}

void SAXLiteParser::EndElement() {
   if (!_stopped)
      CloseContext();
}

bool SAXLiteParser::CloseContext() {
   const Context& context = _contexts.back();
   if (!Guard("from EndContext()", "", "", [&] { return context.handler->EndContext(*_errorMessage); })) {
      Stop();
      return false;
   }
   DropNamespaces(context.declarations);
   _contexts.pop_back();
   return true;
}

void SAXLiteParser::Characters(const char* data, int length) {
   if (_stopped)
      return;
   ContextHandler* handler = _contexts.back().handler;
   if (!Guard("from OnCharacters()", "", "",
              [&] { return handler->HandleCharacters(data, length, *_errorMessage); }))
      Stop();
}

// A short definition would make every element that follows a long one.
void SAXLiteParser::RefuseDefinition(const char* kind, const char* name) {
   if (_stopped)
      return;
   Describe(*_errorMessage, "%1 definition rejected for %2 - no %1 definitions are allowed", kind, name);
   Stop();
}

}  // namespace SoapParse
}  // namespace Tavor
