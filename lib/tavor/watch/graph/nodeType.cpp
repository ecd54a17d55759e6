#include "nodeType.h"

#include <algorithm>

#include <boost/algorithm/string/predicate.hpp>

#include "tavor/watch/valueAtPath.h"

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

[[noreturn]] void Refuse(const PropertyPath& path) {
   throw Core::InvalidProperty::Exception(new Core::InvalidProperty(path));
}

bool HoldsReferences(Type* type) {
   if (ArrayType* array = dynamic_cast<ArrayType*>(type))
      type = array->GetItemType();
   return type->GetKind() == Type::KIND_MANAGED_OBJECT;
}

bool HasLowerActivator(const NodeType::Activation& a, const NodeType::Activation& b) {
   return std::less<>()(a.first, b.first);
}

}  // namespace

bool EndsInStringKey(const PropertyPath& path) {
   return boost::ends_with(path, "\"]");
}

NodeType::Activations NodeType::GetActivationsBy(const EdgeType* edgeType) const {
   return std::equal_range(_activations.begin(), _activations.end(), Activation(edgeType, 0),
                           HasLowerActivator);
}

int NodeType::GetPathFlags(const PropertyPath& path) const {
   const auto found = _pathFlags.find(path);
   return found == _pathFlags.end() ? 0 : found->second;
}

int NodeType::GetArrayFlags(const PropertyPath& itemPath) const {
   return EndsInStringKey(itemPath) ? GetPathFlags(itemPath.Parent()) : 0;
}

bool NodeType::IsReported(const PropertyPath& path) const {
   return GetPathFlags(path) & F_PATH_REPORTED;
}

bool NodeType::IsEdge(const PropertyPath& path, bool keyedElement) const {
   return (GetPathFlags(path) & F_PATH_EDGE) || (keyedElement && (GetArrayFlags(path) & F_PATH_EDGE));
}

bool NodeType::IsEdgeOnly(const PropertyPath& path, bool keyedElement) const {
   return GetPathFlags(path) == F_PATH_EDGE || (keyedElement && GetArrayFlags(path) == F_PATH_EDGE);
}

void NodeType::AddPropertyPath(const PropertyPath& path, bool isEdge) {
   if (path.empty())
      Refuse(path);
   bool isLink = false;  // a link reads as a text
   Type* type = GetTypeAtPropertyPath(_type->GetProperty(path.GetIdentifier(0)), path, _version, isLink);
   if (!type || (isEdge && (isLink || !HoldsReferences(type))))
      Refuse(path);
   _pathFlags[path] |= isEdge ? F_PATH_EDGE : F_PATH_REPORTED;
}

void NodeType::SetIsAll() {
   if (Has(F_ALL_PROPERTIES))
      return;
   _flags |= F_ALL_PROPERTIES;
   Lumarin::RefVector<ManagedProperty> properties;
   _type->GetProperties(properties);
   for (ManagedProperty* property : properties)
      if (!_version || property->IsVisible(_version))
         _pathFlags[property->GetName()] |= F_PATH_REPORTED;
}

bool NodeType::IsVisible(const PropertyPath& path) const {
   ManagedProperty* property = _type->GetProperty(path.GetIdentifier(0));
   return property && (!_version || property->IsVisible(_version));
}

// Not simply the next path in order: "port2" stands between "port.name" and "port[1]".
bool NodeType::HasPathBelow(const PropertyPath& path) const {
   for (const char* separator : {".", "["}) {
      const auto next = _pathFlags.lower_bound(path + separator);
      if (next != _pathFlags.end() && next->first.IsPrefix(path))
         return true;
   }
   return false;
}

void NodeType::Resolve(const NodeType* parent) {
   if (parent && parent->Has(F_RELEVANT))
      Inherit(*parent);
   Summarize();
   for (unsigned place = 0; place < _edgeTypes.size(); place++)
      for (const EdgeType* activator : _edgeTypes[place]->GetActivators())
         _activations.emplace_back(activator, place);
   std::stable_sort(_activations.begin(), _activations.end(), HasLowerActivator);
   _flags |= F_RESOLVED;
}

void NodeType::Inherit(const NodeType& parent) {
   if (parent.Has(F_ALL_PROPERTIES) && !Has(F_OWN_PROPERTY_SPEC))
      SetIsAll();
   _flags |= parent._flags & F_REPORTED_TYPE;

   bool hasDroppedEdge = false;
   for (const auto& [path, flags] : parent._pathFlags)
      if (IsVisible(path))
         _pathFlags[path] |= flags;
      else if (flags & F_PATH_EDGE)
         hasDroppedEdge = true;

   _edgeTypes.insert(_edgeTypes.end(), parent._edgeTypes.begin(), parent._edgeTypes.end());
   if (hasDroppedEdge) {
      const auto isInvisible = [this](const EdgeType* edgeType) { return !IsVisible(edgeType->GetPath()); };
      _edgeTypes.erase(std::remove_if(_edgeTypes.begin(), _edgeTypes.end(), isInvisible), _edgeTypes.end());
   }
}

void NodeType::Summarize() {
   for (const auto& [path, flags] : _pathFlags) {
      _propertySet.insert(_propertySet.end(), path);
      if (flags & F_PATH_REPORTED)
         _flags |= F_REPORTED_PATHS;
      if (flags & F_PATH_EDGE)
         _flags |= F_EDGE_PATHS;
      if (flags == F_PATH_EDGE)
         _flags |= F_EDGE_ONLY_PATHS;
      if (HasPathBelow(path))
         _flags |= F_NESTED_PATHS;
   }
   if (Has(F_REPORTED_TYPE) || Has(F_EDGE_PATHS))
      _flags |= F_RELEVANT;
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
