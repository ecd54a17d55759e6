#pragma once

// What a client knows of the objects of one filter, from nothing but updates; and what it should know, worked
// out from the spec and the objects in the plainest way.
//
//    picture.Apply(filterUpdate);
//    EXPECT_EQ(picture.objects, GetTruePicture(network, spec).objects);
//
// A value is taken apart into its leaves, by path. Items with keys stand by their keys, so their order
// doesn't count; an empty array is as good as an unset one. Where a key stands twice, its path leads to the
// first item, and the next one is at `path#`.

#include <map>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include <tavor/printValue.h>

#include "filterSpecs.h"
#include "servedNetwork.h"

namespace Test {

// By path. A reference is "->id", a data object "{}", what can't be read "missing".
class Leaves : public std::map<std::string, std::string> {
public:
   void Add(const std::string& path, Any* value) {
      if (auto* reference = dynamic_cast<MoRef*>(value))
         (*this)[path] = "->" + reference->GetId();
      else if (auto* object = dynamic_cast<Tavor::DataObject*>(value))
         AddFields(path, object);
      else if (value && HasKeys(value))
         AddItems(path, value);
      else if (auto* text = dynamic_cast<Tavor::Primitive<std::string>*>(value))
         (*this)[path] = text->GetValue();
      else if (auto* number = dynamic_cast<Tavor::Primitive<int>*>(value))
         (*this)[path] = std::to_string(number->GetValue());
      else if (auto* array = dynamic_cast<Tavor::Collection*>(value); value && !(array && array->IsEmpty()))
         (*this)[path] = Lumarin::PrintFormatter::PrintToString(Tavor::PrintValue(value));
   }

   // The leaves at and below a path.
   Leaves At(const std::string& path) const {
      Leaves found;
      for (auto leaf = lower_bound(path); leaf != end() && leaf->first.compare(0, path.size(), path) == 0;
           ++leaf)
         if (Tavor::PropertyPath(leaf->first).IsPrefix(path))
            found.insert(*leaf);
      return found;
   }

   void EraseAt(const std::string& path) {
      for (const auto& leaf : At(path))
         erase(leaf.first);
   }

   // A link reads as the key of what it refers to.
   static Ref<Any> Read(Tavor::DataField* field, Any* value) {
      if (!field->IsLink() || !value)
         return value;
      if (auto* object = dynamic_cast<Tavor::DataObject*>(value))
         return GetKeyField(object);
      const Ref<Tavor::Array<std::string>> keys = new Tavor::Array<std::string>;
      ForEachItem(value, [&](Any* item) { keys->Append(ToText(Read(field, item))); });
      return keys;
   }

private:
   void AddItems(const std::string& path, Any* array) {
      std::set<std::string> known;
      ForEachItem(array, [&](Any* item) {
         std::string place = path + "[" + GetKey(item) + "]";
         while (!known.insert(place).second)
            place += '#';
         Add(place, item);
      });
   }

   void AddFields(const std::string& path, Tavor::DataObject* object) {
      (*this)[path] = "{}";
      Lumarin::RefVector<Tavor::DataProperty> fields;
      object->_GetDataType()->GetProperties(fields);
      for (Tavor::DataProperty* field : fields) {
         Ref<Any> value;
         field->GetAny(object, value);
         Add(path + "." + field->GetName(), Read(field, value));
      }
   }

   // Arrays of objects whose type is made at run time don't know it.
   static bool HasKeys(Any* value) {
      auto* objects = dynamic_cast<Tavor::DataArrayBase*>(value);
      if (!objects)
         return dynamic_cast<Tavor::Array<int>*>(value) || dynamic_cast<Tavor::Array<std::string>*>(value);
      Tavor::Type* type = Lumarin::NarrowToType<Tavor::ArrayType>(value->_GetType())->GetItemType();
      if (type == Tavor::GetType<Tavor::DataObject>() && !objects->IsEmpty())
         type = objects->GetAt(0)->_GetType();
      auto* data = dynamic_cast<Tavor::DataObjectType*>(type);
      return data ? data->GetProperty("key") != nullptr : type->GetKind() == Tavor::Type::KIND_MANAGED_OBJECT;
   }

   static std::string ToText(Any* value) {
      return dynamic_cast<Tavor::Primitive<std::string>&>(*value).GetValue();
   }

