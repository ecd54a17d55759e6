#include "rules.h"

#include <string_view>
#include <utility>
#include <vector>

#include <tavor/diff.h>
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

bool IsTrue(const Lumarin::Optional<bool>& flag) {
   return flag.IsSet() && flag.Get();
}

// Callers within the process can leave out what the parser insists on.
template<class T>
T& Require(T* value, const char* name) {
   if (!value)
      ThrowInvalidArgument(name);
   return *value;
}

}  // namespace

Rules::Rules(Version* version, DataArray<FilterSpec>* specs, bool ignoreSkip)
   : _version(version), _ignoreSkip(ignoreSkip) {
   for (int i = 0; i < Require(specs, "specSet").GetLength(); i++) {
      const FilterSpec& spec = Require(specs->GetAt(i), "specSet");
      for (int k = 0; k < spec.GetPropSet()->GetLength(); k++)
         AddPropertySpec(Require(spec.GetPropSet()->GetAt(k), "propSet"));
      AddObjectSpecs(*spec.GetObjectSet());
   }
   EdgeType::Complete(_edgeTypes);
   for (const auto& edgeType : _edgeTypes)
      edgeType->GetNodeType().AddEdgeType(edgeType.get());
}

Rules::~Rules() = default;

const NodeType& Rules::GetOrCreateNodeType(ManagedObjectType* type) {
   NodeType& nodeType = GetUnresolvedNodeType(type);
   if (!nodeType.Has(NodeType::F_RESOLVED))
      nodeType.Resolve(type->GetBaseType() ? &GetOrCreateNodeType(type->GetBaseType()) : nullptr);
   return nodeType;
}

std::size_t Rules::GetWeight() const {
   std::size_t weight = _propertySets.GetWeight();
   for (const auto& [type, nodeType] : _nodeTypes)
      weight += nodeType.GetWeight();
   return weight;
}

NodeType& Rules::GetUnresolvedNodeType(ManagedObjectType* type) {
   return _nodeTypes.try_emplace(type, type, _version, _propertySets).first->second;
}

NodeType& Rules::GetUnresolvedNodeType(const TypeName& name) {
   ManagedObjectType* type = dynamic_cast<ManagedObjectType*>(GetTypeMap()->GetType(name));
   if (!type)
      ThrowInvalidType(name);
   for (ManagedObjectType* base = type->GetBaseType(); base; base = base->GetBaseType())
      GetUnresolvedNodeType(base).SetIsVaried();
   return GetUnresolvedNodeType(type);
}

// Whether a root or a traversal is skipped.
bool Rules::NoteSkip(const Lumarin::Optional<bool>& skip) {
   const bool isSkipped = IsTrue(skip) && !_ignoreSkip;
   _allSkipped = _allSkipped && isSkipped;
   return isSkipped;
}

// Paths and selections are read backwards: of several wrong ones, clients are told the last.
void Rules::AddPropertySpec(const PropertySpec& spec) {
   NodeType& nodeType = GetUnresolvedNodeType(spec.GetType());
   nodeType.AddPropertySpec();
   if (IsTrue(spec.GetAll()))
      return nodeType.SetIsAll();
   for (int i = spec.GetPathSet()->GetLength() - 1; i >= 0; i--)
      nodeType.AddPropertyPath(spec.GetPathSet()->GetAt(i), false);
}

// Clients often give many roots the same selections. These share their edge types, which could not be merged
// later if they form a cycle.
void Rules::AddObjectSpecs(const DataArray<ObjectSpec>& specs) {
   std::vector<EdgeType*> topmost;
   for (int i = 0; i < specs.GetLength(); i++) {
      const ObjectSpec& spec = Require(specs.GetAt(i), "objectSet");
      MoRef* root = AddRoot(spec);
      if (i == 0 || !AreEqualAnys(spec.GetSelectSet(), specs.GetAt(i - 1)->GetSelectSet()))
         topmost = CreateEdgeTypes(spec.GetSelectSet());
      for (EdgeType* edgeType : topmost)
         edgeType->AddActivatingMoRefIfApplicable(root);
   }
}

// Gives the reference that stands for the root, of which clients may send several.
MoRef* Rules::AddRoot(const ObjectSpec& spec) {
   const std::string& id = Require(spec.GetObj(), "obj").GetId();
   Root& root = _roots.try_emplace(id, Root{spec.GetObj(), false}).first->second;
   if (!NoteSkip(spec.GetSkip()))
      root.isReported = true;
   return root.object;
}

// Gives those that the root activates, which has a null parent here. Names count within one object spec, and
// may be used before they are defined.
std::vector<EdgeType*> Rules::CreateEdgeTypes(DataArray<SelectionSpec>* selectSet) {
   std::vector<EdgeType*> topmost;
   const auto activate = [&](EdgeType* parent, EdgeType* edgeType) {
      if (parent)
         edgeType->AddActivator(parent);
      else
         topmost.push_back(edgeType);
   };
   std::map<std::string_view, EdgeType*> named;  // ordered, not hashed: clients choose the names
   std::vector<std::pair<EdgeType*, std::string_view>> references;
   std::vector<std::pair<EdgeType*, DataArray<SelectionSpec>*>> waiting = {{nullptr, selectSet}};
   while (!waiting.empty()) {
      const auto [parent, selections] = waiting.back();
      waiting.pop_back();
      for (int i = selections->GetLength() - 1; i >= 0; i--) {
         const SelectionSpec& selection = Require(selections->GetAt(i), "selectSet");
         const Lumarin::Optional<std::string>& name = selection.GetName();
         if (const TraversalSpec* traversal = Lumarin::NarrowOrNull<const TraversalSpec>(&selection)) {
            EdgeType* edgeType = CreateEdgeType(*traversal);
            activate(parent, edgeType);
            if (name.IsSet() && !named.emplace(name.Get(), edgeType).second)
               ThrowInvalidArgument("duplicate TraversalSpec name");
            waiting.emplace_back(edgeType, traversal->GetSelectSet());
         } else if (name.IsSet()) {
            references.emplace_back(parent, name.Get());
         } else {
            ThrowInvalidArgument("unlabelled SelectionSpec");
         }
      }
   }
   for (const auto& [parent, name] : references) {
      const auto found = named.find(name);
      if (found == named.end())
         ThrowInvalidArgument("undefined TraversalSpec name");
      activate(parent, found->second);
   }
   return topmost;
}

EdgeType* Rules::CreateEdgeType(const TraversalSpec& spec) {
   NodeType& nodeType = GetUnresolvedNodeType(spec.GetType());
   nodeType.AddPropertyPath(spec.GetPath(), true);
   _edgeTypes.push_back(std::make_unique<EdgeType>(nodeType, spec.GetPath(), NoteSkip(spec.GetSkip())));
   return _edgeTypes.back().get();
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
