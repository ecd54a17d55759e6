#include "requestHandlers.h"

#include <cstring>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <tavor/array.h>
#include "tavor/soap/names.h"
#include "valueHandlers.h"

namespace Tavor {
namespace SoapParse {
namespace {

using Lumarin::MessageFormatter;

// How all namespaces of WS-Security begin.
const char WSS_PREFIX[] = "http://docs.oasis-open.org/wss";

bool IsWss(const char* namespaceUri) {
   return std::strncmp(namespaceUri, WSS_PREFIX, sizeof WSS_PREFIX - 1) == 0;
}

// Whatever stands below a header element: only WS-Security is of interest.
class WSSCheckerContextHandler : public ContextHandler {
public:
   explicit WSSCheckerContextHandler(ParsedRequest& request) : _request(request) {}

   ContextHandler* SelectContextHandler(const char*, const char* namespaceUri, const char*,
                                        std::string&) override {
      _request.wssSeen = _request.wssSeen || IsWss(namespaceUri);
      return this;
   }
   bool UsesAttributes() override { return true; }
   bool SetAttribute(const char*, const char* namespaceUri, const char*, const char*, std::string&) override {
      _request.wssSeen = _request.wssSeen || IsWss(namespaceUri);
      return true;
   }

private:
   ParsedRequest& _request;
};

// One header element. A text goes into the request context.
class HeaderElementHandler : public ContextHandler {
public:
   HeaderElementHandler(ParsedRequest& request, const char* namespaceUri, const char* localName)
      : _request(request), _namespace(namespaceUri), _localName(localName), _checker(request) {}

   bool UsesXsiType() override { return true; }
   bool SetXsiType(const char* value, std::string&) override {
      const std::string type = value;
      _content = type == "string" || Lumarin::StringUtil::EndsWith(type, ":string") ? TEXT : OTHER;
      return true;
   }

   bool UsesAttributes() override { return true; }
   bool SetAttribute(const char*, const char* namespaceUri, const char* localName, const char* value,
                     std::string&) override {
      _request.wssSeen = _request.wssSeen || IsWss(namespaceUri);
      if (std::strcmp(localName, "mustUnderstand") != 0)
         return true;
      // The attribute of the envelope's namespace counts before any other.
      bool isEnvelopes = std::strcmp(namespaceUri, SOAP_ENVELOPE_NAMESPACE) == 0;
      if (isEnvelopes || !_hasEnvelopesMustUnderstand)
         _mustUnderstand = std::strcmp(value, "1") == 0;
      _hasEnvelopesMustUnderstand = _hasEnvelopesMustUnderstand || isEnvelopes;
      return true;
   }

   bool StartContext(std::string& error) override {
      if (_content != OTHER)
         return true;
      if (_mustUnderstand)
         error += "xsi type, if present for tag with mustUnderstand=1, must be \"string\"";
      else if (_localName == "versionURI")
         error += "xsi type, if present for <versionURI> tag, must be \"string\"";
      else
         return true;
      return false;
   }

   bool HandleCharacters(const char* data, int length, std::string&) override {
      if (_content != OTHER)
         _text.append(data, length);
      return true;
   }

   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override {
      if (_content != TEXT)
         return _checker.SelectContextHandler(name, namespaceUri, localName, error);
      UnexpectedTagSeen(name, error);
      return nullptr;
   }

   bool EndContext(std::string&) override {
      if (_content == OTHER)
         return true;
      if (_localName == "versionURI")
         _request.versionUris.emplace(_namespace, _text);
      _request.requestContext->SetObject(_localName, new Primitive<std::string>(_text));
      return true;
   }

   void AbortContext(std::string& error) override {
      error += MessageFormatter::ASPrint(
         _content == TEXT ? "\nwhile parsing string child of SOAP header with local name \"%1\""
                          : "\nwhile parsing child of SOAP header with local name \"%1\"",
         _localName);
   }

private:
   enum Content { UNTYPED, TEXT, OTHER };  // by the xsi:type

