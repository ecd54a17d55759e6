#include <lumarin/soap.h>

#include <algorithm>

#include "base/foreign_call.h"
#include "base/long_text.h"
#include "reply.h"

namespace Lumarin {
namespace Soap {
namespace {

const char ENVELOPE_NAMESPACE[] = "http://schemas.xmlsoap.org/soap/envelope/";

// Clients show a fault's text only when it has a detail entry. It has no xsi:type, since the namespace that
// the type would be in is not known yet.
const char INVALID_REQUEST_DETAIL[] = "<InvalidRequestFault></InvalidRequestFault>";

// The first piece is enough for most answers. Each of the others has room for twice as much as the last:
// what is left free in it counts, too.
const std::size_t FIRST_PIECE = 1000;
const std::size_t LARGEST_PIECE = 4 << 20;

// Smaller ones need not be counted.
const std::size_t LARGE_PIECE = 64 << 10;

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

// A call may wait long for its answer, but a short one must get through when memory has run out meanwhile.
EnvelopeReply::EnvelopeReply() {
   Begin();
}

void EnvelopeReply::Begin() {
   _envelope.resize(1);
   std::string& start = _envelope.front();
   start.reserve(FIRST_PIECE);
   start.assign(ENVELOPE_START).append(BODY_START);
   _room = FIRST_PIECE - start.size() - ENVELOPE_END.size();
}

void EnvelopeReply::Write(const char* data, int length) {
   const std::lock_guard<std::recursive_mutex> lock(_mutex);
   std::string_view rest(data, std::max(length, 0));
   while (!rest.empty() && !_ended) {
      if (_room == 0)
         AddPiece(rest.size());
      const std::string_view part = rest.substr(0, _room);
      _envelope.back().append(part);
      _room -= part.size();
      rest.remove_prefix(part.size());
   }
}

void EnvelopeReply::AddPiece(std::size_t wanted) {
   const std::size_t room = std::min(std::max(2 * _envelope.back().size(), wanted), LARGEST_PIECE);
   if (room >= LARGE_PIECE) {
      _heldBytes += room;
      if (!AddHeldBytes(room)) {
         _ended = true;
         _envelope.clear();
         AddHeldBytes(-std::exchange(_heldBytes, 0));
         throw CanceledException();
      }
   }
   std::string piece;
   ReserveText(piece, room + ENVELOPE_END.size());
   _envelope.push_back(std::move(piece));
   _room = room;
}

void EnvelopeReply::BeginFaultReply() {
   const std::lock_guard<std::recursive_mutex> lock(_mutex);
   if (_ended)
      return;
   Begin();
   if (_heldBytes > 0)
      AddHeldBytes(-std::exchange(_heldBytes, 0));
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
   _envelope.back() += ENVELOPE_END;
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
