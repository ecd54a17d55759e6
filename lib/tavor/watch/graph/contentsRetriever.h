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

   // How many nodes its graph holds: the measure of the memory that it takes between two pages.
   std::size_t GetNodeCount() const;

private:
   class RetrievedObject final : public NodeHelper {
   public:
      RetrievedObject(ContentsRetriever& retriever, MoRef* object, const NodeType& nodeType)
         : _retriever(retriever), _object(object), _nodeType(nodeType) {}

      void Update(bool inView, UpdateReceiver* receiver) override;
      void LockUpdateStatus() override;
      // In a single pass no edge is ever lost.
      void ForgetEdges() override {}
      void Release() override {}

   private:
      ContentsRetriever& _retriever;
      MoRef* const _object;  // held by its node
      const NodeType& _nodeType;
      bool _inView = false;
      Lumarin::Ref<ObjectContent> _content;  // read, and not yet handed over
   };

   NodeHelper* MakeNodeHelper(MoRef* object, const NodeType& nodeType, bool isRoot) override;
   void AppendContent(ObjectContent* content);

   const Lumarin::Ref<AdapterServer> _adapterServer;
   const Lumarin::Ref<Rules> _rules;
   const int _maxObjects;  // -1 for no limit
   std::deque<RetrievedObject> _objects;
   std::unique_ptr<Graph> _graph;                                // from the first page on
   Lumarin::Ref<DataArray<ObjectContent>> _page;                 // while it is filled
   std::deque<Lumarin::Ref<ObjectContent>> _overflowedContents;  // the next page begins with them
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
