#include "documentReader.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/xml.h>

#include <tavor/managedType.h>
#include <tavor/version.h>
#include "messageHandler.h"
#include "queryHandlers.h"
#include "tavor/soap/binding.h"
#include "tavor/soap/names.h"

namespace Tavor {

namespace SoapParse {
namespace {

const char* const SOURCE = "lib/tavor/soap/parse/documentReader";

const int RESPONSE_BUFFER_SIZE = 8172;
const int FIELD_BUFFER_SIZE = 16384;

// An element of four bytes may make an object of five hundred. No real document has many of these.
long long GetMaxObjectSize(long long textLength) {
   return std::max(256LL << 20, 32 * textLength);
}

const char URN[] = "urn:";

// The handler for the elements "returnval" of a reply: one for each item of an array.
class ReturnValueHandler : public ContextHandler {
public:
   ReturnValueHandler(Version* version, ManagedMethod* method, Lumarin::Ref<Any>& result,
                      MissingFields& missingFields, DocumentNotes& notes)
      : _version(version),
        _result(result),
        _field(method->GetResult()),
        _isFetch(method->GetManagedProperty() != nullptr),
        _missingFields(missingFields),
        _factory(notes) {
      if (method->IsTask())
         _type = method->GetTaskType();
      else
         _type = _field == nullptr ? nullptr : _field->GetType();
   }

   ContextHandler* SelectContextHandler(const char* name, const char*, const char* localName,
                                        std::string& error) override {
      if (std::strcmp(localName, RETURN_TAG) != 0)
         return UnexpectedTagSeen(name, error);
      if (_type == nullptr)
         return Refuse(error, "\nA return value was seen for a non-task method with a void result");
      if (_valueHandler != nullptr) {
         if (!_isFetch && _type->GetKind() == Type::KIND_ARRAY)
            return _valueHandler.get();
         return Refuse(error, "\nArray result returned - expected one value of type %1", _type->GetName());
      }
      _valueHandler.reset(
         _factory.CreateTypedContextHandler(_version, _type, false, _isFetch, _missingFields));
      if (_valueHandler == nullptr)
         return Refuse(error, "\nNo handler found to parse return value of type %1, kind %2",
                       _type->GetName(), static_cast<int>(_type->GetKind()));
      _valueHandler->SetParent(this);
      return _valueHandler.get();
   }

   bool EndContext(std::string& error) override {
      if (_valueHandler != nullptr)
         _valueHandler->GetAny(_result);
      else if (_type != nullptr && (_field == nullptr || !_field->IsOptional()))
         return Refuse(error, "\nThe return value was empty but a non-optional %1 was expected.",
                       _type->GetName());
      return true;
   }

   void AbortContext(std::string& error) override {
      if (_type == nullptr)
         error += "\nwhile parsing result of void function";
      else if (_version == nullptr)
         Describe(error, "\nwhile parsing return value of type %1", _type->GetName());
      else
         Describe(error, "\nwhile parsing return value of type %1, version %2", _type->GetName(),
                  _version->ToString());
   }

private:
   SecretScope GetChildScope() const override { return SecretScope().Enter(nullptr, _field); }

   Version* const _version;
   Lumarin::Ref<Any>& _result;
   DataField* const _field;
   const bool _isFetch;
   Type* _type;
   MissingFields& _missingFields;
   TypedContextHandlerFactory _factory;
   std::unique_ptr<TypedContextHandler> _valueHandler;
};

class ResponseBodyHandler : public ContextHandler {
public:
   ResponseBodyHandler(Version* version, ManagedMethod* method, Lumarin::Ref<Any>& result,
                       MissingFields& missingFields, DocumentNotes& notes)
      : _version(version), _method(method), _result(result), _missingFields(missingFields), _notes(notes) {}

   ContextHandler* SelectContextHandler(const char* name, const char*, const char* localName,
                                        std::string& error) override {
      const std::string tag =
         (_method->GetManagedProperty() != nullptr ? FETCH_TAG : _method->GetWsdlName()) + RESPONSE_SUFFIX;
      if (tag != localName)
         return UnexpectedTagSeen(name, error);
      _valueHandler =
         std::make_unique<ReturnValueHandler>(_version, _method, _result, _missingFields, _notes);
      return _valueHandler.get();
   }

   bool EndContext(std::string& error) override {
      return _valueHandler != nullptr ||
             Refuse(error, "\nExpected tag %1Response not found", _method->GetWsdlName());
   }

