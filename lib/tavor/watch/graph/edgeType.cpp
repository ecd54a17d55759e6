#include "edgeType.h"

#include <algorithm>
#include <functional>
#include <string>
#include <tuple>

#include "nodeType.h"

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

// Visits edge types, each after all that stand `before` it. Those on a cycle, or behind one, never get their
// turn.
template<class Neighbours, class Counter, class Visit>
void VisitInOrder(const EdgeType::List& edgeTypes, Neighbours before, Neighbours after, Counter pending,
                  const Visit& visit) {
   std::vector<EdgeType*> ready;
   for (const auto& edgeType : edgeTypes) {
      (*edgeType).*pending = ((*edgeType).*before).size();
      if ((*edgeType).*pending == 0)
         ready.push_back(edgeType.get());
   }
   for (std::size_t i = 0; i < ready.size(); i++) {
      visit(ready[i]);
      for (EdgeType* next : ready[i]->*after)
         if (--(next->*pending) == 0)
            ready.push_back(next);
   }
}

}  // namespace

// Two that behave alike are equal. Ordered, not hashed: the paths come from clients.
struct EdgeType::Order {
   bool operator()(const EdgeType* a, const EdgeType* b) const {
      const auto rank = [](const EdgeType& edgeType) {
         const std::string& path = edgeType._path;
         return std::make_tuple(&edgeType._nodeType, edgeType._skip, edgeType._selfActivating,
                                std::cref(path), std::cref(edgeType._activatees));
      };
      return rank(*a) < rank(*b);
   }
};

EdgeType::EdgeType(NodeType& nodeType, const PropertyPath& path, bool skip)
   : _nodeType(nodeType), _path(path), _skip(skip) {}

bool EdgeType::IsActivatedBy(const EdgeType* other) const {
   return std::binary_search(_activators.begin(), _activators.end(), other, std::less<>());
}

void EdgeType::AddActivator(EdgeType* activator) {
   if (activator == this)
      _selfActivating = true;
   else
      activator->_activatees.push_back(this);
}

void EdgeType::AddActivatingMoRefIfApplicable(MoRef* root) {
   if (root->GetMoType()->IsA(_nodeType.GetType()))
      _activatingRoots.insert(root);
}

void EdgeType::Complete(List& edgeTypes) {
   FindActivators(edgeTypes);
   RemoveDuplicateEdgeTypes(edgeTypes);
   FindActivators(edgeTypes);
   FindCycleCausingEdgeTypes(edgeTypes);
   CompleteActivators(edgeTypes);
}

void EdgeType::ResolveActivatees() {
   for (EdgeType*& activatee : _activatees)
      activatee = activatee->_resolved;
   std::sort(_activatees.begin(), _activatees.end(), std::less<>());
   _activatees.erase(std::unique(_activatees.begin(), _activatees.end()), _activatees.end());
}

void EdgeType::FindActivators(const List& edgeTypes) {
   for (const auto& edgeType : edgeTypes)
      edgeType->_activators.clear();
   for (const auto& edgeType : edgeTypes)
      for (EdgeType* activatee : edgeType->_activatees)
         activatee->_activators.push_back(edgeType.get());
}

// From the leaves up, since two are alike only if their activatees are. What leads to a cycle stays as it is.
void EdgeType::RemoveDuplicateEdgeTypes(List& edgeTypes) {
   std::set<EdgeType*, Order> distinct;
   VisitInOrder(edgeTypes, &EdgeType::_activatees, &EdgeType::_activators, &EdgeType::_pending,
                [&](EdgeType* edgeType) {
                   edgeType->ResolveActivatees();
                   edgeType->_resolved = *distinct.insert(edgeType).first;
                });
   for (const auto& edgeType : edgeTypes)
      if (edgeType->_resolved == edgeType.get())
         edgeType->ResolveActivatees();
      else
         edgeType->_resolved->_activatingRoots.merge(edgeType->_activatingRoots);
   const auto isDuplicate = [](const auto& edgeType) { return edgeType->_resolved != edgeType.get(); };
   edgeTypes.erase(std::remove_if(edgeTypes.begin(), edgeTypes.end(), isDuplicate), edgeTypes.end());
}

// What a walk from the top or one from the bottom reaches lies on no cycle. Neither reaches a way from one
// cycle to another; taking that for cyclic costs the graph a search, and nothing else.
void EdgeType::FindCycleCausingEdgeTypes(const List& edgeTypes) {
   for (const auto& edgeType : edgeTypes)
      edgeType->_acyclic = false;
   const auto acquit = [](EdgeType* edgeType) { edgeType->_acyclic = !edgeType->_selfActivating; };
   VisitInOrder(edgeTypes, &EdgeType::_activators, &EdgeType::_activatees, &EdgeType::_pending, acquit);
   VisitInOrder(edgeTypes, &EdgeType::_activatees, &EdgeType::_activators, &EdgeType::_pending, acquit);
}

void EdgeType::CompleteActivators(const List& edgeTypes) {
   for (const auto& edgeType : edgeTypes) {
      std::vector<EdgeType*>& activators = edgeType->_activators;
      if (edgeType->_selfActivating)
         activators.push_back(edgeType.get());
      std::sort(activators.begin(), activators.end(), std::less<>());
   }
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