   template<class Visit>
   static void ForEachItem(Any* array, const Visit& visit) {
      if (auto* references = dynamic_cast<Tavor::DataArrayBase*>(array))
         for (int i = 0; i < references->GetLength(); i++)
            visit(references->GetAt(i));
      else if (auto* numbers = dynamic_cast<Tavor::Array<int>*>(array))
         for (int number : numbers->GetItems())
            visit(Number(number));
      else
         for (const std::string& text : Lumarin::NarrowToType<Tavor::Array<std::string>>(array)->GetItems())
            visit(Text(text));
   }

   static Ref<Any> GetKeyField(Tavor::DataObject* object) {
      Ref<Any> key;
      object->_GetDataType()->GetProperty("key")->GetAny(object, key);
      return key;
   }

   static std::string GetKey(Any* item) {
      if (auto* object = dynamic_cast<Tavor::DataObject*>(item))
         return GetKey(GetKeyField(object));
      if (auto* number = dynamic_cast<Tavor::Primitive<int>*>(item))
         return std::to_string(number->GetValue());
      auto* reference = dynamic_cast<MoRef*>(item);
      std::string key = "\"";
      for (char c : reference ? reference->GetId() : ToText(item))
         key += (c == '"' || c == '\\' ? "\\" : "") + std::string(1, c);
      return key + "\"";
   }
};

class Picture {
public:
   typedef Tavor::Core::PropertyCollector Collector;

   // Throws `std::logic_error` for an update that doesn't fit what the client has.
   void Apply(Collector::FilterUpdate* update) {
      for (int i = 0; i < update->GetMissingSet()->GetLength(); i++)
         objects.erase(update->GetMissingSet()->GetAt(i)->GetObj()->GetId());
      for (int i = 0; i < update->GetObjectSet()->GetLength(); i++)
         Apply(update->GetObjectSet()->GetAt(i));
   }

   void Apply(Tavor::DataArray<Collector::ObjectContent>* page) {
      for (int i = 0; i < page->GetLength(); i++) {
         const Collector::ObjectContent* content = page->GetAt(i);
         const auto [object, isNew] = objects.try_emplace(content->GetObj()->GetId());
         Require(isNew, "comes twice", object->first);
         for (int k = 0; k < content->GetPropSet()->GetLength(); k++)
            object->second.Add(content->GetPropSet()->GetAt(k)->GetName(),
                               content->GetPropSet()->GetAt(k)->GetVal());
         NoteMissing(content->GetMissingSet(), object->second);
      }
   }

   std::map<std::string, Leaves> objects;  // by id

private:
   static void Require(bool condition, const std::string& complaint, const std::string& subject) {
      if (!condition)
         throw std::logic_error(subject + " " + complaint);
   }

   static void NoteMissing(Tavor::DataArray<Collector::MissingProperty>* missing, Leaves& leaves) {
      for (int i = 0; i < missing->GetLength(); i++) {
         leaves.EraseAt(missing->GetAt(i)->GetPath());
         leaves[missing->GetAt(i)->GetPath()] = "missing";
      }
   }

   void Apply(Collector::ObjectUpdate* update) {
      const std::string& id = update->GetObj()->GetId();
      if (update->GetKind() == Collector::ObjectUpdate::Kind::Modify)
         Require(objects.count(id), "is modified, but unknown", id);
      else
         objects.erase(id);
      if (update->GetKind() == Collector::ObjectUpdate::Kind::Leave)
         return;
      Leaves& leaves = objects[id];
      const Leaves before = leaves;
      for (int i = 0; i < update->GetChangeSet()->GetLength(); i++) {
         const Collector::Change* change = update->GetChangeSet()->GetAt(i);
         const std::string& path = change->GetName();
         for (const auto& [above, text] : leaves)
            Require(text != "missing" || path == above || !Tavor::PropertyPath(path).IsPrefix(above),
                    "changes within what is missing", id + " " + path);
         if (change->GetOp() == Collector::Change::Op::Add)
            Require(!before.count(path) || before.at(path) == "missing", "is added, but there",
                    id + " " + path);
         if (change->GetOp() == Collector::Change::Op::Remove)
            Require(before.count(path), "is removed, but not there", id + " " + path);
         leaves.EraseAt(path);
         leaves.Add(path, change->GetVal());
      }
      NoteMissing(update->GetMissingSet(), leaves);
   }
};

// Follows a spec as its words say. It knows no versions, and no `length`.
class PlainWalk {
public:
   PlainWalk(TestNetwork& network, FilterSpec* spec) : _network(network), _spec(spec) {
      for (int i = 0; i < spec->GetObjectSet()->GetLength(); i++) {
         const ObjectSpec* root = spec->GetObjectSet()->GetAt(i);
         _named.clear();
         _followed.clear();
         CollectNames(root->GetSelectSet());
         Visit(root->GetObj()->GetId(), root->GetSkip(), root->GetSelectSet());
      }
   }

