#pragma once

// Handlers of structured values: data objects, faults, and values whose element names their type.

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include <tavor/array.h>
#include <tavor/fault.h>

#include "contextHandler.h"
#include "valueHandlers.h"

namespace Tavor {
namespace SoapParse {

// An array of objects that a handler fills. Once taken, the next one begins.
class ObjectsInProgress {
public:
   explicit ObjectsInProgress(DataObjectType* type) : _type(type) {}

   DataArrayBase& Get();
   Lumarin::Ref<DataArrayBase> Take();

private:
   DataObjectType* const _type;
   Lumarin::Ref<DataArrayBase> _array;  // null until it is needed
   int _lastLength = 0;                 // the next one is mostly as long
};

// Reads a data object, or the items of an array of them. The elements come in the order of the properties. A
// required property may be missing only if the version doesn't know it; it then goes into the list of missing
// fields.
class DataObjectContextHandler : public TypedContextHandler {
public:
   DataObjectContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields,
                            TypedContextHandlerFactory* factory);
   ~DataObjectContextHandler() override;

   bool UsesXsiType() override { return true; }
   bool SetXsiType(const char* value, std::string& error) override;
   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override;
   bool StartContext(std::string& error) override;
   bool EndContext(std::string& error) override;
   void AbortContext(std::string& error) override;
   void GetAny(Lumarin::Ref<Any>& out) override;

private:
   // A property, and the handler that reads it.
   struct Slot {
      DataProperty* property;
      const char* name;
      bool isArray;
      bool isOptional;
      bool isLinkable;
      std::unique_ptr<TypedContextHandler> handler;  // made when first needed
   };

   SecretScope GetChildScope() const override;
   void PrepareSlots();
   void StoreProperty();
   bool SkipProperty(std::string& error);
   bool SkipRequired(DataProperty* property, std::string& error);

   TypedContextHandlerFactory* const _factory;
   DataObjectType* const _declaredType;
   DataObjectType* _currentType;
   Lumarin::Ref<Any> _value;
   DataObject* _object = nullptr;  // the same
   ObjectsInProgress _array;
   std::vector<Slot> _slots;  // one for each property of _slotsType
   DataObjectType* _slotsType = nullptr;
   unsigned _objectSize = 0;                // of one without values; 0 until there is one
   LinkTable::Place _place;                 // where the object begins
   unsigned _next = 0;                      // the slot that is expected now,
   TypedContextHandler* _reader = nullptr;  // and its handler while it is read
   // Of that property. Kept, since each link within it asks, and a long name takes long to look through.
   mutable std::optional<SecretScope> _childScope;
};

// Reads a fault in its wrapper: the fault itself, and its message.
class FaultContextHandler : public TypedContextHandler {
public:
   FaultContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields,
                       TypedContextHandlerFactory* factory);

   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override;
   bool EndContext(std::string& error) override;
   void AbortContext(std::string& error) override;
   void GetAny(Lumarin::Ref<Any>& out) override;

private:
   TypedContextHandlerFactory* const _factory;
   Lumarin::Ref<MethodFault> _value;
   ObjectsInProgress _array;
   std::unique_ptr<TypedContextHandler> _faultHandler;
   std::unique_ptr<TypedContextHandler> _messageHandler;
};

// Reads a value of the type that its xsi:type names.
class AnyContextHandler : public TypedContextHandler {
public:
   AnyContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields,
                     TypedContextHandlerFactory* factory);

   bool UsesXsiType() override { return true; }
   bool SetXsiType(const char* value, std::string& error) override;
   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override;
   bool UsesAttributes() override { return true; }
   bool SetAttribute(const char* name, const char* namespaceUri, const char* localName, const char* value,
                     std::string& error) override;
   bool StartContext(std::string& error) override;
   bool HandleCharacters(const char* data, int length, std::string& error) override;
   bool EndContext(std::string& error) override;
   void AbortContext(std::string& error) override;
   void GetAny(Lumarin::Ref<Any>& out) override;

private:
   // What an xsi:type led to.
   struct KnownType {
      std::string name;  // without its prefix; "" for the declared type of an element that names none
      Type* type;
      std::unique_ptr<TypedContextHandler> handler;
   };

   KnownType* FindKnownType(const char* name);
   bool ResolveValueHandler(std::string& error);

   TypedContextHandlerFactory* const _factory;
   bool _isArrayValue = false;  // the element's children are the items
   Lumarin::Ref<Any> _value;
   ArrayInProgress<DataArray<Any>> _array;
   std::vector<KnownType> _knownTypes;
   KnownType* _xsiType = nullptr;  // both of the current element
   TypedContextHandler* _valueHandler = nullptr;
};

}  // namespace SoapParse
}  // namespace Tavor
