#include <lumarin/soap.h>

#include "soap_reply.h"

namespace Lumarin {
namespace Soap {
namespace {

const char ENVELOPE_NAMESPACE[] = "http://schemas.xmlsoap.org/soap/envelope/";

// The content of a body uses these prefixes without declaring them.
const char ENVELOPE_START[] =
   "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
   "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
   " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n"
   "<soapenv:Body>\n";
const char ENVELOPE_END[] = "\n</soapenv:Body>\n</soapenv:Envelope>";

// Clients show a fault's text only when it has a detail entry.
const char INVALID_REQUEST_DETAIL[] =
   "<InvalidRequestFault xsi:type=\"InvalidRequest\"></InvalidRequestFault>";

}  // namespace

InvalidResponseException::InvalidResponseException(const std::string& text) : Exception(text) {}

EnvelopeReply::EnvelopeReply() : _ended(false) {
   _envelope.reserve(1000);  // enough for most answers, and what the allocator gives quickly
   _envelope = ENVELOPE_START;
}

void EnvelopeReply::Write(const char* data, int length) {
   if (length > 0 && !_ended.load(std::memory_order_relaxed))
      _envelope.append(data, length);
}

void EnvelopeReply::BeginFaultReply() {
   if (!_ended)
      _envelope.resize(sizeof ENVELOPE_START - 1);
}

void EnvelopeReply::SendFault(int, const std::string& text, const std::string& detail, Object*) {
   if (_ended)
      return;
   BeginFaultReply();
   _envelope += "<soapenv:Fault><faultcode>ServerFaultCode</faultcode><faultstring>";
   Xml::WriteText(this, text);
   _envelope += "</faultstring><detail>";
   _envelope += detail.empty() ? INVALID_REQUEST_DETAIL : detail;
   _envelope += "</detail></soapenv:Fault>";
   EndFaultReply();
}

void EnvelopeReply::AnswerIfOpen() {
   SendFault(0, "The request ended without a reply", std::string(), nullptr);
}

void EnvelopeReply::End(bool isFault) {
   if (!_ended.exchange(true)) {
      _envelope += ENVELOPE_END;
      Deliver(isFault, std::move(_envelope));
   }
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
