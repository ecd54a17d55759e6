#pragma once

// The last few states of one object, by the version of the filter from which each holds. They tell what a
// client at an older version knows of the object.
//
// Most objects never change while they are watched, so one state takes no memory beyond the history itself.

#include <cstddef>
#include <memory>
#include <vector>

namespace Tavor {
namespace PropertyProviderGraph {

class VersionHistory {
public:
   enum Status { MISSING, OUT_OF_VIEW, IN_VIEW };  // missing from the server, or from the graph

   struct VersionPair {
      unsigned long long filterVersion : 62;
      unsigned long long status : 2;
      long long providerVersion;  // 0: the object has to be read whole
   };

   bool IsEmpty() const { return _latest.filterVersion == 0; }
   // An empty history says 0, missing and 0.
   long long GetLastFilterVersion() const { return _latest.filterVersion; }
   Status GetLastStatus() const { return static_cast<Status>(_latest.status); }
   long long GetLastProviderVersion() const { return _latest.providerVersion; }

   // Filter versions begin at 1 and never decrease. A state takes the place of one with the same version.
   void Record(long long filterVersion, Status status, long long providerVersion, unsigned size);
   // Another object has taken the id: the versions of the earlier one mean nothing to it.
   void ForgetProviderVersions();
   // It is of another type, so that its clients have to begin with it anew.
   void ForgetPastStates();

   // The state at `baseVersion`; null if it is none of the last `size` before `newVersion`. So the answer
   // stays the same during a computation, whatever that records.
   const VersionPair* GetBaseVersionPair(long long baseVersion, long long newVersion, unsigned size) const;
   // For a version whose state is no longer known.
   bool MayHaveBeenInViewAt(long long filterVersion) const;
   // The last version at which the object was in view, before the latest state; 0 if there was none.
   long long GetLastVersionInView() const { return _past ? _past->lastVersionInView : 0; }

private:
   struct Past {
      long long firstVersion;
      long long lastVersionInView = 0;
      std::vector<VersionPair> ring;  // grows to `size`
      std::size_t oldest = 0;
   };

   VersionPair _latest = {};
   std::unique_ptr<Past> _past;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
