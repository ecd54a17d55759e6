// Requests a second over the loopback address: the HTTP service and the SOAP service above it, each against a
// plain Beast server that answers the same bytes in the same run.

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include <lumarin/soap.h>
#include <lumarin/thread.h>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/strand.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

namespace {

using namespace Lumarin;

const std::chrono::milliseconds ROUND_TIME(200);
const int ROUNDS = 8;

const std::string CALL_TEXT = "<soapenv:Envelope><soapenv:Body><Ping/></soapenv:Body></soapenv:Envelope>";

[[noreturn]] void Fail(const char* what) {
   std::fprintf(stderr, "%s\n", what);
   std::exit(1);
}

namespace beast = boost::beast;
namespace http = beast::http;
using boost::asio::ip::tcp;

// One connection of the plain server.
class PlainSession : public std::enable_shared_from_this<PlainSession> {
public:
   PlainSession(tcp::socket&& socket, const std::string& body) : _stream(std::move(socket)), _body(body) {}

   void Read() {
      _request = {};
      http::async_read(_stream, _buffer, _request,
                       [self = shared_from_this()](beast::error_code error, std::size_t) {
                          if (!error) {
                             self->Write();
                          }
                       });
   }

private:
   void Write() {
      _response = {http::status::ok, _request.version()};
      _response.set(http::field::content_type, "text/xml; charset=utf-8");
      _response.body() = _body;
      _response.prepare_payload();
      http::async_write(_stream, _response,
                        [self = shared_from_this()](beast::error_code error, std::size_t) {
                           if (!error) {
                              self->Read();
                           }
                        });
   }

   beast::tcp_stream _stream;
   const std::string& _body;
   beast::flat_buffer _buffer;
   http::request<http::string_body> _request;
   http::response<http::string_body> _response;
};

// What one writes with Beast alone, with a thread for each core.
class PlainServer {
public:
   explicit PlainServer(const std::string& body)
      : _body(body), _acceptor(_context, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0)) {
      Accept();
      for (unsigned i = 0; i < std::max(1u, std::thread::hardware_concurrency()); ++i) {
         _threads.emplace_back([this] { _context.run(); });
      }
   }
   ~PlainServer() {
      _context.stop();
      for (std::thread& thread : _threads) {
         thread.join();
      }
   }
   int GetPort() { return _acceptor.local_endpoint().port(); }

private:
   void Accept() {
      _acceptor.async_accept(boost::asio::make_strand(_context),
                             [this](beast::error_code error, tcp::socket socket) {
                                if (!error) {
                                   socket.set_option(tcp::no_delay(true));
                                   std::make_shared<PlainSession>(std::move(socket), _body)->Read();
                                   Accept();
                                }
                             });
   }

   const std::string _body;
   boost::asio::io_context _context;
   tcp::acceptor _acceptor;
   std::vector<std::thread> _threads;
};

class BodyHandler : public virtual Http::RequestHandler, public Http::RequestHandlerMixin, public ObjectImpl {
public:
   explicit BodyHandler(const std::string& body) : RequestHandlerMixin(nullptr), _body(body) {}
   void HandlePost(Http::Request* request, Http::Response* response) override {
      char buffer[4096];
      while (request->Read(buffer, sizeof buffer) >= 0) {
      }
      response->SetContentType("text/xml", "utf-8");
      response->SendStatus(Http::ResponseCode::Ok, _body);
   }
   void RegisterURIHandler(const std::string&, const Http::UriHandler&) override {}
   void UnregisterURIHandler(const std::string&) override {}
   bool GetURIHandler(const std::string&, Http::UriHandler&) override { return false; }

private:
   const std::string _body;
};

// Reads a call and answers it from a work item of its own, as calls of managed objects are.
class Call : public ObjectImpl {
public:
   explicit Call(Soap::Reply* reply) : _reply(reply) {}
   void Read(Soap::SoapRequest* request) {
      request->ReadBody(_buffer, sizeof _buffer, MakeFunctor(this, &Call::ReadDone));
   }

private:
   void ReadDone(Soap::SoapRequest* request, Exception* error, int count) {
      if (!error && count > 0) {
         Read(request);
      } else if (!error) {
         System::GetThreadPool()->QueueWork(MakeFunctor(this, &Call::Answer));
      }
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
      Ref<Call>(new Call(reply))->Read(request);
   }
};

