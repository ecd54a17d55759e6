#pragma once

// Reading the properties of many objects once: in one piece, or page by page.
//
// Between two pages a retrieval is kept under a token of its collector. Nobody has to log in for that, or to
// come back, so all that the process keeps share one ceiling. Beyond it the longest unused go, and their
// tokens are unknown from then on.
//
// Any thread may call, within the client's activation and with no lock held. A call takes its retrieval out
// of the table while it reads, so no two work on the same.

#include <list>
#include <string>

#include <boost/unordered_map.hpp>

#include "lookup.h"
#include "tavor/watch/graph/contentsRetriever.h"

namespace Tavor {
namespace PropertyCollectorInt {

typedef Core::PropertyCollector::ObjectContent ObjectContent;
typedef Core::PropertyCollector::RetrieveOptions RetrieveOptions;
typedef Core::PropertyCollector::RetrieveResult RetrieveResult;

// Everything at once. A null server is the process-wide one.
void RetrieveAll(AdapterServer* server, DataArray<FilterSpec>* specSet,
                 Lumarin::Ref<DataArray<ObjectContent>>& out);

// The unfinished retrievals of one collector.
class Retrievals {
public:
   Retrievals() = default;
   Retrievals(const Retrievals&) = delete;
   ~Retrievals() { Close(); }

   // `out` stays as it is when no object matches.
   void Begin(AdapterServer* server, DataArray<FilterSpec>* specSet, RetrieveOptions* options,
              Lumarin::Ref<RetrieveResult>& out);
   // Both use the token up, and throw the fault `InvalidArgument` for an unknown one.
   void Continue(const std::string& token, Lumarin::Ref<RetrieveResult>& out);
   void Cancel(const std::string& token);

   // Drops them all, and keeps none from now on.
   void Close();

private:
   struct Retrieval {
      Lumarin::Ref<PropertyProviderGraph::ContentsRetriever> retriever;
      std::size_t ownWeight;  // of its specs and of itself
   };
   struct Kept;
   struct Shelf;
   typedef std::list<Kept> KeptList;

   void GetNextRetrieveResult(const Retrieval& retrieval, Lumarin::Ref<RetrieveResult>& out);
   std::string StoreContentsRetriever(const Retrieval& retrieval);
   Retrieval ClaimContentsRetriever(const std::string& token);

   // Guarded by the shelf's lock.
   boost::unordered_map<std::string, KeptList::iterator> _contentsRetrievers;  // by token
   unsigned long long _nextToken = 0;
   bool _isClosed = false;
};

}  // namespace PropertyCollectorInt
}  // namespace Tavor
