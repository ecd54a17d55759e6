#pragma once

// Connections to a Dorn tree (dorn/dorn.h), from its own process and from others on the machine.
//
// Any thread may use everything here. Callbacks run in the thread pool, never inside the call that caused
// them. Several may run at the same time. What they throw is logged. To unregister a callback, or to end a
// connection, never waits for a callback that is running.

#include <string>
#include <typeinfo>

#include <dorn/dorn.h>
#include <lumarin/functor.h>
#include <lumarin/session.h>
#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace Dorn {

class DornCallbackRegistry : public virtual Object {
public:
   // With NEW_ONLY the callback hears only of nodes that were unset before. The other two have the same
   // effect: they only show the reader which kind of pattern it is.
   enum Mode { ONE_PATH = 0, PATTERN = 2, NEW_ONLY = 3 };

   // The callback gets one notice for each commit: the matching changes, in their order. They live as long as
   // the call. A callback is held until it is unregistered, or replaced by another for the same pattern. One
   // for a single path is also told when that node's entry is removed before the node was set.
   virtual void RegisterCallback(const std::string& pattern, int mode,
                                 const Functor<void, DornUpdateInfo*>& callback) = 0;
   virtual void UnregisterCallback(const std::string& pattern) = 0;

   // The connection that last wrote the node; "" when the node has vanished.
   virtual std::string GetUpdateConnection(const std::string& path) = 0;
};

// One connection. It is lost when the last reference goes.
class DornSvc : public virtual Object {
public:
   virtual DornDb* GetDb() = 0;
   virtual void GetCallbackRegistry(Ref<DornCallbackRegistry>& out) = 0;  // a new one each time

   // Describes the connection of that path, or this one when the path is no connection's. For the kind
   // `Sentrin::SentrinBindingInfo`, `first` is the user. For `System::NamedPipeBindingInfo`, a connection
   // through a socket has both. What doesn't exist is null.
   virtual void GetBindingInfo(const std::string& path, const std::type_info& kind,
                               Ref<System::BindingInfo>& first, Ref<System::BindingInfo>& second) = 0;

   // With these a server says that it begins or ends to serve a connection. These trees don't need to know.
   virtual void NoteConnection(const std::string& connection) = 0;
   virtual void CloseConnection(const std::string& connection) = 0;
};

// Connects to this process's tree of that name, which is made on first use and stays. The connection may read
// and write everything. `userName` is the user that it stands for, "" for none.
void CreateDornSvc(const std::string& tree, const std::string& userName, Ref<DornSvc>& out);

// Lets other processes use the tree through a Unix socket, as long as `out` is held. Only this process's own
// user may open the socket; to let others in, change the file's mode. That file belongs in a folder that
// only this user can write: clients trust whoever answers there, and would send their secrets to a socket put
// in its place.
//
// A socket that a dead process left is replaced. Throws AlreadyExistsException when one answers there or the
// file holds data, and Exception when the system refuses.
//
// The entries of one user's processes take at most 256 MB here, and their messages under way as much again
// (setting "dorn/maxUserMB"). A commit beyond that gives DORN_NOT_ALLOWED; but answers that were sent and are
// still there give way first, the oldest before the others. All users together take at most twice as much,
// and half of the files that this process may open. Of each, no user gets more than is left to the others.
//
// A process that has read nothing for five seconds is hung up on when others of its user need the room. Where
// messages under way leave none, so is the process that has most of them.
void ShareDornTree(const std::string& tree, const std::string& socketPath, Ref<Object>& out);

// Connects to a tree that another process shares, of 32 or 64 bits. Throws Exception when nobody answers.
//
// The kernel says which user the connection has; one without a name is called "#" and its number. The
// connection sees and writes the entries that it made, the "cmd/keepalive" values and its own connection
// node. All else is unset to it, and committing a write there gives DORN_NOT_ALLOWED. A transaction takes at
// most 64 MB.
//
// When the tree's process ends or hangs up, functions and waits give DORN_TREE_GONE, and each callback for a
// single path gets a record DORN_REMOVED. The next operation connects again, as a new connection; callbacks
// stay. In a forked child all gives DORN_TREE_GONE, and the parent's connection is left alone. A child makes
// connections of its own only if its parent had neither one nor a service: else this throws
// InvalidStateException.
void ConnectDornSvc(const std::string& socketPath, Ref<DornSvc>& out);

}  // namespace Dorn
}  // namespace Lumarin
