#pragma once

// A connection, as the plain functions and the service see it: a tree to read in, and a way to change it.
// local_db.cpp has the one in the tree's own process, remote_db.cpp the one through a socket.

#include <optional>

#include <lumarin/dorn_svc.h>

#include "member.h"
#include "tree.h"

// The operations that give an int give 0 or a DornResult.
struct DornDb : Lumarin::ObjectImpl {
   virtual Lumarin::Dorn::Tree& GetTree() = 0;
   // Comes before each read: afterwards the tree shows all that was committed at this path or pattern.
   virtual int Refresh(std::string_view path) = 0;

   // With `isAsync` it may be only the commit that finds out that the array is not served.
   virtual int Reserve(const std::string& array, bool isAsync, Lumarin::Dorn::Number& number) = 0;
   virtual int Commit(Lumarin::Dorn::Changes changes) = 0;
   // The same without waiting for the tree's process. If that refuses the commit later, it takes the changes
   // back.
   virtual int Post(Lumarin::Dorn::Changes changes) { return Commit(std::move(changes)); }
   // Posts a call, whose first change makes its entry. Gives what the waiter gets, or nothing when the time
   // is over. The last changes of the entry, up to its removal, may come in `answer`. The tree no longer has
   // the entry then.
   virtual std::optional<int> Call(Lumarin::Dorn::Changes changes, Lumarin::Dorn::Waiter& waiter,
                                   const Lumarin::Deadline& deadline, Lumarin::Dorn::Changes& answer);

   // For 0 it describes its own connection.
   virtual std::optional<Lumarin::Dorn::Identity> Identify(Lumarin::Dorn::Number connection) = 0;
   // Contexts and registries may outlive the service. They get DORN_TREE_GONE after this.
   virtual void Close() = 0;
};

namespace Lumarin {
namespace Dorn {

Ref<DornSvc> MakeSvc(DornDb* db);

}  // namespace Dorn
}  // namespace Lumarin
