/*
 * Turns the keys that were noted during reading into references between objects. Links wait in a
 * list; when a value ends, its linkable objects join the ended ones, are entered under their keys
 * where links wait, and each link whose objects are all known is set. The others wait for the
 * value around it. Links and objects share one target for each key, which holds the object
 * registered last and its place, and comparing that place with the start of a value tells whether
 * the object came from within it.
 */
#include "linkTable.h"

#include <algorithm>

#include <boost/unordered/unordered_flat_map.hpp>

#include <tavor/array.h>
#include "secrets.h"

namespace Tavor {

// Undoes the links that nobody has kept, also when an exception ends the reading.
LinkTable::~LinkTable() {
   for (const Link& link : _set)
      link.property->SetObject(link.object, nullptr);
}

void LinkTable::AddLink(DataObject* object, DataProperty* property, std::vector<std::string> keys,
                        bool isSecret) {
   WaitingLink& link = _waiting.emplace_back(WaitingLink{{object, property}, {}, isSecret});
   // A key gets its target even before an object has it, and registration later fills in the same
   // entry. The items point into the map, whose entries stay where they are when others are added.
   for (std::string& key : keys)
      link.items.push_back({&*_targets.try_emplace(std::move(key)).first});
}

bool LinkTable::Resolve(std::string* unknownKey) {
   const Place value = _inner.empty() ? Place{0, 0, 0} : _inner.back();
   // Has to come before the value's own objects join `_ended`, because `FindNearest` must see only
   // those of values within it.
   EndObject(value);
   // Divides inner objects from own ones. If 3 have ended before, own objects get places from 3
   // on; a target with place 1 belongs to an earlier value, so the link falls back on `nearest`.
   const std::size_t own = _ended.size();
   const auto ownLinkables = _linkables.begin() + value.linkables;
   std::move(ownLinkables, _linkables.end(), std::back_inserter(_ended));
   _linkables.erase(ownLinkables, _linkables.end());
   // Without a waiting link, registration is put off, and a later `RegisterEnded` catches up.
   if (_waiting.size() > value.waiting) {
      RegisterEnded();
      const auto ownLinks = _waiting.begin() + value.waiting;
      for (auto link = ownLinks; link != _waiting.end(); ++link)
         for (Item& item : link->items)
            if (item.object == nullptr)
               item.object = item.target->second.place >= own ? item.target->second.object : item.nearest;
      const auto set = [&](const WaitingLink& link) { return Set(link); };
      // `Set` does its work while it is asked: the links it could set are dropped here, and the
      // others stay in their order.
      _waiting.erase(std::remove_if(ownLinks, _waiting.end(), set), _waiting.end());
   }
   if (!_inner.empty()) {
      _inner.pop_back();
      return true;
   }
   // `Set` has refused each link that is left, so `FindMissing` finds an item. Only callers with
   // an inner value open can do without `unknownKey`.
   if (!_waiting.empty()) {
      const WaitingLink& link = _waiting.front();
      *unknownKey = link.isSecret ? NOT_SHOWN : FindMissing(link)->target->first;
      return false;
   }
   _ended.clear();
   _registered = 0;
   _targets.clear();
   return true;
}

// An item keeps the first object it gets. As objects end from the inside out, that comes from the
// innermost one around the link that contains a value with the key.
void LinkTable::FindNearest(const Place& begin) {
   RegisterEnded();
   for (auto link = _waiting.begin() + begin.waiting; link != _waiting.end(); ++link)
      for (Item& item : link->items)
         if (item.nearest == nullptr && item.target->second.place >= begin.ended)
            item.nearest = item.target->second.object;
}

// Equal keys share a target, so comparing addresses is enough. Items that an inner object has
// already served are left alone.
void LinkTable::FindOwn(const Place& begin) {
   boost::unordered_flat_map<const Target*, DataObject*> own;
   for (auto linkable = _linkables.begin() + begin.linkables; linkable != _linkables.end(); ++linkable)
      own[linkable->target] = Lumarin::NarrowToType<DataObject>(linkable->value);
   for (auto link = _waiting.begin() + begin.waiting; link != _waiting.end(); ++link)
      for (Item& item : link->items)
         if (const auto found = own.find(&item.target->second); item.object == nullptr && found != own.end())
            item.object = found->second;
}

// Goes on where the last call stopped. A later object replaces an earlier one with the same key.
void LinkTable::RegisterEnded() {
   for (; _registered < _ended.size(); _registered++) {
      const Linkable& linkable = _ended[_registered];
      if (linkable.target != nullptr)
         *linkable.target = {Lumarin::NarrowToType<DataObject>(linkable.value), _registered};
      else
         Register(linkable.value);
   }
}

// No link can name an object that has no text as its key.
void LinkTable::Register(Any* value) {
   if (const DataArrayBase* array = dynamic_cast<const DataArrayBase*>(value)) {
      // The items all get the place of their array.
      for (int i = 0; i < array->GetLength(); i++)
         Register(array->GetAt(i));
   } else if (DataObject* object = dynamic_cast<DataObject*>(value)) {
      DataProperty* key = object->_GetDataType()->GetProperty("key");
      if (key != nullptr && key->GetType()->GetKind() == Type::KIND_STRING &&
          (!key->IsOptional() || key->IsSet(object)))
         _targets[key->GetString(object)] = {object, _registered};
   }
}

// Null when the link has all its objects.
const LinkTable::Item* LinkTable::FindMissing(const WaitingLink& link) {
   // An `ABSENT` item has no object and yet isn't missing: it becomes a null item.
   const auto isMissing = [](const Item& item) {
      return item.object == nullptr && item.target->first != ABSENT;
   };
   const auto missing = std::find_if(link.items.begin(), link.items.end(), isMissing);
   return missing == link.items.end() ? nullptr : &*missing;
}

// False, without an effect, when an object is missing.
bool LinkTable::Set(const WaitingLink& link) {
   if (FindMissing(link) != nullptr)
      return false;
   Lumarin::Ref<Any> value;
   if (ArrayType* arrayType = dynamic_cast<ArrayType*>(link.property->GetType())) {
      arrayType->CreateInstance(value);
      for (const Item& item : link.items)
         Lumarin::NarrowToType<DataArrayBase>(value)->CheckedAppend(item.object);
   } else {
      value = link.items.front().object;
   }
   _set.push_back(link);  // first, since it may run out of memory
   link.property->SetObject(link.object, value);
   return true;
}

}  // namespace Tavor
