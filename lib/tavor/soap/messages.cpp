// Whole SOAP messages, and single values as documents of their own.

#include "messages.h"

#include <climits>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/soap.h>

#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "binding.h"
#include "domReader.h"
#include "tavor/serialize/writeRaw.h"
#include "tavor/soap/parse/documentReader.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

using Lumarin::Service::Logger;

const char* const READER_SOURCE = "lib/tavor/deserializeVisitor";
const char* const WRITER_SOURCE = "lib/tavor/soap/messages";

// Unlike a string reader, it makes no copy of the text.
class BorrowedTextReader : public virtual Lumarin::Reader, public Lumarin::ObjectImpl {
public:
   explicit BorrowedTextReader(std::string_view text) : _rest(text) {}

   int Read(char* buffer, int length) override {
      if (_rest.empty())
         return -1;
      const std::size_t count = _rest.copy(buffer, length);
      _rest.remove_prefix(count);
      return static_cast<int>(count);
   }
   void Close() override { _rest = {}; }

private:
   std::string_view _rest;
};

void FilterMissingFields(MissingFields& missing, ResultFilter* filter) {
   if (!missing.empty() && filter != nullptr)
      filter->FilterResult(nullptr, nullptr, missing, nullptr);
}

}  // namespace

void WriteEnvelopeStart(Lumarin::Writer* target, RequestContext* context, Version* version) {
   WriteRaw(target, Lumarin::Soap::ENVELOPE_START);
   if (context != nullptr)
      SerializeRequestContextToSoap(context, version, target);
   WriteRaw(target, Lumarin::Soap::BODY_START);
}

void WriteEnvelopeEnd(Lumarin::Writer* target) {
   WriteRaw(target, Lumarin::Soap::ENVELOPE_END);
}

