#include <lumarin/soap.h>

#include "base/foreign_call.h"
#include "reply.h"

namespace Lumarin {
namespace Soap {
namespace {

const char ENVELOPE_NAMESPACE[] = "http://schemas.xmlsoap.org/soap/envelope/";

// Clients show a fault's text only when it has a detail entry. It has no xsi:type, since the namespace that
// the type would be in is not known yet.
const char INVALID_REQUEST_DETAIL[] = "<InvalidRequestFault></InvalidRequestFault>";

void Write(Writer* writer, std::string_view text) {
   writer->Write(text.data(), static_cast<int>(text.size()));
}

}  // namespace

void WriteFaultStart(Writer* writer, const std::string& text) {
   Write(writer, "<soapenv:Fault><faultcode>ServerFaultCode</faultcode><faultstring>");
   Xml::WriteText(writer, text);
   Write(writer, "</faultstring><detail>");
}

void WriteFaultEnd(Writer* writer) {
   Write(writer, "</detail></soapenv:Fault>");
}

InvalidResponseException::InvalidResponseException(const std::string& text) : Exception(text) {}

EnvelopeReply::EnvelopeReply() {
   _envelope.reserve(1000);  // enough for most answers, and what the allocator gives quickly
   _envelope.append(ENVELOPE_START).append(BODY_START);
}

void EnvelopeReply::Write(const char* data, int length) {
   const std::lock_guard<std::recursive_mutex> lock(_mutex);
   if (length > 0 && !_ended)
      _envelope.append(data, length);
}

void EnvelopeReply::BeginFaultReply() {
   const std::lock_guard<std::recursive_mutex> lock(_mutex);
   if (!_ended)
      _envelope.resize(ENVELOPE_START.size() + BODY_START.size());
}

void EnvelopeReply::SendFault(int, const std::string& text, const std::string& detail, Object*) {
   std::unique_lock<std::recursive_mutex> lock(_mutex);
   BeginFaultReply();
   WriteFaultStart(this, text);
   Soap::Write(this, detail.empty() ? INVALID_REQUEST_DETAIL : detail);
   WriteFaultEnd(this);
   End(true, std::move(lock));
}

void EnvelopeReply::AnswerIfOpen() {
   if (!_ended)
      CallForeign("Cannot answer a request: %1",
                  [this] { SendFault(0, "The request ended without a reply", std::string(), nullptr); });
}

void EnvelopeReply::End(bool isFault, std::unique_lock<std::recursive_mutex> lock) {
   if (_ended)
      return;
   _envelope += ENVELOPE_END;
   _ended = true;
   lock.unlock();
   Deliver(isFault, std::move(_envelope));
}

void ParseSoapBody(Service::Logger*, Reader* reader, Ref<Xml::ElementNode>& call, Ref<Xml::Node>& other,
                   std::string& ns) {
   Ref<Xml::XMLHandler> handler;
   Xml::CreateXMLDocumentHandler(handler);
   Ref<Xml::XMLParser> parser;
   Xml::CreateXMLParser(handler, parser);
   Ref<Xml::Node> document;
   parser->Parse(reader, document);

   Xml::ElementNode* envelope = NarrowToType<Xml::Document>(document)->GetRootElement();
   const Xml::QName envelopeName = envelope->GetQName();
   if (envelopeName.ns != ENVELOPE_NAMESPACE || envelopeName.name != "Envelope")
      throw InvalidArgumentException("the document is no SOAP envelope but \"" + envelopeName.name + "\"");
   Xml::ElementNode* body = envelope->FindChild(Xml::QName(ENVELOPE_NAMESPACE, "Body"));
   Xml::ElementNode* content = Xml::GetFirstChildElement(body);
   if (!content)
      throw InvalidArgumentException(body ? "the SOAP body is empty" : "the SOAP envelope has no body");
   ns = content->GetQName().ns;
   call = content;
   other = document;
}

}  // namespace Soap
}  // namespace Lumarin
