#pragma once

// Random values of any type, made through the type descriptors.

#include <algorithm>
#include <deque>
#include <limits>
#include <map>
#include <random>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include <lumarin/date_time.h>

#include <tavor/array.h>
#include <tavor/enumType.h>
#include <tavor/fault.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "tavor/types/kinds.h"

namespace Test {

using Lumarin::Ref;
using Tavor::Any;
using Tavor::Type;

// Whether each value of the type needs another one in it.
inline bool IsEndless(Type* type, std::set<Type*> around = {}) {
   if (auto array = dynamic_cast<Tavor::ArrayType*>(type))
      return IsEndless(array->GetItemType(), around);
   auto dataType = dynamic_cast<Tavor::DataObjectType*>(type);
   if (!dataType)
      return false;
   if (!around.insert(type).second)
      return true;
   for (Tavor::DataProperty* property : dataType->GetProperties())
      if (!property->IsOptional() && !property->IsLink() && IsEndless(property->GetType(), around))
         return true;
   return false;
}

// How the linkable objects of a value get their keys, and where links lead.
enum class Links {
   TIDY,     // each object has a key of its own
   BY_KEY,   // only what is linked to has one, among those that its links could mean
   ANYWHERE  // also to objects that stand nowhere else
};

// The same seed gives the same values. They can be written for `version` without loss. Links never lead round
// in a circle.
class RandomValues {
public:
   RandomValues(unsigned seed, Tavor::Version* version, const std::vector<Type*>& typesOfAny,
                Links links = Links::TIDY)
      : _random(seed), _version(version), _typesOfAny(typesOfAny), _links(links) {}

   // Never null. `depth` is how far objects may still contain others.
   Ref<Any> Make(Type* type, int depth) {
      _linkables.clear();
      return MakeValue(type, depth);
   }

   int MakeInt(int count) { return static_cast<int>(_random() % count); }

   // Whether a linkable object of the last value has no key, or an empty one.
   bool LacksKey() const {
      return std::any_of(_linkables.begin(), _linkables.end(), [](const Linkable& linkable) {
         Tavor::DataProperty* key = GetKeyProperty(linkable.object);
         return !key->IsSet(linkable.object) || key->GetString(linkable.object).empty();
      });
   }

private:
   struct Linkable {
      Ref<Tavor::DataObject> object;
      int scope;      // the any that holds it, in which links look for keys first
      int range = 0;  // whose links its key must serve: 0 none, 1 those of its any, 2 all
   };

   // A property may be both a link and a stringlink. Then it holds a text.
   static bool HoldsLink(Tavor::DataProperty* property) {
      return property->IsLink() && !property->IsStringLink();
   }

   static Tavor::DataProperty* GetKeyProperty(Tavor::DataObject* object) {
      return object->_GetDataType()->GetProperty("key");
   }

   Ref<Any> MakeValue(Type* type, int depth) {
      Type::Kind kind = type->GetKind();
      if (kind == Type::KIND_ANY) {
         const int outer = std::exchange(_scope, ++_scopeCount);
         // Deep down a text, or objects that must have an `any` might go on for ever.
         Ref<Any> value = MakeValue(depth < 0 ? Tavor::GetType<std::string>() : Pick(_typesOfAny), depth);
         _scope = outer;
         return value;
      }
      if (kind == Type::KIND_ARRAY)
         return MakeArray(Lumarin::NarrowToType<Tavor::ArrayType>(type), depth);
      if (kind == Type::KIND_ENUM) {
         Ref<Any> value;
         auto enumType = Lumarin::NarrowToType<Tavor::EnumType>(type);
         enumType->StringToEnum(Pick(GetTags(enumType)), value);
         return value;
      }
      if (kind == Type::KIND_MANAGED_OBJECT)
         return new Tavor::MoRef(Tavor::GetMoType<Tavor::ManagedObject>(), MakeText());
      if (type == Tavor::GetType<Tavor::DataObject>())  // any will do, and it has none of its own
         type = Tavor::GetType<Tavor::KeyAnyValue>();
      if (kind == Type::KIND_DATA_OBJECT || kind == Type::KIND_FAULT)
         return MakeObject(Lumarin::NarrowToType<Tavor::DataObjectType>(type), depth);
      Ref<Any> value;
      Tavor::VisitPrimitiveKind(kind, [&](auto row) {
         typedef typename decltype(row)::Value T;
         T item = {};
         Fill(item);
         value = new Tavor::Primitive<T>(item);
      });
      return value;
   }

