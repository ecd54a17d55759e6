#pragma once

// Paths above and below others.
//
// In the order of paths, what lies below a path is not all in one place: digits sort between "." and "[", so
// `disk2` stands between `disk.length` and `disk["x"]`. Never walk a set of paths "until the first that is
// not below".

#include <array>
#include <string_view>
#include <utility>
#include <vector>

#include <tavor/propertyPath.h>
#include "tavor/values/pathParts.h"

namespace Tavor {

// The name of the property that a path begins with.
inline std::string_view GetTopLevelName(const PropertyPath& path) {
   std::size_t end = 0;
   while (end < path.size() && path[end] != '.' && path[end] != '[')
      end++;
   return {path.data(), end};
}

inline bool IsBelow(const PropertyPath& path, std::string_view above) {
   const char separator = path.size() > above.size() ? path[above.size()] : '\0';
   return (separator == '.' || separator == '[') && path.compare(0, above.size(), above) == 0;
}

// The two stretches of a set or map of paths that lie below `path`, each as a pair of iterators.
template<class Paths>
auto FindBelow(Paths& paths, const PropertyPath& path) {
   const auto stretch = [&](char separator) {
      return std::pair(paths.lower_bound(path + separator), paths.lower_bound(path + char(separator + 1)));
   };
   return std::array{stretch('.'), stretch('[')};
}

// The paths above one, shortest first. A malformed path throws the InvalidProperty fault on the way.
//
//    for (std::string_view above : PathsAbove(path))
class PathsAbove {
public:
   explicit PathsAbove(const PropertyPath& path) : _path(path), _next(path.NextPos(0)) {}

   PathsAbove begin() const { return *this; }
   std::nullptr_t end() const { return nullptr; }
   bool operator!=(std::nullptr_t) const { return _next != PropertyPath::NO_POS; }
   std::string_view operator*() const { return {_path.data(), _next - 1}; }
   void operator++() { _next = _path.NextPos(_next); }

private:
   const PropertyPath& _path;
   unsigned _next;  // the first component that is not part of the current one
};

inline const PropertyPath& GetKey(const PropertyPath& path) {
   return path;
}
template<class T>
const PropertyPath& GetKey(const std::pair<const PropertyPath, T>& entry) {
   return entry.first;
}

// Those in a set or map of paths that lie above `path`, shortest first, as iterators. Clients may ask for
// deep paths with long keys, so it looks up only the few that may be there.
template<class Paths>
std::vector<typename Paths::const_iterator> FindAbove(const Paths& paths, const PropertyPath& path) {
   std::vector<typename Paths::const_iterator> found;
   std::size_t passed = 0;  // none that is shorter than this is left
   for (std::string_view above : PathsAbove(path)) {
      if (above.size() < passed)
         continue;
      const auto next = paths.lower_bound(std::string(above));
      if (next == paths.end() || path < GetKey(*next))
         break;
      if (GetKey(*next) == above)
         found.push_back(next);
      else
         passed = CountCommonStart(path, GetKey(*next));
   }
   return found;
}

}  // namespace Tavor
