/*
 * Turns a method call into an HTTP POST with a SOAP envelope, and the response to it into a result
 * or an exception. The version's binding writes the arguments straight into the request or, when
 * there is a signing key, into a buffer that the signer reads. Replies branch on the HTTP status:
 * 200 leads through the deserializer, a type check for properties and the result filter, 500 to
 * the fault parser. Pings take a smaller path of their own, a GET whose answer yields an instance
 * id. The codec's fields are const, and it takes no lock.
 */
#include "soapCodec.h"

#include <lumarin/crypto.h>
#include <lumarin/soap.h>
#include <lumarin/string_util.h>

#include <tavor/soapDeserialize.h>
#include "tavor/soap/binding.h"
#include "tavor/soap/messages.h"
#include "tavor/soap/parse/documentReader.h"
#include "tavor/types/fitsType.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::Ref;
using Lumarin::Service::Logger;
using Lumarin::Soap::InvalidResponseException;
namespace Http = Lumarin::Http;
namespace Xml = Lumarin::Xml;

// Closes the reader however the scope is left, by return or by throw. It holds a plain pointer, so
// the reader has to outlive it. A copy would close the reader a second time, hence the deleted
// constructor.
class ScopedClose {
public:
   explicit ScopedClose(Lumarin::Reader* reader) : _reader(reader) {}
   ScopedClose(const ScopedClose&) = delete;
   ~ScopedClose() { _reader->Close(); }

private:
   Lumarin::Reader* const _reader;
};

std::string GetSoapAction(Version* version) {
   // The quotes belong to the header's value. A version without an id gives just the two quotes;
   // namespace "a" and id "2" give "urn:a/2", quotes included.
   if (version->GetVersionId().empty())
      return "\"\"";
   return MessageFormatter::ASPrint("\"urn:%1/%2\"", GetEffectiveNamespace(version), version->GetVersionId());
}

Ref<Http::ClientRequest> MakeSoapPostRequest(const std::string& path) {
   Ref<Http::ClientRequest> request;
   Http::CreateHttpRequest(Http::METHOD_POST, path, request);
   request->SetHeader("Content-Type", "text/xml; charset=utf-8");
   return request;
}

// Answers to pings and faults are short. This many nodes take some 20 MB.
const int MOST_NODES = 100000;

Ref<Xml::Document> ParseDocument(Lumarin::Reader* body) {
   Ref<Xml::XMLParser> parser;
   GetXmlParserPool()->GetParser(parser);
   parser->SetMaxNodes(MOST_NODES);
   Ref<Xml::Node> node;
   parser->Parse(body, node);
   return Lumarin::NarrowToType<Xml::Document>(node);
}

// Throws where FindChild gives null, so that lookups can be chained. The message names the
// element: a reply without a body gives "Missing Body".
Xml::ElementNode* GetChild(Xml::ElementNode* parent, const std::string& name) {
   Xml::ElementNode* child = parent->FindChild(name);
   if (child == nullptr)
      throw InvalidResponseException("Missing " + name);
   return child;
}

Ref<Xml::ElementNode> ParseSoapFaultReply(Lumarin::Reader* body) {
   try {
      const Ref<Xml::Document> document = ParseDocument(body);
      return GetChild(GetChild(document->GetRootElement(), "Body"), "Fault");
   } catch (const Xml::XMLParseException& e) {
      // Broken XML becomes the same type of exception as a missing element, so a malformed fault
      // reply looks alike to callers in both cases.
      throw InvalidResponseException(MessageFormatter::ASPrint("at line number %1, %2", e.GetLine(), e));
   }
}

}  // namespace

// The SOAPAction depends on the version alone, so it is built once here and reused for each
// request. The version is kept as a plain pointer and must outlive the codec.
SoapCodec::SoapCodec(const std::string& server, const std::string& path, Version* version, Logger* logger,
                     ResultFilter* resultFilter)
   : _server(server),
     _path(path),
     _version(version),
     _soapAction(GetSoapAction(version)),
     _logger(logger),
     _resultFilter(resultFilter),
     _requestSigner(new RequestSigner()) {}

Ref<Http::ClientRequest> SoapCodec::WriteSoapRequest(const OutgoingCall& call) const {
   Ref<Http::ClientRequest> request = MakeSoapPostRequest(_path);
   request->SetHeader("SOAPAction", _soapAction);
   // No context and a context without a key both lead to an unsigned request.
   const Ref<Lumarin::Crypto::PrivateKey> key =
      call.context == nullptr ? nullptr : call.context->GetAuthnInfo().signingKey;
   if (key == nullptr) {
      WriteEnvelope(call, request);
      return request;
   }
   Ref<Lumarin::Writer> writer;
   Ref<Lumarin::Reader> envelope;
   // WriteEnvelope needs a writer and the signer a reader; the buffer joins the two. The envelope
   // has to be complete before SignRequest reads it.
   Lumarin::CreateWriteReadBuffer(writer, envelope);
   WriteEnvelope(call, writer);
   _requestSigner->SignRequest(envelope, key, request);
   return request;
}

