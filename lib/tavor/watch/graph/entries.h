#pragma once

// Providers answer with arrays of entries that each have a path: values, changes, missing properties. The
// graph gets those of them that are edges, and the client those that it asked for.

#include <algorithm>
#include <set>

#include "graph.h"
#include "tavor/watch/pathsBelow.h"

namespace Tavor {
namespace PropertyProviderGraph {

typedef Core::PropertyCollector::Change Change;
typedef Core::PropertyCollector::MissingProperty MissingProperty;

template<class Entry>
const PropertyPath& PathOf(const Entry* entry) {
   return entry->GetName();
}
inline const PropertyPath& PathOf(const MissingProperty* entry) {
   return entry->GetPath();
}

// What isn't there or can't be read leads nowhere.
inline Any* ValueOf(const DynamicProperty* entry) {
   return entry->GetVal();
}
inline Any* ValueOf(const Change* entry) {
   return entry->GetOp() == Change::Op::IndirectRemove ? nullptr : entry->GetVal();
}
inline Any* ValueOf(const MissingProperty*) {
   return nullptr;
}

// `partial` says that items may be told without their array. Null is as good as an empty array.
template<class Entry>
void FollowEdges(const DataArray<Entry>* entries, const NodeType& nodeType, bool partial,
                 UpdateReceiver& receiver) {
   if (!entries || !nodeType.Has(NodeType::F_EDGE_PATHS))
      return;
   for (int i = entries->GetLength() - 1; i >= 0; i--)
      receiver.PropertyChanged(PathOf(entries->GetAt(i)), ValueOf(entries->GetAt(i)), partial);
}

// The array itself if `isKept` holds for the paths of all its entries, else a new one with those for which it
// does.
template<class Entry, class IsKept>
Lumarin::Ref<DataArray<Entry>> KeepEntries(DataArray<Entry>* entries, IsKept isKept) {
   Lumarin::Ref<DataArray<Entry>> kept;
   for (int i = 0; i < entries->GetLength(); i++) {
      if (isKept(PathOf(entries->GetAt(i)))) {
         if (kept)
            kept->Append(entries->GetAt(i));
      } else if (!kept) {
         kept = new DataArray<Entry>;
         kept->Reserve(entries->GetLength() - 1);
         for (int before = 0; before < i; before++)
            kept->Append(entries->GetAt(before));
      }
   }
   return kept ? kept.Get() : entries;
}

// Leaves out what was read only to follow edges.
template<class Entry>
Lumarin::Ref<DataArray<Entry>> PruneEdgeOnly(DataArray<Entry>* entries, const NodeType& nodeType,
                                             bool partial) {
   if (!nodeType.Has(NodeType::F_EDGE_ONLY_PATHS))
      return entries;
   if (!nodeType.Has(NodeType::F_REPORTED_PATHS))
      return new DataArray<Entry>;
   if (!partial)
      return KeepEntries(entries, [&](const PropertyPath& path) { return nodeType.IsReported(path); });
   if (!nodeType.Has(NodeType::F_NESTED_PATHS))
      return KeepEntries(entries, [&](const PropertyPath& path) { return !nodeType.IsEdgeOnly(path); });

   // An edge may lie within a reported path. A change there is told, unless one above it has told it already.
   std::set<PropertyPath> told;
   return KeepEntries(entries, [&](const PropertyPath& path) {
      if (!nodeType.IsReported(path)) {
         const auto asked = FindAbove(nodeType.GetPropertySet(), path);
         const auto tellers = FindAbove(told, path);
         const auto reported = std::find_if(asked.rbegin(), asked.rend(),
                                            [&](const auto& above) { return nodeType.IsReported(*above); });
         if (reported == asked.rend() || (!tellers.empty() && tellers.back()->size() >= (*reported)->size()))
            return false;
      }
      told.insert(path);
      return true;
   });
}

}  // namespace PropertyProviderGraph
}  // namespace Tavor
