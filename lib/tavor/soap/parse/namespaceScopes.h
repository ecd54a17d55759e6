#pragma once

// Which namespace each prefix stands for, at the place that a parser has come to. "" is the prefix of the
// default namespace. No document can make an operation slow, however many prefixes it declares.

#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace Tavor {
namespace SoapParse {

class NamespaceScopes {
public:
   // Good until the next change.
   struct Namespace {
      const char* uri = "";  // for a prefix that isn't declared
      bool isXsi = false;    // that of xsi:type and xsi:nil
   };

   void Declare(std::string_view prefix, std::string_view uri);
   // Takes back the latest declarations.
   void Drop(int count);

   Namespace Find(std::string_view prefix) const { return GetNamespace(FindDeclaration(prefix)); }
   Namespace GetDefault() const { return GetNamespace(_default); }

private:
   static constexpr int NONE = -1;
   // Up to this many declarations are searched one by one. Most documents have no more.
   static constexpr int FEW = 8;

   struct Declaration {
      std::size_t prefix, uri;  // where they begin in _texts
      bool isXsi;
      int hidden;  // the declaration that was in force before
   };

   int FindDeclaration(std::string_view prefix) const;
   void PutInForce(int index, int declaration);
   std::string_view GetPrefix(int index) const;
   Namespace GetNamespace(int index) const {
      if (index == NONE)
         return {};
      return {&_texts[_declarations[index].uri], _declarations[index].isXsi};
   }

   std::vector<Declaration> _declarations;  // of all open elements, in their order
   std::string _texts;                      // of each its prefix, its URI and a zero byte
   // The declarations in force.
   int _default = NONE;
   std::map<std::string, int, std::less<>> _beyondFew;
};

}  // namespace SoapParse
}  // namespace Tavor