   void AbortContext(std::string& error) override { error += "\nwhile parsing SOAP body"; }

private:
   Version* const _version;
   ManagedMethod* const _method;
   Lumarin::Ref<Any>& _result;
   MissingFields& _missingFields;
   DocumentNotes& _notes;
   std::unique_ptr<ReturnValueHandler> _valueHandler;
};

// The root of a response.
class ResponseContextHandler : public MessageContextHandler {
public:
   ResponseContextHandler(Version* version, ManagedMethod* method, Lumarin::Ref<Any>& result,
                          MissingFields& missingFields, DocumentNotes& notes)
      : _method(method), _bodyHandler(version, method, result, missingFields, notes) {}

   void AbortContext(std::string& error) override {
      Describe(error, "\nwhile parsing HTTP response for method %1\non object of type %2", _method->GetName(),
               _method->GetMoType()->GetName());
   }

private:
   ContextHandler* GetBodyHandler() override { return &_bodyHandler; }

   ManagedMethod* const _method;
   ResponseBodyHandler _bodyHandler;
};

// The root of a document that holds one value. It finds the version in the document when nobody gave it.
class ObjectContextHandler : public ContextHandler {
public:
   ObjectContextHandler(Version* version, Type* type, Lumarin::Ref<Any>& result, MissingFields& missingFields,
                        DocumentNotes& notes)
      : _version(version),
        _type(type == nullptr ? GetType<Any>() : type),
        _result(result),
        _missingFields(missingFields),
        _factory(notes) {}

   bool UsesChildAttributes() override { return _version == nullptr; }

   bool SetChildAttribute(const char*, const char* namespaceUri, const char* localName, const char* value,
                          std::string& error) override {
      if (std::strcmp(localName, "versionId") != 0)
         return true;
      if (!CheckNamespace(namespaceUri, error))
         return false;
      _version = FindVersion(namespaceUri + std::strlen(URN), value);
      return _version != nullptr || Refuse(error, "\nCannot find version for %1/%2", namespaceUri, value);
   }

   ContextHandler* SelectContextHandler(const char*, const char* namespaceUri, const char*,
                                        std::string& error) override {
      if (_version == nullptr) {
         if (!CheckNamespace(namespaceUri, error))
            return nullptr;
         _version = FindVersionByWsdlNamespace(namespaceUri + std::strlen(URN));
         if (_version == nullptr)
            return Refuse(error, "\nCannot find version for \"%1\"", namespaceUri);
      }
      _valueHandler.reset(_factory.CreateTypedContextHandler(_version, _type, false, true, _missingFields));
      return _valueHandler.get();
   }

   bool EndContext(std::string& error) override {
      if (_valueHandler == nullptr)
         return Refuse(error, "\n<object> tag not found");
      _valueHandler->GetAny(_result);
      return true;
   }

   void AbortContext(std::string& error) override {
      Describe(error, "\nwhile parsing serialized object of type %1", _type->GetName());
   }

private:
   static bool CheckNamespace(const char* namespaceUri, std::string& error) {
      return std::strncmp(namespaceUri, URN, std::strlen(URN)) == 0 ||
             Refuse(error, "\nnamespace \"%1\" for Version is expected to start with urn:", namespaceUri);
   }

   Version* _version;
   Type* const _type;
   Lumarin::Ref<Any>& _result;
   MissingFields& _missingFields;
   TypedContextHandlerFactory _factory;
   std::unique_ptr<TypedContextHandler> _valueHandler;
};

// Looks for the elements of one field, and passes through all others until it finds the first.
class QsFieldContextHandler : public ContextHandler {
public:
   QsFieldContextHandler(Version* version, DataField* field, Lumarin::Ref<Any>& result,
                         MissingFields& missingFields, DocumentNotes& notes)
      : _version(version), _field(field), _result(result), _missingFields(missingFields), _factory(notes) {
      LUMARIN_ASSERT(_version != nullptr, "_version != __null", SOURCE);
   }

   ContextHandler* SelectContextHandler(const char* name, const char*, const char* localName,
                                        std::string& error) override {
      bool isField = _field->GetWsdlName() == localName;
      if (_valueHandler == nullptr) {
         if (!isField) {
            _passedThrough++;
            return this;
         }
         Type* type = _field->GetType();
         _valueHandler = _factory.CreateFieldHandler(this, _version, _field, _missingFields);
         if (_valueHandler == nullptr)
            return Refuse(error, "\nNo handler found to parse serialized object of type %1, kind %2",
                          type->GetName(), static_cast<int>(type->GetKind()));
         return _valueHandler.get();
      }
      if (!isField)
         return UnexpectedTagSeen(name, error);
      if (!_field->IsArray())
         return Refuse(error, "\nSingle property %1 provided multiple times", localName);
      return _valueHandler.get();
   }

