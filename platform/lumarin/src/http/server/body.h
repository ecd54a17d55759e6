#pragma once

#include "connection.h"

namespace Lumarin {
namespace Http {

// A request as its handler sees it. Its body is read while it arrives.
class ServedRequest : public virtual ServerRequest, public ObjectImpl {
public:
   explicit ServedRequest(Connection* connection) : _connection(connection) {}

   const std::string& GetUri() override { return parser.GetTarget(); }
   bool GetHeader(const std::string& name, std::string& out) override { return parser.GetHeader(name, out); }
   bool GetCredentials(std::string& user, std::string& password) override {
      return parser.GetCredentials(user, password);
   }
   int GetVersion() override { return parser.IsOldVersion() ? 0x100 : 0x110; }

   int Read(char* buffer, int length) override { return _connection->Read(this, buffer, length); }
   void Close() override {}

   int TryRead(char* buffer, int length) override { return _connection->TryRead(this, buffer, length); }
   bool IsBodyRead() override { return isBodyRead; }
   void WhenReadable(const Functor<void>& work) override { _connection->WhenReadable(this, work); }
   void GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) override {
      _connection->GetEnds(peer, own);
   }

   bool isBodyRead = false;  // only its reader touches this

   // The connection's lock guards the rest.
   RequestParser parser;     // but for the head, once that is complete
   long long heldBytes = 0;  // by whoever works on the request
   int threads = 0;          // of the pool that are at work on it; without any it waits for news

private:
   const Ref<Connection> _connection;
};

}  // namespace Http
}  // namespace Lumarin
