// Requests: bytes in, parsed calls out. The input's first byte tells the size of the pieces in which the rest
// arrives. Every request must get exactly one answer, and what was parsed must be writable.

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <cstring>

#include <lumarin/exception.h>
#include <lumarin/session.h>

#include <tavor/server.h>
#include <tavor/soapSerialize.h>
#include "support/forwardingServer.h"
#include "tavor/server/soapRequestHandler.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

void Check(bool condition) {
   if (!condition)
      std::abort();
}

class Request : public virtual Lumarin::Soap::SoapRequest, public Lumarin::ObjectImpl {
public:
   Request(const char* data, std::size_t size, int pieceSize)
      : _data(data), _size(size), _pieceSize(pieceSize) {}

   bool GetSoapAction(std::string&) override { return false; }
   bool GetUserAgent(std::string&) override { return false; }
   // Only notes the read; Deliver completes it later. A second read while one is under way is a
   // failure.
   void ReadBody(char* buffer, int size, const ReadDone& done) override {
      Check(!_done.IsSet());
      _buffer = buffer;
      _room = size;
      _done = done;
   }
   // The piece size is 1 + 8 * the first byte, so even bytes pass the test: 2 makes 17, and 17 %
   // 16 is 1. With odd ones only the -1 from Deliver tells that the body is over.
   bool IsBodyRead() override { return _size == 0 && _pieceSize % 16 == 1; }  // every other one knows

   // Completes one read after the other, as long as anybody wants more.
   void Deliver() {
      while (_done.IsSet()) {
         // With pieces of 17, ample room and 40 bytes left, the counts are 17, 17, 6 and then -1.
         int count = std::min({_room, _pieceSize, static_cast<int>(_size)});
         std::memcpy(_buffer, _data, count);
         _data += count;
         _size -= count;
         // Moved out before the call, because the callback may ask for the next read at once:
         // ReadBody checks that none is under way, and the one it notes keeps this loop going.
         ReadDone done = std::move(_done);
         done(this, nullptr, count == 0 ? -1 : count);
      }
   }

private:
   const char* _data;
   std::size_t _size;
   const int _pieceSize;
   char* _buffer = nullptr;
   int _room = 0;
   ReadDone _done;  // of the read under way
};

// Drops the text and counts finished answers, in whichever of the three ways they end. A reply
// that is ended and then also gets a fault counts 2, and fails the check.
class Reply : public virtual Lumarin::Soap::Reply, public Lumarin::ObjectImpl {
public:
   void Write(const char*, int) override {}
   void Close() override {}
   void EndReply() override { answers++; }
   void BeginFaultReply() override {}
   void EndFaultReply() override { answers++; }
   void SendFault(int, const std::string&, const std::string&, Lumarin::Object*) override { answers++; }

   int answers = 0;
};

class Session : public Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

class Server : public Test::ForwardingServer {
public:
   using ForwardingServer::ForwardingServer;
   void Invoke_Task(Activation* activation) override {
      for (const Ref<Any>& argument : activation->_arguments)
         SerializeObjectToSoap(argument, activation->_version);
      Ref<MethodFault>(new MethodFault())->Throw();  // as a refusal: links that go round must not stay
   }
};

Lumarin::Soap::SoapRequestHandler* GetHandler() {
   // Made for the first input and kept for all later ones, as is the session.
   static const Ref<TavorSoapRequestHandler> handler = [] {
      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      logger->SetLevelMask(0);
      Ref<AdapterServer> server;
      CreateDefaultAdapterServer(server);
      Ref<TavorSoapRequestHandler> made(new TavorSoapRequestHandler(logger));
      for (const char* version : {"qadel.query.version.version4", "depot.version.version1"})
         made->AddEnvelopeHandler(
            new EnvelopeHandlerImpl(FindVersionByQadelName(version), new Server(server), logger, "", false));
      return made;
   }();
   return handler;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   if (size == 0)
      return 0;
   // The sizes go from 1 to 2041. A piece of 0 bytes would pass for the end of the body.
   Ref<Request> request(new Request(reinterpret_cast<const char*>(data) + 1, size - 1, 1 + data[0] * 8));
   Ref<Reply> reply(new Reply());
   static const Ref<Session> session(new Session());
   GetHandler()->HandleRequest(request, reply, session);
   request->Deliver();
   // Nothing is awaited here: the answer must be there as soon as no read is left to complete.
   Check(reply->answers == 1);
   return 0;
}
