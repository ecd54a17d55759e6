// A guest's side of the socket; sharing.cpp has the other. The guest reads in its Replica. It waits for the
// tree's process only when it commits, and now and then for new numbers. The changes of a call are sent
// without waiting.

#include <deque>
#include <set>

#include <lumarin/exception.h>

#include "base/origin.h"
#include "db.h"
#include "line.h"

namespace Lumarin {
namespace Dorn {
namespace {

const long long CONNECT_TIMEOUT = 5 * 1000000;
const long long REPLY_TIMEOUT = 10 * 1000000;
const long long MOST_UNSENT = 2 * MOST_MESSAGE_SIZE;
const int MOST_LINES = 64;
const long long JOIN_TIMEOUT = 1000000;
const long long LINE_PAUSE = 1000000;  // after a line was refused

// One connection, from its start to its loss. A reply takes effect as soon as it is received, and so in its
// order among the updates.
//
// It works without the thread pool, since all threads of the pool may be waiting for what it receives.
class Link : public Channel {
public:
   Link(FileDescriptor socket, std::shared_ptr<Replica> replica)
      : Channel(std::move(socket), ON_LOOP), _replica(std::move(replica)) {}

   // Gives the result in the reply, or DORN_TREE_GONE when none comes.
   int Ask(Message request, long long timeout = -1) {
      std::unique_lock<BriefMutex> lock(_lock);
      if (_isLost)
         return DORN_TREE_GONE;
      const std::shared_ptr<Question> question = AskNoLock(std::move(request));
      lock.unlock();
      Flush();
      return question->Wait(Deadline::ForTimeout(timeout)).value_or(DORN_TREE_GONE);
   }

   // Makes the changes here before they are sent. False when they must not be sent. It holds the lock, since
   // an entry that is made here after the connection's end would stay for ever.
   bool Anticipate(const Changes& changes) {
      const std::lock_guard<BriefMutex> lock(_lock);
      if (_isLost || HasStaleEntryNoLock(changes))
         return false;
      _replica->Repeat(changes, true);
      return true;
   }

   // Never waits. When the tree's process reads nothing and too much has piled up here, it refuses.
   int Post(Changes changes) {
      if (_bufferBytes > MOST_UNSENT || !Anticipate(changes))
         return DORN_TREE_GONE;
      Queue({Message::POST, 0, 0, {}, std::move(changes)});
      Flush();
      return 0;
   }

   // A line for one call. Null when there are enough lines already, or no further one can be had. Calls then
   // share this socket.
   std::unique_ptr<Line> TakeLine(const std::string& socketPath, const Deadline& deadline) {
      std::unique_lock<BriefMutex> lock(_lock);
      if (!_idleLines.empty()) {
         std::unique_ptr<Line> line = std::move(_idleLines.back());
         _idleLines.pop_back();
         return line;
      }
      const Number key = _key;
      lock.unlock();
      if (_lineCount >= MOST_LINES || System::GetMonotonicTime() < _nextLineTime)
         return nullptr;
      return OpenLine(socketPath, key, std::min(deadline, Deadline::After(JOIN_TIMEOUT)));
   }
   void GiveBack(std::unique_ptr<Line> line) {
      const std::lock_guard<BriefMutex> lock(_lock);
      _idleLines.push_back(std::move(line));
   }

   // Also asks for the first numbers, so that the first calls needn't wait for them. False when nobody
   // answers.
   bool Greet() {
      std::unique_lock<BriefMutex> lock(_lock);
      AskNoLock({Message::HELLO, 0, PROTOCOL_VERSION});
      lock.unlock();
      return Ask({Message::LEASE, 0, 0, std::string(ANY_ARRAY)}, REPLY_TIMEOUT) != DORN_TREE_GONE;
   }

   int Reserve(const std::string& array, bool isAsync, Number& number) {
      if (TakeNumber(array, isAsync, number))
         return 0;
      const long long arrival = System::GetMonotonicTime();
      const std::lock_guard<std::mutex> lock(_leaseLock);
      while (!TakeNumber(array, isAsync, number)) {
         if (arrival < _lastSilence)
            return DORN_TREE_GONE;
         const int result = Ask({Message::LEASE, 0, 0, array}, REPLY_TIMEOUT);
         if (result == DORN_TREE_GONE)
            _lastSilence = System::GetMonotonicTime();
         if (result < 0)
            return result;
      }
      return 0;
   }

   // Whether an entry is made with a number that an earlier connection got.
   bool HasStaleEntry(const Changes& changes) {
      const std::lock_guard<BriefMutex> lock(_lock);
      return HasStaleEntryNoLock(changes);
   }

   std::string GetUserName() {
      const std::lock_guard<BriefMutex> lock(_lock);
      return _userName;
   }

   bool FollowsKeepAlives() const { return _followsKeepAlives; }

private:
   struct Question : Outcome {
      Message request;
   };

