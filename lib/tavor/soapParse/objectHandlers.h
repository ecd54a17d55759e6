#pragma once

// Handlers of structured values: data objects, faults, and values whose element names their type.

#include <memory>

#include <tavor/array.h>
#include <tavor/fault.h>

#include "contextHandler.h"

namespace Tavor {
namespace SoapParse {

// Reads a data object, or the items of an array of them. The elements come in the order of the properties. A
// required property may be missing only if the version doesn't know it; it then goes into the list of missing
// fields.
class DataObjectContextHandler : public TypedContextHandler {
public:
   DataObjectContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields,
                            TypedContextHandlerFactory* factory);

   bool UsesXsiType() override { return true; }
   bool SetXsiType(const char* value, std::string& error) override;
   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override;
   bool StartContext(std::string& error) override;
   bool EndContext(std::string& error) override;
   void AbortContext(std::string& error) override;
   void GetAny(Lumarin::Ref<Any>& out) override;
   void SetProperty(DataObject* object, DataProperty* property) override;

private:
   DataProperty* GetProperty() const;
   void StoreProperty();
   bool SkipProperty(std::string& error);

   TypedContextHandlerFactory* const _factory;
   DataObjectType* const _declaredType;
   DataObjectType* _currentType;
   Lumarin::Ref<DataObject> _value;
   Lumarin::Ref<DataArrayBase> _array;
   std::unique_ptr<TypedContextHandler> _childHandler;  // of the property at _propertyIndex
   unsigned _propertyIndex = 0;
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
   void SetProperty(DataObject* object, DataProperty* property) override;

private:
   TypedContextHandlerFactory* const _factory;
   Lumarin::Ref<MethodFault> _value;
   Lumarin::Ref<DataArrayBase> _array;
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
   void SetProperty(DataObject* object, DataProperty* property) override;

private:
   bool ResolveValueHandler(std::string& error);

   TypedContextHandlerFactory* const _factory;
   bool _isArrayValue = false;  // the element's children are the items
   Lumarin::Ref<Any> _value;
   Lumarin::Ref<DataArray<Any>> _array;
   std::unique_ptr<TypedContextHandler> _valueHandler;  // of the current element
   Type* _xsiType = nullptr;
};

}  // namespace SoapParse
}  // namespace Tavor
