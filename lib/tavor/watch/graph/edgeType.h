#pragma once

// A compiled traversal: from objects of one type to those that one of their properties refers to.
//
// An edge type is activated on an object, by a root for itself or by another edge type for the objects which
// that one reaches. Once the rules are built, it never changes.

#include <memory>
#include <set>
#include <vector>

#include <tavor/moRef.h>
#include <tavor/propertyPath.h>

namespace Tavor {
namespace PropertyProviderGraph {

class NodeType;

class EdgeType {
public:
   typedef std::vector<std::unique_ptr<EdgeType>> List;

   EdgeType(NodeType& nodeType, const PropertyPath& path, bool skip);

   NodeType& GetNodeType() const { return _nodeType; }
   const PropertyPath& GetPath() const { return _path; }
   // The objects that it reaches don't come into view by that.
   bool IsSkipped() const { return _skip; }
   // Its activation cannot come back to it.
   bool IsAcyclic() const { return _acyclic; }
   bool IsActivatedByRoot(const MoRef* root) const { return _activatingRoots.count(root) != 0; }
   // Itself included, if it activates itself. In the order of their addresses.
   const std::vector<EdgeType*>& GetActivators() const { return _activators; }
   bool IsActivatedBy(const EdgeType* other) const;

   // While the rules are built:
   void AddActivator(EdgeType* activator);
   // Nothing for a root of another type than the one that the traversal starts from. Each root is always
   // given by the same reference.
   void AddActivatingMoRefIfApplicable(MoRef* root);
   // The last step. Of edge types that behave alike one is left, and each knows whether it is acyclic. The
   // time follows their number and that of their activations.
   static void Complete(List& edgeTypes);

private:
   struct Order;

   static void FindActivators(const List& edgeTypes);
   static void RemoveDuplicateEdgeTypes(List& edgeTypes);
   static void FindCycleCausingEdgeTypes(const List& edgeTypes);
   static void CompleteActivators(const List& edgeTypes);
   void ResolveActivatees();

   NodeType& _nodeType;
   const PropertyPath _path;
   const bool _skip;
   bool _acyclic = true;
   bool _selfActivating = false;
   std::set<const MoRef*> _activatingRoots;  // held by the rules
   // Inverse to each other, and without this one itself until the last step. Both end up in the order of
   // their addresses.
   std::vector<EdgeType*> _activators;
   std::vector<EdgeType*> _activatees;
   EdgeType* _resolved = this;  // the one that stands for all that behave like it
   std::size_t _pending = 0;    // neighbours that a walk has yet to pass before it comes here
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