   template<class T>
   const T& Pick(const std::vector<T>& choices) {
      return choices[_random() % choices.size()];
   }

   Ref<Any> MakeObject(Tavor::DataObjectType* type, int depth) {
      Ref<Any> value;
      type->CreateInstance(value);
      auto object = Lumarin::NarrowToType<Tavor::DataObject>(value);
      for (const Ref<Tavor::DataProperty>& property : type->GetProperties()) {
         bool isWanted = depth > 0 && MakeInt(3) != 0 && !IsEndless(property->GetType());
         if (HoldsLink(property) || !property->IsVisible(_version) || (property->IsOptional() && !isWanted))
            continue;
         Ref<Any> held = MakeValue(property->GetType(), depth - 1);
         property->SetAny(object, held);
         if (property->IsLinkable())
            AddLinkables(held);
      }
      for (const Ref<Tavor::DataProperty>& property : type->GetProperties())
         if (HoldsLink(property) && property->IsVisible(_version) &&
             (!property->IsOptional() || MakeInt(3) != 0))
            MakeLinks(object, property, depth);
      return value;
   }

   void AddLinkables(Any* value) {
      if (auto array = dynamic_cast<Tavor::DataArrayBase*>(value)) {
         for (int i = 0; i < array->GetLength(); i++)
            AddLinkables(array->GetAt(i));
         return;
      }
      auto object = Lumarin::NarrowToType<Tavor::DataObject>(value);
      if (_links == Links::TIDY)
         GetKeyProperty(object)->SetString(object, MakeText() + "#" + std::to_string(_linkables.size()));
      else if (MakeInt(20) != 0)  // else it keeps what it has, if it has any
         GetKeyProperty(object)->SetString(object, Pick<std::string>({"a", "b", "a/b", "net.Node:a"}));
      _linkables.push_back({object, _scope});
   }

   // To objects that are complete, and so can't lead back. Without one that fits, the link stays unset.
   void MakeLinks(Tavor::DataObject* object, Tavor::DataProperty* property, int depth) {
      auto arrayType = dynamic_cast<Tavor::ArrayType*>(property->GetType());
      auto type = Lumarin::NarrowToType<Tavor::DataObjectType>(arrayType ? arrayType->GetItemType()
                                                                         : property->GetType());
      std::vector<Linkable*> fitting;
      for (Linkable& linkable : _linkables)
         if (linkable.object->_GetDataType()->IsA(type))
            fitting.push_back(&linkable);
      if (fitting.empty())
         return;
      const auto pick = [&]() -> Ref<Any> {
         if (_links != Links::ANYWHERE || MakeInt(4) != 0)
            return MakeKnown(*Pick(fitting));
         Ref<Any> stranger = MakeObject(type, std::min(depth, 1) - 1);
         auto linked = Lumarin::NarrowToType<Tavor::DataObject>(stranger);
         GetKeyProperty(linked)->SetString(linked, Pick<std::string>({"a", "b"}));
         return stranger;
      };
      Ref<Any> links;
      if (arrayType != nullptr) {
         arrayType->CreateInstance(links);
         for (int i = MakeInt(3); i >= 0; i--)
            Lumarin::NarrowToType<Tavor::DataArrayBase>(links)->CheckedAppend(pick());
      } else {
         links = pick();
      }
      property->SetObject(object, links);
   }

