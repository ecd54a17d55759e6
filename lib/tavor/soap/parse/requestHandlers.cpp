#include "requestHandlers.h"

#include <cstring>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <tavor/array.h>
#include "tavor/soap/names.h"
#include "valueHandlers.h"

namespace Tavor {
namespace SoapParse {
namespace {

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
      : _request(request), _localName(localName), _checker(request) {
      if (_localName == "versionURI")  // many others may stand in one long namespace
         _namespace = namespaceUri;
   }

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
         return Refuse(error, "xsi type, if present for tag with mustUnderstand=1, must be \"string\"");
      if (_localName == "versionURI")
         return Refuse(error, "xsi type, if present for <versionURI> tag, must be \"string\"");
      return true;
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
      return UnexpectedTagSeen(name, error);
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
      Describe(error,
               _content == TEXT ? "\nwhile parsing string child of SOAP header with local name \"%1\""
                                : "\nwhile parsing child of SOAP header with local name \"%1\"",
               _localName);
   }

private:
   enum Content { UNTYPED, TEXT, OTHER };  // by the xsi:type

   ParsedRequest& _request;
   const std::string _localName;
   std::string _namespace;  // of the version's URI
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
   explicit MethodHandler(ParsedRequest& request) : _request(request), _factory(request.notes) {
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
         return Refuse(error, "\nGot <%1> tag when expecting <_this> tag", localName);
      return _request.method == nullptr ? SelectPropertyHandler(name, localName, error)
                                        : SelectParameterHandler(name, localName, error);
   }

   bool EndContext(std::string& error) override {
      if (_thisHandler == nullptr)
         return Refuse(error, "\nExpected <_this> tag not found");
      Lumarin::Ref<Any> target;
      _thisHandler->GetAny(target);
      _request.moRef = Lumarin::NarrowToType<MoRef>(target);
      if (_request.method == nullptr)
         return FindAccessor(error);
      if (_valueHandler != nullptr && !StoreParameter(error))
         return false;
      while (GetParameter() != nullptr)
         if (!SkipParameter(error))
            return false;
      return true;
   }

   void AbortContext(std::string& error) override {
      if (_request.method == nullptr)
         error += "\nwhile parsing call information for managed property fetch";
      else
         Describe(error, "\nwhile parsing call information for method %1", _request.method->GetWsdlName());
   }

private:
   ContextHandler* SelectPropertyHandler(const char* name, const char* localName, std::string& error) {
      if (std::strcmp(localName, "prop") != 0)
         return UnexpectedTagSeen(name, error);
      if (_valueHandler != nullptr)
         return Refuse(error, "\nUnexpected multiple occurrances of property tag");
      _valueHandler.reset(
         CreateValueContextHandler(_request.version, GetType<std::string>(), false, _missingFields));
      return _valueHandler.get();
   }

   bool FindAccessor(std::string& error) {
      if (_valueHandler == nullptr)
         return Refuse(error, "\nExpected <prop> tag not found");
      Lumarin::Ref<Any> value;
      _valueHandler->GetAny(value);
      const std::string& name = Lumarin::NarrowToType<Primitive<std::string>>(value)->GetValue();
      ManagedProperty* property = _request.moRef->GetMoType()->GetProperty(name);
      if (property == nullptr)
         return Refuse(error, "\nUnable to locate property \"%1\"", name);
      _request.method = property->GetAccessor();
      if (_request.method == nullptr)
         return Refuse(error, "\nUnable to find accessor for property \"%1\"", name);
      if (!_request.method->IsVisible(_request.version))
         return Refuse(error, "\nAccessor for property \"%1\" is not visible for version", name);
      return true;
   }

   DataField* GetParameter() const {
      return _index < _parameters.size() ? _parameters[_index].Get() : nullptr;
   }

   SecretScope GetChildScope() const override { return SecretScope().Enter(nullptr, GetParameter()); }

   // Links lead to objects of their own argument.
   bool StoreParameter(std::string& error) {
      Lumarin::Ref<Any> value;
      _valueHandler->GetAny(value);
      _request.arguments.push_back(value);
      _valueHandler.reset();
      _index++;
      return ResolveLinks(_request.notes.links, error);
   }

