#include "nodeType.h"

#include <algorithm>

#include "tavor/serialize/valueDepth.h"
#include "tavor/values/pathParts.h"
#include "tavor/watch/pathsBelow.h"
#include "tavor/watch/valueAtPath.h"

namespace Tavor {
namespace PropertyProviderGraph {
namespace {

// Far more than real filters ask of one type.
const std::size_t MOST_REAL_PARTS = 256;
const std::size_t MOST_REAL_EDGE_TYPES = 64;
const std::size_t MOST_REAL_EDGE_TYPES_AT_A_PATH = 10;
const std::size_t USUAL_PATH_LENGTH = 64;

// What one more of them takes at each object, in bytes: for a path, the answer that it can't be read.
const std::size_t PATH_WEIGHT = 150;
const std::size_t EDGE_TYPE_WEIGHT = 32;

// Through a type that contains itself, a path can be as long as a request, and each look at those above it
// costs its length. No value that a client can read is that deep; a level may be a field and a key.
bool IsTooDeep(const PropertyPath& path) {
   int depth = 0;
   for (unsigned pos = 0; pos != PropertyPath::NO_POS; pos = path.NextPos(pos))
      depth++;
   return depth > 2 * MAX_VALUE_DEPTH;
}

// The same for all spellings of a path: a key may stand there as `[7]` or `[07]`, `["a"]` or `["\a"]`.
std::string GetMeaning(const PropertyPath& path) {
   struct Writer : PropertyPathVisitor {
      void PropName(const std::string& name) override { text += '.' + name; }
      void StringKey(const std::string& key) override {
         text += '"' + std::to_string(key.size()) + '"' + key;
      }
      void IntKey(int key) override { text += '[' + std::to_string(key); }
      std::string text;
   } writer;
   WalkPropertyPath(path, &writer);
   return writer.text;
}

std::size_t CountBeyond(std::size_t count, std::size_t most) {
   return count > most ? count - most : 0;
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
   return path.size() > 2 && path.back() == ']' && path[path.size() - 2] == '"';
}

NodeType::Activations NodeType::GetActivationsBy(const EdgeType* edgeType) const {
   return std::equal_range(_activations.begin(), _activations.end(), Activation(edgeType, 0),
                           HasLowerActivator);
}

const std::vector<unsigned>& NodeType::GetEdgeTypesAt(const PropertyPath& path) const {
   static const std::vector<unsigned> none;
   const auto found = _edgeTypesByPath.find(path);
   return found == _edgeTypesByPath.end() ? none : found->second;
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
   if (path.empty() || IsTooDeep(path))
      RefusePath(path);
   bool isLink = false;  // a link reads as a text
   Type* type = GetTypeAtPropertyPath(_type->GetProperty(path.GetIdentifier(0)), path, _version, isLink);
   if (!type || (isEdge && (isLink || !HoldsReferences(type))))
      RefusePath(path);
   if (path.find('[') != std::string::npos &&
       _spellings.try_emplace(GetMeaning(path), path).first->second != path)
      RefusePath(path);
   _pathFlags[path] |= isEdge ? F_PATH_EDGE : F_PATH_REPORTED;
}

void NodeType::SetIsAll() {
   if (Has(F_ALL_PROPERTIES))
      return;
   _flags |= F_ALL_PROPERTIES | F_VARIED;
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

void NodeType::Resolve(const NodeType* parent) {
   if (parent && parent->Has(F_RELEVANT))
      Inherit(*parent);
   Summarize();
   for (unsigned place = 0; place < _edgeTypes.size(); place++) {
      std::vector<unsigned>& atPath = _edgeTypesByPath[_edgeTypes[place]->GetPath()];
      atPath.push_back(place);
      if (atPath.size() > MOST_REAL_EDGE_TYPES_AT_A_PATH)
         _flags |= F_CROWDED_PATHS;
      for (const EdgeType* activator : _edgeTypes[place]->GetActivators())
         _activations.emplace_back(activator, place);
   }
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
   std::size_t parts = _edgeTypes.size();
   for (const auto& [path, flags] : _pathFlags) {
      parts += 1 + path.size() / USUAL_PATH_LENGTH;
      _propertySet.insert(path);
      if (flags & F_PATH_REPORTED)
         _flags |= F_REPORTED_PATHS;
      if (flags & F_PATH_EDGE) {
         _flags |= F_EDGE_PATHS;
         _edgeSet.insert(path);
      }
      if (flags == F_PATH_EDGE)
         _flags |= F_EDGE_ONLY_PATHS;
   }
   _excess = CountBeyond(parts, MOST_REAL_PARTS) * PATH_WEIGHT +
             CountBeyond(_edgeTypes.size(), MOST_REAL_EDGE_TYPES) * EDGE_TYPE_WEIGHT;
   for (const PropertyPath& path : _propertySet)
      for (const auto& [first, end] : FindBelow(_propertySet, path))
         if (first != end)
            _flags |= F_NESTED_PATHS;
   if (Has(F_REPORTED_TYPE) || Has(F_EDGE_PATHS))
      _flags |= F_RELEVANT;
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
