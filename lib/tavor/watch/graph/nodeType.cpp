/*
 * Works out for one type which paths are reported, which edge types leave it, and how far that
 * goes beyond real filters. Paths are first checked and added one by one; `Resolve` then takes
 * over what the parent has, sorts it, and sums it up in flags, top-level names and an excess.
 * Sorting gives each edge type its place, by which edge sets and activations are found, so the
 * lookups hold only afterwards. Reported paths are pointers into the sets of the type or its
 * ancestors, which must stay as they are.
 */
#include "nodeType.h"

#include <algorithm>
#include <iterator>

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
const std::size_t USUAL_PATH_LENGTH = 64;

// What one more of them may take at each object, in bytes: for a path, the answer that it can't be read; for
// an edge type, its edge set, which may wait in a queue.
const std::size_t PATH_WEIGHT = 150;
const std::size_t EDGE_TYPE_WEIGHT = 32;

// In bytes. Sets of some sixty paths stay for any number of types, and a few larger ones.
const std::size_t USUAL_SET_WEIGHT = 6000;
const std::size_t MOST_WEIGHT_BEYOND = 100000;
const std::size_t SET_ENTRY_WEIGHT = 80;  // and the text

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
      // The length in front keeps a key that contains dots or brackets from passing for further
      // steps: the key `b` adds `"1"b`, and `a.b` adds `"3"a.b`.
      void StringKey(const std::string& key) override {
         text += '"' + std::to_string(key.size()) + '"' + key;
      }
      void IntKey(int key) override { text += '[' + std::to_string(key); }
      std::string text;
   } writer;
   WalkPropertyPath(path, &writer);
   return writer.text;
}

// The counts are unsigned, so a plain difference would wrap to a huge number below the limit.
std::size_t CountBeyond(std::size_t count, std::size_t most) {
   return count > most ? count - most : 0;
}

// Looks through one level of array only: an array of arrays of references does not count.
bool HoldsReferences(Type* type) {
   if (ArrayType* array = dynamic_cast<ArrayType*>(type))
      type = array->GetItemType();
   return type->GetKind() == Type::KIND_MANAGED_OBJECT;
}

bool IsLower(const PropertyPath* a, const PropertyPath* b) {
   return *a < *b;
}

// Compares two edge types, or one and a path.
struct IsAtLowerPath {
   static const PropertyPath& PathOf(const EdgeType* edgeType) { return edgeType->GetPath(); }
   static const PropertyPath& PathOf(const PropertyPath& path) { return path; }
   // `std::equal_range` puts the path on either side, so both orders must work.
   template<class A, class B>
   bool operator()(const A& a, const B& b) const {
      return PathOf(a) < PathOf(b);
   }
};

bool HasLowerActivator(const NodeType::Activation& a, const NodeType::Activation& b) {
   return std::less<>()(a.first, b.first);
}

}  // namespace

const PropertySet& PropertySets::Get(const NodeType& nodeType, bool onlyEdges) {
   const auto key = std::pair(&nodeType, onlyEdges);
   if (const auto found = _sets.find(key); found != _sets.end())
      return found->second;
   // The limit grows with the number of sets: ten may weigh 10 * 6000 + 100000 = 160000 bytes
   // together. It is tested before the new set is made, so even a huge set is returned, and can go
   // at the next miss. Clearing ends the references handed out before, so don't hold one across
   // another call.
   if (_weight > _sets.size() * USUAL_SET_WEIGHT + MOST_WEIGHT_BEYOND) {
      _sets.clear();
      _weight = 0;
   }
   PropertySet made = nodeType.MakePropertySet(onlyEdges);
   for (const PropertyPath& path : made)
      _weight += SET_ENTRY_WEIGHT + path.size();
   return _sets.emplace(key, std::move(made)).first->second;
}

bool EndsInStringKey(const PropertyPath& path) {
   return path.size() > 2 && path.back() == ']' && path[path.size() - 2] == '"';
}

// The place 0 is a mere filler, since only the activators are compared.
NodeType::Activations NodeType::GetActivationsBy(const EdgeType* edgeType) const {
   return std::equal_range(_activations.begin(), _activations.end(), Activation(edgeType, 0),
                           HasLowerActivator);
}

NodeType::Places NodeType::GetEdgeTypesAt(const PropertyPath& path) const {
   const auto [first, end] = std::equal_range(_edgeTypes.begin(), _edgeTypes.end(), path, IsAtLowerPath());
   return {first - _edgeTypes.begin(), end - _edgeTypes.begin()};
}

