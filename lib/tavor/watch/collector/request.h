#pragma once

// A get-updates request, in short `GUReq`: a call that asks for updates, from its arrival until it is
// answered.
//
// A request is pending until it is done, and then it is answered once. While it is pending it belongs to its
// collector: it changes under `_fastLock`, or by the cycle that computes. Once it is done it belongs to
// whoever answers it, and a late time-out may look at `_done` and at nothing else.

#include <string>

#include <lumarin/thread.h>

#include <tavor/propertyCollector.h>

#include "diagnostics.h"

namespace Tavor {
namespace PropertyCollectorInt {

typedef Core::PropertyCollector::UpdateSet UpdateSet;

// The version of an update set. As a text it is "" before the first set, "N" for a complete one, and "N_M"
// for the M-th that was cut short, in a sequence that began at N.
struct UpdateVersion {
   // Throws the fault `InvalidCollectorVersion` for any other text.
   static UpdateVersion Parse(const Lumarin::Optional<std::string>& text);
   std::string ToString() const;
   bool IsTruncated() const { return truncated > 0; }
   bool operator==(const UpdateVersion& other) const {
      return base == other.base && truncated == other.truncated;
   }

   long long base = 0;
   long long truncated = -1;
};

[[noreturn]] void ThrowInvalidCollectorVersion();

class GUReq : public Lumarin::ObjectImpl {
public:
   GUReq(Activation* activation, const UpdateVersion& from, bool wait, int maxUpdates);

   // The request is done, and this is its answer.
   void Fail(MethodFault* fault);
   // The request is done, and there is no memory to say why. Its caller hears that no answer will come.
   void Drop();

   // Gives the caller the fault or the result, and lets go of all that the request holds. Returns how many
   // filters had updates in it. No lock is held; what goes wrong is logged.
   int Answer(PublishedAccumulator* setDoneMeter);

   std::string ToString() const override;

   Lumarin::Ref<Activation> _activation;
   const bool _rootForced;  // as when the call arrived: its thread may change the activation's flag later
   const std::string _opId;
   UpdateVersion _from;    // what the client has
   const int _maxUpdates;  // for each filter, or UNLIMITED
   bool _wait;             // until there is news; the time-out clears it
   bool _firstTime = true;
   long long _lastVersion = 0;  // the collector's, when the request was last computed
   bool _done = false;
   Lumarin::Ref<MethodFault> _fault;
   Lumarin::Ref<UpdateSet> _result;  // null when there is no news
   Lumarin::Ref<Lumarin::System::ScheduledItem> _timer;
};

}  // namespace PropertyCollectorInt
}  // namespace Tavor
