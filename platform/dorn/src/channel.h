#pragma once

// One end of a Unix socket that carries messages. While it is idle it takes no thread and no buffer.
//
// Sending never waits for the peer: the channel keeps what the socket doesn't take. Messages are received on
// one of the platform's event loops. When the peer is not trusted, long messages and floods of short ones are
// received in the thread pool instead. There they wait behind the work that earlier ones have caused, so the
// peer can't cause work faster than the pool begins it.
//
// When memory runs out, the connection ends. Else the peer could miss a message and go on, or wait for ever.
//
// In a forked child nothing is sent: the peer talks with the parent.
//
// Any thread may use a channel. Locks are taken in this order: the one for receiving, a tree's, the one for
// sending, the queue's.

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

   // Begins to receive. The channel lives until the connection ends.
   void Start();

   // Queue only puts the message in line, which is cheap enough to be done under a tree's lock. After Flush
   // the peer can read it, unless the socket is full. Neither throws.
   void Queue(Message message);
   void Flush();

   // Handles on this thread what has arrived. False when the last message has come only in part.
   bool CatchUp();

   void Close();   // not from OnMessage
   void HangUp();  // from anywhere; the channel ends when its receiving side notices
   bool HasEnded() const { return _hasEnded; }
   // Whether the peer was hung up on, or leaves much unread and has read next to nothing for five seconds.
   bool IsStuck() const;

   // How many bytes were ever queued, and how many of them the socket has taken.
   long long GetQueuedBytes() const { return _queuedBytes; }
   long long GetSentBytes() const { return _sentBytes; }

   Changes news;  // what a home tree's running commit has to tell the peer; guarded by that tree's lock

protected:
   // Where messages are received. In the pool, the thread that has received one stays a moment for the next.
   enum Place { ON_LOOP, ALSO_IN_POOL, IN_POOL };
   Channel(FileDescriptor socket, Place place) : _place(place), _watcher(std::move(socket)) {}
   void SetPlace(Place place) { _place = place; }  // from OnMessage

   // Called without a lock when a turn in the pool begins, for preparations that may take long.
   virtual void Prepare(int /*socket*/) {}
   // These two never run at the same time, and nothing follows OnEnd. A peer that breaks the form is hung up
   // on, and so is one whose message OnMessage answers with false. Replies that OnMessage queues are sent
   // once the message no longer counts as held: a peer that reads its reply has room for the next message.
   // OnEnd is repeated until there is memory for it.
   virtual bool OnMessage(Message& message) = 0;
   virtual void OnEnd() = 0;
   // Work that OnMessage has left for a thread of the pool.
   virtual WorkItem* TakeWork() { return nullptr; }

   // The buffers have grown, or shrunk, by that many bytes. False hangs up.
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
   std::size_t _sincePool = 0;    // bytes since the last turn in the pool; only for the thread that receives
   std::atomic<bool> _isTakingIn{false};  // bytes have left the socket and are not handled yet
   std::atomic<bool> _hasEnded{false};
   std::atomic<bool> _isHungUp{false};

   std::mutex _sendLock;            // guards the next six
   std::list<std::string> _output;  // in pieces, so that what has been sent is freed
   std::size_t _sent = 0;           // bytes of the first piece
   std::size_t _unsent = 0;         // bytes of all pieces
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