NodeType::Places NodeType::GetEdgeTypesBeside(unsigned place) const {
   // `_pathStarts` has the first place of each path, and the number of edge types at its end. With
   // {0, 2, 3}, place 1 finds the 2 and gives 0 to 2. The place must be that of an edge type, or
   // `end` would point behind the last entry.
   const auto end = std::upper_bound(_pathStarts.begin(), _pathStarts.end(), place);
   return {end[-1], *end};
}

std::size_t NodeType::GetWeight() const {
   return sizeof(*this) + _reportedPaths.size() * sizeof(_reportedPaths[0]) +
          _edgeTypes.size() * sizeof(_edgeTypes[0]) + _pathStarts.size() * sizeof(_pathStarts[0]) +
          _activations.size() * sizeof(_activations[0]) + _properties.size() * SET_ENTRY_WEIGHT;
}

bool NodeType::IsReported(const PropertyPath& path) const {
   return std::binary_search(_reportedPaths.begin(), _reportedPaths.end(), &path, IsLower);
}

// An item counts like its array: if only `a` has an edge type and is not reported, `a["x"]` is
// edge-only too. Keys are taken off until a path with an edge type is found, or one that does not
// end in a string key.
bool NodeType::IsEdgeOnly(const PropertyPath& path) const {
   const auto [first, end] = GetEdgeTypesAt(path);
   return first != end ? !IsReported(path) : EndsInStringKey(path) && IsEdgeOnly(path.Parent());
}

void NodeType::AddPropertyPath(const PropertyPath& path, bool isEdge) {
   if (path.empty() || IsTooDeep(path))
      RefusePath(path);
   bool isLink = false;  // a link reads as a text
   Type* type = GetTypeAtPropertyPath(_type->GetProperty(path.GetIdentifier(0)), path, _version, isLink);
   if (!type || (isEdge && (isLink || !HoldsReferences(type))))
      RefusePath(path);
   // The first spelling of a path is remembered, and another one with the same meaning is refused;
   // the same spelling may come again. Without brackets there is nothing to spell differently.
   if (path.find('[') != std::string::npos &&
       _spellings.try_emplace(GetMeaning(path), path).first->second != path)
      RefusePath(path);
   if (path.NextPos(0) != PropertyPath::NO_POS)
      _flags |= F_PART_PATHS;
   // Only reported paths are kept here. Those of edges come from `_edgeTypes`.
   if (!isEdge)
      _ownPaths.insert(path);
}

// A path that is both reported and followed by an edge stands here once, which `Summarize` relies
// on when it compares sizes.
PropertySet NodeType::MakePropertySet(bool onlyEdges) const {
   PropertySet paths;
   for (const EdgeType* edgeType : _edgeTypes)
      paths.insert(paths.end(), edgeType->GetPath());
   if (!onlyEdges)
      for (const PropertyPath* path : _reportedPaths)
         paths.insert(paths.end(), *path);
   return paths;
}

bool NodeType::IsVisible(const PropertyPath& path) const {
   ManagedProperty* property = _type->GetProperty(path.GetIdentifier(0));
   return property && (!_version || property->IsVisible(_version));
}

// The parent must have been resolved before, as its finished lists are copied. It runs once for a
// type, since the steps append to the lists.
void NodeType::Resolve(const NodeType* parent) {
   if (parent && parent->Has(F_RELEVANT))
      Inherit(*parent);
   if (Has(F_ALL_PROPERTIES))
      AddAllProperties();
   SortPaths();
   Summarize(parent);
   // Places are final only after `SortPaths`, so activations can't be collected earlier. The
   // stable sort then leaves the places of each activator in ascending order.
   for (unsigned place = 0; place < _edgeTypes.size(); place++)
      for (const EdgeType* activator : _edgeTypes[place]->GetActivators())
         _activations.emplace_back(activator, place);
   std::stable_sort(_activations.begin(), _activations.end(), HasLowerActivator);
   _reportedPaths.shrink_to_fit();  // there may be very many types
   _edgeTypes.shrink_to_fit();
   _pathStarts.shrink_to_fit();
   _activations.shrink_to_fit();
   _flags |= F_RESOLVED;
}

