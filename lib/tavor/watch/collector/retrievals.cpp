#include "retrievals.h"

#include <mutex>

#include <lumarin/lasting.h>

#include <tavor/generatedManaged.h>
#include <tavor/size.h>
#include <tavor/version.h>

#include "config.h"
#include "diagnostics.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

using PropertyProviderGraph::ContentsRetriever;
using PropertyProviderGraph::Rules;

// In bytes, like all weights.
const std::size_t MOST_WEIGHT = 100000000;
// Rules and the retriever itself count too, or a crowd of retrievals with two objects each, or with huge
// specs, would weigh nothing.
const std::size_t RETRIEVER_WEIGHT = 1600;

Lumarin::Ref<Rules> Compile(AdapterServer* server, DataArray<FilterSpec>* specSet) {
   if (specSet == nullptr)
      ThrowInvalidArgument("specSet");
   for (int i = specSet->GetLength() - 1; i >= 0; i--)
      if (specSet->GetAt(i) != nullptr)  // else the rules refuse it
         ValidateRootsIfNeeded(server, specSet->GetAt(i));
   return new Rules(GetCaller()->_version, specSet, false);
}

// Clients of these versions were written when `skip` had no effect here.
bool IsLegacyCaller(Version* caller) {
   Version* last = FindVersion("kuv25", "4.0");
   return caller != nullptr && last != nullptr && last->IsCompatible(caller);
}

int GetPageSize(RetrieveOptions* options) {
   if (options == nullptr || !options->GetMaxObjects().IsSet())
      return LimitObjects(UNLIMITED);
   if (options->GetMaxObjects().Get() <= 0)
      ThrowInvalidArgument("options.maxObjects");
   return LimitObjects(options->GetMaxObjects().Get());
}

}  // namespace

struct Retrievals::Kept {
   Retrievals* owner;
   std::string token;
   Retrieval retrieval;
   std::size_t weight;
};

// All that the process keeps. Each is in its owner's table for exactly as long as it is here.
struct Retrievals::Shelf {
   // Moves it to a list that is released after the lock.
   void TakeNoLock(KeptList::iterator taken, KeptList& out) {
      taken->owner->_contentsRetrievers.erase(taken->token);
      weight -= taken->weight;
      out.splice(out.end(), kept, taken);
   }

   std::mutex lock;
   KeptList kept;  // the longest unused first
   std::size_t weight = 0;
};

void RetrieveAll(AdapterServer* givenServer, DataArray<FilterSpec>* specSet,
                 Lumarin::Ref<DataArray<ObjectContent>>& out) {
   const Lumarin::Ref<AdapterServer> server = GetServer(givenServer);
   Lumarin::Ref<Rules> rules = Compile(server, specSet);
   if (Version* version = GetCaller()->_version; rules->IsAllSkipped() && IsLegacyCaller(version)) {
      LUMARIN_LOG(GetPropCollectorLogger(), Logger::Warning,
                  "Ignoring skip rules for broken legacy RetrieveContents call.");
      rules = new Rules(version, specSet, true);
   }
   const Lumarin::Ref<ContentsRetriever> retriever(new ContentsRetriever(server, rules, UNLIMITED));
   retriever->GetContents(out);
}

void Retrievals::Begin(AdapterServer* givenServer, DataArray<FilterSpec>* specSet, RetrieveOptions* options,
                       Lumarin::Ref<RetrieveResult>& out) {
   const int pageSize = GetPageSize(options);
   const Lumarin::Ref<AdapterServer> server = GetServer(givenServer);
   const Lumarin::Ref<Rules> rules = Compile(server, specSet);
   GetNextRetrieveResult(
      {new ContentsRetriever(server, rules, pageSize), RETRIEVER_WEIGHT + EstimateAnySize(specSet, false)},
      out);
}

void Retrievals::Continue(const std::string& token, Lumarin::Ref<RetrieveResult>& out) {
   GetCaller();  // before the token is used up
   GetNextRetrieveResult(ClaimContentsRetriever(token), out);
}

void Retrievals::Cancel(const std::string& token) {
   ClaimContentsRetriever(token);
}

void Retrievals::Close() {
   KeptList dropped;
   auto& shelf = Lumarin::GetLasting<Shelf>();
   const std::lock_guard<std::mutex> lock(shelf.lock);
   _isClosed = true;
   while (!_contentsRetrievers.empty())
      shelf.TakeNoLock(_contentsRetrievers.begin()->second, dropped);
}

void Retrievals::GetNextRetrieveResult(const Retrieval& retrieval, Lumarin::Ref<RetrieveResult>& out) {
   Lumarin::Ref<DataArray<ObjectContent>> page;
   const bool isLast = retrieval.retriever->GetContents(page);
   if (page->IsEmpty())
      return;
   const Lumarin::Ref<RetrieveResult> result(new RetrieveResult());
   result->SetObjects(page);
   if (!isLast)
      result->SetToken(StoreContentsRetriever(retrieval));
   out = result;
}

// The newest stays whatever it weighs: else nobody could read a larger inventory at all.
std::string Retrievals::StoreContentsRetriever(const Retrieval& retrieval) {
   const std::size_t weight = retrieval.ownWeight + retrieval.retriever->GetWeight();
   KeptList dropped;
   auto& shelf = Lumarin::GetLasting<Shelf>();
   const std::lock_guard<std::mutex> lock(shelf.lock);
   const std::string token = std::to_string(_nextToken++);
   if (_isClosed)
      return token;
   while (!shelf.kept.empty() && shelf.weight + weight > MOST_WEIGHT)
      shelf.TakeNoLock(shelf.kept.begin(), dropped);
   KeptList added = {{this, token, retrieval, weight}};  // goes again if there is no memory for the next
   _contentsRetrievers[token] = added.begin();
   shelf.kept.splice(shelf.kept.end(), added);
   shelf.weight += weight;
   return token;
}

Retrievals::Retrieval Retrievals::ClaimContentsRetriever(const std::string& token) {
   KeptList claimed;
   auto& shelf = Lumarin::GetLasting<Shelf>();
   const std::lock_guard<std::mutex> lock(shelf.lock);
   const auto found = _contentsRetrievers.find(token);
   if (found == _contentsRetrievers.end())
      ThrowInvalidArgument("token");
   shelf.TakeNoLock(found->second, claimed);
   return claimed.front().retrieval;
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
