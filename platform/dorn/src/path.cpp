/*
 * Turns path text into one plain spelling and takes that spelling apart. Resolve is the way in: it
 * joins a path to the current one, copying directly when nothing needs tidying and going name by
 * name otherwise. The remaining functions rely on its result, above all on the closing "/", which
 * lets them cut and compare views without copying or checking bounds.
 */
#include "path.h"

#include <charconv>
#include <cstring>
#include <tuple>

#include <dorn/dorn.h>

namespace Lumarin {
namespace Dorn {

namespace {

// Whether the text may have an empty name, "." or "..". Few paths do.
bool NeedsTidying(const char* path) {
   return std::strchr(path, '.') || std::strstr(path, "//");
}

int ResolveByNames(std::string plain, std::string_view rest, std::string& out) {
   while (!rest.empty()) {
      const std::string_view name = GetFirstName(rest);
      // The last name may have no "/" after it, so the cut is limited to what is left.
      rest.remove_prefix(std::min(name.size() + 1, rest.size()));
      if (name == "..") {
         // Going above the root is an error. Elsewhere "/a/b/" with "../c" shrinks to "/a/" and
         // grows to "/a/c/".
         if (plain == "/")
            return DORN_BAD_ARGUMENT;
         plain.resize(GetParent(plain).size());
      } else if (!name.empty() && name != ".") {
         plain.append(name) += '/';
      }
   }
   if (plain.size() >= DORN_PATH_SIZE)
      return DORN_PATH_TOO_LONG;
   out.assign(plain);  // needs no memory for a path that `out` has held before: going back to it never fails
   return 0;
}

}  // namespace

int Resolve(std::string_view current, const char* path, std::string& out) {
   if (!path)
      return DORN_BAD_ARGUMENT;
   std::string_view rest = path;
   if (!rest.empty() && rest.front() == '/') {
      current = "/";
      rest.remove_prefix(1);
   }
   // The 1 is for a "/" that may be added. A path too long as written may still fit once tidied,
   // so ResolveByNames measures the result.
   if (NeedsTidying(path) || current.size() + rest.size() + 1 >= DORN_PATH_SIZE)
      return ResolveByNames(std::string(current), rest, out);
   char plain[DORN_PATH_SIZE];
   std::size_t size = current.copy(plain, current.size());
   size += rest.copy(plain + size, rest.size());
   if (plain[size - 1] != '/')
      plain[size++] = '/';
   out.assign(plain, size);
   return 0;
}

bool IsPlainPath(const std::string& path) {
   std::string plain;
   // A zero byte within the string ends the C string early, so the comparison fails.
   return Resolve("/", path.c_str(), plain) == 0 && plain == path;
}

std::string_view GetParent(std::string_view path) {
   // Without its closing "/", "/a/b" is cut after the previous one, giving "/a/". For the root,
   // npos + 1 wraps to 0.
   path.remove_suffix(1);
   return path.substr(0, path.rfind('/') + 1);
}

std::string_view GetLastName(std::string_view path) {
   return GetFirstName(path.substr(GetParent(path).size()));
}

std::string_view GetFirstName(std::string_view rest) {
   return rest.substr(0, rest.find('/'));
}

// A number has one spelling only, so that an entry has one path.
Number GetEntryNumber(std::string_view name) {
   if (name.size() < 2 || name[0] != '#' || name[1] == '0')
      return 0;
   Number number = 0;
   const char* const end = name.data() + name.size();
   // "#7x" stops before the end and gives 0. On overflow all digits are consumed, but the number
   // stays 0.
   return std::from_chars(name.data() + 1, end, number).ptr == end ? number : 0;
}

std::string MakeEntryPath(std::string_view array, Number number) {
   // Room for "#", at most 20 digits and "/".
   char name[24] = "#";
   char* const end = std::to_chars(name + 1, std::end(name) - 1, number).ptr;
   *end = '/';
   std::string path;
   path.reserve(array.size() + sizeof name);
   path.append(array).append(name, end + 1 - name);
   return path;
}

Number GetConnectionNumber(std::string_view path) {
   return GetParent(path) == CONNECTIONS ? GetEntryNumber(GetLastName(path)) : 0;
}

bool IsKeepAlive(std::string_view path) {
   const std::string_view end = "/cmd/keepalive/";
   return path.size() >= end.size() && path.substr(path.size() - end.size()) == end;
}

bool ComesBefore(std::string_view name, std::string_view other) {
   const auto rank = [](std::string_view sibling) {
      const Number number = GetEntryNumber(sibling);
      // False sorts before true, so wildcards lead, and "#9" precedes "#10".
      return std::make_tuple(!IsWildcard(sibling), number == 0, number, sibling);
   };
   return rank(name) < rank(other);
}

bool HasWildcard(std::string_view pattern) {
   return pattern.find("/#/") != std::string_view::npos || pattern.find("/##/") != std::string_view::npos;
}

bool Matches(std::string_view path, std::string_view pattern) {
   // Every change is compared with every pattern. Most differ in the last letter already.
   if (path.size() > 1 && pattern.size() > 1) {
      // The final character is "/", so the last letter stands before it. A "#" may be a wildcard
      // and decides nothing yet.
      const char last = pattern[pattern.size() - 2];
      if (last != '#' && last != path[path.size() - 2])
         return false;
   }
   while (!path.empty() && !pattern.empty()) {
      const std::string_view name = GetFirstName(path);
      const std::string_view wanted = GetFirstName(pattern);
      if (IsWildcard(wanted) ? !IsEntryName(name) : name != wanted)
         return false;
      path.remove_prefix(name.size() + 1);
      pattern.remove_prefix(wanted.size() + 1);
   }
   // Both must run out together: "/a/#/" doesn't match "/a/#7/b/".
   return path.empty() && pattern.empty();
}

}  // namespace Dorn
}  // namespace Lumarin
