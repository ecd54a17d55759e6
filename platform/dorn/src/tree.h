#pragma once

// Nodes and their listeners under one lock: all that it takes to read, watch and wait.
//
// There are two kinds. The HomeTree is the real one. A process that reaches it through a socket may see
// little more than its own entries. It keeps a Replica of those, which the home tree keeps up to date. So
// there too, reads, waits and notices need no other process.

#include "listeners.h"
#include "threads/brief_mutex.h"

namespace Lumarin {
namespace Dorn {

class Tree {
public:
   virtual ~Tree() = default;

   Node Read(std::string_view path);  // has no text when unset
   Text ReadDefault(std::string_view path);
   Number GetPublisher(std::string_view path);  // 0 when it lies in no entry
   std::string FindNextChild(std::string_view parent, std::string_view name);

   // The waiter gets 0 once the value is not `known` or the node's entry is removed, or a DornResult.
   void AddWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter);
   // The same for an entry that is still to be made.
   void AddEarlyWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter);
   bool RemoveWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter);  // false once woken

   void AddWatch(const std::shared_ptr<Watch>& watch);
   virtual void RemoveWatch(const std::shared_ptr<Watch>& watch);

protected:
   // These expect the lock held, and a place that was not removed.
   void Set(const Store::Place& place, const Change& change, Aftermath& aftermath);
   std::unique_ptr<Entry> Remove(const Store::Place& place, const std::string& path, int result,
                                 Aftermath& aftermath);

   BriefMutex _lock;
   Store _store;          // guarded by _lock
   Listeners _listeners;  // guarded by _lock
};

class Replica : public Tree {
public:
   // Repeats what the home tree has done, or is about to do. Without `isNews` there are no notices: it was so
   // before. `result` is why entries were removed.
   void Repeat(const Changes& changes, bool isNews, int result = 0);
   // The home tree is gone, and so is all that was in it.
   void Lose();

   Number GetConnection() const { return _connection; }  // 0 while its node is not there

private:
   std::atomic<Number> _connection{0};
};

}  // namespace Dorn
}  // namespace Lumarin
