#include "channel.h"

#include <poll.h>
#include <sys/socket.h>

#include <lumarin/insist.h>
#include <lumarin/thread.h>

#include "threads/pool_work.h"

namespace Lumarin {
namespace Dorn {
namespace {

const std::size_t CHUNK_SIZE = 32 << 10;
const std::size_t MOST_ON_LOOP = 64 << 10;  // between two turns in the pool
const std::size_t MOST_IN_POOL = 1 << 20;   // in one turn
const int STAY_MS = 50;
const std::size_t LONG = 256 << 10;
const long long TRIM_TIME = 100000;  // microseconds; most peers have read a long message by then
const long long PATIENCE = 5000000;  // a sound process that gets many answers may pause for two seconds
const char* const HANG_UP = "Dorn hangs up on a connection: %1";

}  // namespace

void Channel::Start() {
   AwaitInput();
}

void Channel::AwaitInput() {
   OrClose([this] {
      _watcher.WhenReadable([self = shared_from_this()] { self->OrClose([&self] { self->TakeTurn(); }); });
   });
}

void Channel::TakeTurn() {
   if (_place == IN_POOL)
      return QueuePoolWork([self = shared_from_this()] { self->Stay(); });
   if (_place == ON_LOOP || (_sincePool < MOST_ON_LOOP && !_isTakingIn))
      return Receive(CHUNK_SIZE);
   _sincePool = 0;
   QueuePoolWork([self = shared_from_this()] { self->Receive(MOST_IN_POOL); });
}

// For steps that the channel can't go on without: if one fails, the peer would never be heard again.
template<class F>
void Channel::OrClose(const F& step) {
   try {
      step();
   } catch (const std::exception&) {
      Close();
   }
}

void Channel::Receive(std::size_t most) {
   {
      const std::lock_guard<std::mutex> lock(_receiveLock);
      std::size_t total = 0;
      for (std::size_t count = CHUNK_SIZE; count == CHUNK_SIZE && total < most; total += count)
         count = ReceiveSomeNoLock();
      _sincePool += total;
   }
   Flush();
   if (WorkItem* work = TakeWork())
      QueueWorkItem(work);
   if (!_hasEnded)
      AwaitInput();
}

void Channel::Stay() {
   _watcher.LeaveLoop();
   Prepare(_watcher.GetSocket());
   pollfd input = {_watcher.GetSocket(), POLLIN, 0};
   do {
      {
         const std::lock_guard<std::mutex> lock(_receiveLock);
         ReceiveSomeNoLock();
      }
      Flush();
      if (WorkItem* work = TakeWork())
         work->Run();
   } while (!_hasEnded && _place == IN_POOL && !IsPoolWanted() && poll(&input, 1, STAY_MS) != 0);
   if (!_hasEnded)
      AwaitInput();
}

bool Channel::CatchUp() {
   pollfd input = {_watcher.GetSocket(), POLLIN, 0};
   if (poll(&input, 1, 0) == 0 && !_isTakingIn)
      return true;
   const std::lock_guard<std::mutex> lock(_receiveLock);
   while (ReceiveSomeNoLock() == CHUNK_SIZE) {
   }
   return _input.empty();
}

std::size_t Channel::ReceiveSomeNoLock() {
   if (_hasEnded)
      return 0;
   _isTakingIn = true;
   char chunk[CHUNK_SIZE];
   const int count = recv(_watcher.GetSocket(), chunk, sizeof chunk, MSG_DONTWAIT);
   bool goesOn = count < 0 && errno == EAGAIN;
   if (count > 0)
      RunLoopStep([&] { goesOn = TakeInNoLock({chunk, std::size_t(count)}); }, HANG_UP);
   if (!goesOn)
      EndNoLock();
   _isTakingIn = !_input.empty();
   return std::max(count, 0);
}

// The buffer grows with the bytes that arrive, not with the length that the peer announces. When half of a
// long message is there, the buffer gets room for the rest, so that it is moved less often.
bool Channel::TakeInNoLock(std::string_view bytes) {
   std::string_view rest = _input.empty() ? bytes : _input.append(bytes);
   const std::size_t available = rest.size();
   std::size_t wanted = 0;
   while (rest.size() >= LENGTH_SIZE) {
      const std::uint64_t size = PeekMessageSize(rest);
      if (size > MOST_MESSAGE_SIZE)
         return false;
      if (size > rest.size()) {
         wanted = size / 2 <= rest.size() ? size : 0;
         break;
      }
      Message message{};
      if (!ReadMessage(rest.substr(0, size), message) || !OnMessage(message))
         return false;
      rest.remove_prefix(size);
   }
   if (_input.empty() || rest.size() < available)
      std::string(rest).swap(_input);
   ReserveText(_input, wanted);
   return Recharge(_input.size(), _inputCharge);
}

void Channel::Close() {
   const std::lock_guard<std::mutex> lock(_receiveLock);
   EndNoLock();
}

void Channel::EndNoLock() {
   if (_hasEnded)
      return;
   HangUp();  // ends the waits for the socket, which hold the channel and so its output
   std::string().swap(_input);
   Recharge(0, _inputCharge);
   Insist([this] { OnEnd(); });
   _hasEnded = true;
}

void Channel::HangUp() {
   if (_origin.IsForked())
      return;
   _isHungUp = true;
   shutdown(_watcher.GetSocket(), SHUT_RDWR);
}

// The socket is asked as well, since this process itself may have stood still.
bool Channel::IsStuck() const {
   const long long since = _fullSince;
   pollfd output = {_watcher.GetSocket(), POLLOUT, 0};
   return _isHungUp ||
          (since != 0 && System::GetMonotonicTime() - since > PATIENCE && poll(&output, 1, 0) == 0);
}

void Channel::Queue(Message message) {
   if (_origin.IsForked())
      return;
   const std::lock_guard<std::mutex> lock(_queueLock);
   try {
      _queuedBytes += GetMessageSize(message);
      _queue.push_back(std::move(message));
   } catch (const std::bad_alloc&) {
      HangUp();
   }
}

// A thread that has to wait for the lock mostly finds its messages sent, together with those of others.
void Channel::Flush() {
   if (_origin.IsForked())
      return;
   const std::lock_guard<std::mutex> lock(_sendLock);
   std::vector<Message> messages;
   {
      const std::lock_guard<std::mutex> queueLock(_queueLock);
      messages.swap(_queue);
   }
   try {
      for (const Message& message : messages) {
         if (_output.empty() || _output.back().size() > CHUNK_SIZE)
            _output.emplace_back();
         AppendMessage(message, _output.back());
         _unsent += GetMessageSize(message);
      }
      SendNoLock();
   } catch (const std::exception&) {  // also when the loop can't watch one more socket
      HangUp();
   }
}

void Channel::SendNoLock() {
   const int socket = _watcher.GetSocket();
   bool hasFailed = false;
   while (!_output.empty() && !_awaitsRoom && !hasFailed) {
      const std::string& first = _output.front();
      const ssize_t count = send(socket, &first[_sent], first.size() - _sent, MSG_NOSIGNAL | MSG_DONTWAIT);
      if (count >= 0) {
         _sent += count;
         _unsent -= count;
         _sentBytes += count;
         if (_sent == first.size()) {
            _output.pop_front();
            _sent = 0;
         }
      } else if (errno == EAGAIN) {
         _awaitsRoom = true;
         _fullSince = System::GetMonotonicTime();
         _watcher.WhenWritable([self = shared_from_this()] {
            std::unique_lock<std::mutex> lock(self->_sendLock);
            self->_awaitsRoom = false;
            self->_fullSince = 0;
            lock.unlock();
            self->Flush();
         });
         if (_sent > LONG)
            ScheduleTrimNoLock();
      } else {
         hasFailed = errno != EINTR;
      }
   }
   if (hasFailed || !Recharge(_unsent, _outputCharge)) {
      HangUp();
      _output.clear();
      _sent = _unsent = 0;
      Recharge(0, _outputCharge);
   }
}

// When the peer reads a long message slowly, or not to its end, only the rest is kept. Most messages are read
// before that is worth a copy.
void Channel::ScheduleTrimNoLock() {
   if (std::exchange(_isTrimScheduled, true))
      return;
   Ref<System::ScheduledItem> timer;
   System::GetThreadPool()->ScheduleTimer([self = shared_from_this()](auto*) { self->Trim(); }, TRIM_TIME,
                                          timer);
}

void Channel::Trim() {
   const std::lock_guard<std::mutex> lock(_sendLock);
   _isTrimScheduled = false;
   if (_output.empty() || _sent <= _output.front().size() / 2)
      return;
   _output.front().substr(_sent).swap(_output.front());
   _sent = 0;
}

bool Channel::Recharge(std::size_t size, std::size_t& charged) {
   const long long before = std::exchange(charged, size);
   const long long growth = static_cast<long long>(charged) - before;
   return growth == 0 || Charge(growth) || growth < 0;
}

}  // namespace Dorn
}  // namespace Lumarin
