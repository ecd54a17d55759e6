#include "operationId.h"

#include <atomic>

#include <lumarin/log.h>

#include <tavor/Primitive.h>
#include <tavor/server.h>

namespace Tavor {
namespace {

// It stands in every line, and a client chooses it.
const std::size_t LONGEST_ID = 64;

// Threads take their numbers in blocks, so that calls don't meet at one counter.
unsigned long long TakeNumber() {
   const unsigned BLOCK = 100;
   static std::atomic<unsigned long long> taken(0);
   static thread_local unsigned long long last = 0;
   if (last % BLOCK == 0)
      last = taken.fetch_add(BLOCK, std::memory_order_relaxed);
   return ++last;
}

}  // namespace

std::string MakeOperationId(RequestContext* context) {
   Lumarin::Ref<Any> given;
   if (context != nullptr)
      context->LookupObject("operationID", given);
   const auto* text = dynamic_cast<Primitive<std::string>*>(given.Get());
   if (text != nullptr && !text->GetValue().empty())
      return text->GetValue().substr(0, LONGEST_ID);
   return std::to_string(TakeNumber());
}

OperationIdScope::OperationIdScope(const std::string& id)
   : _previous(Lumarin::Service::SetLogContext(Activation::OP_ID, id)) {}

OperationIdScope::~OperationIdScope() {
   Lumarin::Service::SetLogContext(Activation::OP_ID, std::move(_previous));
}

}  // namespace Tavor