   // Goes past a parameter that was left out. False when that may not be.
   bool SkipParameter(std::string& error) {
      DataField* parameter = GetParameter();
      if (!parameter->IsOptional() && parameter->IsVisible(_request.version))
         return Refuse(error, "\nRequired parameter %1 is missing", parameter->GetWsdlName());
      Lumarin::Ref<Any> placeholder;
      if (ArrayType* arrayType = dynamic_cast<ArrayType*>(parameter->GetType()))
         arrayType->CreateInstance(placeholder);
      _request.arguments.push_back(placeholder);
      _index++;
      return true;
   }

   ContextHandler* SelectParameterHandler(const char* name, const char* localName, std::string& error) {
      if (GetParameter() == nullptr)
         return Refuse(error, "\nTag %1 seen with no more properties expected.", name);
      if (_valueHandler != nullptr) {
         bool isRepeated = GetParameter()->GetWsdlName() == localName;
         if (isRepeated && GetParameter()->IsArray())
            return _valueHandler.get();
         if (isRepeated)
            return Refuse(error, "\nSingle field %1 provided multiple times", localName);
         if (!StoreParameter(error))
            return nullptr;
      }
      DataField* parameter = GetParameter();
      while (parameter != nullptr &&
             !(parameter->IsVisible(_request.version) && parameter->GetWsdlName() == localName)) {
         if (!SkipParameter(error))
            return SeenInstead(name, error);
         parameter = GetParameter();
      }
      if (parameter == nullptr)
         return UnexpectedTagSeen(name, error);
      Type* type = parameter->GetType();
      _valueHandler = _factory.CreateFieldHandler(this, _request.version, parameter, _missingFields);
      if (_valueHandler == nullptr)
         return Refuse(error, "\nNo handler found to parse parameter %1 of type %2, kind %3", localName,
                       type->GetWsdlName(), static_cast<int>(type->GetKind()));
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
      if (_methodHandler != nullptr)
         return Refuse(error, "\nmultiple request method tags found");
      _request.bodyNamespace = namespaceUri;
      if (!_request.selectVersion())
         return nullptr;
      LUMARIN_ASSERT(_request.version != nullptr, "_version != __null",
                     "lib/tavor/soap/parse/requestHandlers");
      if (std::strcmp(localName, "Fetch") == 0)
         _request.plainName = true;
      else if (!FindMethod(namespaceUri, localName, error))
         return nullptr;
      _methodHandler = std::make_unique<MethodHandler>(_request);
      return _methodHandler.get();
   }

   bool EndContext(std::string& error) override {
      return _methodHandler != nullptr || Refuse(error, "\nrequest method tag not found");
   }
   void AbortContext(std::string& error) override { error += "\nwhile parsing SOAP body"; }

private:
   bool FindMethod(const char* namespaceUri, const char* localName, std::string& error) {
      ManagedMethod* method;
      try {
         method = _request.version->GetWsdlMethod(localName);
      } catch (const Lumarin::Exception&) {
         return Refuse(error, "Unable to resolve WSDL method name %1 for namespace name %2", localName,
                       namespaceUri);
      }
      _request.method = method;
      if (!method->IsVisible(_request.version))
         return Refuse(error, "Method \"%1\" is not visible for version", localName);
      _request.plainName = !Lumarin::StringUtil::EndsWith(localName, "_Task");
      return true;
   }

   ParsedRequest& _request;
   std::unique_ptr<ContextHandler> _methodHandler;
};

}  // namespace

struct RequestContextHandler::Parts {
   HeaderHandler header;
   BodyHandler body;
};

RequestContextHandler::RequestContextHandler(ParsedRequest& request)
   : _request(request), _parts(new Parts{HeaderHandler(request), BodyHandler(request)}) {}

RequestContextHandler::~RequestContextHandler() = default;

ContextHandler* RequestContextHandler::GetHeaderHandler() {
   return &_parts->header;
}

ContextHandler* RequestContextHandler::GetBodyHandler() {
   return &_parts->body;
}

void RequestContextHandler::AbortContext(std::string& error) {
   if (_request.method == nullptr)
      error += "\nwhile parsing HTTP request before method was determined";
   else
      Describe(error, "\nwhile parsing HTTP request for method %1\non object of type %2",
               _request.method->GetName(), _request.method->GetMoType()->GetName());
}

}  // namespace SoapParse
}  // namespace Tavor
