#pragma once

// Owns things that each stand for one managed object, and finds them by its id. It keeps no copy of the ids:
// a thing has `GetId()`.
//
// The ids may come from clients, and there may be very many. So they have a hash that nobody can foresee.

#include <memory>
#include <string_view>

#include <boost/unordered/unordered_flat_set.hpp>

#include "tavor/values/idHash.h"

namespace Tavor {
namespace PropertyProviderGraph {

template<class T>
class IdSet {
public:
   T* Find(std::string_view id) const {
      const auto found = _things.find(id);
      return found == _things.end() ? nullptr : found->get();
   }
   // No other has its id.
   T& Insert(std::unique_ptr<T> thing) { return **_things.insert(std::move(thing)).first; }
   void Erase(const T& thing) { _things.erase(_things.find(IdOf(thing))); }
   std::size_t GetSize() const { return _things.size(); }

private:
   static std::string_view IdOf(std::string_view id) { return id; }
   static std::string_view IdOf(const T& thing) { return thing.GetId(); }
   static std::string_view IdOf(const std::unique_ptr<T>& thing) { return thing->GetId(); }

   struct Hash {
      typedef void is_transparent;
      template<class Key>
      std::size_t operator()(const Key& key) const {
         return IdHash()(IdOf(key));
      }
   };
   struct Equal {
      typedef void is_transparent;
      template<class A, class B>
      bool operator()(const A& a, const B& b) const {
         return IdOf(a) == IdOf(b);
      }
   };

   boost::unordered_flat_set<std::unique_ptr<T>, Hash, Equal> _things;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
