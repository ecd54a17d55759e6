/*
 * Reads paths such as "config.device[4000].name" in place. A position is the index at which a
 * component's text begins, just after its "." or "[", and NextPos leads from one to the next until
 * NO_POS. Malformed text is refused with the InvalidProperty fault, but only when a walk reaches
 * it. Comparisons and IsPrefix work on the raw characters and check nothing.
 */
#include <tavor/propertyPath.h>

#include <algorithm>
#include <array>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include "pathParts.h"

namespace Tavor {
namespace {

// Letters and "_" weigh more than all other characters. So a path comes before all that stands below it, and
// "A" added to a path ends the range of its descendants.
constexpr std::array<int, 256> MakeWeights() {
   std::array<int, 256> weights = {};
   for (int c = 0; c < 256; c++) {
      bool isHeavy = ('A' <= c && c <= 'Z') || ('a' <= c && c <= 'z') || c == '_';
      // The lightest letter, "A", weighs 65 * 255 = 16575, while the other characters stay at 255
      // or less.
      weights[c] = isHeavy ? c * 255 : c;
   }
   return weights;
}

constexpr std::array<int, 256> WEIGHTS = MakeWeights();

int ComparePaths(std::string_view a, std::string_view b) {
   const std::size_t common = CountCommonStart(a, b);
   // The cast keeps bytes above 127 from becoming negative indexes.
   if (common < std::min(a.size(), b.size()))
      return WEIGHTS[static_cast<unsigned char>(a[common])] - WEIGHTS[static_cast<unsigned char>(b[common])];
   // One path begins with the other, so the shorter comes first: "config" against "config.name"
   // gives 6 - 11 = -5.
   return static_cast<int>(a.size()) - static_cast<int>(b.size());
}

bool IsIdentifier(const PropertyPath& path, unsigned pos) {
   return pos < path.size() && (pos == 0 || path[pos - 1] == '.');
}

bool IsKey(const PropertyPath& path, unsigned pos) {
   return 0 < pos && pos < path.size() && path[pos - 1] == '[';
}

// The end of the component at `pos`: the position after it, where a separator or the end of the path must
// stand.
std::size_t FindComponentEnd(const PropertyPath& path, unsigned pos) {
   if (IsIdentifier(path, pos))
      return std::find_if(path.begin() + pos, path.end(), [](char c) { return c == '.' || c == '['; }) -
             path.begin();
   if (!IsKey(path, pos))
      RefusePath(path);
   if (path[pos] != '"') {
      std::size_t close = path.find(']', pos);
      if (close == std::string::npos)
         RefusePath(path);
      return close + 1;
   }
   std::size_t i = pos + 1;
   // A backslash takes the next character with it, so an escaped quote doesn't end the key. This
   // may step past the end, which the check below refuses.
   while (i < path.size() && path[i] != '"')
      i += path[i] == '\\' ? 2 : 1;
   if (i + 1 >= path.size() || path[i + 1] != ']')
      RefusePath(path);
   return i + 2;
}

}  // namespace

int PropertyPath::Compare(const PropertyPath& other) const {
   return ComparePaths(*this, other);
}

int PropertyPath::Compare(const char* other) const {
   return ComparePaths(*this, other);
}

int PropertyPath::Compare(const std::string& other) const {
   return ComparePaths(*this, other);
}

bool PropertyPath::IsPrefix(const PropertyPath& prefix) const {
   if (compare(0, prefix.size(), prefix) != 0)
      return false;
   // A separator must follow, or "config" would count as a prefix of "configIssue".
   return size() == prefix.size() || (*this)[prefix.size()] == '[' || (*this)[prefix.size()] == '.';
}

// In "config.device[4000].name" the positions are 0, 7, 14 and 20, then NO_POS. A separator with
// nothing after it is refused.
unsigned PropertyPath::NextPos(unsigned pos) const {
   std::size_t end = FindComponentEnd(*this, pos);
   if (end == size())
      return NO_POS;
   if (((*this)[end] != '.' && (*this)[end] != '[') || end + 1 == size())
      RefusePath(*this);
   return static_cast<unsigned>(end + 1);
}

// Walks the whole path, so it also refuses one that is malformed anywhere or empty.
unsigned PropertyPath::LastPos() const {
   unsigned last = 0;
   for (unsigned pos = 0; pos != NO_POS; pos = NextPos(pos))
      last = pos;
   return last;
}

std::string PropertyPath::GetIdentifier(unsigned pos) const {
   LUMARIN_ASSERT(IsIdentifier(*this, pos), "IsIdentifier(pos)", "lib/tavor/values/propertyPath");
   const unsigned next = NextPos(pos);
   return substr(pos, next == NO_POS ? npos : next - 1 - pos);
}

int PropertyPath::GetIntKey(unsigned pos) const {
   LUMARIN_ASSERT(IsKey(*this, pos) && (*this)[pos] != '"', "IsIntKey(pos) && pos < size()",
                  "lib/tavor/values/propertyPath");
   std::size_t close = find(']', pos);
   // Empty brackets, as a schema has them, are no key.
   if (close == npos || close == pos)
      RefusePath(*this);
   try {
      return Lumarin::StringUtil::ParseInt(substr(pos, close - pos));
   } catch (const Lumarin::NumberFormatException&) {  // out of range, too
      RefusePath(*this);
   }
}

std::string PropertyPath::GetStringKey(unsigned pos) const {
   LUMARIN_ASSERT(IsKey(*this, pos) && (*this)[pos] == '"', "IsStringKey(pos) && pos < size()",
                  "lib/tavor/values/propertyPath");
   std::string key;
   for (std::size_t i = pos + 1; i < size(); i++) {
      if ((*this)[i] == '"')
         return key;
      // Drops the backslash and takes the next character as it is; a path that ends right after
      // the backslash is refused.
      if ((*this)[i] == '\\' && ++i == size())
         break;
      key += (*this)[i];
   }
   RefusePath(*this);
}

PropertyPath PropertyPath::Parent() const {
   unsigned last = LastPos();
   // A path of one component has no parent. Otherwise the cut falls before the separator: "a.b[3]"
   // has its last position at 4 and gives "a.b".
   if (last == 0)
      RefusePath(*this);
   return substr(0, last - 1);
}

PropertyPath PropertyPath::PrefixPath(unsigned pos) const {
   unsigned next = NextPos(pos);
   return next == NO_POS ? *this : PropertyPath(substr(0, next - 1));
}

// Gives an upper bound for ordered lookups rather than a real neighbour: "config.name" and
// "config[3]" both sort before "configA".
PropertyPath PropertyPath::NextSibling() const {
   return *this + "A";
}

// Components are reported as they are read, so the visitor may have seen the first ones when a
// later one is refused.
void WalkPropertyPath(const PropertyPath& path, PropertyPathVisitor* visitor) {
   for (unsigned pos = 0; pos != PropertyPath::NO_POS; pos = path.NextPos(pos))
      if (IsIdentifier(path, pos))
         visitor->PropName(path.GetIdentifier(pos));
      else if (!IsKey(path, pos))
         RefusePath(path);
      else if (path[pos] == '"')
         visitor->StringKey(path.GetStringKey(pos));
      else
         visitor->IntKey(path.GetIntKey(pos));
}

}  // namespace Tavor
