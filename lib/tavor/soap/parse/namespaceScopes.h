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
   struct Namespace {
      std::string uri;
      bool isXsi;  // that of xsi:type and xsi:nil
   };

   void Declare(const char* prefix, const char* uri);
   // Takes back the latest declarations.
   void Drop(int count);

   // Null for a prefix that isn't declared. Good until the next change.
   const Namespace* Find(std::string_view prefix) const;
   const Namespace* GetDefault() const { return _default == NONE ? nullptr : &_declarations[_default].ns; }

private:
   static constexpr int NONE = -1;
   typedef std::map<std::string, int, std::less<>> Prefixes;

   struct Declaration {
      Namespace ns;
      Prefixes::iterator prefix;  // the end for the default namespace
      int hidden;                 // the declaration that was in force before
   };

   std::vector<Declaration> _declarations;  // of all open elements, in their order
   // The declarations in force.
   Prefixes _prefixes;
   int _default = NONE;
};

}  // namespace SoapParse
}  // namespace Tavor
