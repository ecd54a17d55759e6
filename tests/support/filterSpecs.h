#pragma once

// Filter specs in few words:
//
//    Spec({Report("network.Device", {"name"})},
//         {From(rack, {Follow("down", "network.Device", "members", {Named("down")})})})

#include <string>
#include <vector>

#include <qadel/core/propertyCollector.h>

namespace Test {

using Lumarin::Ref;
typedef Tavor::Core::PropertyCollector::FilterSpec FilterSpec;
typedef Tavor::Core::PropertyCollector::ObjectSpec ObjectSpec;
typedef Tavor::Core::PropertyCollector::PropertySpec PropertySpec;
typedef Tavor::Core::PropertyCollector::SelectionSpec SelectionSpec;
typedef Tavor::Core::PropertyCollector::TraversalSpec TraversalSpec;
typedef Lumarin::RefVector<SelectionSpec> Selections;

constexpr bool SKIP = true;

template<class T>
Ref<Tavor::DataArray<T>> ToDataArray(const Lumarin::RefVector<T>& items) {
   const Ref<Tavor::DataArray<T>> array = new Tavor::DataArray<T>;
   for (T* item : items)
      array->Append(item);
   return array;
}

inline Ref<PropertySpec> Report(const std::string& type, const std::vector<std::string>& paths) {
   const Ref<PropertySpec> spec = new PropertySpec(type, {}, nullptr);
   for (const std::string& path : paths)
      spec->GetPathSet()->Append(path);
   return spec;
}

inline Ref<PropertySpec> ReportAll(const std::string& type) {
   return new PropertySpec(type, true, nullptr);
}

// An empty name is none.
inline Ref<SelectionSpec> Follow(const std::string& name, const std::string& type, const std::string& path,
                                 const Selections& then = {}, bool skip = false) {
   const Lumarin::Optional<std::string> label = name.empty() ? Lumarin::Optional<std::string>() : name;
   return new TraversalSpec(label, type, path, skip, ToDataArray(then));
}

inline Ref<SelectionSpec> Named(const std::string& name) {
   return new SelectionSpec(name);
}

inline Ref<ObjectSpec> From(Tavor::MoRef* root, const Selections& selections = {}, bool skip = false) {
   return new ObjectSpec(root, skip, ToDataArray(selections));
}

// Roots that are not there are reported, not refused.
inline Ref<FilterSpec> Spec(const Lumarin::RefVector<PropertySpec>& reports,
                            const Lumarin::RefVector<ObjectSpec>& roots) {
   return new FilterSpec(ToDataArray(reports), ToDataArray(roots), true);
}

}  // namespace Test