   ParsedRequest& _request;
   const std::string _namespace;
   const std::string _localName;
   std::string _text;
   WSSCheckerContextHandler _checker;
   Content _content = UNTYPED;
   bool _mustUnderstand = false;
   bool _hasEnvelopesMustUnderstand = false;
};

class HeaderHandler : public ContextHandler {
public:
   explicit HeaderHandler(ParsedRequest& request) : _request(request) {}

   ContextHandler* SelectContextHandler(const char*, const char* namespaceUri, const char* localName,
                                        std::string&) override {
      _request.wssSeen = _request.wssSeen || IsWss(namespaceUri);
      _childHandler = std::make_unique<HeaderElementHandler>(_request, namespaceUri, localName);
      return _childHandler.get();
   }
   void AbortContext(std::string& error) override { error += "\nwhile parsing SOAP header"; }

private:
   ParsedRequest& _request;
   std::unique_ptr<ContextHandler> _childHandler;  // of the latest element
};

// The element that names the method: first the target, then the parameters in their order. "Fetch" names a
// property instead.
class MethodHandler : public ContextHandler {
public:
   explicit MethodHandler(ParsedRequest& request) : _request(request) {
      if (request.method != nullptr)
         request.method->GetParameters(_parameters);
   }

   ContextHandler* SelectContextHandler(const char* name, const char*, const char* localName,
                                        std::string& error) override {
      if (std::strcmp(localName, "_this") == 0) {
         if (_thisHandler != nullptr)
            return Refuse(error, "\nmultiple <_this> tags seen");
         _thisHandler = std::make_unique<MoRefContextHandler>(_request.version, GetType<ManagedObject>(),
                                                              false, _missingFields);
         return _thisHandler.get();
      }
      if (_thisHandler == nullptr)
         return Refuse(error,
                       MessageFormatter::ASPrint("\nGot <%1> tag when expecting <_this> tag", localName));
      return _request.method == nullptr ? SelectPropertyHandler(name, localName, error)
                                        : SelectParameterHandler(name, localName, error);
   }

   bool EndContext(std::string& error) override {
      if (_thisHandler == nullptr) {
         error += "\nExpected <_this> tag not found";
         return false;
      }
      Lumarin::Ref<Any> target;
      _thisHandler->GetAny(target);
      _request.moRef = Lumarin::NarrowToType<MoRef>(target);
      if (_request.method == nullptr)
         return FindAccessor(error);
      if (_valueHandler != nullptr)
         StoreParameter();
      while (GetParameter() != nullptr)
         if (!SkipParameter(error))
            return false;
      return true;
   }

   void AbortContext(std::string& error) override {
      error += _request.method == nullptr
                  ? "\nwhile parsing call information for managed property fetch"
                  : MessageFormatter::ASPrint("\nwhile parsing call information for method %1",
                                              _request.method->GetWsdlName());
   }

private:
   static ContextHandler* Refuse(std::string& error, const std::string& message) {
      error += message;
      return nullptr;
   }

   ContextHandler* SelectPropertyHandler(const char* name, const char* localName, std::string& error) {
      if (std::strcmp(localName, "prop") != 0) {
         UnexpectedTagSeen(name, error);
         return nullptr;
      }
      if (_valueHandler != nullptr)
         return Refuse(error, "\nUnexpected multiple occurrances of property tag");
      _valueHandler.reset(
         CreateValueContextHandler(_request.version, GetType<std::string>(), false, _missingFields));
      return _valueHandler.get();
   }

   bool FindAccessor(std::string& error) {
      if (_valueHandler == nullptr) {
         error += "\nExpected <prop> tag not found";
         return false;
      }
      Lumarin::Ref<Any> value;
      _valueHandler->GetAny(value);
      const std::string& name = Lumarin::NarrowToType<Primitive<std::string>>(value)->GetValue();
      ManagedProperty* property = _request.moRef->GetMoType()->GetProperty(name);
      if (property == nullptr) {
         error += MessageFormatter::ASPrint("\nUnable to locate property \"%1\"", name);
         return false;
      }
      _request.method = property->GetAccessor();
      if (_request.method == nullptr)
         error += MessageFormatter::ASPrint("\nUnable to find accessor for property \"%1\"", name);
      else if (!_request.method->IsVisible(_request.version))
         error +=
            MessageFormatter::ASPrint("\nAccessor for property \"%1\" is not visible for version", name);
      else
         return true;
      return false;
   }

