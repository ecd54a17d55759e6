/*
 * Takes a graph through a single pass and gathers the contents of the objects in view into pages.
 * `GetContents` drives the graph step by step. The graph gets a helper from `MakeNodeHelper` for
 * each object that it finds, and calls the helper's `Update`, which reads the object, hands its
 * references back to the graph and appends its content. Content that finds the page full waits in
 * `_next`, and that ends the loop.
 */
#include "contentsRetriever.h"

#include <utility>

#include <tavor/size.h>
#include "entries.h"
#include "tavor/server/directServer.h"

using Lumarin::Ref;

namespace Tavor {
namespace PropertyProviderGraph {

// An object that is not in view, or not yet, is read for its edges alone.
void ContentsRetriever::RetrievedObject::Update(bool inView, UpdateReceiver* receiver) {
   const PropertySet& properties = inView ? _nodeType.GetPropertySet() : _nodeType.GetEdgeSet();
   if (!inView && properties.empty())
      return;
   Ref<ObjectContent> content;
   try {
      if (const Ref<PropertyProvider> provider = FindPropertyProvider(_retriever._adapterServer, _object))
         provider->_RetrieveContents(properties, content);
   } catch (const Lumarin::Exception&) {
      return;
   }
   if (!content)
      return;
   // Stands outside the `try`, so that a limit that the graph enforces ends the call and doesn't
   // pass for an unreadable object. It also comes before the pruning, which takes out entries that
   // lead to other objects.
   if (receiver)
      FollowEdges(content->GetPropSet(), _nodeType, false, *receiver);
   if (!inView)
      return;
   if (_nodeType.Has(NodeType::F_EDGE_ONLY_PATHS))
      content = new ObjectContent(content->GetObj(), PruneEdgeOnly(content->GetPropSet(), _nodeType, false),
                                  PruneEdgeOnly(content->GetMissingSet(), _nodeType, false));
   _retriever.AppendContent(content);
}

ContentsRetriever::ContentsRetriever(AdapterServer* server, Rules* rules, int maxObjects)
   : _adapterServer(server), _rules(rules), _maxObjects(maxObjects > 0 ? maxObjects : -1) {}

ContentsRetriever::~ContentsRetriever() = default;

bool ContentsRetriever::GetContents(Ref<DataArray<ObjectContent>>& page) {
   if (!_graph)
      _graph.reset(new Graph(_adapterServer, _rules, *this));
   _page = new DataArray<ObjectContent>;
   if (_next)
      _page->Append(std::exchange(_next, nullptr));
   // With `maxObjects` 2 the third content goes to `_next`: this page ends with two, and the next
   // one starts with the third.
   for (bool goesOn = true; goesOn && !_next;) {
      goesOn = _graph->DoNextUpdate();
      Count(*_graph);
   }
   page = std::move(_page);
   return !_next;
}

std::size_t ContentsRetriever::GetWeight() const {
   return _rules->GetWeight() + (_graph ? _graph->GetWeight() : 0) + EstimateAnySize(_next, false);
}

// One step may find very many objects, so these count one by one.
NodeHelper* ContentsRetriever::MakeNodeHelper(const Graph& graph, MoRef* object, const NodeType& nodeType,
                                              bool) {
   // The graph makes the helpers of its roots while it is being constructed, when `_graph` is
   // still null, so it must come as an argument.
   Count(graph);
   // The graph keeps references to the helpers. A deque leaves them valid when it grows at its
   // end; a vector would not.
   return &_objects.emplace_back(*this, object, nodeType);
}

void ContentsRetriever::Count(const Graph& graph) {
   // Adds only the growth since the last count: after 1000, a weight of 1500 adds 500.
   _pageSize.Add(graph.GetWeight() - std::exchange(_countedWeight, graph.GetWeight()));
}

void ContentsRetriever::AppendContent(ObjectContent* content) {
   _pageSize.Add(content, content->GetPropSet());
   if (_page->GetLength() == _maxObjects)
      _next = content;
   else
      _page->Append(content);
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
