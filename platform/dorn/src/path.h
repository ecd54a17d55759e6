#pragma once

// Paths, each in its one plain form: absolute, without empty names, "." or "..", with "/" at the end, and
// short enough for the callers' buffers. All functions but Resolve and IsPlainPath expect that form.

#include <cstdint>
#include <string>
#include <string_view>

namespace Lumarin {
namespace Dorn {

// Of an entry or a connection; never 0.
typedef std::uint64_t Number;

inline constexpr std::string_view CONNECTIONS = "/db/connection/";
inline constexpr std::string_view KEEP_ALIVE = "keepalive/";

// Brings `path`, which may be relative to `current`, into the plain form. Gives 0 or a DornResult. `out`
// may be `current`.
int Resolve(std::string_view current, const char* path, std::string& out);
bool IsPlainPath(const std::string& path);

inline bool IsBelow(std::string_view path, std::string_view top) {  // or the same
   return path.substr(0, top.size()) == top;
}
std::string_view GetParent(std::string_view path);     // of the root: ""
std::string_view GetLastName(std::string_view path);   // names come without "/"
std::string_view GetFirstName(std::string_view rest);  // of the rest of a path after a "/"

inline bool IsEntryName(std::string_view name) {
   return !name.empty() && name[0] == '#';
}
inline bool IsWildcard(std::string_view name) {
   return name == "#" || name == "##";
}
Number GetEntryNumber(std::string_view name);  // 0 for any other name
std::string MakeEntryPath(std::string_view array, Number number);
Number GetConnectionNumber(std::string_view path);  // 0 when it is no connection's path
bool IsKeepAlive(std::string_view path);            // a "cmd/keepalive"

// The order of siblings: wildcards, entries by number, the others by name.
bool ComesBefore(std::string_view name, std::string_view other);

bool HasWildcard(std::string_view pattern);
bool Matches(std::string_view path, std::string_view pattern);

}  // namespace Dorn
}  // namespace Lumarin
