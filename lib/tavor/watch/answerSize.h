#pragma once

#include <utility>

#include <qadel/core/faults.h>
#include <qadel/core/propertyCollector.h>
#include <tavor/server.h>

namespace Tavor {

// Counts the memory that a collector takes while it makes the answer to the current call. Values don't count:
// mostly they are the watched objects' own. Nor does what a host's own method reads through a collector: that
// may be for something else, and go on after the caller has gone.
class AnswerSize {
public:
   // Counts a new part of the answer, and what it tells of one object. Throws the fault `RequestCanceled`
   // when the caller has gone.
   template<class Part, class Property>
   void Add(const Part* part, const DataArray<Property>* properties) {
      const auto* missing = part->GetMissingSet();
      Add(sizeof(Part) + PER_BLOCK + Estimate(properties) + Estimate(missing) +
          missing->GetLength() * sizeof(MethodFault));
   }

   // Counts what it takes to find these objects.
   void Add(long long size) {
      _uncounted += size;
      if (_uncounted < LARGE)
         return;
      const long long bytes = std::exchange(_uncounted, 0);
      const Activation* call = GetCurrentActivation();
      if (call->_method != nullptr && call->_method->GetMoType() == GetMoType<Core::PropertyCollector>() &&
          !call->_response->AddHeldBytes(bytes))
         throw Fault::RequestCanceled::Exception(new Fault::RequestCanceled());
   }

private:
   static const long long LARGE = 64 << 10;
   static const int PER_BLOCK = 2 * sizeof(void*);  // a reference, and what the allocator adds

   template<class Item>
   static std::size_t Estimate(const DataArray<Item>* items) {
      return sizeof(*items) + PER_BLOCK + items->GetLength() * (sizeof(Item) + PER_BLOCK);
   }

   long long _uncounted = 0;
};

}  // namespace Tavor
