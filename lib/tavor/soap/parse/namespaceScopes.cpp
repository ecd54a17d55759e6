#include "namespaceScopes.h"

#include <cstring>

#include "tavor/soap/names.h"

namespace Tavor {
namespace SoapParse {

void NamespaceScopes::Declare(const char* prefix, const char* uri) {
   if (_declarations.empty())
      _declarations.reserve(8);
   const auto entry = *prefix == '\0' ? _prefixes.end() : _prefixes.try_emplace(prefix, NONE).first;
   int& inForce = entry == _prefixes.end() ? _default : entry->second;
   _declarations.push_back({{uri, std::strcmp(uri, XSI_NAMESPACE) == 0}, entry, inForce});
   inForce = static_cast<int>(_declarations.size()) - 1;
}

void NamespaceScopes::Drop(int count) {
   for (; count > 0; count--) {
      const Declaration& last = _declarations.back();
      if (last.prefix == _prefixes.end())
         _default = last.hidden;
      else if (last.hidden != NONE)
         last.prefix->second = last.hidden;
      else
         _prefixes.erase(last.prefix);
      _declarations.pop_back();
   }
}

const NamespaceScopes::Namespace* NamespaceScopes::Find(std::string_view prefix) const {
   if (prefix.empty())
      return GetDefault();
   const auto found = _prefixes.find(prefix);
   return found == _prefixes.end() || found->second == NONE ? nullptr : &_declarations[found->second].ns;
}

}  // namespace SoapParse
}  // namespace Tavor
