// Requests a second over the loopback address: the HTTP service and the SOAP service above it, each against a
// plain Beast server that answers the same bytes in the same run.

#include <lumarin/soap.h>

#include "httpPeers.h"

namespace {

using namespace Lumarin;

const int ROUNDS = 8;

const std::string CALL_TEXT = "<soapenv:Envelope><soapenv:Body><Ping/></soapenv:Body></soapenv:Envelope>";

class BodyHandler : public virtual Http::RequestHandler, public Http::RequestHandlerMixin, public ObjectImpl {
public:
   explicit BodyHandler(const std::string& body) : RequestHandlerMixin(nullptr), _body(body) {}
   void HandlePost(Http::Request* request, Http::Response* response) override {
      char buffer[4096];
      // Only a negative result ends the loop; 0 doesn't. The whole request is taken in before the
      // answer goes out, as in the plain server.
      while (request->Read(buffer, sizeof buffer) >= 0) {
      }
      response->SetContentType("text/xml", "utf-8");
      response->SendStatus(Http::ResponseCode::Ok, _body);
   }
   // The interface asks for these three, but one handler answers every path here, so nothing is
   // registered and nothing is ever found.
   void RegisterURIHandler(const std::string&, const Http::UriHandler&) override {}
   void UnregisterURIHandler(const std::string&) override {}
   bool GetURIHandler(const std::string&, Http::UriHandler&) override { return false; }

private:
   const std::string _body;
};

// Reads a call and answers it on the same thread, as calls of managed objects are.
class Call : public ObjectImpl {
public:
   explicit Call(Soap::Reply* reply) : _reply(reply) {}
   // Reads one piece; `ReadDone` comes back here until the body has ended. Every piece overwrites
   // the last in `_buffer`, since the content isn't needed.
   void Read(Soap::SoapRequest* request) {
      request->ReadBody(_buffer, sizeof _buffer, MakeFunctor(this, &Call::ReadDone));
   }

private:
   // A positive count means that more may follow, and 0 is the end of the body, which is when the
   // answer is written. After an error nothing is written.
   void ReadDone(Soap::SoapRequest* request, Exception* error, int count) {
      if (!error && count > 0)
         Read(request);
      else if (!error)
         Answer();
   }
   void Answer() {
      static const std::string text = "<PingResponse xmlns=\"urn:demo\"></PingResponse>";
      _reply->Write(text.data(), text.size());
      _reply->EndReply();
   }

   const Ref<Soap::Reply> _reply;
   char _buffer[8172];
};

class CallHandler : public virtual Soap::SoapRequestHandler, public ObjectImpl {
public:
   void HandleRequest(Soap::SoapRequest* request, Soap::Reply* reply, Session*) override {
      // Each request gets a `Call` of its own because the buffer and the reply belong to one
      // request. The handler holds no state, so one serves all clients.
      Ref<Call>(new Call(reply))->Read(request);
   }
};

}  // namespace

int main() {
   Ref<System::ServerSocket> soapSocket, httpSocket;
   // Port 0 lets the system choose a free one, which `GetPort` tells later.
   System::CreateServerSocket("127.0.0.1", 0, soapSocket);
   System::CreateServerSocket("127.0.0.1", 0, httpSocket);

   Ref<Http::HttpSvc> soapHttp, http;
   Http::CreateHttpSvc(soapSocket, nullptr, soapHttp);
   Ref<Soap::SoapSvc> soap;
   Soap::CreateSoapSvcOnHttp(nullptr, soapHttp, "/soap", soap);
   soap->SetHandler(Ref<CallHandler>(new CallHandler));
   soap->Start();
   // The SOAP service has to run first: its real answer becomes the body that the other two
   // servers send, and the one that `MeasureAnswers` expects from all three.
   const std::string body = HttpClient(soapSocket->GetPort(), CALL_TEXT).Ask();

   Http::CreateHttpSvc(httpSocket, nullptr, http);
   http->SetHandler(Ref<BodyHandler>(new BodyHandler(body)));
   http->Start();
   PlainServer plain(body);

   std::printf("%8s %16s %24s %24s\n", "clients", "plain Beast", "HTTP service", "SOAP service");
   for (int clients : {1, 16, 64}) {
      // Taken in turns, and the best counts: other programs on the machine only ever slow them down.
      double plainRate = 0, httpRate = 0, soapRate = 0;
      for (int i = 0; i < ROUNDS; ++i) {
         plainRate = std::max(plainRate, MeasureAnswers(plain.GetPort(), clients, CALL_TEXT, body));
         httpRate = std::max(httpRate, MeasureAnswers(httpSocket->GetPort(), clients, CALL_TEXT, body));
         soapRate = std::max(soapRate, MeasureAnswers(soapSocket->GetPort(), clients, CALL_TEXT, body));
      }
      // The figures in brackets are shares of the plain server's rate: 40,000 against 50,000 a
      // second prints as 0.80.
      std::printf("%8d %14.0f/s %14.0f/s (%4.2f) %14.0f/s (%4.2f)\n", clients, plainRate, httpRate,
                  httpRate / plainRate, soapRate, soapRate / plainRate);
   }
   soap->Stop();
   http->Stop();
}
