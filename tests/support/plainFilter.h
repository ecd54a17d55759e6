#pragma once

// As little of a collector as it takes to drive the graph without one.

#include <mutex>
#include <utility>
#include <vector>

#include <lumarin/session.h>

#include "tavor/server/activationScope.h"
#include "tavor/watch/graph/contentsRetriever.h"
#include "tavor/watch/graph/updateChecker.h"

#include "filterSpecs.h"

namespace Test {

using Tavor::PropertyProviderGraph::ContentsRetriever;
using Tavor::PropertyProviderGraph::Rules;
using Tavor::PropertyProviderGraph::UpdateChecker;
typedef Tavor::Core::PropertyCollector::FilterUpdate FilterUpdate;
typedef Tavor::DataArray<Tavor::Core::PropertyCollector::ObjectContent> Page;

inline Ref<Rules> Compile(FilterSpec* spec, Tavor::Version* version = nullptr, bool ignoreSkip = false) {
   return new Rules(version, ToDataArray<FilterSpec>({spec}), ignoreSkip);
}

// The thread works for a client of this version.
class CallerScope : Tavor::ActivationScope {
public:
   explicit CallerScope(Tavor::Version* version = nullptr) : CallerScope(MakeActivation(version)) {}

private:
   class Session : public virtual Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

   explicit CallerScope(const Ref<Tavor::Activation>& activation)
      : ActivationScope(activation), _held(activation) {}
   static Ref<Tavor::Activation> MakeActivation(Tavor::Version* version) {
      return new Tavor::Activation(nullptr, nullptr, {}, new Session, nullptr, nullptr, version);
   }

   const Ref<Tavor::Activation> _held;
};

// Notes what changes, on any thread, and hands it to its checker before a computation.
class PlainFilter {
public:
   PlainFilter(Tavor::AdapterServer* server, Rules* rules, bool partial = false, unsigned history = 10)
      : _server(server), _listener(new Listener(rules)), _partial(partial), _history(history) {}

   // What `UpdateChecker::ComputeFilterUpdate` returns goes to `hasRecorded`.
   Ref<FilterUpdate> Compute(long long baseVersion, long long newVersion, int maxObjectUpdates = -1) {
      if (!checker)
         checker = new UpdateChecker(_server, _listener, _listener->rules, _partial, _history, newVersion);
      if (!checker->HasOverflowedUpdates()) {
         _listener->Take(_taken);
         for (const auto& [object, destroyed] : _taken)
            checker->ProviderChanged(object, destroyed);
      }
      const Ref<FilterUpdate> update = new FilterUpdate;
      hasRecorded = checker->ComputeFilterUpdate(baseVersion, newVersion, maxObjectUpdates, update);
      return update;
   }

   bool IsTriggered() const { return _listener->HasNotes(); }
   // With how many objects it is registered.
   int CountRegistrations() const { return _listener->GetRefCount() - (checker ? 2 : 1); }

   Ref<UpdateChecker> checker;  // from the first computation on
   bool hasRecorded = false;

private:
   typedef std::vector<std::pair<Ref<Tavor::MoRef>, bool>> Notes;

   class Listener : public virtual Tavor::ChangeListener, public Lumarin::ObjectImpl {
   public:
      explicit Listener(Rules* rules) : rules(rules) {}

      void NotifyChange(Tavor::MoRef* object, bool destroyed) override {
         const std::lock_guard<std::mutex> lock(_lock);
         _notes.emplace_back(object, destroyed);
      }
      void NotifyMultiChange(const boost::unordered_set<Ref<Tavor::MoRef>>& objects) override {
         for (Tavor::MoRef* object : objects)
            NotifyChange(object, false);
      }
      bool HasNotes() {
         const std::lock_guard<std::mutex> lock(_lock);
         return !_notes.empty();
      }
      void Take(Notes& notes) {
         notes.clear();
         const std::lock_guard<std::mutex> lock(_lock);
         notes.swap(_notes);
      }

      const Ref<Rules> rules;  // an object that is just leaving its server still points into them

   private:
      std::mutex _lock;
      Notes _notes;  // guarded by _lock
   };

   const Ref<Tavor::AdapterServer> _server;
   const Ref<Listener> _listener;
   const bool _partial;
   const unsigned _history;
   Notes _taken;
};

}  // namespace Test