   DataField* GetParameter() const {
      return _index < _parameters.size() ? _parameters[_index].Get() : nullptr;
   }

   void StoreParameter() {
      Lumarin::Ref<Any> value;
      _valueHandler->GetAny(value);
      _request.arguments.push_back(value);
      _valueHandler.reset();
      _index++;
   }

   // Goes past a parameter that was left out. False when that may not be.
   bool SkipParameter(std::string& error) {
      DataField* parameter = GetParameter();
      if (!parameter->IsOptional() && parameter->IsVisible(_request.version)) {
         error += MessageFormatter::ASPrint("\nRequired parameter %1 is missing", parameter->GetWsdlName());
         return false;
      }
      Lumarin::Ref<Any> placeholder;
      if (ArrayType* arrayType = dynamic_cast<ArrayType*>(parameter->GetType()))
         arrayType->CreateInstance(placeholder);
      _request.arguments.push_back(placeholder);
      _index++;
      return true;
   }

   ContextHandler* SelectParameterHandler(const char* name, const char* localName, std::string& error) {
      if (GetParameter() == nullptr)
         return Refuse(error,
                       MessageFormatter::ASPrint("\nTag %1 seen with no more properties expected.", name));
      if (_valueHandler != nullptr) {
         if (GetParameter()->GetWsdlName() == localName)
            return GetParameter()->IsArray()
                      ? _valueHandler.get()
                      : Refuse(error, MessageFormatter::ASPrint("\nSingle field %1 provided multiple times",
                                                                localName));
         StoreParameter();
      }
      DataField* parameter = GetParameter();
      while (parameter != nullptr &&
             !(parameter->IsVisible(_request.version) && parameter->GetWsdlName() == localName)) {
         if (!SkipParameter(error))
            return nullptr;
         parameter = GetParameter();
      }
      if (parameter == nullptr) {
         UnexpectedTagSeen(name, error);
         return nullptr;
      }
      Type* type = parameter->GetType();
      _valueHandler.reset(_factory.CreateTypedContextHandler(
         _request.version, type, parameter->IsStringLink(), false, _missingFields));
      if (_valueHandler == nullptr)
         error +=
            MessageFormatter::ASPrint("\nNo handler found to parse parameter %1 of type %2, kind %3",
                                      localName, type->GetWsdlName(), static_cast<int>(type->GetKind()));
      return _valueHandler.get();
   }

   ParsedRequest& _request;
   MissingFields _missingFields;
   TypedContextHandlerFactory _factory;
   Lumarin::RefVector<DataField> _parameters;
   unsigned _index = 0;  // of the parameter being read, or of the next one
   std::unique_ptr<TypedContextHandler> _thisHandler;
   std::unique_ptr<TypedContextHandler> _valueHandler;  // of a parameter, or of the property's name
};

class BodyHandler : public ContextHandler {
public:
   explicit BodyHandler(ParsedRequest& request) : _request(request) {}

   ContextHandler* SelectContextHandler(const char*, const char* namespaceUri, const char* localName,
                                        std::string& error) override {
      if (_methodHandler != nullptr) {
         error += "\nmultiple request method tags found";
         return nullptr;
      }
      _request.bodyNamespace = namespaceUri;
      if (!_request.selectVersion())
         return nullptr;
      LUMARIN_ASSERT(_request.version != nullptr, "_version != __null",
                     "lib/tavor/soapParse/requestHandlers");
      if (std::strcmp(localName, "Fetch") == 0)
         _request.plainName = true;
      else if (!FindMethod(namespaceUri, localName, error))
         return nullptr;
      _methodHandler = std::make_unique<MethodHandler>(_request);
      return _methodHandler.get();
   }

