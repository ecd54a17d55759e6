#pragma once

#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>

#include "parser.h"
#include "pool.h"
#include "threads/work_queue.h"

namespace Lumarin {
namespace Http {

// One request of a client, from its text to its outcome.
//
// It is moved on by whoever has news: the sender, the request that left its place in the pool, the thread of
// a look-up, the thread that watches sockets, or a thread that waits for the response and reads it itself.
// What must stay true:
//
// - Every step runs in Advance, under the lock, and none blocks. The first outcome ends the exchange.
// - Connection and place go back before anybody hears of the outcome, so the next request finds them.
// - Once it is under way, a step that runs out of memory ends the exchange. To end it takes no memory.
// - Others' code (the cookie store, `done`, and their destructors) runs only in Report: on a thread that
//   waits, else on the pool.
class ClientExchange : public virtual PendingRequestItem,
                       public virtual ConnectionUser,
                       public ObjectImpl,
                       public WorkItem {
public:
   // What the caller says of the request.
   struct Traits {
      bool willBeAwaited = false;
      bool hasShortCompletion = false;
   };

   // The text begins with the request line. `sentCookies` are those of the store `cookies` that it carries.
   // `cookies` and `done` may be empty.
   ClientExchange(Route* route, std::string text, const Traits& traits, const std::string& sentCookies,
                  CookieStore* cookies, const RequestDone& done);
   ~ClientExchange() override;

   void Wait(long long timeout, Ref<ClientResponse>& response);

   bool Terminate(const Exception* error) override;
   std::string ToString() const override;

   Route* GetRoute() const override { return _route; }
   unsigned long long GetNumber() const override { return _number; }
   void OnTurn(ClientConnection* kept) override;
   void OnSocketEvent() override;

private:
   class Response;
   enum class Phase { Queued, LookingUp, Connecting, Sending, Receiving, Ended };
   typedef std::unique_lock<std::mutex> Lock;

   // Runs the step unless the exchange has ended, and ends it if the step throws or completes the response.
   // Releases the lock. False when it had ended before.
   template<class F>
   bool Advance(Lock lock, const F& step);

   void OnAddresses(const TcpConnectionSpec::Addresses& addresses, const std::string& failure);
   void ReadHere(const Deadline& deadline, Lock& lock);
   void Run() override;
   void Report();

   // The steps, with the lock held.
   void Open();
   void ConnectToNext(int lastError);
   void FinishConnecting();
   void Send();
   void Receive();
   void End();
   [[noreturn]] void Fail(const char* what, const std::string& reason) const;

   const Ref<Route> _route;
   const unsigned long long _number;
   const std::string _title;  // method and path
   const Traits _traits;

   std::mutex _lock;  // guards all that follows; the outcome never changes once it has ended
   Phase _phase = Phase::Queued;
   TcpConnectionSpec::Addresses _addresses;  // those still to try; the first is being tried
   Ref<ClientConnection> _connection;
   std::string _text;
   std::size_t _sent = 0;
   bool _isSentWhole = false;
   std::optional<ResponseParser> _parser;  // until the end
   bool _isAwaited = false;                // by a thread that stays until the end
   bool _hasReader = false;                // such a thread reads the connection
   std::condition_variable _ended;
   std::shared_ptr<Exception> _error;
   Ref<Response> _response;

   std::mutex _reportLock;  // guards what Report works with
   std::string _sentCookies;
   Ref<CookieStore> _cookies;
   RequestDone _done;
};

}  // namespace Http
}  // namespace Lumarin
