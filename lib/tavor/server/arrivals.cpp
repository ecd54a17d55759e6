/*
 * Keeps, for the whole process, the listeners that wait for an id to be registered, and tells them
 * when it is. All three functions work on one Waiting under its lock.
 */
#include "arrivals.h"

#include <map>
#include <mutex>
#include <set>

#include <lumarin/lasting.h>

#include <tavor/moRef.h>

namespace Tavor {
namespace {

typedef std::set<Lumarin::Ref<ChangeListener>> Listeners;  // mostly one, and a set of one takes little

struct Waiting {
   std::mutex lock;
   std::map<std::string, Listeners> listeners;  // by the id that they wait for; never empty ones
};

}  // namespace

void AwaitObject(const std::string& id, ChangeListener* listener) {
   auto& waiting = Lumarin::GetLasting<Waiting>();
   const std::lock_guard<std::mutex> lock(waiting.lock);
   // Makes the set if the id is new. A listener that waits twice for one id is still told once.
   waiting.listeners[id].insert(listener);
}

void StopAwaitingObject(const std::string& id, ChangeListener* listener) {
   const Lumarin::Ref<ChangeListener> released(listener);  // after the lock
   auto& waiting = Lumarin::GetLasting<Waiting>();
   const std::lock_guard<std::mutex> lock(waiting.lock);
   const auto found = waiting.listeners.find(id);
   if (found == waiting.listeners.end())
      return;
   found->second.erase(released);
   if (found->second.empty())
      waiting.listeners.erase(found);
}

void AnnounceObject(MoRef* object) {
   Listeners listeners;
   {
      auto& waiting = Lumarin::GetLasting<Waiting>();
      const std::lock_guard<std::mutex> lock(waiting.lock);
      const auto found = waiting.listeners.find(object->GetId());
      if (found == waiting.listeners.end())
         return;
      // Taking the whole set out makes each wait good for one announcement, and lets the listeners
      // be told without the lock. One that stops waiting after this point may still be told.
      listeners.swap(found->second);
      waiting.listeners.erase(found);
   }
   for (const Lumarin::Ref<ChangeListener>& listener : listeners)
      listener->NotifyChange(object, false);
}

}  // namespace Tavor