   // Comes for every element passed through, and last for the document.
   bool EndContext(std::string&) override {
      if (_passedThrough-- > 0)
         return true;
      if (_valueHandler != nullptr)
         _valueHandler->GetAny(_result);
      else if (_field->IsArray())
         Lumarin::NarrowToType<ArrayType>(_field->GetType())->CreateInstance(_result);
      return true;
   }

   void AbortContext(std::string& error) override {
      Describe(error, "\nwhile parsing serialized object of type %1", _field->GetType()->GetName());
   }

private:
   SecretScope GetChildScope() const override { return SecretScope().Enter(nullptr, _field); }

   Version* const _version;
   DataField* const _field;
   Lumarin::Ref<Any>& _result;
   MissingFields& _missingFields;
   QsTypedContextHandlerFactory _factory;
   std::unique_ptr<TypedContextHandler> _valueHandler;
   int _passedThrough = 0;  // elements that are open
};

}  // namespace
}  // namespace SoapParse

DocumentReader::DocumentReader(int bufferSize)
   : _parser(bufferSize, SoapParse::ENVELOPE_DEPTH + SoapParse::MAX_ELEMENT_DEPTH, 0) {}

bool DocumentReader::Parse(Lumarin::Reader* reader, SoapParse::ContextHandler& root, const char* what,
                           std::string& error) {
   _parser.Start(&root);
   long long length = 0;
   while (true) {
      char* const buffer = _parser.GetBuffer();
      int count;
      try {
         count = reader->Read(buffer, _parser.GetBufferSize());
      } catch (const Lumarin::Exception& e) {
         SoapParse::Describe(error, "\nUnexpected exception reading %1: %2", what, e);
         _parser.Abort(error);
         return false;
      } catch (...) {
         error += std::string("\nUnknown exception reading ") + what;
         _parser.Abort(error);
         return false;
      }
      if (count < 0)
         break;
      if (count > 0 && !_parser.ParseBuffer(count, false, error))
         return false;
      length += std::max(count, 0);
      if (_notes.objectSize > SoapParse::GetMaxObjectSize(length)) {
         SoapParse::Describe(error, "\nThe objects of %1 bytes take %2 bytes of memory", length,
                             _notes.objectSize);
         _parser.Abort(error);
         return false;
      }
   }
   if (!_parser.ParseBuffer(0, true, error) || !SoapParse::ResolveLinks(_notes.links, error))
      return false;
   _notes.links.Keep();
   return true;
}

ResponseDeserializer::ResponseDeserializer() : DocumentReader(SoapParse::RESPONSE_BUFFER_SIZE) {}

bool ResponseDeserializer::DeserializeResponseBody(Lumarin::Reader* response, ManagedMethod* method,
                                                   Version* version, Lumarin::Ref<Any>& result,
                                                   std::string& error) {
   result = nullptr;
   SoapParse::ResponseContextHandler root(version, method, result, _missingFields, _notes);
   return Parse(response, root, "HTTP response body", error);
}

ObjectDeserializer::ObjectDeserializer() : DocumentReader(SoapParse::RESPONSE_BUFFER_SIZE) {
   _parser.PredefineNamespaceName("xsi", SoapParse::XSI_NAMESPACE);
}

bool ObjectDeserializer::DeserializeObject(Lumarin::Reader* reader, Type* type, Version* version,
                                           Lumarin::Ref<Any>& result, std::string& error) {
   result = nullptr;
   SoapParse::ObjectContextHandler root(version, type, result, _missingFields, _notes);
   if (Parse(reader, root, "serialized object", error))
      return true;
   if (!_parser.GetXmlErrorText().empty())
      throw Lumarin::Xml::XMLParseException(_parser.GetXmlErrorText(), _parser.GetXmlErrorLine());
   return false;
}

QsFieldDeserializer::QsFieldDeserializer() : DocumentReader(SoapParse::FIELD_BUFFER_SIZE) {}

bool QsFieldDeserializer::DeserializeField(Lumarin::Reader* reader, DataField* field, Version* version,
                                           Lumarin::Ref<Any>& result, std::string& error) {
   result = nullptr;
   SoapParse::QsFieldContextHandler root(version, field, result, _missingFields, _notes);
   return Parse(reader, root, "serialized object", error);
}

}  // namespace Tavor
