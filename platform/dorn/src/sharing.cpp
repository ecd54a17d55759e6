// The socket in the tree's process; remote_db.cpp has the other side. Nothing that comes through it is
// trusted: the kernel says which user a guest is, and HomeTree what it may do.

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <set>

#include <lumarin/dorn_svc.h>
#include <lumarin/exception.h>
#include <lumarin/insist.h>
#include <lumarin/thread.h>

#include "home_tree.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace Dorn {
namespace {

const mode_t OWNER_ONLY = 0600;
const long long ACCEPT_PAUSE = 100000;  // microseconds, while the process has no file to spare
const int LEFT_FILES = 8;               // for looking up a user's name; the HTTP server leaves more
const long long LOCK_PAUSE = 1000;
const long long LONGEST_LOCK = 1000000;
const char* const REFUSAL = "Dorn cannot take a connection: %1";

// The errors of getpwuid_r after which the user may have a name all the same.
const int UNANSWERED[] = {EAGAIN, EINTR, EIO, EMFILE, ENFILE, ENOMEM};

// Gives "#" and the number when the user has no name. No real name begins with "#".
std::string GetUserName(uid_t user) {
   passwd record;
   passwd* found = nullptr;
   std::vector<char> buffer(1024);
   int error;
   while ((error = getpwuid_r(user, &record, buffer.data(), buffer.size(), &found)) == ERANGE)
      buffer.resize(2 * buffer.size());
   if (std::count(std::begin(UNANSWERED), std::end(UNANSWERED), error) != 0)
      throw Exception("The name of user " + std::to_string(user) +
                      " is not known: " + DescribeSystemError(error));
   return found ? found->pw_name : "#" + std::to_string(user);
}

// For all users together. The other half of the files is left to the rest of the process.
long long GetMostSockets() {
   rlimit files = {1024, 1024};
   getrlimit(RLIMIT_NOFILE, &files);
   return std::min<rlim_t>(files.rlim_cur / 2, 32768);
}

// As long as the result is open, other hosts that want to take a path in the socket's folder wait. But not
// for ever, since any process that may read the folder can lock it too.
FileDescriptor LockFolder(const std::string& path) {
   const std::string folder = path.substr(0, path.rfind('/') + 1);
   FileDescriptor lock(open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
   const Deadline deadline = Deadline::After(LONGEST_LOCK);
   while (flock(lock.Get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK && deadline.GetRest() > 0)
      System::GetThisThread()->Sleep(LOCK_PAUSE);
   return lock;
}

// The socket's file. It goes with this object.
class SocketFile {
public:
   SocketFile(int socket, const std::string& path) : _path(path) {
      // Without the lock, two hosts that start together would each take the other's socket for a leftover,
      // since neither listens yet.
      const FileDescriptor lock = LockFolder(path);
      fchmod(socket, OWNER_ONLY);  // the file is made with this mode
      int error = BindUnixSocket(socket, path);
      if (error == EADDRINUSE) {
         RemoveLeftover();
         error = BindUnixSocket(socket, path);
      }
      if (error != 0)
         Fail(error);
      if (lstat(path.c_str(), &_file) != 0)
         Fail(errno);
      if ((_file.st_mode & ACCESSPERMS) != OWNER_ONLY && chmod(path.c_str(), OWNER_ONLY) != 0)
         Fail(errno);
      if (listen(socket, SOMAXCONN) != 0)
         Fail(errno);
   }
   SocketFile(const SocketFile&) = delete;

   // Asks for the process, since Origin (base/origin.h) doesn't notice children that were made by clone().
   bool IsForked() const { return getpid() != _process; }

   // Another host may have taken the path meanwhile.
   ~SocketFile() {
      struct stat file;
      if (IsForked())
         return;
      if (lstat(_path.c_str(), &file) == 0 && file.st_dev == _file.st_dev && file.st_ino == _file.st_ino)
         unlink(_path.c_str());
   }

private:
   void RemoveLeftover() {
      struct stat file;
      if (lstat(_path.c_str(), &file) != 0)
         return;
      const bool isLeftover =
         S_ISSOCK(file.st_mode)
            ? ConnectUnixSocket(OpenUnixSocket().Get(), _path, Deadline::After(LONGEST_LOCK)) == ECONNREFUSED
            : S_ISREG(file.st_mode) && file.st_size == 0;
      if (!isLeftover)
         throw AlreadyExistsException(_path);
      unlink(_path.c_str());
   }

   [[noreturn]] void Fail(int error) {
      throw Exception("Cannot listen at " + _path + ": " + DescribeSystemError(error));
   }

   const std::string _path;
   const pid_t _process = getpid();
   struct stat _file;
};

// Lets guests in until it is closed, and then hangs up on all of them.
class Door : public std::enable_shared_from_this<Door> {
public:
   Door(HomeTree& tree, const std::string& path, FileDescriptor socket)
      : path(path), _tree(tree), _watcher(std::move(socket)) {}

   void AwaitGuest();
   void Forget(const std::shared_ptr<Channel>& guest);
   void Close();

   const std::string path;

private:
   void Accept();
   void Admit(FileDescriptor socket);

   HomeTree& _tree;
   SocketWatcher _watcher;
   std::mutex _lock;
   std::set<std::shared_ptr<Channel>> _guests;  // guarded by _lock
   std::atomic<bool> _isClosed{false};          // set under _lock
};

class Guest : public Channel {
public:
   Guest(FileDescriptor socket, std::shared_ptr<Door> door, HomeTree& tree, Quota& quota, uid_t user)
      : Channel(std::move(socket), IN_POOL), _door(std::move(door)), _tree(tree), _quota(quota), _user(user) {
      _quota.buffers.Add(*this);
      _quota.sockets += 1;
   }
   ~Guest() override {
      _quota.sockets -= 1;
      _quota.buffers.Remove(*this);
   }

private:
   // It may take long to find the user's name. A line doesn't need it.
   void Prepare(int socket) override {
      char opening[LENGTH_SIZE + 1];
      if (_identity || _isLine ||
          (recv(socket, opening, sizeof opening, MSG_PEEK | MSG_DONTWAIT) == sizeof opening &&
           opening[LENGTH_SIZE] == Message::JOIN))
         return;
      CallForeign(REFUSAL, [this] { _identity = Identity{GetUserName(_user), _door->path}; });
   }
   bool OnMessage(Message& message) override {
      if (message.type == Message::JOIN)
         return BecomeLine(message.number);
      if (_isLine)
         return _tree.TakeCall(_member, message, shared_from_this(), _work);
      if (!_identity)
         return false;
      if (!_member) {
         _member = _tree.Join(*_identity, _quota, shared_from_this());
         _quota.buffers.SetOwner(*this, *_member);
         SetPlace(ALSO_IN_POOL);
      }
      return _tree.Answer(_member, message);
   }
   WorkItem* TakeWork() override { return std::exchange(_work, nullptr); }
   void OnEnd() override {
      if (_member && !_isLine)
         _tree.Leave(_member);
      _door->Forget(shared_from_this());
   }
   bool BecomeLine(Number key) {
      if (_member)
         return false;
      _isLine = true;
      // Lines stay open while they are idle, so they must leave room for further processes of the user.
      if (_quota.sockets.Allows(0, GetMostSockets(), 2))
         _member = _tree.FindGuest(key, _quota);
      if (!_member)
         return false;
      _quota.buffers.SetOwner(*this, *_member);
      Queue({Message::REPLY});
      return true;
   }

   bool Charge(long long bytes) override { return _quota.buffers.Charge(*this, bytes, _quota.total); }

   const std::shared_ptr<Door> _door;
   HomeTree& _tree;
   Quota& _quota;
   const uid_t _user;
   std::optional<Identity> _identity;  // a connection's
   std::shared_ptr<Member> _member;    // from the first message on; a line's is that of its connection
   bool _isLine = false;
   WorkItem* _work = nullptr;
};

void Door::AwaitGuest() {
   if (!_isClosed)
      Insist([this] { _watcher.WhenReadable([self = shared_from_this()] { self->Accept(); }); });
}

void Door::Accept() {
   const int listener = _watcher.GetSocket();
   const bool hasFile = HasDescriptor(listener, LEFT_FILES);
   FileDescriptor socket(hasFile ? accept4(listener, nullptr, nullptr, SOCK_CLOEXEC) : -1);
   if (socket.IsOpen()) {
      RunLoopStep([&] { Admit(std::move(socket)); }, REFUSAL);
   } else if ((!hasFile || errno != EAGAIN) && !_isClosed) {
      return Insist([this] {
         Ref<System::ScheduledItem> timer;
         System::GetThreadPool()->ScheduleTimer([self = shared_from_this()](auto*) { self->AwaitGuest(); },
                                                ACCEPT_PAUSE, timer);
      });
   }
   AwaitGuest();
}

void Door::Admit(FileDescriptor socket) {
   ucred peer;
   socklen_t size = sizeof peer;
   if (getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0)
      throw Exception(DescribeSystemError(errno));
   Quota& quota = _tree.GetQuota(peer.uid);
   if (!quota.sockets.Allows(1, GetMostSockets()))
      return;
   const auto guest = std::make_shared<Guest>(std::move(socket), shared_from_this(), _tree, quota, peer.uid);
   {
      const std::lock_guard<std::mutex> lock(_lock);
      if (_isClosed)
         return;
      _guests.insert(guest);
   }
   guest->Start();
}

void Door::Forget(const std::shared_ptr<Channel>& guest) {
   const std::lock_guard<std::mutex> lock(_lock);
   _guests.erase(guest);
}

void Door::Close() {
   std::unique_lock<std::mutex> lock(_lock);
   _isClosed = true;
   const auto guests = std::exchange(_guests, {});
   lock.unlock();
   shutdown(_watcher.GetSocket(), SHUT_RDWR);  // ends the wait for guests, which holds the door
   for (const std::shared_ptr<Channel>& guest : guests)
      guest->Close();
}

class Sharing : public ObjectImpl {
public:
   Sharing(HomeTree& tree, const std::string& path, FileDescriptor socket)
      : _file(std::in_place, socket.Get(), path),
        _door(std::make_shared<Door>(tree, path, std::move(socket))) {
      _door->AwaitGuest();
   }
   // The file goes first, while the socket is still open: later, a successor's file could have the same
   // inode. In a forked child both belong to the parent.
   ~Sharing() override {
      if (_file->IsForked())
         return;
      _file.reset();
      _door->Close();
   }

private:
   std::optional<SocketFile> _file;
   const std::shared_ptr<Door> _door;
};

}  // namespace

void ShareDornTree(const std::string& tree, const std::string& socketPath, Ref<Object>& out) {
   out = new Sharing(HomeTree::Get(tree), socketPath, OpenUnixSocket(SOCK_NONBLOCK));
}

}  // namespace Dorn
}  // namespace Lumarin