void NodeType::Inherit(const NodeType& parent) {
   if (parent.Has(F_ALL_PROPERTIES) && !Has(F_OWN_PROPERTY_SPEC))
      SetIsAll();
   _flags |= parent._flags & (F_REPORTED_TYPE | F_PART_PATHS);

   // A subtype may not show a property in this version although its parent does. All paths that
   // begin with such a property are dropped, so `a.b` goes with `a`.
   PropertySet invisible;
   for (const PropertyPath& property : parent._properties)
      if (!IsVisible(property))
         invisible.insert(property);
   const auto isInherited = [&](const PropertyPath& path) {
      return invisible.empty() || !invisible.count(std::string(GetTopLevelName(path)));
   };
   // Copying in order keeps the list sorted, which `IsReported` needs when `AddAllProperties`
   // calls it before `SortPaths`.
   std::copy_if(parent._reportedPaths.begin(), parent._reportedPaths.end(),
                std::back_inserter(_reportedPaths),
                [&](const PropertyPath* path) { return isInherited(*path); });
   std::copy_if(parent._edgeTypes.begin(), parent._edgeTypes.end(), std::back_inserter(_edgeTypes),
                [&](const EdgeType* edgeType) { return isInherited(edgeType->GetPath()); });
}

void NodeType::AddAllProperties() {
   Lumarin::RefVector<ManagedProperty> properties;
   _type->GetProperties(properties);
   for (ManagedProperty* property : properties)
      if ((!_version || property->IsVisible(_version)) && !IsReported(property->GetName()))
         _ownPaths.insert(property->GetName());
}

void NodeType::SortPaths() {
   for (const PropertyPath& path : _ownPaths)
      _reportedPaths.push_back(&path);
   std::sort(_reportedPaths.begin(), _reportedPaths.end(), IsLower);
   const auto areEqual = [](const PropertyPath* a, const PropertyPath* b) { return *a == *b; };
   _reportedPaths.erase(std::unique(_reportedPaths.begin(), _reportedPaths.end(), areEqual),
                        _reportedPaths.end());
   // Sorts by address first and then, stably, by path. So those that share a path stand together,
   // in the order of addresses that `EdgeSet::FindSharer` searches by.
   std::sort(_edgeTypes.begin(), _edgeTypes.end(), std::less<>());
   std::stable_sort(_edgeTypes.begin(), _edgeTypes.end(), IsAtLowerPath());
   // Edge types at the paths a, a, b give {0, 2}, and the count after the loop makes it {0, 2, 3}.
   // Without any, the list is {0}.
   for (unsigned place = 0; place < _edgeTypes.size(); place++)
      if (place == 0 || IsAtLowerPath()(_edgeTypes[place - 1], _edgeTypes[place]))
         _pathStarts.push_back(place);
   _pathStarts.push_back(_edgeTypes.size());
}

void NodeType::Summarize(const NodeType* parent) {
   if (Has(F_REPORTED_TYPE) || !_edgeTypes.empty())
      _flags |= F_RELEVANT;
   // There may be very many subtypes of which nothing more is asked.
   if (parent && _reportedPaths == parent->_reportedPaths && _edgeTypes == parent->_edgeTypes) {
      // The lists were compared by address. A type that names an inherited path again may
      // therefore count as different, which only costs the work below.
      _flags |= parent->_flags & (F_REPORTED_PATHS | F_EDGE_PATHS | F_EDGE_ONLY_PATHS | F_NESTED_PATHS);
      _firstAlike = parent->_firstAlike;
      _properties = parent->_properties;
      _excess = parent->_excess;
      return;
   }
   // With paths of several steps, the top-level names have to be cut out; otherwise each path is
   // such a name already.
   if (Has(F_PART_PATHS))
      for (const PropertyPath& path : GetPropertySet())
         _properties.insert(std::string(GetTopLevelName(path)));
   else
      _properties = MakePropertySet(false);
   const PropertySet& paths = GetPropertySet();
   std::size_t parts = _edgeTypes.size();
   for (const PropertyPath& path : paths) {
      // A long path counts as several parts: one of 130 characters makes 1 + 130 / 64 = 3.
      parts += 1 + path.size() / USUAL_PATH_LENGTH;
      for (const auto& [first, end] : FindBelow(paths, path))
         if (first != end)
            _flags |= F_NESTED_PATHS;
   }
   // With 70 edge types and 230 short paths there are 300 parts, so the excess is 44 * 150 + 6 *
   // 32 = 6792 bytes for each object.
   _excess = CountBeyond(parts, MOST_REAL_PARTS) * PATH_WEIGHT +
             CountBeyond(_edgeTypes.size(), MOST_REAL_EDGE_TYPES) * EDGE_TYPE_WEIGHT;
   if (!_reportedPaths.empty())
      _flags |= F_REPORTED_PATHS;
   if (!_edgeTypes.empty())
      _flags |= F_EDGE_PATHS;
   // The set holds the reported paths and those of edges, so if it is larger, some edge path is
   // not reported.
   if (_reportedPaths.size() < paths.size())
      _flags |= F_EDGE_ONLY_PATHS;
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
