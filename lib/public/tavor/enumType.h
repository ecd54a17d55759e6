#pragma once

// The descriptor of an enumeration. Generated code instantiates it for each one; enumerations that are made
// while the program runs have plain ints as their values.

#include <string>
#include <vector>

#include <boost/unordered_map.hpp>

#include <tavor/array.h>
#include <tavor/typeImpl.h>

namespace TAVOR_PUBLIC Tavor {

template<class T>
class EnumTypeImpl : public virtual EnumType, public TypeImpl {
public:
   explicit EnumTypeImpl(const EnumTypeInfo* info) : TypeImpl(info->type) {
      for (const char* const* tag = info->tags; *tag != nullptr; tag++) {
         _valueMap[*tag] = static_cast<int>(_tags.size());
         _tags.push_back(*tag);
      }
   }

   void GetEnumTags(std::vector<std::string>& out) override { out = _tags; }

   int GetValue(const std::string& tag) override {
      auto found = _valueMap.find(tag);
      if (found == _valueMap.end())
         throw Lumarin::InvalidArgumentException(tag);
      return found->second;
   }

   bool HasValue(const std::string& tag) const override { return _valueMap.count(tag) != 0; }

   const std::string& GetTag(int value) override {
      if (value < 0 || value >= static_cast<int>(_tags.size()))
         throw Lumarin::InvalidArgumentException(std::to_string(value));
      return _tags[value];
   }

   const std::string& EnumToString(Any* value) override {
      return GetTag(static_cast<int>(Lumarin::NarrowToType<Primitive<T>>(value)->GetValue()));
   }

   void StringToEnum(const std::string& tag, Lumarin::Ref<Any>& out) override {
      out = new Primitive<T>(static_cast<T>(GetValue(tag)));
   }

   void EnumArrayToStringArray(Any* array, Lumarin::Ref<Array<std::string>>& out) override {
      const Array<T>* values = Lumarin::NarrowToType<Array<T>>(array);
      out = new Array<std::string>(values->GetLength());
      for (int i = 0; i < values->GetLength(); i++)
         out->SetAt(i, GetTag(static_cast<int>(values->GetAt(i))));
   }

   void StringArrayToEnumArray(Array<std::string>* strings, Lumarin::Ref<Any>& out) override {
      Lumarin::Ref<Array<T>> values = new Array<T>(strings->GetLength());
      for (int i = 0; i < strings->GetLength(); i++)
         values->SetAt(i, static_cast<T>(GetValue(strings->GetAt(i))));
      out = values;
   }

   void CreateArrayInstance(Lumarin::Ref<Any>& out) override { out = new Array<T>(); }

private:
   boost::unordered_map<std::string, int> _valueMap;  // tag to value
   std::vector<std::string> _tags;                    // value to tag
};

template<class T>
EnumType* CreateEnumType(const EnumTypeInfo* info) {
   return new EnumTypeImpl<T>(info);
}

}  // namespace Tavor
