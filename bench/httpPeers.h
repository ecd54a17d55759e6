#pragma once

// Both ends that the HTTP benchmarks measure against and with: a plain Beast server, and clients that ask
// again as soon as they have their answer.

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

#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>

#include "compare.h"

[[noreturn]] inline void Fail(const char* what) {
   std::fprintf(stderr, "%s\n", what);
   std::exit(1);
}

namespace beast = boost::beast;
namespace http = beast::http;
using boost::asio::ip::tcp;

// The floor: what one writes with Beast alone when only speed counts. Each connection has a thread of its
// own, which reads a request and writes a finished answer. Its clients go before it does.
class PlainServer {
public:
   explicit PlainServer(const std::string& body)
      : _body(body),
        _acceptor(_context, tcp::endpoint(boost::asio::ip::address_v4::loopback(), 0)),
        _port(_acceptor.local_endpoint().port()),
        _accepting([this] { Accept(); }) {}
   ~PlainServer() {
      shutdown(_acceptor.native_handle(), SHUT_RDWR);
      _accepting.join();
      while (_connections > 0)
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
   }
   int GetPort() const { return _port; }

private:
   void Accept() {
      while (true) {
         beast::error_code error;
         tcp::socket socket = _acceptor.accept(error);
         if (error)
            return;
         ++_connections;
         std::thread([this, socket = std::move(socket)]() mutable {
            Serve(std::move(socket));
            --_connections;
         }).detach();
      }
   }

   void Serve(tcp::socket socket) const {
      beast::error_code error;
      socket.set_option(tcp::no_delay(true), error);
      http::response<http::string_body> response(http::status::ok, 11);
      response.set(http::field::content_type, "text/xml; charset=utf-8");
      response.body() = _body;
      response.prepare_payload();
      beast::flat_buffer buffer;
      buffer.reserve(4096);  // a smaller one takes two reads for a request
      while (!error) {
         http::request<http::string_body> request;
         http::read(socket, buffer, request, error);
         if (!error)
            http::write(socket, response, error);
      }
   }

   const std::string _body;
   boost::asio::io_context _context;
   tcp::acceptor _acceptor;
   const int _port;
   std::atomic<int> _connections{0};
   std::thread _accepting;
};

// Keeps its connection and its cookie, as real clients do.
class HttpClient {
public:
   explicit HttpClient(int port, const std::string& body = "")
      : _socket(socket(AF_INET, SOCK_STREAM, 0)), _body(body) {
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_port = htons(port);
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      const int on = 1;
      setsockopt(_socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
      if (connect(_socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
         Fail("cannot connect");
   }
   HttpClient(const HttpClient&) = delete;
   ~HttpClient() { close(_socket); }

   // Gives the body of the answer.
   std::string Ask() { return Ask(_body); }
   std::string Ask(const std::string& body) {
      Send(body);
      return Await();
   }

   // The two halves of that.
   void Send(const std::string& body) {
      const std::string request = "POST /soap HTTP/1.1\r\nHost: localhost\r\nContent-Type: text/xml\r\n" +
                                  _cookie + "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
                                  body;
      if (send(_socket, request.data(), request.size(), MSG_NOSIGNAL) != static_cast<ssize_t>(request.size()))
         Fail("cannot send");
   }
   std::string Await() {
      std::string answer;
      std::size_t head;
      while ((head = answer.find("\r\n\r\n")) == std::string::npos)
         Receive(answer);
      const std::size_t length = std::atoi(&answer[answer.find("Content-Length: ") + 16]);
      while (answer.size() < head + 4 + length)
         Receive(answer);
      const std::size_t cookie = answer.find("Set-Cookie: ");
      if (cookie < head)
         _cookie = "Cookie: " + answer.substr(cookie + 12, answer.find(';', cookie) - cookie - 12) + "\r\n";
      return answer.substr(head + 4);
   }

private:
   void Receive(std::string& answer) {
      char buffer[4096];
      const ssize_t count = recv(_socket, buffer, sizeof buffer, 0);
      if (count <= 0)
         Fail("the server has gone");
      answer.append(buffer, count);
   }

   const int _socket;
   const std::string _body;
   std::string _cookie;
};

// Answers a second for that many clients, each of which asks again as soon as it has its answer.
inline double MeasureAnswers(int port, int clients, const std::string& body, const std::string& expected) {
   std::atomic<long long> answers(0);
   std::atomic<bool> isOver(false);
   std::vector<std::thread> threads;
   const Stopwatch stopwatch;
   for (int i = 0; i < clients; ++i) {
      threads.emplace_back([&] {
         HttpClient client(port, body);
         long long count = 0;
         for (; !isOver || count == 0; ++count)
            if (client.Ask() != expected)
               Fail("a wrong answer");
         answers += count;
      });
   }
   std::this_thread::sleep_for(std::chrono::milliseconds(200));
   isOver = true;
   for (std::thread& thread : threads)
      thread.join();
   return answers / stopwatch.Get();
}

// The floor for clients: Beast alone, with one connection and a request that is made once.
class PlainClient {
public:
   typedef http::request<http::string_body> Request;

   PlainClient(boost::asio::io_context& context, int port, const Request& request)
      : _socket(context), _request(request) {
      _socket.connect(tcp::endpoint(boost::asio::ip::address_v4::loopback(), port));
      _socket.set_option(tcp::no_delay(true));
      _buffer.reserve(4096);
   }

   const http::response<http::string_body>& Ask() {
      http::write(_socket, _request);
      _response = {};
      http::read(_socket, _buffer, _response);
      return _response;
   }

   // Asks again and again while the context runs, as long as there are calls left.
   void StartAsking(int& callsLeft) {
      if (callsLeft-- <= 0)
         return;
      http::async_write(_socket, _request, [this, &callsLeft](beast::error_code, std::size_t) {
         _response = {};
         http::async_read(_socket, _buffer, _response,
                          [this, &callsLeft](beast::error_code error, std::size_t) {
                             if (error)
                                Fail("the server has gone");
                             StartAsking(callsLeft);
                          });
      });
   }

private:
   tcp::socket _socket;
   const Request& _request;
   beast::flat_buffer _buffer;
   http::response<http::string_body> _response;
};
