#pragma once

// The links of values that are being read. A link is written as the key of its object, which may come later
// in the text: readers note both as they come, and resolve the links at the end of each value.
//
// Links hold their objects and may lead round in a circle, which nobody would free. So they stand only until
// the table goes, unless the values have found an owner by then: see `Keep`.

#include <string>
#include <vector>

#include <tavor/field.h>

namespace Tavor {

class LinkTable {
public:
   LinkTable() = default;
   LinkTable(const LinkTable&) = delete;
   ~LinkTable();

   // What a linkable property holds: an object, or an array of them. Of two with one key, the last has it.
   void AddLinkable(Any* value) { _linkables.push_back(value); }
   // One key, or one for each item of an array.
   void AddLink(DataObject* object, DataProperty* property, std::vector<std::string> keys, bool isSecret);

   // Ends a value: sets its links, and forgets its objects. False when no object has a key; `unknownKey` is
   // then fit for a message. An object of the wrong type throws `TypeMismatchException`.
   bool Resolve(std::string& unknownKey);
   // The links that are resolved stay.
   void Keep();

private:
   struct Link {
      Lumarin::Ref<DataObject> object;
      DataProperty* property;
      std::vector<std::string> keys;
      bool isSecret;
   };

   Lumarin::RefVector<Any> _linkables;
   std::vector<Link> _links;
   std::size_t _resolved = 0;  // so many of the links, from the first, are set
};

}  // namespace Tavor
