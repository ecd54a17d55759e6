#include "namespaceScopes.h"

#include <algorithm>

#include "tavor/soap/names.h"

namespace Tavor {
namespace SoapParse {

void NamespaceScopes::Declare(std::string_view prefix, std::string_view uri) {
   if (_declarations.empty()) {
      _declarations.reserve(FEW);
      _texts.reserve(FEW * 50);
   }
   const int index = static_cast<int>(_declarations.size());
   const int hidden = FindDeclaration(prefix);
   const std::size_t begin = _texts.size();
   _texts.append(prefix).append(uri).push_back('\0');
   _declarations.push_back({begin, begin + prefix.size(), uri == XSI_NAMESPACE, hidden});
   PutInForce(index, index);
}

void NamespaceScopes::Drop(int count) {
   for (; count > 0; count--) {
      const Declaration& last = _declarations.back();
      PutInForce(static_cast<int>(_declarations.size()) - 1, last.hidden);
      _texts.resize(last.prefix);
      _declarations.pop_back();
   }
}

// Notes which declaration holds for the prefix of the one at `index`.
void NamespaceScopes::PutInForce(int index, int declaration) {
   const std::string_view prefix = GetPrefix(index);
   if (prefix.empty())
      _default = declaration;
   else if (declaration >= FEW)
      _beyondFew[std::string(prefix)] = declaration;
   else if (index >= FEW)
      _beyondFew.erase(std::string(prefix));
}

int NamespaceScopes::FindDeclaration(std::string_view prefix) const {
   if (prefix.empty())
      return _default;
   if (const auto found = _beyondFew.find(prefix); found != _beyondFew.end())
      return found->second;
   int index = std::min(static_cast<int>(_declarations.size()), FEW) - 1;
   while (index != NONE && GetPrefix(index) != prefix)
      index--;
   return index;
}

std::string_view NamespaceScopes::GetPrefix(int index) const {
   const Declaration& declaration = _declarations[index];
   return {&_texts[declaration.prefix], declaration.uri - declaration.prefix};
}

}  // namespace SoapParse
}  // namespace Tavor
