#pragma once

// Filter specs, compiled for one API version, so that a graph can follow them without looking at the specs
// again: which objects are the roots, what is reported of each type (nodeType.h), and which ways lead on from
// it (edgeType.h). The time that this takes follows the size of the specs.
//
// Rules take no lock, and they grow while a graph runs: one thread and one graph use them at a time.

#include <map>
#include <string>
#include <vector>

#include <lumarin/object.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/array.h>
#include <tavor/version.h>

#include "edgeType.h"
#include "nodeType.h"

namespace Tavor {
namespace PropertyProviderGraph {

// Exported for tests and benchmarks; no host sees this header.
class TAVOR_PUBLIC Rules : public Lumarin::ObjectImpl {
public:
   typedef Core::PropertyCollector::FilterSpec FilterSpec;

   // A null version sees everything. With `ignoreSkip`, nothing counts as skipped.
   //
   // Specs that make no sense throw the fault `InvalidArgument` (names of traversals), `InvalidType` (no type
   // of managed objects) or `InvalidProperty` (paths); an unknown type throws `TypeMismatchException`.
   Rules(Version* version, DataArray<FilterSpec>* specs, bool ignoreSkip);
   ~Rules() override;

   Version* GetVersion() const { return _version; }
   // Whether every root and every traversal is skipped, so that nothing is ever reported.
   bool IsAllSkipped() const { return _allSkipped; }
   std::size_t GetEdgeTypeCount() const { return _edgeTypes.size(); }

   // Calls `visit(root, isReported)` once for each, in the order of their ids.
   template<class Visit>
   void VisitRoots(const Visit& visit) const {
      for (const auto& [id, root] : _roots)
         visit(root.object.Get(), root.isReported);
   }

   // Also for a type that the specs don't name: it inherits from its bases. It lives as long as the rules.
   const NodeType& GetOrCreateNodeType(ManagedObjectType* type);

   // The memory that they take beside the texts of the specs, by estimate.
   std::size_t GetWeight() const;

private:
   typedef Core::PropertyCollector::ObjectSpec ObjectSpec;
   typedef Core::PropertyCollector::PropertySpec PropertySpec;
   typedef Core::PropertyCollector::SelectionSpec SelectionSpec;
   typedef Core::PropertyCollector::TraversalSpec TraversalSpec;

   struct Root {
      Lumarin::Ref<MoRef> object;
      bool isReported;
   };

   NodeType& GetUnresolvedNodeType(ManagedObjectType* type);
   NodeType& GetUnresolvedNodeType(const TypeName& name);
   bool NoteSkip(const Lumarin::Optional<bool>& skip);
   void AddPropertySpec(const PropertySpec& spec);
   void AddObjectSpecs(const DataArray<ObjectSpec>& specs);
   MoRef* AddRoot(const ObjectSpec& spec);
   std::vector<EdgeType*> CreateEdgeTypes(DataArray<SelectionSpec>* selectSet);
   EdgeType* CreateEdgeType(const TraversalSpec& spec);

   const Lumarin::Ref<Version> _version;
   const bool _ignoreSkip;
   bool _allSkipped = true;
   std::map<std::string, Root> _roots;  // by id
   PropertySets _propertySets;
   std::map<ManagedObjectType*, NodeType> _nodeTypes;  // each is resolved when a graph first meets it
   EdgeType::List _edgeTypes;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
