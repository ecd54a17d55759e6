/*
 * Keeps an object's latest state apart and moves it into a ring as soon as a state of another
 * version comes. Once the ring is full, `oldest` marks the entry to overwrite next. A lookup goes
 * back from the latest state to the first that is no newer than the base. Of states lost from the
 * ring only the range from `firstVersion` to `lastVersionInView` remains.
 */
#include "versionHistory.h"

#include <algorithm>

namespace Tavor {
namespace PropertyProviderGraph {

void VersionHistory::Record(long long filterVersion, Status status, long long providerVersion,
                            unsigned size) {
   if (!IsEmpty() && GetLastFilterVersion() != filterVersion) {
      if (!_past) {
         _past = std::make_unique<Past>();
         _past->firstVersion = GetLastFilterVersion();
      }
      // In view from 3 and recorded anew at 7, the object was in view up to 6.
      if (GetLastStatus() == IN_VIEW)
         _past->lastVersionInView = filterVersion - 1;
      if (_past->ring.size() < size) {
         _past->ring.push_back(_latest);
      } else {
         _past->ring[_past->oldest] = _latest;
         _past->oldest = (_past->oldest + 1) % size;
      }
   }
   _latest.filterVersion = filterVersion;
   _latest.status = status;
   _latest.providerVersion = providerVersion;
}

void VersionHistory::ForgetProviderVersions() {
   _latest.providerVersion = 0;
   if (_past)
      for (VersionPair& pair : _past->ring)
         pair.providerVersion = 0;
}

// The range in view stays, so a client that held the object can still be told that it left.
void VersionHistory::ForgetPastStates() {
   if (!_past)
      return;
   _past->ring.clear();
   _past->oldest = 0;
}

const VersionHistory::VersionPair* VersionHistory::GetBaseVersionPair(long long baseVersion,
                                                                      long long newVersion,
                                                                      unsigned size) const {
   if (!IsEmpty() && GetLastFilterVersion() <= baseVersion)
      return &_latest;
   if (!_past)
      return nullptr;
   const std::vector<VersionPair>& ring = _past->ring;
   // The latest state counts as one of the `size` unless this computation wrote it. With size 2,
   // states at 3, 5 and 8 and the new version 9, base 5 finds the state of 5 before 9 is recorded
   // and after, and base 4 finds none either time.
   const std::size_t depth =
      std::min<std::size_t>(ring.size(), GetLastFilterVersion() == newVersion ? size : size - 1);
   for (std::size_t age = 1; age <= depth; age++) {
      const VersionPair& pair = ring[(_past->oldest + ring.size() - age) % ring.size()];
      if (static_cast<long long>(pair.filterVersion) <= baseVersion)
         return &pair;
   }
   return nullptr;
}

bool VersionHistory::MayHaveBeenInViewAt(long long filterVersion) const {
   return _past && _past->firstVersion <= filterVersion && filterVersion <= _past->lastVersionInView;
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