// Keeps its connection and its cookie, as real clients do.
class Client {
public:
   explicit Client(int port) : _socket(socket(AF_INET, SOCK_STREAM, 0)) {
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_port = htons(port);
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      const int on = 1;
      setsockopt(_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      if (connect(_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
         Fail("cannot connect");
      }
   }
   Client(const Client&) = delete;
   ~Client() { close(_socket); }

   // Gives the body of the answer.
   std::string Ask() {
      const std::string request = "POST /sdk HTTP/1.1\r\nHost: localhost\r\nContent-Type: text/xml\r\n" +
                                  _cookie + "Content-Length: " + std::to_string(CALL_TEXT.size()) +
                                  "\r\n\r\n" + CALL_TEXT;
      if (send(_socket, request.data(), request.size(), MSG_NOSIGNAL) !=
          static_cast<ssize_t>(request.size())) {
         Fail("cannot send");
      }
      std::string answer;
      std::size_t head;
      while ((head = answer.find("\r\n\r\n")) == std::string::npos) {
         Receive(answer);
      }
      const std::size_t length = std::atoi(&answer[answer.find("Content-Length: ") + 16]);
      while (answer.size() < head + 4 + length) {
         Receive(answer);
      }
      const std::size_t cookie = answer.find("Set-Cookie: ");
      if (cookie < head) {
         _cookie = "Cookie: " + answer.substr(cookie + 12, answer.find(';', cookie) - cookie - 12) + "\r\n";
      }
      return answer.substr(head + 4);
   }

private:
   void Receive(std::string& answer) {
      char buffer[4096];
      const ssize_t count = recv(_socket, buffer, sizeof buffer, 0);
      if (count <= 0) {
         Fail("the server has gone");
      }
      answer.append(buffer, count);
   }

   const int _socket;
   std::string _cookie;
};

// Answers a second to that many clients, each of which asks again as soon as it has its answer.
double Measure(int port, int clients, const std::string& expected) {
   std::atomic<long long> answers(0);
   std::atomic<bool> isOver(false);
   std::vector<std::thread> threads;
   const auto start = std::chrono::steady_clock::now();
   for (int i = 0; i < clients; ++i) {
      threads.emplace_back([&] {
         Client client(port);
         long long count = 0;
         for (; !isOver; ++count) {
            if (client.Ask() != expected) {
               Fail("a wrong answer");
            }
         }
         answers += count;
      });
   }
   std::this_thread::sleep_for(ROUND_TIME);
   isOver = true;
   for (std::thread& thread : threads) {
      thread.join();
   }
   return answers / std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

}  // namespace

int main() {
   Ref<System::ServerSocket> soapSocket, httpSocket;
   System::CreateServerSocket("127.0.0.1", 0, soapSocket);
   System::CreateServerSocket("127.0.0.1", 0, httpSocket);

   Ref<Http::HttpSvc> soapHttp, http;
   Http::CreateHttpSvc(soapSocket, nullptr, soapHttp);
   Ref<Soap::SoapSvc> soap;
   Soap::CreateSoapSvcOnHttp(nullptr, soapHttp, "/sdk", soap);
   soap->SetHandler(Ref<CallHandler>(new CallHandler));
   soap->Start();
   const std::string body = Client(soapSocket->GetPort()).Ask();

   Http::CreateHttpSvc(httpSocket, nullptr, http);
   http->SetHandler(Ref<BodyHandler>(new BodyHandler(body)));
   http->Start();
   PlainServer plain(body);

   std::printf("%8s %16s %24s %24s\n", "clients", "plain Beast", "HTTP service", "SOAP service");
   for (int clients : {1, 16, 64}) {
      // Taken in turns, and the best counts: other programs on the machine only ever slow them down.
      double plainRate = 0, httpRate = 0, soapRate = 0;
      for (int i = 0; i < ROUNDS; ++i) {
         plainRate = std::max(plainRate, Measure(plain.GetPort(), clients, body));
         httpRate = std::max(httpRate, Measure(httpSocket->GetPort(), clients, body));
         soapRate = std::max(soapRate, Measure(soapSocket->GetPort(), clients, body));
      }
      std::printf("%8d %14.0f/s %14.0f/s (%4.2f) %14.0f/s (%4.2f)\n", clients, plainRate, httpRate,
                  httpRate / plainRate, soapRate, soapRate / plainRate);
   }
   soap->Stop();
   http->Stop();
}
