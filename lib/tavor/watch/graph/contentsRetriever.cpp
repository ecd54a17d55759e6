#include "contentsRetriever.h"

#include <utility>

#include "entries.h"

using Lumarin::Ref;

namespace Tavor {
namespace PropertyProviderGraph {

void ContentsRetriever::RetrievedObject::Update(bool inView, UpdateReceiver* receiver) {
   _inView = inView;
   if (!receiver)
      return;
   try {
      Ref<PropertyProvider> provider;
      _retriever._adapterServer->GetPropertyProvider(_object, provider);
      if (provider)
         provider->_RetrieveContents(_nodeType.GetPropertySet(), _content);
   } catch (const Lumarin::Exception&) {
      _content = nullptr;
   }
   if (_content)
      FollowEdges(_content->GetPropSet(), _nodeType, false, *receiver);
}

void ContentsRetriever::RetrievedObject::LockUpdateStatus() {
   Ref<ObjectContent> content = std::move(_content);
   if (!content || !_inView)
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
      _graph.reset(new Graph(_rules, *this));
   _page = new DataArray<ObjectContent>;
   for (; !_overflowedContents.empty() && _page->GetLength() != _maxObjects; _overflowedContents.pop_front())
      _page->Append(_overflowedContents.front());
   // One content beyond the page shows that it is not the last.
   while (_overflowedContents.empty() && _graph->DoNextUpdate()) {
   }
   page = std::move(_page);
   return _overflowedContents.empty();
}

std::size_t ContentsRetriever::GetNodeCount() const {
   return _graph ? _graph->GetNodeCount() : 0;
}

NodeHelper* ContentsRetriever::MakeNodeHelper(MoRef* object, const NodeType& nodeType, bool) {
   return &_objects.emplace_back(*this, object, nodeType);
}

void ContentsRetriever::AppendContent(ObjectContent* content) {
   if (_page->GetLength() == _maxObjects)
      _overflowedContents.push_back(content);
   else
      _page->Append(content);
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
