#pragma once

#include <map>
#include <set>
#include <string>

#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/printValue.h>

namespace Test {

using Lumarin::Ref;
using Tavor::Any;
using Tavor::MoRef;

// A value taken apart: a text for each path that leads to one. A reference is "->id", a data object "{Port}".
//
// Items with keys stand by their keys, so their order doesn't count; an empty array is as good as an unset
// one. Where a key stands twice, its path leads to the first item, and the next one is at `path#`.
//
// Given a version, there is only what its clients see.
class Leaves : public std::map<std::string, std::string> {
public:
   void Add(const std::string& path, Any* value, Tavor::Version* version = nullptr) {
      if (value && !Tavor::GetCompatibleType(value->_GetType(), version))
         return;
      if (auto* reference = dynamic_cast<MoRef*>(value))
         (*this)[path] = "->" + reference->GetId();
      else if (auto* object = dynamic_cast<Tavor::DataObject*>(value))
         AddFields(path, object, version);
      else if (value && HasKeys(value))
         AddItems(path, value, version);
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
         return GetField(object, "key");
      const Ref<Tavor::Array<std::string>> keys = new Tavor::Array<std::string>;
      ForEachItem(value, [&](Any* item) { keys->Append(ToText(Read(field, item))); });
      return keys;
   }

   template<class Visit>
   static void ForEachItem(Any* array, const Visit& visit) {
      if (auto* references = dynamic_cast<Tavor::DataArrayBase*>(array))
         for (int i = 0; i < references->GetLength(); i++)
            visit(references->GetAt(i));
      else if (auto* numbers = dynamic_cast<Tavor::Array<int>*>(array))
         for (int number : numbers->GetItems())
            visit(Ref<Any>(new Tavor::Primitive<int>(number)));
      else
         for (const std::string& text : Lumarin::NarrowToType<Tavor::Array<std::string>>(array)->GetItems())
            visit(Ref<Any>(new Tavor::Primitive<std::string>(text)));
   }

   // Null for one that the object doesn't have.
   static Ref<Any> GetField(Tavor::DataObject* object, const std::string& name) {
      Ref<Any> value;
      if (Tavor::DataProperty* field = object->_GetDataType()->GetProperty(name))
         field->GetAny(object, value);
      return value;
   }

   // As it stands in a path; empty for an item without one.
   static std::string GetKey(Any* item) {
      if (!item)
         return "";
      if (auto* object = dynamic_cast<Tavor::DataObject*>(item))
         return GetKey(GetField(object, "key"));
      if (auto* number = dynamic_cast<Tavor::Primitive<int>*>(item))
         return std::to_string(number->GetValue());
      auto* reference = dynamic_cast<MoRef*>(item);
      std::string key = "\"";
      for (char c : reference ? reference->GetId() : ToText(item))
         key += (c == '"' || c == '\\' ? "\\" : "") + std::string(1, c);
      return key + "\"";
   }

private:
   void AddItems(const std::string& path, Any* array, Tavor::Version* version) {
      std::set<std::string> known;
      ForEachItem(array, [&](Any* item) {
         std::string place = path + "[" + GetKey(item) + "]";
         while (!known.insert(place).second)
            place += '#';
         Add(place, item, version);
      });
   }

   void AddFields(const std::string& path, Tavor::DataObject* object, Tavor::Version* version) {
      (*this)[path] = "{" + Tavor::GetCompatibleType(object->_GetType(), version)->GetWsdlName() + "}";
      Lumarin::RefVector<Tavor::DataProperty> fields;
      object->_GetDataType()->GetProperties(fields);
      for (Tavor::DataProperty* field : fields) {
         Ref<Any> value;
         if (field->IsVisible(version))
            field->GetAny(object, value);
         Add(path + "." + field->GetName(), Read(field, value), version);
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
};

}  // namespace Test
