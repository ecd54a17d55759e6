#pragma once

#include <utility>

#include <qadel/core/faults.h>
#include <tavor/server.h>

namespace Tavor {

// What the current call makes for its answer counts while it is made. Values don't: mostly they are the
// watched objects' own.
class AnswerSize {
public:
   // For a new part with so many properties. Throws the fault `RequestCanceled` when the caller has gone.
   template<class Part, class Property>
   void Add(DataArray<Property>* properties) {
      const std::size_t perBlock = 2 * sizeof(void*);  // its reference, and what the allocator adds
      _uncounted += sizeof(Part) + sizeof(*properties) + 2 * perBlock +
                    properties->GetLength() * (sizeof(Property) + perBlock);
      ActivationResponse* response = GetCurrentActivation()->_response;
      if (_uncounted >= LARGE && response != nullptr && !response->AddHeldBytes(std::exchange(_uncounted, 0)))
         throw Fault::RequestCanceled::Exception(new Fault::RequestCanceled());
   }

private:
   static const long long LARGE = 64 << 10;

   long long _uncounted = 0;
};

}  // namespace Tavor
