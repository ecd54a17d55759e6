#include "linkTable.h"

#include <map>

#include <tavor/array.h>
#include "secrets.h"

namespace Tavor {
namespace {

// Ordered, not hashed: the keys come from outside.
typedef std::map<std::string, DataObject*> ObjectsByKey;

// No link can name an object that has no text as its key.
void Register(Any* value, ObjectsByKey& objects) {
   if (const DataArrayBase* array = dynamic_cast<const DataArrayBase*>(value)) {
      for (int i = 0; i < array->GetLength(); i++)
         Register(array->GetAt(i), objects);
   } else if (DataObject* object = dynamic_cast<DataObject*>(value)) {
      DataProperty* key = object->_GetDataType()->GetProperty("key");
      if (key != nullptr && key->GetType()->GetKind() == Type::KIND_STRING &&
          (!key->IsOptional() || key->IsSet(object)))
         objects[key->GetString(object)] = object;
   }
}

}  // namespace

LinkTable::~LinkTable() {
   for (std::size_t i = 0; i < _resolved; i++)
      _links[i].property->SetObject(_links[i].object, nullptr);
}

void LinkTable::AddLink(DataObject* object, DataProperty* property, std::vector<std::string> keys,
                        bool isSecret) {
   _links.push_back({object, property, std::move(keys), isSecret});
}

bool LinkTable::Resolve(std::string& unknownKey) {
   const Lumarin::RefVector<Any> linkables = std::exchange(_linkables, {});
   if (_resolved == _links.size())
      return true;
   ObjectsByKey objects;
   for (Any* linkable : linkables)
      Register(linkable, objects);

   for (; _resolved < _links.size(); _resolved++) {
      const Link& link = _links[_resolved];
      Lumarin::Ref<Any> value;
      ArrayType* arrayType = dynamic_cast<ArrayType*>(link.property->GetType());
      if (arrayType != nullptr)
         arrayType->CreateInstance(value);
      for (const std::string& key : link.keys) {
         const auto found = objects.find(key);
         if (found == objects.end()) {
            unknownKey = link.isSecret ? NOT_SHOWN : key;
            return false;
         }
         if (arrayType == nullptr)
            value = found->second;
         else
            Lumarin::NarrowToType<DataArrayBase>(value)->CheckedAppend(found->second);
      }
      link.property->SetObject(link.object, value);
   }
   return true;
}

void LinkTable::Keep() {
   _links.clear();
   _resolved = 0;
}

}  // namespace Tavor
