#pragma once

// Handlers of the streaming parser: one for each element of a document.
//
// The handler of an element chooses those of its children and owns them. A handler that meets an error
// returns `Refuse(error, ...)`; the parser then stops, and each open handler adds what it was doing. Names
// are given as written and as resolved: namespace URI and local name.

#include <memory>
#include <string>

#include <lumarin/format.h>

#include <tavor/serialize.h>
#include "tavor/serialize/linkTable.h"
#include "tavor/serialize/secrets.h"

namespace Tavor {
namespace SoapParse {

// Appends a message to `error`. An argument may be any text of the document: a long one is cut short.
void Describe(std::string& error, const char* format, Lumarin::MessageFormatter::Arg = {},
              Lumarin::MessageFormatter::Arg = {}, Lumarin::MessageFormatter::Arg = {});

// False where a handler answers yes or no, null where it answers with an object.
struct Refusal {
   operator bool() const { return false; }
   template<class T>
   operator T*() const {
      return nullptr;
   }
};

template<class... Args>
Refusal Refuse(std::string& error, const char* format, const Args&... args) {
   Describe(error, format, args...);
   return Refusal();
}

class ContextHandler {
public:
   virtual ~ContextHandler() {}

   // Whether the handler wants its element's xsi:type, its children's attributes, its own attributes. One
   // that says yes overrides the setter, which is never called otherwise.
   virtual bool UsesXsiType() { return false; }
   virtual bool SetXsiType(const char* value, std::string& error);
   virtual bool UsesChildAttributes() { return false; }
   virtual bool SetChildAttribute(const char* name, const char* namespaceUri, const char* localName,
                                  const char* value, std::string& error);
   // The handler of a child element; null refuses it.
   virtual ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri,
                                                const char* localName, std::string& error);
   virtual bool UsesAttributes() { return false; }
   virtual bool SetAttribute(const char* name, const char* namespaceUri, const char* localName,
                             const char* value, std::string& error);
   virtual bool StartContext(std::string& error);
   // The text of one element may come in several pieces.
   virtual bool HandleCharacters(const char* data, int length, std::string& error);
   virtual void AbortContext(std::string& error);
   virtual bool EndContext(std::string& error);

   // For the code that makes the handler of a value: the parents tell whether the value is a secret.
   void SetParent(const ContextHandler* parent) { _parent = parent; }

protected:
   // What the rule for secrets says about the handler's own element, and about the child that is being read.
   SecretScope GetScope() const { return _parent == nullptr ? SecretScope() : _parent->GetChildScope(); }
   virtual SecretScope GetChildScope() const { return GetScope(); }
   // What a message may show of the element's content.
   const char* Quote(const char* text) const { return GetScope().IsSecret() ? NOT_SHOWN : text; }

   Refusal UnexpectedTagSeen(const char* name, std::string& error);
   // Follows a message that says what is missing: it may only be out of order.
   Refusal SeenInstead(const char* name, std::string& error);

private:
   const ContextHandler* _parent = nullptr;
};

// Reads one value of a known type, or all the items of an array: it then gets every item's element in turn.
// One for single values can read the next value when the last one was taken.
class TypedContextHandler : public ContextHandler {
public:
   // `type` is the item type of an array. All handlers of one value share `missingFields`.
   TypedContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields)
      : _version(version), _type(type), _isArray(isArray), _missingFields(missingFields) {}

   void AbortContext(std::string& error) override;

   // The value, or the whole array; after the last element.
   virtual void GetAny(Lumarin::Ref<Any>& out) = 0;
   // Gives the value to a property.
   virtual void SetProperty(DataObject* object, DataProperty* property);

protected:
   Version* const _version;
   Type* const _type;
   const bool _isArray;
   MissingFields& _missingFields;
};

// What the handlers of a document note while it is read.
struct DocumentNotes {
   LinkTable links;
   long long objectSize = 0;  // the memory that the data objects take, without what their fields refer to
   long long slotsSize = 0;   // that their handlers take
};

// Chooses the handler for a type. One factory serves a whole value.
class TypedContextHandlerFactory {
public:
   explicit TypedContextHandlerFactory(DocumentNotes& notes) : _notes(notes) {}

   DocumentNotes& GetNotes() const { return _notes; }

   // The handler for what a property, parameter or result holds; null when there is none.
   std::unique_ptr<TypedContextHandler> CreateFieldHandler(const ContextHandler* parent, Version* version,
                                                           DataField* field, MissingFields& missingFields);
   // Null when there is none. A polymorphic handler reads the element's xsi:type. The caller owns the result.
   virtual TypedContextHandler* CreateTypedContextHandler(Version* version, Type* type, bool isStringLink,
                                                          bool isPolymorphic, MissingFields& missingFields);
   // The type that an xsi:type names, without its prefix; null after appending a message.
   virtual Type* ResolveXsiType(Version* version, const char* name, std::string& error);

private:
   DocumentNotes& _notes;
};

// At the end of a whole value. False after appending a message.
bool ResolveLinks(LinkTable& links, std::string& error);

}  // namespace SoapParse
}  // namespace Tavor
