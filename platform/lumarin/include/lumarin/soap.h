#pragma once

#include <string>
#include <string_view>

#include <lumarin/http_server.h>
#include <lumarin/visibility.h>
#include <lumarin/xml.h>

// SOAP services: they take requests from wherever clients come (HTTP, a CGI call, standard input), hand them
// to one handler, and send what it answers in a SOAP envelope.
//
// A handler is told of a request before its body was read, on a pool thread. It reads the body in its own
// time and may answer from any thread, long after it returned. Each request gets exactly one answer: a reply
// that is released without being ended answers with a fault by itself.
//
// What a handler has read of a request counts against the HTTP server's ceiling until it answers.
namespace LUMARIN_PUBLIC Lumarin {

namespace Soap {
// The frame of every message: ENVELOPE_START, perhaps a header, BODY_START, the content, ENVELOPE_END. The
// content uses the prefixes without declaring them.
inline constexpr std::string_view ENVELOPE_START =
   "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
   "<soapenv:Envelope xmlns:soapenc=\"http://schemas.xmlsoap.org/soap/encoding/\"\n"
   " xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\"\n"
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"\n"
   " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">\n";
inline constexpr std::string_view BODY_START = "<soapenv:Body>\n";
inline constexpr std::string_view ENVELOPE_END = "\n</soapenv:Body>\n</soapenv:Envelope>";

// The frame of a fault. Between the two goes the markup of its detail entry.
void WriteFaultStart(Writer* writer, const std::string& text);
void WriteFaultEnd(Writer* writer);

// The other side's answer makes no sense.
class InvalidResponseException : public Exception {
public:
   explicit InvalidResponseException(const std::string& text);
   LUMARIN_EXCEPTION(InvalidResponseException)
};

// What serves the calls of one version of an interface, and how requests name that version.
class BodyHandler : public virtual Object {
public:
   virtual bool GetSupportedNamespace(std::string& out) = 0;
   virtual bool GetSupportedVersionUri(std::string& out) = 0;
   virtual bool IsDisabled() = 0;
};

class SoapRequest : public virtual Object {
public:
   typedef Functor<void, SoapRequest*, Exception*, int> ReadDone;

   // The header as it came, quotes included; false when there is none.
   virtual bool GetSoapAction(std::string& out) = 0;
   virtual bool GetUserAgent(std::string& out) = 0;

   // Reads at most `size` bytes of the body into the buffer, one read at a time, and returns at once. `done`
   // is called once, on a pool thread, after the handler or the previous `done` that started the read has
   // returned: it gets the number of bytes, -1 at the end, or else an exception. The request lives until
   // then; so does the handler, if it or such a `done` has started the read.
   virtual void ReadBody(char* buffer, int size, const ReadDone& done) = 0;

   // Within `done`: whether it is known that these bytes were the last, so that no further read is needed.
   virtual bool IsBodyRead() { return false; }
};

// The answer to one request. What is written is the content of the SOAP body; it is kept until the end and
// then sent. Writing throws CanceledException when the client has gone, or must give way for others. The
// operations that end the reply neither wait for the client nor throw then, and only the first of them
// counts.
class Reply : public virtual Writer {
public:
   // Sends what was written as the result.
   virtual void EndReply() = 0;

   // Drops what was written so far. The fault's text follows, and EndFaultReply sends it.
   virtual void BeginFaultReply() = 0;
   virtual void EndFaultReply() = 0;

   // Sends a whole fault with this text. `detail` is the markup of its detail entry, "" for that of an
   // invalid request.
   virtual void SendFault(int code, const std::string& text, const std::string& detail, Object* unused) = 0;

   // The same as for an HTTP response: tells how many more bytes are held until the reply has ended.
   virtual bool AddHeldBytes(long long) { return true; }

   // Does the work on a pool thread if the client is gone before the reply has ended: nobody waits for it any
   // more. Where the transport can't tell, it is never done.
   virtual void WhenGone(const Functor<void>&) {}
};

class SoapRequestHandler : public virtual Object {
public:
   // Called once for each request; returns without waiting for the body. The session is never null.
   virtual void HandleRequest(SoapRequest* request, Reply* reply, Session* session) = 0;
};

// Holds its handler from SetHandler, which comes before Start, to the end of Stop. Requests under way are
// answered after that, too.
class SoapSvc : public virtual Object {
public:
   virtual void SetHandler(SoapRequestHandler* handler) = 0;
   virtual void Start() = 0;
   virtual void Stop() = 0;
};

// Serves the POST requests of an HTTP service, which it keeps: those for the path and for what lies below it,
// or those for every address. A GET of the path's "/service" tells which run of the server answers.
void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* http, Ref<SoapSvc>& out);
void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* http, const std::string& path,
                         Ref<SoapSvc>& out);

// Serve the one request that the process was started for; Start returns when its answer is written to
// standard output. As a CGI program the process finds the body's length and the headers in its environment;
// otherwise, and when the web server passes on a body that came in chunks, it is all of standard input.
void CreateCgiSoapSvc(Service::Logger* logger, Ref<SoapSvc>& out);
void CreateSoapSvcOnStdio(Service::Logger* logger, Ref<SoapSvc>& out);

// Reads an envelope whole: `call` is the first element of its body, `ns` the namespace of that element,
// `other` the document. Throws XMLParseException for malformed text, and InvalidArgumentException when there
// is no call in it.
void ParseSoapBody(Service::Logger* logger, Reader* reader, Ref<Xml::ElementNode>& call,
                   Ref<Xml::Node>& other, std::string& ns);
}  // namespace Soap

}  // namespace Lumarin
