#include "linkTable.h"

#include <algorithm>

#include <tavor/array.h>
#include "secrets.h"

namespace Tavor {

LinkTable::~LinkTable() {
   for (const Link& link : _set)
      link.property->SetObject(link.object, nullptr);
}

void LinkTable::AddLink(DataObject* object, DataProperty* property, std::vector<std::string> keys,
                        bool isSecret) {
   WaitingLink& link = _waiting.emplace_back(WaitingLink{{object, property}, {}, isSecret});
   for (std::string& key : keys)
      link.targets.push_back(&*_targets.try_emplace(std::move(key)).first);
}

bool LinkTable::Resolve(std::string& unknownKey) {
   const Value value = _inner.empty() ? Value{0, 0, 0} : _inner.back();
   const auto ownLinkables = _linkables.begin() + value.linkables;
   std::move(ownLinkables, _linkables.end(), std::back_inserter(_ended));
   _linkables.erase(ownLinkables, _linkables.end());
   if (_waiting.size() > value.waiting) {
      for (; _registered < _ended.size(); _registered++)
         Register(_ended[_registered]);
      const auto set = [&](const WaitingLink& link) { return Set(link, value.ended); };
      _waiting.erase(std::remove_if(_waiting.begin() + value.waiting, _waiting.end(), set), _waiting.end());
   }
   if (!_inner.empty()) {
      _inner.pop_back();
      return true;
   }
   if (!_waiting.empty()) {
      const WaitingLink& link = _waiting.front();
      unknownKey = link.isSecret ? NOT_SHOWN : FindMissing(link, 0)->first;
      return false;
   }
   _ended.clear();
   _registered = 0;
   _targets.clear();
   return true;
}

// No link can name an object that has no text as its key.
void LinkTable::Register(Any* value) {
   if (const DataArrayBase* array = dynamic_cast<const DataArrayBase*>(value)) {
      for (int i = 0; i < array->GetLength(); i++)
         Register(array->GetAt(i));
   } else if (DataObject* object = dynamic_cast<DataObject*>(value)) {
      DataProperty* key = object->_GetDataType()->GetProperty("key");
      if (key != nullptr && key->GetType()->GetKind() == Type::KIND_STRING &&
          (!key->IsOptional() || key->IsSet(object)))
         _targets[key->GetString(object)] = {object, _registered};
   }
}

// The first of the link's objects that isn't among those from `place` on; null when all are.
const LinkTable::Targets::value_type* LinkTable::FindMissing(const WaitingLink& link, std::size_t place) {
   for (const Targets::value_type* target : link.targets)
      if (target->second.object == nullptr || target->second.place < place)
         return target;
   return nullptr;
}

// False, without an effect, when an object is missing.
bool LinkTable::Set(const WaitingLink& link, std::size_t place) {
   if (FindMissing(link, place) != nullptr)
      return false;
   Lumarin::Ref<Any> value;
   if (ArrayType* arrayType = dynamic_cast<ArrayType*>(link.property->GetType())) {
      arrayType->CreateInstance(value);
      for (const Targets::value_type* target : link.targets)
         Lumarin::NarrowToType<DataArrayBase>(value)->CheckedAppend(target->second.object);
   } else {
      value = link.targets.front()->second.object;
   }
   _set.push_back(link);  // first, since it may run out of memory
   link.property->SetObject(link.object, value);
   return true;
}

}  // namespace Tavor