   // It may fail: either process may have no file to spare, or the other one no thread.
   std::unique_ptr<Line> OpenLine(const std::string& socketPath, Number key, const Deadline& deadline) {
      try {
         FileDescriptor socket = OpenUnixSocket();
         if (ConnectUnixSocket(socket.Get(), socketPath, deadline) == 0) {
            auto line = std::make_unique<Line>(std::move(socket), _lineCount);
            if (line->Join(key, deadline))
               return line;
         }
      } catch (const Exception&) {
      }
      _nextLineTime = System::GetMonotonicTime() + LINE_PAUSE;
      return nullptr;
   }

   std::shared_ptr<Question> AskNoLock(Message request) {
      const auto question = std::make_shared<Question>();
      question->request = request;
      _questions.push_back(question);
      Queue(std::move(request));
      return question;
   }

   bool HasStaleEntryNoLock(const Changes& changes) {
      for (const Change& change : changes)
         if (change.kind == Change::CREATE && GetEntryNumber(GetLastName(change.path)) < _firstNumber)
            return true;
      return false;
   }

   // Whoever takes the first number of the last lease also asks for the next lease, so that nobody has to
   // wait for it.
   bool TakeNumber(const std::string& array, bool isAsync, Number& number) {
      std::unique_lock<BriefMutex> lock(_lock);
      if (_leases.empty() || (!isAsync && _served.count(array) == 0))
         return false;
      const bool isFirstOfLast = _taken == 0 && _leases.size() == 1;
      if (isFirstOfLast)
         AskNoLock({Message::LEASE, 0, 0, array});
      number = _leases.front() + _taken++;
      if (_taken == LEASE_SIZE) {
         _leases.pop_front();
         _taken = 0;
      }
      lock.unlock();
      if (isFirstOfLast)
         Flush();
      return true;
   }

   bool OnMessage(Message& message) override {
      if (message.type == Message::UPDATE) {
         _replica->Repeat(message.changes, true, message.result);
         return true;
      }
      std::unique_lock<BriefMutex> lock(_lock);
      if (message.type == Message::UNSERVED) {
         _served.clear();
         return true;
      }
      if (message.type != Message::REPLY || message.result > 0 || _questions.empty())
         return false;
      const std::shared_ptr<Question> question = _questions.front();
      lock.unlock();
      if (message.result == 0)
         TakeEffect(question->request, message);
      lock.lock();
      _questions.pop_front();
      lock.unlock();
      question->Give(message.result);
      return true;
   }

   void TakeEffect(Message& request, const Message& reply) {
      if (request.type == Message::COMMIT) {
         for (Change& change : request.changes)
            change.author = reply.number;
         _replica->Repeat(request.changes, true);
      } else if (request.type == Message::FOLLOW) {
         _replica->Repeat(reply.changes, false);
         _followsKeepAlives = true;
      } else if (request.type == Message::HELLO) {
         const std::lock_guard<BriefMutex> lock(_lock);
         _userName = reply.text;
         _key = reply.number;
      } else if (request.type == Message::LEASE) {
         const std::lock_guard<BriefMutex> lock(_lock);
         _served.insert(request.text);
         _firstNumber = std::min(_firstNumber, reply.number);
         _leases.push_back(reply.number);
      }
   }

   void OnEnd() override {
      std::unique_lock<BriefMutex> lock(_lock);
      _isLost = true;
      lock.unlock();
      _replica->Lose();
      lock.lock();
      for (const std::shared_ptr<Question>& question : _questions)
         question->Give(DORN_TREE_GONE);
      _questions.clear();
   }

   bool Charge(long long bytes) override {
      _bufferBytes += bytes;
      return true;
   }

   const std::shared_ptr<Replica> _replica;
   std::atomic<long long> _bufferBytes{0};
   std::atomic<bool> _followsKeepAlives{false};
   std::atomic<int> _lineCount{0};
   std::atomic<long long> _nextLineTime{0};
   std::mutex _leaseLock;       // held by the thread that asks for numbers, for all others too
   long long _lastSilence = 0;  // guarded by _leaseLock

   BriefMutex _lock;                                  // guards all that follows
   std::deque<std::shared_ptr<Question>> _questions;  // in the order in which they are sent
   bool _isLost = false;
   std::string _userName;
   Number _key = 0;
   std::vector<std::unique_ptr<Line>> _idleLines;
   std::set<std::string> _served;  // arrays
   Number _firstNumber = ~Number{0};
   std::deque<Number> _leases;  // by their first numbers
   unsigned _taken = 0;         // of the first lease
};

class RemoteDb : public DornDb {
public:
   explicit RemoteDb(const std::string& socketPath) : _socketPath(socketPath), _link(Connect()) {}

   Tree& GetTree() override { return *_replica; }

   int Refresh(std::string_view path) override {
      if (IsKeepAlive(path))
         _wantsKeepAlives = true;
      std::shared_ptr<Link> link;
      return GetLink(link);
   }

   int Reserve(const std::string& array, bool isAsync, Number& number) override {
      std::shared_ptr<Link> link;
      bool isCurrent;
      return FindLink(link, isCurrent) ? link->Reserve(array, isAsync, number) : DORN_TREE_GONE;
   }

