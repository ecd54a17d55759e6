#pragma once

// Nodes and their listeners under one lock: all that it takes to read, watch and wait.
//
// There are two kinds. The HomeTree is the real one. A process that reaches it through a socket may see next
// to nothing but its own entries, so it keeps a Replica of those, which the home tree keeps up to date: there
// too reads, waits and notices need no other process.

#include "listeners.h"

namespace Lumarin {
namespace Dorn {

class Tree {
public:
   virtual ~Tree() = default;

   Node Read(std::string_view path);  // without a text when unset
   Text ReadDefault(std::string_view path);
   Number GetPublisher(std::string_view path);  // 0 when it lies in no entry
   std::string FindNextChild(std::string_view parent, std::string_view name);

   // 0 once the value is not `known` or its entry is removed, 1 when the time is over, or a DornResult.
   int Wait(const std::string& path, const std::string& known, const Deadline& deadline);

   void AddWatch(const std::shared_ptr<Watch>& watch);
   virtual void RemoveWatch(const std::shared_ptr<Watch>& watch);

protected:
   // These expect the lock held, and a place that was not removed.
   void Set(const Store::Place& place, const Change& change, Aftermath& aftermath);
   std::unique_ptr<Entry> Remove(const Store::Place& place, const std::string& path, Aftermath& aftermath);

   std::mutex _lock;
   Store _store;          // guarded by _lock
   Listeners _listeners;  // guarded by _lock
};

class Replica : public Tree {
public:
   // Repeats what the home tree has done. What was so before does not give notices.
   void Repeat(const Changes& changes, bool isNews);
   // The home tree has gone, and all that was in it.
   void Lose();

   bool HasConnectionNode() const { return _hasConnectionNode; }

private:
   std::atomic<bool> _hasConnectionNode{false};
};

}  // namespace Dorn
}  // namespace Lumarin
