// Equality of values: the field-wise algorithm, and the entry points that choose between the two.

#include <tavor/diff.h>

#include <atomic>

#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/array.h>
#include <tavor/printValue.h>
#include <tavor/typeInfo.h>
#include "diffInternal.h"
#include "differ.h"

namespace Tavor {
namespace {

std::atomic<bool> sWalksTypes(true);
std::atomic<bool> sValidatesResults(false);

// Reading an array field puts an empty array there, which must change no answer.
bool IsUnset(Any* value, unsigned flags) {
   return value == nullptr || ((flags & F_ARRAY) && Lumarin::NarrowToType<Collection>(value)->IsEmpty());
}

bool AreEqualAnysPartial(const Any* a, const Any* b, bool partial) {
   Any* first = const_cast<Any*>(a);
   Any* second = const_cast<Any*>(b);
   const DiffSwitches switches = GetDiffSwitches();
   if (switches.walksTypes)
      return Differ(partial).DiffAnyObjects(first, second, false);
   bool isEqual = AreEqualAnysInt(first, second, 0, partial);
   if (switches.validatesResults) {
      bool isEqualByWalk = Differ(partial, false).DiffAnyObjects(first, second, false);
      if (isEqualByWalk != isEqual)
         LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Lumarin::Service::Logger::Error,
                     "DiffAnys returns different results: was %1, now %2\noldObj: \n%3\nnewObj: \n%4",
                     isEqualByWalk, isEqual, PrintValue(a), PrintValue(b));
   }
   return isEqual;
}

}  // namespace

DiffSwitches GetDiffSwitches() {
   return {sWalksTypes, sValidatesResults};
}

void SetUseDiffVisitor(bool use) {
   sWalksTypes = use;
}

bool SetValidateDiffResults(bool validate) {
   return sValidatesResults.exchange(validate);
}

bool AreEqualAnys(const Any* a, const Any* b) {
   return AreEqualAnysPartial(a, b, false);
}

bool IsAnyUpdated(const Any* oldValue, const Any* newValue) {
   return !AreEqualAnysPartial(oldValue, newValue, true);
}

bool AreEqualAnysInt(Any* a, Any* b, unsigned flags, bool partial) {
   if (a == b)
      return true;
   if (partial && (flags & F_OPTIONAL) && IsUnset(b, flags))
      return true;
   if (a == nullptr || b == nullptr)
      return IsUnset(a != nullptr ? a : b, flags);
   if (a->_GetType() != b->_GetType())
      return false;
   if ((flags & F_ARRAY) || a->_GetType()->GetKind() == Type::KIND_ARRAY) {
      const DataArrayBase* oldArray = Lumarin::NarrowOrNull<DataArrayBase>(a);
      const DataArrayBase* newArray = Lumarin::NarrowOrNull<DataArrayBase>(b);
      LUMARIN_ASSERT(oldArray == nullptr || newArray != nullptr, "newArray", "lib/tavor/values/equality");
      LUMARIN_ASSERT(oldArray != nullptr || newArray == nullptr, "!newArray", "lib/tavor/values/equality");
      return oldArray != nullptr ? AreEqualArraysInt(oldArray, newArray, flags, partial)
                                 : a->_IsEqual(b, partial);
   }
   if (flags & F_LINK)
      return Differ::GetKey(a) == Differ::GetKey(b);
   return a->_IsEqual(b, partial);
}

bool AreEqualArraysInt(const DataArrayBase* a, const DataArrayBase* b, unsigned flags, bool partial) {
   int length = a == nullptr ? 0 : a->GetLength();
   if (length != (b == nullptr ? 0 : b->GetLength()))
      return false;
   for (int i = 0; i < length; i++)
      if (!AreEqualAnysInt(a->GetAt(i), b->GetAt(i), flags & ~F_ARRAY, partial))
         return false;
   return true;
}

bool DataArrayBase::_IsEqual(Any* other, bool partial) const {
   return AreEqualArraysInt(this, dynamic_cast<const DataArrayBase*>(other), 0, partial);
}

}  // namespace Tavor