   // Gives the object a key by which a link that is made now finds it. Within an any, others have the same.
   Tavor::DataObject* MakeKnown(Linkable& linkable) {
      const int range = linkable.scope == _scope ? 1 : 2;
      if (_links != Links::TIDY && linkable.range < range) {
         linkable.range = range;
         const std::string number = std::to_string(_known[range == 1 ? _scope : -1]++);
         GetKeyProperty(linkable.object)->SetString(linkable.object, (range == 1 ? "#" : "##") + number);
      }
      return linkable.object;
   }

   // Not empty: in text forms, an empty array and none look alike.
   Ref<Any> MakeArray(Tavor::ArrayType* type, int depth) {
      Ref<Any> value;
      type->CreateInstance(value);
      int length = 1 + MakeInt(3);
      Type* itemType = type->GetItemType();
      if (auto array = dynamic_cast<Tavor::DataArrayBase*>(value.Get())) {
         for (int i = 0; i < length; i++)
            array->CheckedAppend(MakeValue(itemType, depth - 1));
      } else if (itemType->GetKind() == Type::KIND_ENUM) {
         auto enumType = Lumarin::NarrowToType<Tavor::EnumType>(itemType);
         Ref<Tavor::Array<std::string>> tags(new Tavor::Array<std::string>());
         for (int i = 0; i < length; i++)
            tags->Append(Pick(GetTags(enumType)));
         enumType->StringArrayToEnumArray(tags, value);
      } else {
         Tavor::VisitPrimitiveKind(itemType->GetKind(), [&](auto row) {
            typedef typename decltype(row)::Value T;
            auto items = Lumarin::NarrowToType<Tavor::Array<T>>(value);
            for (int i = 0; i < length; i++) {
               T item = {};
               Fill(item);
               items->Append(item);
            }
         });
      }
      return value;
   }

   template<class T>
   void Fill(T& value) {
      if constexpr (std::is_floating_point_v<T>)
         value = MakeInt(9) ? static_cast<T>(MakeInt(2000) - 1000) / 8
                            : Pick<T>({T(0.1), T(-0.0), std::numeric_limits<T>::max(),
                                       std::numeric_limits<T>::infinity()});
      else
         value = static_cast<T>((static_cast<unsigned long long>(_random()) << 32) | _random());
   }
   void Fill(std::string& value) { value = MakeText(); }
   void Fill(Tavor::Uri& value) { value = Tavor::Uri("urn:item:" + std::to_string(MakeInt(1000))); }
   void Fill(Tavor::TypeName& value) { value = Pick(_typesOfAny)->GetName(); }
   void Fill(Tavor::MethodName& value) { value = "no.such.method"; }
   void Fill(Tavor::PropertyPath& value) { value = "a.b[\"" + std::to_string(MakeInt(9)) + "\"]"; }
   void Fill(Tavor::Binary& value) {
      for (int i = MakeInt(8); i > 0; i--)
         value.push_back(static_cast<unsigned char>(_random()));
   }
   void Fill(Lumarin::System::DateTime& value) {
      long long time = 0;
      Fill(time);
      value = Lumarin::System::DateTimeFromUtc(time >> MakeInt(64));  // "never" is often the last time of all
   }

   std::string MakeText() {
      static const std::vector<std::string> PIECES = {
         "a", "Z", " ", "<", "&amp;", "\"", "'", "\n", "\t", "\r", "]]>", "\xC3\xA9", "%1", "0", "=\\"};
      std::string text;
      for (int i = MakeInt(8); i > 0; i--)
         text += Pick(PIECES);
      return text;
   }

   static std::vector<std::string> GetTags(Tavor::EnumType* type) {
      std::vector<std::string> tags;
      type->GetEnumTags(tags);
      return tags;
   }

   std::mt19937 _random;
   Tavor::Version* const _version;
   const std::vector<Type*> _typesOfAny;
   const Links _links;
   std::deque<Linkable> _linkables;  // of the value that is being made
   int _scope = 0;
   int _scopeCount = 0;
   std::map<int, int> _known;  // how many objects links have found so far, by scope; -1 is everywhere
};

}  // namespace Test
