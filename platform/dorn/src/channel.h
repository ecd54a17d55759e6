#pragma once

// One end of a Unix socket that carries messages. It holds no thread, and no buffer while it is idle.
//
// Sending never waits for the peer: what the socket does not take is kept. Receiving runs on one of the
// platform's event loops. From a peer that is not trusted, long messages and floods go on in the pool. There
// they queue behind the notices that they have caused, so it cannot make work faster than the pool begins it.
//
// Memory that runs out ends the connection: a peer must not miss a message and go on, nor wait for ever.
//
// In a forked child nothing is sent: the peer talks with the parent.
//
// Any thread may use it. The order of the locks: receiving, a tree's, sending, the queue's.

#include <atomic>
#include <list>
#include <memory>
#include <mutex>

#include "base/origin.h"
#include "message.h"
#include "threads/work_queue.h"
#include "unix_socket.h"

namespace Lumarin {
namespace Dorn {

class Channel : public std::enable_shared_from_this<Channel> {
public:
   virtual ~Channel() = default;

   // From now on it lives until the connection ends.
   void Start();

   // Queueing fixes the order and is cheap enough for a tree's lock. After Flush the peer can read it, unless
   // the socket is full. Neither throws.
   void Queue(Message message);
   void Flush();

   // Handles what has arrived, on this thread. False when a message has arrived only in part.
   bool CatchUp();

   void Close();   // not from OnMessage
   void HangUp();  // from anywhere; the receiving side finds the end
   bool HasEnded() const { return _hasEnded; }
   // Whether the peer has read next to nothing for five seconds, though there is much to read, or was hung up
   // on.
   bool IsStuck() const;

   // How much was ever queued, and how much the socket has taken of it.
   long long GetQueuedBytes() const { return _queuedBytes; }
   long long GetSentBytes() const { return _sentBytes; }

   Changes news;  // what the running commit of a home tree will tell here; guarded by that tree's lock

protected:
   // Where it receives. In the pool, the thread that has come for a message stays a moment for the next.
   enum Place { ON_LOOP, ALSO_IN_POOL, IN_POOL };
   Channel(FileDescriptor socket, Place place) : _place(place), _watcher(std::move(socket)) {}
   void SetPlace(Place place) { _place = place; }  // from OnMessage

   // Begins a turn in the pool, for what may take long: no lock is held.
   virtual void Prepare(int /*socket*/) {}
   // These two never run at once, and nothing follows OnEnd. A peer that breaks the form is hung up on, and
   // so is one whose message OnMessage answers with false. What OnMessage queues is flushed once the message
   // no longer counts, so a peer that reads it has room for its next one. OnEnd is repeated until there is
   // memory for it.
   virtual bool OnMessage(Message& message) = 0;
   virtual void OnEnd() = 0;
   // What OnMessage has left for a thread of the pool.
   virtual WorkItem* TakeWork() { return nullptr; }

   // The buffers have grown or shrunk. False hangs up.
   virtual bool Charge(long long) { return true; }

private:
   void AwaitInput();
   void TakeTurn();
   template<class F>
   void OrClose(const F& step);
   void Receive(std::size_t most);
   void Stay();
   std::size_t ReceiveSomeNoLock();
   bool TakeInNoLock(std::string_view bytes);
   void EndNoLock();
   void SendNoLock();
   void ScheduleTrimNoLock();
   void Trim();
   bool Recharge(std::size_t size, std::size_t& charged);

   const Origin _origin;
   std::atomic<Place> _place;
   SocketWatcher _watcher;

   std::mutex _receiveLock;
   std::string _input;            // the beginning of a message; guarded by _receiveLock
   std::size_t _inputCharge = 0;  // guarded by _receiveLock
   // Bytes received since the last turn in the pool. Only the thread that awaits input uses it.
   std::size_t _sincePool = 0;
   std::atomic<bool> _isTakingIn{false};  // bytes have left the socket and are not handled yet
   std::atomic<bool> _hasEnded{false};
   std::atomic<bool> _isHungUp{false};

   std::mutex _sendLock;            // guards the next six
   std::list<std::string> _output;  // in pieces, so that what has been sent is freed
   std::size_t _sent = 0;           // of the first
   std::size_t _unsent = 0;         // of all
   std::size_t _outputCharge = 0;
   bool _awaitsRoom = false;
   bool _isTrimScheduled = false;
   std::atomic<long long> _fullSince{0};  // when the socket took no more; 0 while it does

   std::mutex _queueLock;
   std::vector<Message> _queue;  // guarded by _queueLock
   std::atomic<long long> _queuedBytes{0};
   std::atomic<long long> _sentBytes{0};
};

}  // namespace Dorn
}  // namespace Lumarin