void SoapCodec::WriteEnvelope(const OutgoingCall& call, Lumarin::Writer* out) const {
   WriteEnvelopeStart(out, call.context, _version);
   try {
      // A failure in here becomes the `InvalidRequest` fault. Its cause goes to the log only, as
      // the fault's text names just the method and the version. By then `out` may hold half an
      // envelope, but the exception keeps WriteSoapRequest from returning that request.
      SoapBinding(_version, _logger, _server, "")
         .SerializeRequest(call.method, call.target, call.args, call.taskForm, out);
   } catch (const Lumarin::Exception& e) {
      const std::string text =
         "Cannot write the call of " + call.method->GetName() + " for version " + _version->GetName();
      LUMARIN_LOG(_logger, Logger::Error, "%1: %2", text, e);
      ThrowInvalidRequest(text);
   }
   WriteEnvelopeEnd(out);
}

void SoapCodec::GetResultFromResponse(Http::ClientResponse* response, ManagedMethod* method, Style style,
                                      StubAdapter* adapter, Ref<Any>& result) const {
   // Comes first, so that the response is closed after everything below that reads it.
   const ScopedClose closer(response);
   const Http::ResponseCode::Info status = response->GetResponseCode();
   if (status.code == Http::ResponseCode::Ok)
      return ReadResult(response, method, style, adapter, result);
   // Any status but 200 and 500 is reported by code and reason, without a look at the body: a 404
   // never reaches the fault parser.
   if (status.code != Http::ResponseCode::InternalServerError)
      ThrowInvalidResponseCode(status.code, status.reason);
   Ref<MethodFault> fault;
   ParseFaultNode(ParseSoapFaultReply(response), _version, fault);
   fault->Throw();
}

void SoapCodec::ReadResult(Lumarin::Reader* body, ManagedMethod* method, Style style, StubAdapter* adapter,
                           Ref<Any>& result) const {
   // The style picks the log texts and the kind of error. A blocking caller gets the
   // deserializer's own text in the exception; an asynchronous one gets "Invalid response", with
   // the details in the log.
   const bool isBlocking = style == Style::Blocking;
   LUMARIN_LOG(_logger, Logger::Trace,
               isBlocking ? "Received SOAP response from [%1]: %2" : "Received soap response from [%1]: %2",
               _server, method->GetName());
   ResponseDeserializer deserializer;
   std::string error;
   if (!deserializer.DeserializeResponseBody(body, method, _version, result, error)) {
      LUMARIN_LOG(_logger, Logger::Error, isBlocking ? "Error deserializating SOAP response body: %1" : "%1",
                  error);
      if (isBlocking)
         throw InvalidResponseException(error);
      ThrowSystemError("Invalid response");
   }
   // A property's value comes with a type of its own, which the reader follows.
   if (method->GetManagedProperty() != nullptr && result != nullptr) {
      // Deserialization can therefore succeed with a value that the declared result type doesn't
      // allow. A null result has no type to compare and skips this.
      Type* const type = method->GetResult()->GetType();
      if (!FitsType(result->_GetType(), type))
         throw Lumarin::TypeMismatchException(type->GetName());
   }
   // Without a filter the adapter isn't needed. With one, a result must not go out unfiltered, so
   // the call ends as canceled when the adapter is gone.
   if (_resultFilter == nullptr)
      return;
   if (adapter == nullptr)
      throw Lumarin::CanceledException();
   _resultFilter->FilterResult(method, result, deserializer._missingFields, adapter);
}

Ref<Http::ClientRequest> SoapCodec::MakePingRequest() const {
   Ref<Http::ClientRequest> request;
   // The paths "/a" and "/a/" both give "/a/service".
   Http::CreateHttpRequest(Http::METHOD_GET,
                           _path + (Lumarin::StringUtil::EndsWith(_path, "/") ? "service" : "/service"),
                           request);
   request->PromiseShortCompletion();
   return request;
}

std::string SoapCodec::ParseServiceStateDocument(Lumarin::Reader* body) const {
   const Ref<Xml::Document> document = ParseDocument(body);
   LUMARIN_LOG(_logger, Logger::Trace, "Got service state document\n%1,", document);
   Xml::ElementNode* root = document->GetRootElement();
   // Another root element or a missing id leads to "", which PingRequestComplete treats as a
   // failed ping. Broken XML throws from ParseDocument instead.
   Xml::ElementNode* id = root->GetName() == "service" ? root->FindChild("instanceId") : nullptr;
   for (Xml::Node* node = id == nullptr ? nullptr : id->GetFirstChild(); node; node = node->GetNextSibling())
      if (auto text = dynamic_cast<Xml::TextNode*>(node))
         return text->GetText();
   return "";
}

void ThrowInvalidResponseCode(int code, const std::string& reason) {
   throw InvalidResponseException(MessageFormatter::ASPrint("Invalid response code: %1 %2", code, reason));
}

}  // namespace Tavor
