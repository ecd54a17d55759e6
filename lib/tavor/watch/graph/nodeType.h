#pragma once

// What the rules say of the objects of one managed type: which paths are reported, which are edges to other
// objects, and which edge types start there. A path that is an edge and not reported is "edge-only".
//
// Once it is resolved it never changes, so journals may keep a pointer to its top-level properties.
//
// A type inherits all that is asked of its bases, and clients may name many types. So the texts stay where
// they were asked, and each type has only pointers to them.

#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <boost/range/iterator_range_core.hpp>

#include <tavor/managedType.h>
#include <tavor/propertyProvider.h>

#include "edgeType.h"

namespace Tavor {
namespace PropertyProviderGraph {

class NodeType;

// The sets of paths with which objects are read, where these are not just whole properties. Each set has
// texts of its own, so it is made when it is wanted, and only few stay. Making one takes a tenth of the time
// of an object's first answer, but longer than a later answer.
class PropertySets {
public:
   // Good until the next call.
   const PropertySet& Get(const NodeType& nodeType, bool onlyEdges);
   std::size_t GetWeight() const { return _weight; }

private:
   std::map<std::pair<const NodeType*, bool>, PropertySet> _sets;
   std::size_t _weight = 0;
};

class NodeType {
public:
   enum Flag {
      F_REPORTED_PATHS = 0x1,
      F_EDGE_PATHS = 0x2,
      F_EDGE_ONLY_PATHS = 0x4,
      F_NESTED_PATHS = 0x8,    // some path lies below another
      F_REPORTED_TYPE = 0x10,  // a property spec names this type or a base of it
      F_ALL_PROPERTIES = 0x20,
      F_RESOLVED = 0x40,
      F_RELEVANT = 0x80,  // reported or with edges; objects of other types enter a graph only as roots
      F_OWN_PROPERTY_SPEC = 0x100,
      F_VARIED = 0x200,     // more may be asked of subtypes
      F_PART_PATHS = 0x400  // some path may lead into a property
   };

   // An edge type that reaches an object, and the place of one that it activates there, among `GetEdgeTypes`.
   typedef std::pair<const EdgeType*, unsigned> Activation;
   typedef boost::iterator_range<std::vector<Activation>::const_iterator> Activations;
   typedef std::pair<unsigned, unsigned> Places;  // the first, and the one after the last

   NodeType(ManagedObjectType* type, Version* version, PropertySets& propertySets)
      : _type(type), _version(version), _propertySets(propertySets) {}

   ManagedObjectType* GetType() const { return _type; }
   bool Has(Flag flag) const { return (_flags & flag) != 0; }
   // Whether all that is asked of objects of `type` stands here: of its own type, or of a subtype.
   bool SaysAllOf(ManagedObjectType* type) const {
      return type == _type || (!Has(F_VARIED) && type->IsA(_type));
   }
   // Reported paths and edges alike. Both sets are good until one of any type is asked for.
   const PropertySet& GetPropertySet() const {
      return Has(F_PART_PATHS) ? _propertySets.Get(*_firstAlike, false) : _properties;
   }
   const PropertySet& GetEdgeSet() const { return _propertySets.Get(*_firstAlike, true); }
   // The top-level ones that the paths begin with.
   const PropertySet& GetProperties() const { return _properties; }
   // Its own and those that it inherits, sorted by path, and at the same path by their addresses.
   const std::vector<const EdgeType*>& GetEdgeTypes() const { return _edgeTypes; }
   Activations GetActivationsBy(const EdgeType* edgeType) const;
   // The places of those that follow this path.
   Places GetEdgeTypesAt(const PropertyPath& path) const;
   // The same for the path of the one at this place, at once.
   Places GetEdgeTypesBeside(unsigned place) const;
   // What the paths and edge types that no real filter has may take at each object. A long path counts as
   // several.
   std::size_t GetExcess() const { return _excess; }
   // The memory that it takes beside the texts, by estimate.
   std::size_t GetWeight() const;

   bool IsReported(const PropertyPath& path) const;
   // An item of an array of references counts like the array.
   bool IsEdgeOnly(const PropertyPath& path) const;

   // While the rules are built:
   void SetIsVaried() { _flags |= F_VARIED; }
   void AddPropertySpec() { _flags |= F_REPORTED_TYPE | F_OWN_PROPERTY_SPEC; }
   // Throws the InvalidProperty fault for a path that doesn't fit the type or the version, for one that was
   // added in another spelling, and for an edge that holds no references.
   void AddPropertyPath(const PropertyPath& path, bool isEdge);
   void SetIsAll() { _flags |= F_ALL_PROPERTIES | F_VARIED; }
   void AddEdgeType(const EdgeType* edgeType) { _edgeTypes.push_back(edgeType); }
   // The last step. `parent` is the resolved node type of the base type; null at the top.
   void Resolve(const NodeType* parent);

private:
   friend class PropertySets;

   PropertySet MakePropertySet(bool onlyEdges) const;
   bool IsVisible(const PropertyPath& path) const;
   void Inherit(const NodeType& parent);
   void AddAllProperties();
   void SortPaths();
   void Summarize(const NodeType* parent);

   ManagedObjectType* const _type;
   Version* const _version;             // held by the rules
   const NodeType* _firstAlike = this;  // the highest base with the same paths
   PropertySets& _propertySets;
   unsigned _flags = 0;
   std::set<PropertyPath> _ownPaths;                 // what the specs ask of this very type
   std::map<std::string, PropertyPath> _spellings;   // of paths with keys, by their meaning
   std::vector<const PropertyPath*> _reportedPaths;  // sorted
   std::vector<const EdgeType*> _edgeTypes;
   std::vector<unsigned> _pathStarts;     // the first place for each of their paths, and the end
   std::vector<Activation> _activations;  // sorted
   PropertySet _properties;
   std::size_t _excess = 0;
};

// Whether the path ends in a quoted key, as that of an item in an array of references does.
bool EndsInStringKey(const PropertyPath& path);

}  // namespace PropertyProviderGraph
}  // namespace Tavor
