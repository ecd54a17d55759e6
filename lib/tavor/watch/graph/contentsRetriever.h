#pragma once

// Reads the objects that rules reach, once and page by page. It reads no more of them than a page needs.
//
// An object that is not there, or whose provider throws one of the platform's exceptions, is left out.
//
// The retriever takes no lock: one thread calls it at a time, with the client's activation current and no
// lock held. After an exception it is good for nothing but to be destroyed.

#include <cstddef>
#include <deque>
#include <memory>

#include <tavor/propertyProvider.h>
#include <tavor/server.h>

#include "graph.h"
#include "rules.h"
#include "tavor/watch/answerSize.h"

namespace Tavor {
namespace PropertyProviderGraph {

// Exported for tests and benchmarks; no host sees this header.
class TAVOR_PUBLIC ContentsRetriever : public Lumarin::ObjectImpl, private NodeHelperFactory {
public:
   typedef Core::PropertyCollector::ObjectContent ObjectContent;

   // Holds both. A page has `maxObjects` contents; 0 or less is no limit.
   ContentsRetriever(AdapterServer* server, Rules* rules, int maxObjects);
   ~ContentsRetriever() override;

   // Makes the next page; true when it is the last. Every other page is full, so only the last may be empty.
   bool GetContents(Lumarin::Ref<DataArray<ObjectContent>>& page);

   // The memory that it takes between two pages, by estimate and without the specs.
   std::size_t GetWeight() const;

private:
   class RetrievedObject final : public NodeHelper {
   public:
      RetrievedObject(ContentsRetriever& retriever, MoRef* object, const NodeType& nodeType)
         : _retriever(retriever), _object(object), _nodeType(nodeType) {}

      void Update(bool inView, UpdateReceiver* receiver) override;
      // In a single pass no edge is ever lost. So an object that comes into view stays there, and is told at
      // once.
      void LockUpdateStatus() override {}
      void ForgetEdges() override {}
      void Release() override {}

   private:
      ContentsRetriever& _retriever;
      MoRef* const _object;  // held by its node
      const NodeType& _nodeType;
   };

   NodeHelper* MakeNodeHelper(const Graph& graph, MoRef* object, const NodeType& nodeType,
                              bool isRoot) override;
   void Count(const Graph& graph);
   void AppendContent(ObjectContent* content);

   const Lumarin::Ref<AdapterServer> _adapterServer;
   const Lumarin::Ref<Rules> _rules;
   const int _maxObjects;  // -1 for no limit
   std::deque<RetrievedObject> _objects;
   std::unique_ptr<Graph> _graph;                 // from the first page on
   Lumarin::Ref<DataArray<ObjectContent>> _page;  // while it is filled
   AnswerSize _pageSize;
   long long _countedWeight = 0;  // of the graph
   // The first of the next page, which shows that there is one. No step of the graph gives more.
   Lumarin::Ref<ObjectContent> _next;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
