#pragma once

// Tells the clients of one filter who came, who changed and who left.
//
// The collector numbers its answers: these are the versions of the filter. Each computation names the base
// version, which the client has, and the new version that it will have then. A client that lost an answer
// asks again from the old base; one that knows nothing asks from 0.
//
// The checker takes no lock: one thread calls it at a time, and any thread may destroy it. It calls getters,
// validators and providers, so no lock is held around it, and whoever computes or flushes has made the
// client's activation current. After an exception it is good for nothing but to be destroyed.

#include <cstddef>

#include <tavor/propertyProvider.h>
#include <tavor/server.h>

#include "rules.h"

// Exported for tests and benchmarks; no host sees this header.
namespace TAVOR_PUBLIC Tavor {
namespace PropertyProviderGraph {

class UpdateChecker : public Lumarin::ObjectImpl {
public:
   typedef Core::PropertyCollector::FilterUpdate FilterUpdate;

   // Holds all three. `listener` is registered with the objects that the rules reach, until the checker is
   // destroyed. Of each object the last `versionHistorySize` states are kept, at least 2. `initialVersion` is
   // the new version of the first computation.
   UpdateChecker(AdapterServer* server, ChangeListener* listener, Rules* rules, bool partialUpdates,
                 unsigned versionHistorySize, long long initialVersion);
   ~UpdateChecker() override;

   // Hands on what the listener was told, before a computation. Not while updates are held back.
   void ProviderChanged(MoRef* object, bool destroyed);

   // False when objects are forgotten that a client at this version may still hold: it has to begin anew.
   // Asked before a computation begins, not before one is continued. Version 0 can always be answered.
   bool CanAnswerFrom(long long baseVersion) const;

   // Adds to `update` what brings a client from `baseVersion` to `newVersion`, which never decreases.
   //
   // Object updates beyond `maxObjectUpdates` (negative: no limit; never 0) are held back, and the next call,
   // with the same versions, continues the computation. True when something was noted under `newVersion`, in
   // this call or an earlier one: that number is then used up, even if `update` stayed empty.
   bool ComputeFilterUpdate(long long baseVersion, long long newVersion, int maxObjectUpdates,
                            FilterUpdate* update);
   bool HasOverflowedUpdates() const;
   // Ends a computation that nobody will continue. What it would have told, a later one from its base tells.
   void FlushUpdates();

   // How many objects it keeps track of, those that left of late included. Any thread may ask.
   std::size_t GetObjectCount() const;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
