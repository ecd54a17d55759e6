#include "linkedCopy.h"

#include <vector>

#include <boost/unordered/unordered_flat_map.hpp>

#include "tavor/values/parts.h"

namespace Tavor {
namespace {

using Lumarin::Ref;

class LinkedCopy {
public:
   Ref<Any> Make(Any* value) {
      const Ref<Any> copy = Copy(value);
      while (!_pending.empty() || !_links.empty()) {
         if (_pending.empty())
            Redirect();
         else
            LookThrough();
      }
      return copy;
   }

private:
   struct Pair {
      Any* original;
      Any* copy;
   };
   struct Link {
      DataObject* holder;  // a copy
      DataProperty* property;
   };

   Ref<Any> Copy(Any* value) {
      Ref<Any> copy = value->_Clone();
      Note(value, copy);
      return copy;
   }

   void Note(Any* original, Any* copy) {
      _copies.emplace(original, copy);
      _pending.push_back({original, copy});
   }

   // Notes the next pair, and what stands at the same places in both.
   void LookThrough() {
      const Pair pair = _pending.back();
      _pending.pop_back();
      std::vector<Any*> parts;
      ForEachPart(pair.original, [&](DataField*, Any* part) { parts.push_back(part); });
      auto part = parts.begin();
      ForEachPart(pair.copy, [&](DataProperty* property, Any* copy) {
         Any* const original = *part++;
         if (original != nullptr && property != nullptr && property->IsLink())
            _links.push_back({KnownCast<DataObject>(pair.copy), property});
         else if (original != copy)
            Note(original, copy);
      });
   }

   // The links of a copy lead to the originals at first.
   void Redirect() {
      const Link link = _links.back();
      _links.pop_back();
      Ref<Any> target;
      link.property->GetObject(link.holder, target);
      if (auto* targets = KnownCast<DataArrayBase>(target.Get())) {
         Ref<Any> copies;
         Lumarin::NarrowToType<ArrayType>(link.property->GetType())->CreateInstance(copies);
         for (int i = 0; i < targets->GetLength(); i++)
            Lumarin::NarrowToType<DataArrayBase>(copies)->CheckedAppend(GetCopy(targets->GetAt(i)));
         target = copies;
      } else {
         target = GetCopy(target);
      }
      link.property->SetObject(link.holder, target);
   }

   Ref<Any> GetCopy(Any* original) {
      if (original == nullptr)
         return nullptr;
      const auto found = _copies.find(original);
      return found == _copies.end() ? Copy(original) : Ref<Any>(found->second);
   }

   std::vector<Pair> _pending;
   std::vector<Link> _links;
   boost::unordered_flat_map<Any*, Any*> _copies;  // by their originals
};

// Links that lead out of the value are unset too, but not followed: they may lead into another value.
void UnsetLinksUnlessHeld(Any* value) {
   struct Known {
      int references = 0;  // from here and from within the value
      bool isWithin = false;
   };
   struct Link {
      DataObject* holder;
      DataProperty* property;
   };
   boost::unordered_flat_map<Any*, Known> objects = {{value, {1, true}}};
   std::vector<Link> links;
   std::vector<Any*> pending = {value};
   while (!pending.empty()) {
      Any* const holder = pending.back();
      pending.pop_back();
      ForEachPart(holder, [&](DataProperty* property, Any* part) {
         const bool isArray = KnownCast<DataArrayBase>(part) != nullptr;
         if (!isArray && KnownCast<DataObject>(part) == nullptr)
            return;  // it has no parts
         Known& known = objects[part];
         ++known.references;
         if (property == nullptr || !property->IsLink()) {
            if (!std::exchange(known.isWithin, true))
               pending.push_back(part);
            return;
         }
         links.push_back({KnownCast<DataObject>(holder), property});
         if (isArray) {
            known.isWithin = true;
            ForEachPart(part, [&](DataProperty*, Any* target) { ++objects[target].references; });
         }
      });
   }
   for (const auto& [object, known] : objects)
      if (known.isWithin && object->GetRefCount() > known.references)
         return;
   for (const Link& link : links)
      link.property->SetObject(link.holder, nullptr);
}

}  // namespace

bool HoldsLink(Any* value) {
   std::vector<Any*> pending = {value};
   bool isFound = false;
   while (!pending.empty() && !isFound) {
      Any* const next = pending.back();
      pending.pop_back();
      ForEachPart(next, [&](DataField* field, Any* part) {
         if (part == nullptr || IsPrimitiveKind(part->_GetType()->GetKind()))
            return;
         isFound = isFound || (field != nullptr && field->IsLink());
         pending.push_back(part);
      });
   }
   return isFound;
}

void UnsetLastLinks(Any* value) {
   try {
      if (value != nullptr && HoldsLink(value))
         UnsetLinksUnlessHeld(value);
   } catch (const std::bad_alloc&) {  // they stay
   }
}

Ref<Any> CopyWithLinks(Any* value) {
   return LinkedCopy().Make(value);
}

}  // namespace Tavor
