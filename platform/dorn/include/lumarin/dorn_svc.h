#pragma once

// Connections to a Dorn tree (dorn/dorn.h), from its own process and from others on the machine.
//
// Any thread may use everything here. Callbacks are work items of the pool: none runs inside the call that
// caused it, several run at once, and what they throw is logged. Nothing that ends things waits for a
// callback that is running.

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
   // With NEW_ONLY the callback hears only of nodes that were unset. The other two are for the reader: the
   // pattern itself tells which it is.
   enum Mode { ONE_PATH = 0, PATTERN = 2, NEW_ONLY = 3 };

   // The callback gets one notice for each commit: the matching changes in their order, which live as long as
   // the call. It is held until it is unregistered, or replaced by another for the same pattern. One for a
   // single path is also told when the entry around that path is removed before the node was set.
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

   // Describes the connection of that path, or this one when the path is no connection's. `first` of the kind
   // `Sentrin::SentrinBindingInfo` is the user; a connection through a socket also has a pair of
   // `System::NamedPipeBindingInfo`. What there is not is null.
   virtual void GetBindingInfo(const std::string& path, const std::type_info& kind,
                               Ref<System::BindingInfo>& first, Ref<System::BindingInfo>& second) = 0;

   // A server says that it began and ended to serve a connection. These trees need not know.
   virtual void NoteConnection(const std::string& connection) = 0;
   virtual void CloseConnection(const std::string& connection) = 0;
};

// Connects to this process's tree of that name, which is made on first use and stays. The connection may read
// and write everything. `userName` is whom it stands for, "" for nobody.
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
// and half of the files that this process may open. Of each, no user gets more than is left to all others.
//
// When a user's messages under way find no room, processes that haven't read for five seconds are hung up on;
// if there is none, the one for which most is kept.
void ShareDornTree(const std::string& tree, const std::string& socketPath, Ref<Object>& out);

// Connects to a tree that another process shares, of 32 or 64 bits. Throws Exception when nobody answers.
//
// The kernel says which user the connection has; one without a name is called "#" and its number. It sees and
// writes the entries that it made, the "cmd/keepalive" values and its own connection node. All else is unset
// to it, and committing a write there gives DORN_NOT_ALLOWED. A transaction takes at most 64 MB.
//
// When the tree's process ends, functions and waits give DORN_TREE_GONE, and each callback for a single path
// gets a record DORN_REMOVED. The next operation connects again, as a new connection; callbacks stay. In a
// forked child all gives DORN_TREE_GONE, and the parent's connection is left alone. A child makes connections
// of its own only if its parent had neither one nor a service: else this throws InvalidStateException.
void ConnectDornSvc(const std::string& socketPath, Ref<DornSvc>& out);

}  // namespace Dorn
}  // namespace Lumarin
