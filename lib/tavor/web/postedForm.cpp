#include "postedForm.h"

#include <exception>

#include <tavor/generatedManaged.h>
#include <tavor/soapDeserialize.h>
#include "hiddenData.h"
#include "pageTexts.h"
#include "tavor/serialize/readingWalk.h"
#include "tavor/serialize/writeRaw.h"
#include "tavor/server/argumentCheck.h"
#include "tavor/server/operationId.h"
#include "tavor/soap/domReader.h"
#include "webService.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::Ref;
using Lumarin::Http::ResponseCode;

// Whether the name of any secret stands in a text that can't be read.
bool NamesAnySecret(const std::string& text) {
   boost::unordered_map<std::string, Type*> types;
   GetTypeMap()->GetMap(types);
   for (const auto& [name, type] : types)
      if (auto* objectType = dynamic_cast<DataObjectType*>(type))
         for (DataProperty* property : objectType->GetProperties())
            if (property->IsSecret() && text.find(property->GetName()) != std::string::npos)
               return true;
   return NamesSecret(text);
}

// Whether the text that became `value`, or null, may be shown again.
bool IsHarmless(DataField* parameter, const std::string& text, Any* value, Version* version) {
   if (IsSecretField(parameter))
      return false;
   try {
      if (value != nullptr)
         return !HoldsSecret(value, version);
   } catch (const Lumarin::Exception&) {
      // It is incomplete.
   }
   return !NamesAnySecret(text);
}

// Counts what is held for a response, and stops the work on it when its client has gone or must give way.
void Hold(Lumarin::Http::Response* response, long long bytes) {
   if (!response->AddHeldBytes(bytes))
      throw Lumarin::CanceledException();
}

// Gathers a page that is sent whole or not at all.
class WholePage final : public Lumarin::Writer, public Lumarin::ObjectImpl {
public:
   explicit WholePage(Lumarin::Http::Response* response) : _response(response) {}

   void Write(const char* data, int length) override {
      const std::size_t before = _text.capacity();
      _text.append(data, length);
      if (_text.capacity() > before)
         Hold(_response, _text.capacity() - before);
   }
   void Close() override {}
   void Send() { _response->SendStatus(ResponseCode::Ok, _text); }

private:
   Lumarin::Http::Response* const _response;
   std::string _text;
};

// Null when the text holds no element, or more than the value.
Ref<Any> ParseArgument(DataField* parameter, const std::string& text, Version* version, LinkTable& links,
                       const ObjectCounter& count) {
   const char* format = IsOneLine(parameter) ? "<root><%1>%2</%1></root>" : "<root>%2</root>";
   Ref<Lumarin::Reader> source;
   Lumarin::CreateStringReader(MessageFormatter::ASPrint(format, parameter->GetName(), text), source);
   Ref<Lumarin::Xml::XMLParser> parser;
   GetXmlParserPool()->GetParser(parser);
   Ref<Lumarin::Xml::Node> document;
   parser->Parse(source, document);

   Ref<Any> value;
   if (Lumarin::Xml::ElementNode* element = GetFirstChildElement(GetFirstChildElement(document))) {
      const bool isWrappedFault = element->FindChild("fault") != nullptr;  // as the samples have it
      Ref<SoapDeserializationVistor> reader;
      CreateSoapDeserializationVisitor(version, element, reader, parameter->GetType(), isWrappedFault);
      DeserializeObj(reader, links, count, value);
      if (!HasReadAll(reader, element->GetParent()))
         return nullptr;
   }
   return value;
}

}  // namespace

DebugActivationResponse::DebugActivationResponse(MoRef* moRef, ManagedMethod* method,
                                                 Lumarin::Http::Response* response,
                                                 DebugBrowseRenderer* renderer, const FormFields& params)
   : _moRef(moRef), _method(method), _response(response), _renderer(renderer), _params(params) {}

