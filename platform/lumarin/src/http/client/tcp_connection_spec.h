#pragma once

#include <mutex>
#include <string>
#include <vector>

#include <lumarin/http_client.h>

#include "http/socket_address.h"

namespace Lumarin {
namespace Http {

// A server's host and port, and the way from there to its addresses. Any thread may use it.
class TcpConnectionSpec : public virtual ConnectionSpec, public ObjectImpl {
public:
   typedef std::vector<SocketAddress> Addresses;
   // Gets no addresses, and the reason, when the look-up failed. It only moves bytes, and throws nothing.
   typedef Functor<void, const Addresses&, const std::string&> LookUpDone;

   TcpConnectionSpec(const std::string& host, int port);

   std::string ToString() const override { return _name; }
   const std::string& GetName() const { return _name; }

   // Empty when the host is a name.
   const Addresses& GetFixedAddresses() const { return _fixed; }

   // Calls `done` later, on a thread that is started for it: the system's look-up blocks, and the pool's
   // threads may all be waiting for its result. All that ask while one is under way share it.
   void LookUp(const LookUpDone& done);

private:
   Addresses Resolve(int flags, std::string& failure) const;
   void RunLookUp();

   const std::string _host;
   const int _port;
   const std::string _name;
   Addresses _fixed;
   std::mutex _lock;
   std::vector<LookUpDone> _asking;  // guarded by _lock; a thread is at work while there are any
};

}  // namespace Http
}  // namespace Lumarin