   int Commit(Changes changes) override {
      if (!FitInMessage(changes))
         return DORN_BAD_ARGUMENT;
      std::shared_ptr<Link> link;
      if (const int result = GetLink(link); result < 0)
         return result;
      if (link->HasStaleEntry(changes))
         return DORN_TREE_GONE;
      return link->Ask({Message::COMMIT, 0, 0, {}, std::move(changes)});
   }

   int Post(Changes changes) override {
      const std::shared_ptr<Link> link = FindLinkToPost(changes);
      return link ? link->Post(std::move(changes)) : Commit(std::move(changes));
   }

   // The replica gets only the empty entry, so that other threads can find the call and end it.
   std::optional<int> Call(Changes changes, Waiter& waiter, const Deadline& deadline,
                           Changes& answer) override {
      const std::shared_ptr<Link> link = FindLinkToPost(changes);
      std::unique_ptr<Line> line = link ? link->TakeLine(_socketPath, deadline) : nullptr;
      if (!line)
         return DornDb::Call(std::move(changes), waiter, deadline, answer);
      if (!link->Anticipate({changes[0]}))
         return DORN_TREE_GONE;
      const std::string entry = changes[0].path;
      const std::optional<int> result =
         line->Call({Message::POST, 0, 0, {}, std::move(changes)}, waiter, deadline, answer);
      if (!answer.empty())
         link->GiveBack(std::move(line));
      if (!answer.empty() || result != 0)
         _replica->Repeat({{Change::REMOVE, entry}}, true);
      return result;
   }

   std::optional<Identity> Identify(Number connection) override {
      std::shared_ptr<Link> link;
      if (GetLink(link) < 0 ||
          (connection && !_replica->GetPublisher(MakeEntryPath(CONNECTIONS, connection))))
         return std::nullopt;
      return Identity{link->GetUserName(), _socketPath};
   }

   void Close() override {
      if (_origin.IsForked())
         return;
      const std::lock_guard<std::mutex> lock(_connectLock);
      std::atomic_exchange(&_link, {})->Close();
   }

private:
   // Null once closed, and in a forked child: the thread that reads the socket has stayed with the parent.
   std::shared_ptr<Link> LoadLink() const { return _origin.IsForked() ? nullptr : std::atomic_load(&_link); }

   // Throws Exception when nobody answers.
   std::shared_ptr<Link> Connect() {
      FileDescriptor socket = OpenUnixSocket();
      if (const int error = ConnectUnixSocket(socket.Get(), _socketPath, Deadline::After(CONNECT_TIMEOUT)))
         throw Exception("Cannot connect to " + _socketPath + ": " + DescribeSystemError(error));
      const auto link = std::make_shared<Link>(std::move(socket), _replica);
      link->Start();
      if (!link->Greet()) {
         link->Close();
         throw Exception("No Dorn tree answers at " + _socketPath);
      }
      return link;
   }

   // Also writes the author into the changes. Null when they need a reply.
   std::shared_ptr<Link> FindLinkToPost(Changes& changes) {
      const Number connection = _replica->GetConnection();
      for (Change& change : changes)
         change.author = connection;
      return connection && FitInMessage(changes) ? LoadLink() : nullptr;
   }

   // Gives a link that was alive just now. `isCurrent` says whether all that it has received is in the
   // replica.
   bool FindLink(std::shared_ptr<Link>& link, bool& isCurrent) {
      link = LoadLink();
      isCurrent = link && link->CatchUp();
      return link && (!link->HasEnded() || Reconnect(link));
   }

   // The same, but waits until it is.
   int GetLink(std::shared_ptr<Link>& link) {
      bool isCurrent;
      if (!FindLink(link, isCurrent))
         return DORN_TREE_GONE;
      if (_wantsKeepAlives && !link->FollowsKeepAlives())
         return link->Ask({Message::FOLLOW});
      return isCurrent && _replica->GetConnection() ? 0 : link->Ask({Message::SYNC});
   }

   // A thread that has waited for another's attempt shares its failure: the attempt may have taken seconds.
   bool Reconnect(std::shared_ptr<Link>& link) {
      const long long arrival = System::GetMonotonicTime();
      const std::lock_guard<std::mutex> lock(_connectLock);
      link = std::atomic_load(&_link);
      if (!link || !link->HasEnded())
         return link != nullptr;
      if (arrival < _lastFailure)
         return false;
      try {
         std::atomic_store(&_link, link = Connect());
         return true;
      } catch (const std::exception&) {
         _lastFailure = System::GetMonotonicTime();
         return false;
      }
   }

   const std::string _socketPath;
   const Origin _origin;
   const std::shared_ptr<Replica> _replica = std::make_shared<Replica>();  // of one link at a time
   std::atomic<bool> _wantsKeepAlives{false};
   std::mutex _connectLock;
   long long _lastFailure = 0;   // guarded by _connectLock
   std::shared_ptr<Link> _link;  // null once closed; read atomically, changed under _connectLock
};

}  // namespace

void ConnectDornSvc(const std::string& socketPath, Ref<DornSvc>& out) {
   out = MakeSvc(new RemoteDb(socketPath));
}

}  // namespace Dorn
}  // namespace Lumarin
