#pragma once

// The links of values that are being read. A link is written as the key of its object, which may come later
// in the text: readers note both as they come, and resolve the links at the end of each value. Stores and the
// database have a copy of the object in place of the key. There, the reader gives equal objects the same key.
//
// A field of any type holds a value of its own, such as a property of one of many managed objects: its links
// lead to its own objects if these have the keys, and its objects give way to those around it. Where several
// such values have the key, a link out of one gets the nearest: that of the same managed object.
//
// Links hold their objects and may lead round in a circle, which nobody would free. So they stand only until
// the table goes, unless the values have found an owner by then: see `Keep`.

#include <map>
#include <string>
#include <vector>

#include <tavor/field.h>

namespace Tavor {

class LinkTable {
public:
   static inline const std::string ABSENT{'\0'};  // stands for a null item: no text has such a key

   LinkTable() = default;
   LinkTable(const LinkTable&) = delete;
   ~LinkTable();

   // What a linkable property holds: an object, or an array of them. Of two with one key, the last has it.
   void AddLinkable(Any* value) { _linkables.push_back({value, nullptr}); }
   // For a single object that goes by this key, whatever its property "key" says. Of two objects with one
   // such key, a link prefers the one in the innermost object around it.
   void AddLinkable(DataObject* object, const std::string& key) {
      _linkables.push_back({object, &_targets[key]});
   }
   // One key, or one for each item of an array, which may be `ABSENT`.
   void AddLink(DataObject* object, DataProperty* property, std::vector<std::string> keys, bool isSecret);

   // How much there was in each list when a value or an object began.
   struct Place {
      std::size_t linkables, ended, waiting;
   };
   Place GetPlace() const { return {_linkables.size(), _ended.size(), _waiting.size()}; }

   // The links since then are in an object that isn't needed.
   void DropLinks(const Place& begin) { _waiting.erase(_waiting.begin() + begin.waiting, _waiting.end()); }

   // For each object that has been read, with the place where it began.
   void EndObject(const Place& begin) {
      if (_waiting.size() > begin.waiting && _linkables.size() > begin.linkables && _linkables.back().target)
         FindOwn(begin);
      if (_waiting.size() > begin.waiting && _ended.size() > begin.ended)
         FindNearest(begin);
   }

   // A value of its own begins; `Resolve` ends it.
   void BeginInner() { _inner.push_back(GetPlace()); }
   // Ends the innermost value: sets its links. Those that lead out of it wait for the value around it. False
   // when there is none and no object has a key; `unknownKey` is then fit for a message. An object of the
   // wrong type throws `TypeMismatchException`.
   bool Resolve(std::string* unknownKey = nullptr);

   bool HasLinks() const { return !_set.empty(); }
   // The links that are resolved stay.
   void Keep() { _set.clear(); }

private:
   struct Target {
      DataObject* object = nullptr;  // null until one with the key is registered
      std::size_t place = 0;         // where in _ended it stands, or its array
   };
   typedef std::map<std::string, Target> Targets;  // ordered, not hashed: the keys come from outside

   struct Linkable {
      Lumarin::Ref<Any> value;
      Target* target;  // null where the object's own key counts
   };
   struct Link {
      Lumarin::Ref<DataObject> object;
      DataProperty* property;
   };
   // One for each key of a link.
   struct Item {
      const Targets::value_type* target;
      DataObject* object = nullptr;   // that of the innermost value that has the key; null until it has ended
      DataObject* nearest = nullptr;  // among those of values within that one: for links that find no other
   };
   struct WaitingLink : Link {
      std::vector<Item> items;
      bool isSecret;
   };

   void FindNearest(const Place& begin);
   void FindOwn(const Place& begin);
   void RegisterEnded();
   void Register(Any* value);
   static const Item* FindMissing(const WaitingLink& link);
   bool Set(const WaitingLink& link);

   std::vector<Place> _inner;         // those that are open
   std::vector<Linkable> _linkables;  // of the open values,
   std::vector<Linkable> _ended;      // and of the others, in the order in which these ended
   std::size_t _registered = 0;       // this many of _ended are in _targets: none before the first link
   Targets _targets;                  // by key
   std::vector<WaitingLink> _waiting;
   std::vector<Link> _set;
};

}  // namespace Tavor
