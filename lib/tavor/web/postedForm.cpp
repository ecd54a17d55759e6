#include "postedForm.h"

#include <set>

#include <tavor/generatedManaged.h>
#include <tavor/soapDeserialize.h>
#include "hiddenData.h"
#include "pageTexts.h"
#include "tavor/serialize/writeRaw.h"
#include "tavor/server/argumentCheck.h"
#include "webService.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::Ref;
using Lumarin::Http::ResponseCode;

bool DeclaresSecret(DataField* field, std::set<Type*>& seen) {
   if (IsSecretField(field))
      return true;
   Type* type = field->GetType();
   if (type->GetKind() == Type::KIND_ARRAY)
      type = Lumarin::NarrowToType<ArrayType>(type)->GetItemType();
   auto* objectType = dynamic_cast<DataObjectType*>(type);
   if (objectType == nullptr || !seen.insert(type).second)
      return false;
   for (DataProperty* property : objectType->GetProperties())
      if (DeclaresSecret(property, seen))
         return true;
   return false;
}

// What can be told of a text that may never be read.
bool MayHoldSecret(DataField* parameter, const std::string& text) {
   std::set<Type*> seen;
   return DeclaresSecret(parameter, seen) || (!IsOneLine(parameter) && NamesSecret(text));
}

// Null when the text holds no element.
Ref<Any> ParseArgument(DataField* parameter, const std::string& text, Version* version) {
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
      DeserializeObj(reader, value);
   }
   return value;
}

}  // namespace

DebugActivationResponse::DebugActivationResponse(MoRef* moRef, ManagedMethod* method,
                                                 Lumarin::Http::Response* response,
                                                 DebugBrowseRenderer* renderer, const FormFields& params)
   : _moRef(moRef), _method(method), _response(response), _renderer(renderer), _params(params) {
   Lumarin::RefVector<DataField> parameters;
   method->GetParameters(parameters);
   for (DataField* parameter : parameters) {
      const auto field = _params.find(parameter->GetName());
      if (field != _params.end() && field->first != MobNonceField &&
          (field->second.empty() || !MayHoldSecret(parameter, field->second)))
         _shownAgain.insert(*field);
   }
}

Lumarin::RefVector<Any> DebugActivationResponse::ReadArguments() {
   Lumarin::RefVector<DataField> parameters;
   _method->GetParameters(parameters);
   Lumarin::RefVector<Any> arguments;
   for (DataField* parameter : parameters)
      arguments.push_back(ReadArgument(parameter));
   CheckArguments(_method, arguments, _renderer->GetVersion());
   return arguments;
}

Ref<Any> DebugActivationResponse::ReadArgument(DataField* parameter) {
   const std::string& name = parameter->GetName();
   const auto field = _params.find(name);
   Ref<Any> value;
   if (field == _params.end() || field->second.empty() || name == MobNonceField) {
      if (!parameter->IsOptional())
         ThrowInvalidArgument(name.c_str());
      if (parameter->GetType()->GetKind() == Type::KIND_ARRAY)
         Lumarin::NarrowToType<ArrayType>(parameter->GetType())->CreateInstance(value);
      return value;
   }

   try {
      value = ParseArgument(parameter, field->second, _renderer->GetVersion());
   } catch (const Lumarin::Xml::XMLParseException&) {
   } catch (const Lumarin::Exception&) {
      if (_shownAgain.count(name))  // else the reader's words might quote a secret
         throw;
   }
   if (value == nullptr)
      ThrowInvalidArgument(name.c_str());
   if (HoldsSecret(value, _renderer->GetVersion()))  // in a subtype, or where any value may stand
      _shownAgain.erase(name);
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
      Lumarin::MakeFunctor(this, &DebugActivationResponse::SendPage, Ref<Any>(value), scope));
}

// The page is made first and sent whole, so that a failure half-way still gives one answer.
void DebugActivationResponse::SendPage(const Ref<Any>& value, const SecretScope& scope) {
   try {
      WebCall call(_renderer->GetSession(), _renderer->GetVersion());
      const Ref<MethodFault> refusal = call.BecomeUser();
      Ref<Lumarin::StringWriter> page;
      Lumarin::CreateStringWriter(page);
      WriteRaw(page, MobPageHead);
      _renderer->RenderMethod(_moRef, _method, _shownAgain, page);
      if (refusal != nullptr)
         _renderer->RenderMethodResult(_moRef, refusal, {}, page);
      else
         _renderer->RenderMethodResult(_moRef, value, scope, page);
      WriteRaw(page, MobPageTail);
      _response->SetContentType(MobContentType, "");
      _response->SendStatus(ResponseCode::Ok, page->ToString());
   } catch (const std::exception& e) {
      LUMARIN_LOG(_renderer->GetLogger(), Lumarin::Service::Logger::Error,
                  "The outcome of %1 can't be shown: %2", _method->GetName(), e.what());
      _response->SendStatus(ResponseCode::InternalServerError);
   }
}

}  // namespace Tavor
