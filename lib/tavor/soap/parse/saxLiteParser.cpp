/*
 * Drives expat over a document that arrives in buffers and hands its elements, attributes and text
 * to a stack of handlers. `Start` pushes the root handler. A start tag then asks the innermost
 * handler for the child's handler and pushes that, text goes to the innermost one, and an end tag
 * finishes and pops it. `GetBuffer` and `ParseBuffer` alternate until the final call closes the
 * root. Checks and handlers fail by returning false with a message in `_errorMessage`; `Stop` then
 * halts expat, unwinds the stack into that message and sets `_stopped`, which mutes later
 * callbacks.
 */
#include "saxLiteParser.h"

#include <cstring>
#include <random>

#include <expat.h>
#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/thread.h>

#include <tavor/knownCast.h>
#include "tavor/soap/names.h"

namespace Tavor {
namespace SoapParse {
namespace {

const char* const SOURCE = "lib/tavor/soap/parse/saxLiteParser";

// The prefix that an attribute declares: "" for the default namespace, null for an ordinary attribute.
const char* GetDeclaredPrefix(const char* attribute) {
   if (attribute[0] != 'x' || attribute[1] != 'm' || std::strncmp(attribute, "xmlns", 5) != 0)
      return nullptr;
   // `xmlns:a` gives "a" and `xmlns` gives "", while `xmlnsfoo` merely begins alike and counts as
   // an ordinary attribute.
   if (attribute[5] == ':')
      return attribute + 6;
   return attribute[5] == '\0' ? attribute + 5 : nullptr;
}

// Making a parser and its buffers takes longer than reading a small document. So one that has read such a
// document, and has not grown, waits for the thread's next. Threads that shared parsers would share the
// memory that these allocate, and slow each other down.
struct Spare : Lumarin::ObjectImpl {
   ~Spare() override { XML_ParserFree(parser); }
   XML_Parser parser = nullptr;
};

int GetSpareKey() {
   // Reserved once for the process, on first use; the threads share the key, and each has its own
   // value under it.
   static const int key = Lumarin::System::ReserveTlsKey();
   return key;
}

// Null when the thread has never taken a parser.
Spare* FindSpare() {
   return KnownNarrow<Spare>(Lumarin::System::GetThisThread()->GetTls(GetSpareKey()));
}

// Empties the thread's slot as it takes the parser, so a second parser alive on the same thread
// gets one of its own. The first call on a thread also makes the slot, without which the
// destructor would have nowhere to leave a parser.
XML_Parser TakeParser() {
   Spare* spare = FindSpare();
   if (spare == nullptr)
      Lumarin::System::GetThisThread()->SetTls(GetSpareKey(), new Spare);
   else if (spare->parser != nullptr)
      return std::exchange(spare->parser, nullptr);
   // Without a namespace separator expat reports names as written, prefix included. That is why
   // declarations are tracked and prefixes resolved in this class.
   return XML_ParserCreate_MM(nullptr, nullptr, nullptr);
}

}  // namespace

// Goes by the namespace that the prefix is bound to, so a document may use a prefix other than
// `xsi`.
bool SAXLiteParser::Name::IsXsi(const char* name) const {
   return ns.isXsi && IsSameName(local, name);
}

// Expat takes plain functions and gives back the user data as `self`. The casts hold because
// `Prepare` sets that to the SAXLiteParser itself.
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
   : _parser(TakeParser()), _bufferSize(bufferSize), _maxDepth(maxDepth), _maxElementCount(maxElementCount) {
   LUMARIN_ASSERT(bufferSize > 0, "bufferSize > 0", SOURCE);
   if (_parser == nullptr)
      throw std::bad_alloc();
   Prepare();
}

SAXLiteParser::~SAXLiteParser() {
   // The parser is kept if the whole document was read and fitted in one buffer's size: with
   // buffers of 4096 bytes, one of 3000 leaves its parser behind and one of 5000 does not. A
   // thread that has taken no parser has no slot, and the parser is freed.
   Spare* spare = _isComplete && _byteCount <= _bufferSize ? FindSpare() : nullptr;
   // The reset also clears the handlers and the user data, so that the waiting parser keeps no
   // pointer to this object.
   const bool isKept = spare != nullptr && XML_ParserReset(_parser, nullptr);
   // If another parser of this thread was left in the slot meanwhile, it is swapped out and freed
   // here. An empty slot yields null, which expat ignores.
   XML_ParserFree(isKept ? std::exchange(spare->parser, _parser) : _parser);
}

void SAXLiteParser::Reset() {
   XML_ParserReset(_parser, nullptr);
   Prepare();
}

// Needed after each reset as well as at the start, since XML_ParserReset drops the salt, the user
// data and the handlers. It has to run before any parsing, when expat still accepts a salt.
void SAXLiteParser::Prepare() {
   // Left to itself, each parser asks the system for a random number.
   static const unsigned long hashSalt = std::random_device()() | 1;
   // Expat takes a salt of 0 to mean that none was set and makes its own, hence the lowest bit
   // that is forced on above: 6 becomes 7, and 0 becomes 1.
   XML_SetHashSalt(_parser, hashSalt);
   XML_SetUserData(_parser, this);
   XML_SetElementHandler(_parser, Callbacks::StartElement, Callbacks::EndElement);
   XML_SetCharacterDataHandler(_parser, Callbacks::Characters);
   XML_SetEntityDeclHandler(_parser, Callbacks::EntityDeclaration);
   XML_SetAttlistDeclHandler(_parser, Callbacks::AttributeDeclaration);
}

void SAXLiteParser::PredefineNamespaceName(const char* prefix, const char* uri) {
   LUMARIN_ASSERT(_contexts.empty(), "_contexts.empty()", SOURCE);
   // No context counts this declaration, so `CloseContext` does not drop it and it outlasts the
   // elements.
   _namespaces.Declare(prefix, uri);
}

void SAXLiteParser::Start(ContextHandler* rootHandler) {
   LUMARIN_ASSERT(_contexts.empty(), "_contexts.empty()", SOURCE);
   LUMARIN_ASSERT(rootHandler != nullptr, "rootHandler != __null", SOURCE);
   _elementCount = 0;
   _contexts.reserve(16);
   _attributes.reserve(4);
   // The root stands below the document element with no declarations of its own. Thus the
   // callbacks for elements and text find a handler at the back of `_contexts`.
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
   _byteCount += length;
   // An empty chunk that is not the last leaves expat alone, but still uses up the buffer.
   if (length > 0 || isFinal) {
      bool isWellFormed = XML_ParseBuffer(_parser, length, isFinal) == XML_STATUS_OK;
      // When a callback has stopped the parser, XML_ParseBuffer fails too. The message is then
      // already written, and expat's own would only say that parsing was aborted.
      if (!isWellFormed && !_stopped) {
         const char* text = XML_ErrorString(XML_GetErrorCode(_parser));
         _xmlErrorText = text == nullptr ? "" : text;
         // Read before the `Reset` below, which clears expat's error and position.
         _xmlErrorLine = static_cast<int>(XML_GetCurrentLineNumber(_parser));
         error += text == nullptr ? "\nUnknown error result from expat parser"
                                  : "\nError returned by expat parser: " + _xmlErrorText;
         Stop();
      } else if (isWellFormed && !_stopped && isFinal) {
         // Expat has seen the end tag of the document element, so just the root's context is left.
         // Its EndContext can still refuse the document.
         _isComplete = CloseContext();
      }
   }
   _hasBuffer = false;
   _errorMessage = nullptr;
   if (_stopped)
      Reset();
   return !_stopped;
}

// For use between calls of `ParseBuffer`, when expat is not running: the contexts are reported as
// after a failure, and the parser is reset at once.
void SAXLiteParser::Abort(std::string& error) {
   LUMARIN_ASSERT(_errorMessage == nullptr, "_errorMessage == __null", SOURCE);
   _errorMessage = &error;
   FlushContexts();
   _errorMessage = nullptr;
   Reset();
}

void SAXLiteParser::Stop() {
   XML_StopParser(_parser, XML_FALSE);
   // Expat may still deliver a callback after it is told to stop, such as the end of an empty
   // element. The callbacks test this flag first, because the stack they would use is empty by
   // then.
   _stopped = true;
   FlushContexts();
}

// What was going on in each open element, the innermost first.
void SAXLiteParser::FlushContexts() {
   std::string& error = *_errorMessage;
   for (; !_contexts.empty(); _contexts.pop_back()) {
      const Context& context = _contexts.back();
      error += '\n';
      // An exception from one handler becomes part of the message, and the contexts further out
      // still get their turn.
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

// Handlers run inside expat's callbacks, and an exception must not unwind through the C code of
// expat. Here it turns into a message and false, which the callers treat like a refusal.
template<class Call>
inline bool SAXLiteParser::Guard(const char* operation, const char* subject, const char* brackets,
                                 Call call) {
   try {
      return call();
   } catch (...) {
      DescribeException(operation, subject, brackets);
      return false;
   }
}

void SAXLiteParser::DescribeException(const char* operation, const char* subject, const char* brackets) {
   try {
      // Rethrows the exception that `Guard` has just caught, to sort it by type. Outside a catch
      // block this would end the program.
      throw;
   } catch (const Lumarin::Exception& e) {
      Describe(*_errorMessage, "Unexpected exception %1%2: %3", operation, subject, e);
   } catch (...) {
      Describe(*_errorMessage, "Unknown exception %1%2%3", operation, subject, brackets);
   }
}

void SAXLiteParser::StartElement(const char* name, const char** attributes) {
   if (_stopped)
      return;
   int declarations = 0;
   _attributes.clear();
   // The order matters: the limits are checked before any work on the attributes, and the
   // element's own declarations must be in force before its name is resolved.
   bool isGood = CheckLimits() &&
                 (*attributes == nullptr || ReadAttributes(name, attributes, declarations)) &&
                 OpenContext(name, declarations);
   if (!isGood)
      Stop();
}

bool SAXLiteParser::CheckLimits() {
   // The count is kept only under a limit. With a maximum of 3 the fourth start tag is refused.
   if (_maxElementCount > 0 && ++_elementCount > _maxElementCount)
      return Refuse(*_errorMessage, "XML document element count exceeds configured maximum %1",
                    _maxElementCount);
   // The root's context makes up for the element not yet pushed, so the size equals the depth of
   // the new element. With a maximum of 2, a child of the document element finds 2 and passes; its
   // own child finds 3 and is refused.
   if (_maxDepth > 0 && static_cast<int>(_contexts.size()) > _maxDepth)
      return Refuse(*_errorMessage, "XML element depth exceeds configured maximum %1", _maxDepth);
   return true;
}

// Declarations come first: they hold for the attributes before them too.
bool SAXLiteParser::ReadAttributes(const char* element, const char** attributes, int& declarations) {
   for (; *attributes != nullptr; attributes += 2) {
      const char* value = attributes[1];
      const char* prefix = GetDeclaredPrefix(attributes[0]);
      if (prefix == nullptr) {
         _attributes.push_back({{attributes[0], nullptr, {}}, value, false});
         continue;
      }
      // An empty value can take back the default namespace but not a prefix.
      if (*prefix != '\0' && *value == '\0')
         return Refuse(*_errorMessage, "Definition for namespace prefix \"%1\" has empty value", prefix);
      _namespaces.Declare(prefix, value);
      declarations++;
   }
   // A second pass, since an attribute may stand before the declaration of its prefix. The texts
   // belong to expat and last for this callback, so `_attributes` must not be read after it.
   for (Attribute& attribute : _attributes) {
      attribute.name = ResolveName(attribute.name.written);
      attribute.isXsiType = attribute.name.IsXsi("type");
      // The value is not looked at: nil="false" is refused as well.
      if (!attribute.isXsiType && attribute.name.IsXsi("nil"))  // no element may say that it has no value
         return Refuse(*_errorMessage, "\nAttribute %1 not allowed on element %2, which is not nillable.",
                       attribute.name.written, element);
   }
   return true;
}

// Attributes without a prefix take the default namespace, as elements do.
inline SAXLiteParser::Name SAXLiteParser::ResolveName(const char* written) const {
   const char* local = GetLocalPart(written);
   if (local == written)
      return {written, written, _namespaces.GetDefault()};
   // For `a:b` the local part starts at 2, and the prefix is the one character before the colon.
   return {written, local, _namespaces.Find(std::string_view(written, local - 1 - written))};
}

bool SAXLiteParser::RefuseUndefinedPrefix(const char* what, const Name& name) {
   return Refuse(*_errorMessage, "%1 %2 uses an undefined namespace prefix %3", what, name.written,
                 std::string(name.written, name.local - 1));
}

bool SAXLiteParser::OpenContext(const char* element, int declarations) {
   const Name name = ResolveName(element);
   if (name.HasUndefinedPrefix())
      return RefuseUndefinedPrefix("Element tag", name);
   ContextHandler* parent = _contexts.back().handler;
   ContextHandler* child = nullptr;
   bool hasAttributes = !_attributes.empty();
   bool isSelected = Guard("from SelectContextHandler", "", "()", [&] {
      // The parent sees the attributes before it selects, so its choice may depend on them.
      if (hasAttributes && parent->UsesChildAttributes() &&
          !(CheckAttributePrefixes() && SetAttributes(parent, true)))
         return false;
      child = parent->SelectContextHandler(name.written, name.ns.uri, name.local, *_errorMessage);
      return child != nullptr;
   });
   if (!isSelected)
      return false;
   // Pushed before the child gets its attributes, so that if one is refused the child's
   // AbortContext is called and the message gives this element's position.
   _contexts.push_back({static_cast<long long>(XML_GetCurrentLineNumber(_parser)),
                        static_cast<long long>(XML_GetCurrentColumnNumber(_parser)), child, declarations});
   bool usesXsiType = hasAttributes && child->UsesXsiType();
   bool usesAttributes = hasAttributes && child->UsesAttributes();
   if ((usesXsiType || usesAttributes) && !CheckAttributePrefixes())
      return false;
   // The type goes first wherever it stands in the tag, then the other attributes, then
   // StartContext.
   if (usesXsiType && !SetXsiType(child))
      return false;
   if (usesAttributes && !SetAttributes(child, false))
      return false;
   return Guard("from StartContext", "", "()", [&] { return child->StartContext(*_errorMessage); });
}

// Only where a handler wants attributes.
bool SAXLiteParser::CheckAttributePrefixes() {
   for (const Attribute& attribute : _attributes)
      if (attribute.name.HasUndefinedPrefix())
         return RefuseUndefinedPrefix("Attribute name", attribute.name);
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
      // The names are captured by initializers because C++17 lets no lambda capture a structured
      // binding directly.
      bool isGood = Guard("setting attribute ", name.written, "", [&, &name = name, &value = value] {
         return areOfChild
                   ? handler->SetChildAttribute(name.written, name.ns.uri, name.local, value, *_errorMessage)
                   : handler->SetAttribute(name.written, name.ns.uri, name.local, value, *_errorMessage);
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
   // This reference dies with the `Stop` below, which empties the stack. Until then the context
   // stays on it, so that a failed EndContext is followed by an AbortContext of the same handler.
   const Context& context = _contexts.back();
   if (!Guard("from EndContext()", "", "", [&] { return context.handler->EndContext(*_errorMessage); })) {
      Stop();
      return false;
   }
   if (context.declarations > 0)
      _namespaces.Drop(context.declarations);
   _contexts.pop_back();
   return true;
}

void SAXLiteParser::Characters(const char* data, int length) {
   if (_stopped)
      return;
   // Expat may deliver one text in several pieces, and they are not terminated by a null. Text
   // after a child's end tag goes to the parent again.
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
