#pragma once

// Reads the objects that rules reach, once and page by page. It reads no more of them than a page needs.
//
// An object that is not there, or whose provider throws one of the platform's exceptions, is left out.
//
// The retriever takes no lock: one thread calls it at a time, with the client's activation current and no
// lock held. After an exception it is good for nothing but to be destroyed.

#include <cstddef>

#include <tavor/propertyProvider.h>
#include <tavor/server.h>

#include "rules.h"

// Exported for tests and benchmarks; no host sees this header.
namespace TAVOR_PUBLIC Tavor {
namespace PropertyProviderGraph {

class ContentsRetriever : public Lumarin::ObjectImpl {
public:
   typedef Core::PropertyCollector::ObjectContent ObjectContent;

   // Holds both. A page has `maxObjects` contents; 0 or less is no limit.
   ContentsRetriever(AdapterServer* server, Rules* rules, int maxObjects);
   ~ContentsRetriever() override;

   // Makes the next page; true when it is the last. Every other page is full, so only the last may be empty.
   bool GetContents(Lumarin::Ref<DataArray<ObjectContent>>& page);

   // How many nodes its graph holds: the measure of the memory that it takes between two pages.
   std::size_t GetNodeCount() const;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