   Picture picture;

private:
   typedef Tavor::DataArray<SelectionSpec> SelectSet;

   static Tavor::ManagedObjectType* ToType(const std::string& name) {
      return Lumarin::NarrowToType<Tavor::ManagedObjectType>(Tavor::GetTypeMap()->GetType(name));
   }

   static Leaves Read(NetworkObject* object, const Tavor::PropertyPath& path) {
      const std::string name = path.GetIdentifier(0);
      const Ref<Any> value = object->Get(name);
      Leaves leaves;
      if (NetworkObject::AsFault(value))
         leaves[path] = "missing";
      else
         leaves.Add(name, Leaves::Read(object->_GetRef()->GetMoType()->GetProperty(name), value));
      return leaves.At(path);
   }

   void CollectNames(SelectSet* selections) {
      for (int i = 0; i < selections->GetLength(); i++) {
         if (auto* traversal = dynamic_cast<TraversalSpec*>(selections->GetAt(i))) {
            if (traversal->GetName().IsSet())
               _named[traversal->GetName().Get()] = traversal;
            CollectNames(traversal->GetSelectSet());
         }
      }
   }

   void Visit(const std::string& id, const Lumarin::Optional<bool>& skip, SelectSet* selections) {
      const Ref<NetworkObject> object = _network.Find(id);
      if (!object)
         return;
      if (skip != true)
         Show(object, object->_GetRef()->GetMoType(), object->_GetRef()->GetMoType());
      for (int i = 0; i < selections->GetLength(); i++) {
         auto* traversal = dynamic_cast<TraversalSpec*>(selections->GetAt(i));
         traversal = traversal ? traversal : _named.at(selections->GetAt(i)->GetName().Get());
         if (object->_GetRef()->GetMoType()->IsA(ToType(traversal->GetType())) &&
             _followed.emplace(id, traversal).second)
            for (const auto& [path, text] : Read(object, traversal->GetPath()))
               if (text.compare(0, 2, "->") == 0)
                  Visit(text.substr(2), traversal->GetSkip(), traversal->GetSelectSet());
      }
   }

   // What the specs of `type` and its bases ask for. "All" reaches down to the next type with a spec of its
   // own.
   void Show(NetworkObject* object, Tavor::ManagedObjectType* type, Tavor::ManagedObjectType* lowest) {
      bool hasSpec = false;
      for (int i = 0; i < _spec->GetPropSet()->GetLength(); i++) {
         const PropertySpec* report = _spec->GetPropSet()->GetAt(i);
         if (ToType(report->GetType()) != type)
            continue;
         hasSpec = true;
         Leaves& leaves = picture.objects[object->_GetRef()->GetId()];
         for (const Tavor::PropertyPath& path : GetPaths(report, lowest))
            leaves.merge(Read(object, path));
      }
      if (type->GetBaseType())
         Show(object, type->GetBaseType(), hasSpec ? type->GetBaseType() : lowest);
   }

   static std::vector<Tavor::PropertyPath> GetPaths(const PropertySpec* report,
                                                    Tavor::ManagedObjectType* type) {
      if (report->GetAll() != true)
         return report->GetPathSet()->GetItems();
      Lumarin::RefVector<Tavor::ManagedProperty> properties;
      type->GetProperties(properties);
      std::vector<Tavor::PropertyPath> paths;
      for (Tavor::ManagedProperty* property : properties)
         paths.push_back(property->GetName());
      return paths;
   }

   TestNetwork& _network;
   FilterSpec* const _spec;
   std::map<std::string, TraversalSpec*> _named;
   std::set<std::pair<std::string, TraversalSpec*>> _followed;
};

// While nothing changes.
inline Picture GetTruePicture(TestNetwork& network, FilterSpec* spec) {
   return PlainWalk(network, spec).picture;
}

}  // namespace Test