// Reads on behind a failure, to know which fields can be shown again.
Lumarin::RefVector<Any> DebugActivationResponse::ReadArguments(LinkTable& links) {
   Lumarin::RefVector<DataField> parameters;
   _method->GetParameters(parameters);
   Lumarin::RefVector<Any> arguments;
   std::exception_ptr failure;
   for (DataField* parameter : parameters) {
      LinkTable unused;  // a failure leaves the other one in disorder
      try {
         arguments.push_back(ReadArgument(parameter, failure == nullptr ? links : unused));
      } catch (const Lumarin::Exception&) {
         if (failure == nullptr)
            failure = std::current_exception();
      }
   }
   if (failure != nullptr)
      std::rethrow_exception(failure);
   CheckArguments(_method, arguments, _renderer->GetVersion());
   return arguments;
}

Ref<Any> DebugActivationResponse::ReadArgument(DataField* parameter, LinkTable& links) {
   const std::string& name = parameter->GetName();
   const auto field = _params.find(name);
   std::string text;
   if (field != _params.end() && name != MobNonceField)
      text.swap(field->second);
   Ref<Any> value;
   if (text.empty()) {
      if (!parameter->IsOptional())
         ThrowInvalidArgument(name.c_str());
      if (parameter->GetType()->GetKind() == Type::KIND_ARRAY)
         Lumarin::NarrowToType<ArrayType>(parameter->GetType())->CreateInstance(value);
      return value;
   }

   std::exception_ptr failure;
   try {
      value = ParseArgument(parameter, text, _renderer->GetVersion(), links,
                            [this](unsigned size) { Hold(_response, size); });
   } catch (const Lumarin::Xml::XMLParseException&) {
   } catch (const Lumarin::Exception&) {
      failure = std::current_exception();
   }
   if (IsHarmless(parameter, text, value, _renderer->GetVersion())) {
      field->second = text;
      if (failure != nullptr)  // else the reader's words might quote a secret
         std::rethrow_exception(failure);
   }
   if (value == nullptr)
      ThrowInvalidArgument(name.c_str());
   return value;
}

void DebugActivationResponse::SetDone(Any* result) {
   Answer(result, SecretScope().Enter(nullptr, _method->GetResult()));
}

void DebugActivationResponse::SetError(MethodFault* fault) {
   Answer(fault, {});
}

// The page reads names for the person who posted. The thread that answers may run as somebody else, and hold
// the host's locks.
void DebugActivationResponse::Answer(Any* value, const SecretScope& scope) {
   Lumarin::System::GetThreadPool()->QueueWork(
      Lumarin::MakeFunctor(this, &DebugActivationResponse::SendPage, Ref<Any>(value), scope,
                           Lumarin::Service::GetLogContext(Activation::OP_ID)));
}

// The page is made first and sent whole, so that a failure half-way still gives one answer.
void DebugActivationResponse::SendPage(const Ref<Any>& value, const SecretScope& scope,
                                       const std::string& operationId) {
   const OperationIdScope operation(operationId);
   try {
      WebCall call(_renderer->GetSession(), _renderer->GetVersion());
      const Ref<MethodFault> refusal = call.BecomeUser();
      const Ref<WholePage> page(new WholePage(_response));
      WriteRaw(page, MobPageHead);
      _renderer->RenderMethod(_moRef, _method, _params, page);
      if (refusal != nullptr)
         _renderer->RenderMethodResult(_moRef, refusal, {}, page);
      else
         _renderer->RenderMethodResult(_moRef, value, scope, page);
      WriteRaw(page, MobPageTail);
      _response->SetContentType(MobContentType, "");
      page->Send();
   } catch (const std::exception& e) {
      LUMARIN_LOG(_renderer->GetLogger(), Lumarin::Service::Logger::Error,
                  "The outcome of %1 can't be shown: %2", _method->GetName(), e.what());
      _response->SendStatus(ResponseCode::InternalServerError);
   }
}

}  // namespace Tavor
