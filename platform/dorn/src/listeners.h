#pragma once

// What hears of a tree's changes: callbacks, by pattern, and threads that wait for a node.
//
// The tree's lock guards all of it. Under that lock, a commit only collects in an Aftermath what it must
// tell. The callbacks and threads are told once the lock is released.

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

#include <dorn/dorn.h>
#include <lumarin/functor.h>

#include "base/deadline.h"
#include "store.h"
#include "threads/work_queue.h"

namespace Lumarin {
namespace Dorn {

// A result that one thread waits for and another gives. Both hold it.
class Outcome {
public:
   void Give(int result);
   std::optional<int> Wait(const Deadline& deadline);  // nothing when the time is over first

private:
   std::mutex _lock;
   std::condition_variable _given;
   std::optional<int> _result;  // guarded by _lock
};

struct Watch {
   Watch(const std::string& pattern, const Functor<void, DornUpdateInfo*>& callback, bool wantsNewOnly)
      : pattern(pattern), callback(callback), wantsNewOnly(wantsNewOnly) {}

   const std::string pattern;
   const Functor<void, DornUpdateInfo*> callback;
   const bool wantsNewOnly;
   std::atomic<bool> isActive{true};
   std::size_t notice = 0;  // its place in the aftermath of the running commit, if it has one there
};

struct Waiter : Outcome {
   explicit Waiter(const std::string& known) : known(known) {}
   const std::string known;
};

// What is left to do when the tree's lock is released. Declare it before the lock's guard. Its destructor
// needs no memory: everything is made ready before.
class Aftermath {
public:
   Aftermath() = default;
   Aftermath(const Aftermath&) = delete;
   ~Aftermath();

   void Notify(const std::shared_ptr<Watch>& watch, int kind, const std::string& path, int result = 0);
   void Wake(std::shared_ptr<Waiter> waiter, int result) { _woken.emplace_back(std::move(waiter), result); }
   void Flush(std::shared_ptr<Channel> channel) { _channels.push_back(std::move(channel)); }
   void Free(Nodes& nodes) { _garbage.emplace_back().swap(nodes); }
   // One notice goes into `work` instead of the pool, if nothing is there yet. For a pool thread that has
   // nothing else to do.
   void KeepNotice(WorkItem*& work) { _ownWork = &work; }

private:
   struct Notice final : WorkItem {
      explicit Notice(const std::shared_ptr<Watch>& watch) : watch(watch) {}
      void Run() override;
      void Deliver();

      const std::shared_ptr<Watch> watch;
      std::vector<DornUpdateInfo> records;
   };

   std::vector<std::unique_ptr<Notice>> _notices;
   WorkItem** _ownWork = nullptr;
   std::vector<std::pair<std::shared_ptr<Waiter>, int>> _woken;
   std::vector<std::shared_ptr<Channel>> _channels;
   std::vector<Nodes> _garbage;
};

class Listeners {
public:
   void AddWatch(const std::shared_ptr<Watch>& watch);
   void RemoveWatch(const std::shared_ptr<Watch>& watch);
   void AddWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter);
   bool RemoveWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter);  // false once woken

   // Whether somebody watches for new entries of the array.
   bool IsServed(std::string_view array) const;

   void NoteSet(const std::string& path, const std::string& text, bool isNew, Aftermath& aftermath);
   // All nodes at and below `top` are gone. `nodes` are those that had a value, with `prefix` before their
   // keys. Waits and watches for a single path there get `result`.
   void NoteRemoved(std::string_view top, std::string_view prefix, const Nodes& nodes, int result,
                    Aftermath& aftermath);

private:
   typedef ByPath<std::vector<std::shared_ptr<Watch>>> Watches;

   Watches& GetWatches(const Watch& watch) { return HasWildcard(watch.pattern) ? _patterns : _singles; }
   void NotifyPatterns(const std::string& path, int kind, Aftermath& aftermath);

   Watches _patterns;  // few; each change is held against all of them
   Watches _singles;   // one for each asynchronous call
   std::multimap<std::string, std::shared_ptr<Waiter>, std::less<>> _waiters;
};

}  // namespace Dorn
}  // namespace Lumarin
