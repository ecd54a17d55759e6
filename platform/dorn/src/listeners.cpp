/*
 * Holds each change of a tree against the watches and waiters, and gathers what they must hear in
 * an Aftermath, whose destructor hands it out. Watches with a wildcard are all tried for each
 * path, while those for a single path are looked up by it. What one watch hears of a commit
 * becomes one Notice, and so one callback with a chain of records. A waiter leaves the map when it
 * is woken, so it gets one result.
 */
#include "listeners.h"

#include <algorithm>

#include <dorn/dorn_context.h>

#include "base/foreign_call.h"
#include "channel.h"

namespace Lumarin {
namespace Dorn {

void Outcome::Give(int result) {
   {
      const std::lock_guard<std::mutex> lock(_lock);
      _result = result;
   }
   // The woken thread finds the lock free. It may drop its reference at once, so the giver must
   // hold its own until this returns.
   _given.notify_one();
}

std::optional<int> Outcome::Wait(const Deadline& deadline) {
   std::unique_lock<std::mutex> lock(_lock);
   deadline.WaitUntil(_given, lock, [this] { return _result.has_value(); });
   return _result;
}

Aftermath::~Aftermath() {
   for (const auto& [waiter, result] : _woken)
      waiter->Give(result);
   // The notice is released before its slot is popped, or the slot would delete it. From then on
   // the work item owns itself, until Run takes it back.
   if (_ownWork && !*_ownWork && !_notices.empty()) {
      *_ownWork = _notices.back().release();
      _notices.pop_back();
   }
   for (std::unique_ptr<Notice>& notice : _notices)
      QueueWorkItem(notice.release());
   for (const std::shared_ptr<Channel>& channel : _channels)
      channel->Flush();
}

void Aftermath::Notify(const std::shared_ptr<Watch>& watch, int kind, const std::string& path, int result) {
   if (watch->wantsNewOnly && kind != DORN_NEWLY_SET)
      return;
   // `watch->notice` may be left from an earlier commit, so it counts only if that place exists
   // here and belongs to this watch. An old 2 with one notice in the list leads to a new notice at
   // place 1.
   if (watch->notice >= _notices.size() || _notices[watch->notice]->watch != watch) {
      _notices.push_back(std::make_unique<Notice>(watch));
      watch->notice = _notices.size() - 1;
   }
   _notices[watch->notice]->records.push_back({nullptr, kind, path, result});
}

void Aftermath::Notice::Run() {
   const std::unique_ptr<Notice> self(this);
   CallWorkItem([this] { Deliver(); });
}

void Aftermath::Notice::Deliver() {
   if (!watch->isActive || records.empty())  // there was no memory for its first record
      return;
   // Linked only now, since a growing vector moves its records and would leave the pointers
   // dangling.
   for (std::size_t i = 1; i < records.size(); ++i)
      records[i - 1].next = &records[i];
   try {
      watch->callback(records.data());
   } catch (const HdRootError& error) {
      throw Exception(error.GetFullDescription());  // which the pool can log
   }
}

void Listeners::AddWatch(const std::shared_ptr<Watch>& watch) {
   GetWatches(*watch)[watch->pattern].push_back(watch);
}

void Listeners::RemoveWatch(const std::shared_ptr<Watch>& watch) {
   // Silences notices that are queued but have not yet run; a callback that is already running
   // goes on. The watch must have been added, since the searches below don't expect to fail.
   watch->isActive = false;
   Watches& watches = GetWatches(*watch);
   const auto found = watches.find(watch->pattern);
   found->second.erase(std::find(found->second.begin(), found->second.end(), watch));
   // IsServed looks at the patterns alone, so an empty list left here would still make its array
   // seem served.
   if (found->second.empty())
      watches.erase(found);
}

void Listeners::AddWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter) {
   _waiters.emplace(path, waiter);
}

bool Listeners::RemoveWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter) {
   for (auto [at, end] = _waiters.equal_range(path); at != end; ++at) {
      if (at->second == waiter) {
         _waiters.erase(at);
         return true;
      }
   }
   return false;
}

bool Listeners::IsServed(std::string_view array) const {
   // For the array "/jobs/", the pattern "/jobs/##/in" leaves "##/in" to be held against "##/".
   for (const auto& watched : RangeBelow(_patterns, array))
      if (IsBelow(std::string_view(watched.first).substr(array.size()), "##/"))
         return true;
   return false;
}

void Listeners::NotifyPatterns(const std::string& path, int kind, Aftermath& aftermath) {
   for (const auto& [pattern, watches] : _patterns)
      if (Matches(path, pattern))
         for (const std::shared_ptr<Watch>& watch : watches)
            aftermath.Notify(watch, kind, path);
}

void Listeners::NoteSet(const std::string& path, const std::string& text, bool isNew, Aftermath& aftermath) {
   const int kind = isNew ? DORN_NEWLY_SET : DORN_CHANGED;
   NotifyPatterns(path, kind, aftermath);
   if (const auto found = _singles.find(path); found != _singles.end())
      for (const std::shared_ptr<Watch>& watch : found->second)
         aftermath.Notify(watch, kind, path);
   for (auto [at, end] = _waiters.equal_range(path); at != end;) {
      // A waiter that knows "a" sleeps on when "a" is set again, and wakes with 0 when "b" is set.
      if (at->second->known == text) {
         ++at;
      } else {
         aftermath.Wake(at->second, 0);
         at = _waiters.erase(at);
      }
   }
}

void Listeners::NoteRemoved(std::string_view top, std::string_view prefix, const Nodes& nodes, int result,
                            Aftermath& aftermath) {
   std::string path;
   for (const auto& node : nodes)
      NotifyPatterns(path.assign(prefix).append(node.first), DORN_REMOVED, aftermath);
   // Unlike the patterns, these hear of the removal even if their node had no value.
   for (const auto& [single, watches] : RangeBelow(_singles, top))
      for (const std::shared_ptr<Watch>& watch : watches)
         aftermath.Notify(watch, DORN_REMOVED, single, result);
   const auto waiters = RangeBelow(_waiters, top);
   for (const auto& waiting : waiters)
      aftermath.Wake(waiting.second, result);
   _waiters.erase(waiters.first, waiters.last);
}

}  // namespace Dorn
}  // namespace Lumarin