   bool EndContext(std::string& error) override {
      if (_methodHandler == nullptr)
         error += "\nrequest method tag not found";
      return _methodHandler != nullptr;
   }
   void AbortContext(std::string& error) override { error += "\nwhile parsing SOAP body"; }

private:
   bool FindMethod(const char* namespaceUri, const char* localName, std::string& error) {
      ManagedMethod* method;
      try {
         method = _request.version->GetWsdlMethod(localName);
      } catch (const Lumarin::Exception&) {
         error += MessageFormatter::ASPrint("Unable to resolve WSDL method name %1 for namespace name %2",
                                            localName, namespaceUri);
         return false;
      }
      _request.method = method;
      if (!method->IsVisible(_request.version)) {
         error += MessageFormatter::ASPrint("Method \"%1\" is not visible for version", localName);
         return false;
      }
      _request.plainName = !Lumarin::StringUtil::EndsWith(localName, "_Task");
      return true;
   }

   ParsedRequest& _request;
   std::unique_ptr<ContextHandler> _methodHandler;
};

class EnvelopeHandler : public ContextHandler {
public:
   explicit EnvelopeHandler(ParsedRequest& request) : _request(request) {}

   ContextHandler* SelectContextHandler(const char* name, const char* namespaceUri, const char* localName,
                                        std::string& error) override {
      bool isHeader = IsSoapElement(namespaceUri, localName, "Header");
      if (!isHeader && !IsSoapElement(namespaceUri, localName, "Body")) {
         UnexpectedTagSeen(name, error);
         return nullptr;
      }
      const char* problem = isHeader && _headerHandler != nullptr ? "\nmultiple SOAP header tags found"
                            : isHeader && _bodyHandler != nullptr ? "SOAP header should be before SOAP body"
                            : _bodyHandler != nullptr             ? "\nmultiple SOAP body tags found"
                                                                  : nullptr;
      if (problem != nullptr) {
         error += problem;
         return nullptr;
      }
      std::unique_ptr<ContextHandler>& handler = isHeader ? _headerHandler : _bodyHandler;
      if (isHeader)
         handler = std::make_unique<HeaderHandler>(_request);
      else
         handler = std::make_unique<BodyHandler>(_request);
      return handler.get();
   }

   bool EndContext(std::string& error) override {
      if (_bodyHandler == nullptr)
         error += "\nSOAP body not found";
      return _bodyHandler != nullptr;
   }
   void AbortContext(std::string& error) override { error += "\nwhile parsing SOAP envelope"; }

private:
   ParsedRequest& _request;
   std::unique_ptr<ContextHandler> _headerHandler;
   std::unique_ptr<ContextHandler> _bodyHandler;
};

}  // namespace

RequestContextHandler::RequestContextHandler(ParsedRequest& request) : _request(request) {}

RequestContextHandler::~RequestContextHandler() = default;

ContextHandler* RequestContextHandler::SelectContextHandler(const char* name, const char* namespaceUri,
                                                            const char* localName, std::string& error) {
   if (!IsSoapElement(namespaceUri, localName, "Envelope")) {
      UnexpectedTagSeen(name, error);
      return nullptr;
   }
   _envelopeHandler = std::make_unique<EnvelopeHandler>(_request);
   return _envelopeHandler.get();
}

bool RequestContextHandler::EndContext(std::string& error) {
   if (_envelopeHandler == nullptr)
      error += "\nSOAP envelope not found";
   return _envelopeHandler != nullptr;
}

void RequestContextHandler::AbortContext(std::string& error) {
   error +=
      _request.method == nullptr
         ? "\nwhile parsing HTTP request before method was determined"
         : MessageFormatter::ASPrint("\nwhile parsing HTTP request for method %1\non object of type %2",
                                     _request.method->GetName(), _request.method->GetMoType()->GetName());
}

}  // namespace SoapParse
}  // namespace Tavor
