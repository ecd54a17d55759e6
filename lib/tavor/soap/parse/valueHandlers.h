#pragma once

// Handlers of the values that stand in an element as text: primitives, enumerations, references, links.
//
// Text is taken exactly as it comes, blanks included. In an array each element appends one item.

#include <string>
#include <utility>
#include <vector>

#include <tavor/array.h>
#include <tavor/managedType.h>

#include "contextHandler.h"

namespace Tavor {
namespace SoapParse {

// An array that a handler fills. Once taken, the next one begins.
template<class T>
class ArrayInProgress {
public:
   T& Get() {
      if (_array == nullptr)
         _array = new T();
      return *_array.Get();
   }
   Lumarin::Ref<T> Take() {
      Get();
      return std::move(_array);
   }

private:
   Lumarin::Ref<T> _array;
};

// What they have in common: the text of the element.
class TextContextHandler : public TypedContextHandler {
public:
   using TypedContextHandler::TypedContextHandler;

   bool HandleCharacters(const char* data, int length, std::string& error) override;
   const std::string& GetText() const { return _text; }

protected:
   std::string _text;
};

// A link, or an array of them: the text is the key of the object. Its property is set when the whole value
// has been read.
class LinkContextHandler : public TextContextHandler {
public:
   LinkContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields,
                      LinkTable& links)
      : TextContextHandler(version, type, isArray, missingFields), _links(links) {}

   bool EndContext(std::string& error) override;
   void GetAny(Lumarin::Ref<Any>& out) override;
   void SetProperty(DataObject* object, DataProperty* property) override;

private:
   LinkTable& _links;
   std::vector<std::string> _keys;
};

// A reference to a managed object: the text is its id, the attributes tell its type and its server.
class MoRefContextHandler : public TextContextHandler {
public:
   MoRefContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields);

   bool UsesAttributes() override { return true; }
   bool SetAttribute(const char* name, const char* namespaceUri, const char* localName, const char* value,
                     std::string& error) override;
   bool EndContext(std::string& error) override;
   void AbortContext(std::string& error) override;
   void GetAny(Lumarin::Ref<Any>& out) override;

private:
   ManagedObjectType* _declaredType;
   ManagedObjectType* _currentType;
   Lumarin::Optional<std::string> _serverGuid;
   // The type named last, since most references name the same one.
   std::string _lastTypeName;
   ManagedObjectType* _lastType = nullptr;
   Lumarin::Ref<MoRef> _value;
   ArrayInProgress<DataArray<MoRef>> _array;
};

// The handler for a kind from boolean to managed object, of one value or of an array; null for any other
// kind.
TypedContextHandler* CreateValueContextHandler(Version* version, Type* type, bool isArray,
                                               MissingFields& missingFields);

}  // namespace SoapParse
}  // namespace Tavor