void SerializeSoapRequest(Lumarin::Writer* target, const std::string& peerName, Logger* logger, bool taskForm,
                          Version* version, MoRef* moRef, ManagedMethod* method,
                          Lumarin::RefVector<Any>& args, RequestContext* context,
                          const std::string& serverGuid) {
   LUMARIN_ASSERT(target != nullptr, "target != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(method != nullptr, "method != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(version != nullptr, "version != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(logger != nullptr, "logger != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(moRef != nullptr, "moRef != __null", WRITER_SOURCE);
   SoapBinding binding(version, logger, peerName, serverGuid);
   WriteEnvelopeStart(target, context, version);
   binding.SerializeRequest(method, moRef, args, taskForm, target);
   WriteEnvelopeEnd(target);
}

void SerializeSoapResponse(Lumarin::Writer* target, ManagedMethod* method, Version* version,
                           const std::string& peerName, Logger* logger, Any* result,
                           const std::string& serverGuid) {
   LUMARIN_ASSERT(target != nullptr, "target != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(method != nullptr, "method != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(version != nullptr, "version != __null", WRITER_SOURCE);
   LUMARIN_ASSERT(logger != nullptr, "logger != __null", WRITER_SOURCE);
   WriteEnvelopeStart(target, nullptr, version);
   SoapBinding(version, logger, peerName, serverGuid).SerializeResponse(target, method, result, false);
   WriteEnvelopeEnd(target);
}

void SerializeObjectToSoap(Any* value, Lumarin::Writer* writer, Version* version) {
   Lumarin::Ref<SerializationVisitor> visitor;
   CreateSoapSerializationVisitor(writer, version, nullptr, nullptr, F_WRAP_ROOT_FAULT, visitor);
   SerializeObj(value, visitor, 0);
}

std::string SerializeObjectToSoap(Any* value, Version* version) {
   Lumarin::Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   SerializeObjectToSoap(value, writer, version);
   std::string text;
   writer->TakeText(text);
   return text;
}

void SerializeDataFieldQs(Lumarin::Writer* writer, DataField* field, Any* value, Version* version,
                          const std::string& serverGuid) {
   Lumarin::Ref<SerializationVisitor> visitor;
   CreateQsAdapterSerializationVisitor(writer, version, field, serverGuid, visitor);
   SerializeDataField(field, value, visitor, 0);
}

void DeserializeSoapRequest(Lumarin::Reader* source, const std::string& peerName, Logger* logger,
                            bool& plainForm, Lumarin::Ref<Version>& version, Lumarin::Ref<MoRef>& target,
                            Lumarin::Ref<ManagedMethod>& method, Lumarin::RefVector<Any>& args) {
   LUMARIN_ASSERT(source != nullptr, "source != __null", READER_SOURCE);
   LUMARIN_ASSERT(logger != nullptr, "logger != __null", READER_SOURCE);
   Lumarin::Ref<Lumarin::Xml::ElementNode> call;
   Lumarin::Ref<Lumarin::Xml::Node> document;
   std::string ns;
   Lumarin::Soap::ParseSoapBody(logger, source, call, document, ns);
   version = FindVersionByWsdlNamespace(ns.substr(std::string("urn:").size()));
   SoapBinding(version, logger, peerName, "").DeserializeRequest(call, method, target, args, plainForm);
}

void DeserializeSoapResponse(Lumarin::Reader* source, ManagedMethod* method, Version* version,
                             const std::string& peerName, Logger* logger, bool& isFault,
                             Lumarin::Ref<Any>& result) {
   LUMARIN_ASSERT(source != nullptr, "source != __null", READER_SOURCE);
   LUMARIN_ASSERT(method != nullptr, "method != __null", READER_SOURCE);
   LUMARIN_ASSERT(version != nullptr, "version != __null", READER_SOURCE);
   LUMARIN_ASSERT(logger != nullptr, "logger != __null", READER_SOURCE);
   isFault = false;
   Lumarin::Ref<Lumarin::Xml::XMLParser> parser;
   GetXmlParserPool()->GetParser(parser);
   parser->SetMaxNodes(INT_MAX);  // an ordinary reply about 10,000 objects has more nodes than any request
   Lumarin::Ref<Lumarin::Xml::Node> node;
   parser->Parse(source, node);
   Lumarin::Xml::ElementNode* root = Lumarin::NarrowToType<Lumarin::Xml::Document>(node)->GetRootElement();
   Lumarin::Xml::ElementNode* content = Lumarin::Xml::GetFirstChildElement(root->FindChild("Body"));
   if (content != nullptr && content->GetName() == "Fault") {
      Lumarin::Ref<MethodFault> fault;
      ParseFaultNode(content, version, fault);
      result = fault;
      isFault = true;
   } else {
      SoapBinding(version, logger, peerName, "").DeserializeResponse(method, content, result);
   }
}

void DeserializeSoapToObject(Lumarin::Reader* reader, Lumarin::Ref<Any>& result, Version* version, Type* type,
                             ResultFilter* filter) {
   ObjectDeserializer deserializer;
   std::string error;
   if (!deserializer.DeserializeObject(reader, type, version, result, error)) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error, "%1", error);
      ThrowInvalidRequest("");
   }
   FilterMissingFields(deserializer._missingFields, filter);
}

void DeserializeSoapToObject(const std::string& text, Lumarin::Ref<Any>& result, Version* version, Type* type,
                             ResultFilter* filter) {
   const Lumarin::Ref<Lumarin::Reader> reader(new BorrowedTextReader(text));
   DeserializeSoapToObject(reader, result, version, type, filter);
}

void DeserializeDataFieldQs(Lumarin::Reader* reader, DataField* field, Version* version,
                            Lumarin::Ref<Any>& result, ResultFilter* filter) {
   QsFieldDeserializer deserializer;
   std::string error;
   if (!deserializer.DeserializeField(reader, field, version, result, error))
      throw Lumarin::Exception(error);
   FilterMissingFields(deserializer._missingFields, filter);
}

Lumarin::Xml::XMLParserPool* GetXmlParserPool() {
   static Lumarin::Xml::XMLParserPool* const pool = [] {
      Lumarin::Ref<Lumarin::Xml::XMLParserPool> created;
      Lumarin::Xml::CreateXMLParserPool(created);
      created->IncRef();
      return created.Get();
   }();
   return pool;
}

}  // namespace Tavor
