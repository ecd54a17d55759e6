// Reads a filter spec from SOAP text, compiles it for a small world with every kind of property, retrieves
// it, and watches it through some changes. A client that has followed the updates must hold what a new one is
// told.
//
// Changed bytes seldom leave a spec that compiles, so half of the mutations work on its paths and traversals.

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <set>

#include <lumarin/log.h>

#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include "support/picture.h"
#include "support/plainFilter.h"
#include "support/randomNetwork.h"
#include "support/randomValue.h"
#include "tavor/values/itemKeys.h"

// Supplied by libFuzzer. A program that is linked without it has to define this itself.
extern "C" std::size_t LLVMFuzzerMutate(std::uint8_t* data, std::size_t size, std::size_t maxSize);

namespace {

using namespace Test;
using namespace Tavor;

void Check(bool condition) {
   if (!condition)
      std::abort();
}

Version* GetVersion(bool isOld) {
   return FindVersionByQadelName(isOld ? "network.version.version1" : "network.version.version2");
}

// Null for a text that is none.
Ref<FilterSpec> ReadSpec(const std::string& text) {
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
   Ref<Any> value;
   try {
      DeserializeSoapToObject(text, value, GetVersion(false), GetType<FilterSpec>(), nullptr);
   } catch (const Lumarin::Exception&) {
      return nullptr;
   }
   return dynamic_cast<FilterSpec*>(value.Get());
}

// Tells whether two items of one array have the same key, at any depth: it goes into the items of
// arrays and the fields of data objects. With the keys "a", "b" and "a" the third insert fails.
// Links are not followed, as they refer to objects that stand elsewhere and might lead round in a
// circle.
bool HasTwinKeys(Any* value) {
   const ItemKeys keys(value, 0);
   std::set<std::string_view> seen;
   for (int i = 0; i < keys.GetCount(); i++)
      if (!seen.insert(keys.GetKey(i)).second)
         return true;
   if (auto* array = dynamic_cast<DataArrayBase*>(value))
      for (int i = 0; i < array->GetLength(); i++)
         if (HasTwinKeys(array->GetAt(i)))
            return true;
   if (auto* object = dynamic_cast<DataObject*>(value)) {
      for (DataProperty* property : object->_GetDataType()->GetProperties()) {
         Ref<Any> field;
         property->GetAny(object, field);
         if (!property->IsLink() && HasTwinKeys(field))
            return true;
      }
   }
   return false;
}

class World {
public:
   // All that is random here comes from the one seed, so the same input meets the same world
   // again.
   explicit World(unsigned seed)
      : random(network, seed),
        _values(seed, GetVersion(false),
                {GetType<int>(), GetType<Network::Vlan>()->GetArrayType(), GetType<Network::Lease>()}) {
      random.Populate();
      GetMoType<Network::Meter>()->GetProperties(_properties);
      // Drops what comes before the first property that Meter itself declares. This relies on
      // GetProperties listing inherited ones first, and on Meter having one of its own: otherwise
      // the list would end up empty, and Change would have nothing to pick from.
      _properties.erase(_properties.begin(),
                        std::find_if(_properties.begin(), _properties.end(), [](auto& property) {
                           return property->GetMoType() == GetMoType<Network::Meter>();
                        }));
      for (ManagedProperty* property : _properties)
         ChangeMeter(property);
   }

   // Up to 7 random changes, one time in five a replaced object, then up to 7 new values for the
   // meter. It may also change nothing, so a filter can meet a round without news.
   void Change() {
      for (int i = random.Below(8); i > 0; i--)
         random.Change();
      if (random.Chance(.2))
         random.Replace();
      for (int i = random.Below(8); i > 0; i--)
         ChangeMeter(_properties[random.Below(_properties.size())]);
   }

   TestNetwork network;
   RandomNetwork random;

private:
   void ChangeMeter(ManagedProperty* property) {
      const bool isUnset = property->IsOptional() && random.Chance(.2);
      const Ref<NetworkObject> meter = network.Find("m1");
      const Ref<Any> value = isUnset ? nullptr : _values.Make(property->GetType(), 2);
      // Links with an empty key can't be compared, and no path names one of two items with the same key.
      if (property->IsLink() || HasTwinKeys(value))
         meter->Assign(property->GetName(), value);
      else
         meter->Set(property->GetName(), value);
   }

   RandomValues _values;
   Lumarin::RefVector<ManagedProperty> _properties;  // that only meters have
};

void Retrieve(World& world, Rules* rules) {
   const Ref<ContentsRetriever> retriever = new ContentsRetriever(world.network.GetServer(), rules, 2);
   Picture picture;
   Ref<Page> page;
   // Apply stands in the loop's last part, so the last page is applied too before isLast ends the
   // loop. Each page but the last must be full: five objects have to come as 2, 2 and 1.
   for (bool isLast = false; !isLast; picture.Apply(page)) {
      isLast = retriever->GetContents(page);
      Check(isLast || page->GetLength() == 2);
   }
}

// The step from base to base + 1 may come in several parts. The picture is complete only with all
// of them, so the same step is computed again until nothing has overflowed.
void CatchUp(PlainFilter& filter, long long base, Picture& picture) {
   do
      picture.Apply(filter.Compute(base, base + 1, 3));
   while (filter.checker->HasOverflowedUpdates());
}

void Watch(World& world, Rules* rules, bool knowsAll) {
   PlainFilter filter(world.network.GetServer(), rules, world.random.Chance(.6), 2);
   Picture followed;
   for (long long base = 0; base < 5; base++) {
      world.Change();
      CatchUp(filter, base, followed);
   }
   // Made after the last of the five rounds, so it has followed none of them and is told the final
   // state in a single step, from 0 to 1.
   PlainFilter newcomer(world.network.GetServer(), rules);
   Picture told;
   CatchUp(newcomer, 0, told);
   // Of a field that its version doesn't know, a client hears that it is missing, but not that it is back.
   Check(!knowsAll || followed.objects == told.objects);
}

// Changes a spec in place, or makes a new one. Its network is there because RandomNetwork needs
// one; it is never populated, and no spec is run on it.
class Mutation {
public:
   explicit Mutation(unsigned seed) : _random(_network, seed) {}

   Ref<FilterSpec> Apply(Ref<FilterSpec> spec) {
      // The tests for empty lists also protect Pick, which needs at least one item to choose from.
      if (!spec || spec->GetPropSet()->IsEmpty() || spec->GetObjectSet()->IsEmpty() || _random.Chance(.02))
         return _random.MakeSpec();
      // Of the specs that get here 60% have a path changed or added, 32% (.4 * .8) a selection, 4%
      // get a new property spec, and 2% each the meter or an object from a random spec.
      if (_random.Chance(.6))
         Mutate(Pick(spec->GetPropSet()));
      else if (_random.Chance(.8))
         Mutate(Pick(spec->GetObjectSet())->GetSelectSet());
      else if (_random.Chance(.5))
         spec->GetPropSet()->Append(Report(PickType(), {}));
      else if (_random.Chance(.5))
         spec->GetObjectSet()->Append(From(new MoRef(GetMoType<Network::Meter>(), "m1")));
      else
         spec->GetObjectSet()->Append(_random.MakeSpec()->GetObjectSet()->GetAt(0));
      return spec;
   }

private:
   template<class T>
   T* Pick(DataArray<T>* array) {
      return array->GetAt(_random.Below(array->GetLength()));
   }
   const char* Pick(const std::vector<const char*>& texts) { return texts[_random.Below(texts.size())]; }
   const char* PickType() {
      return Pick({"network.Device", "network.Switch", "network.Task", "network.Meter", "network.Meter"});
   }

   // One that mostly fits the type.
   std::string MakePath(const std::string& typeName) {
      // The name may come from the input and be that of a type that isn't managed. Then there are
      // no properties to choose from, and the path is just "name".
      auto* managed = dynamic_cast<ManagedObjectType*>(GetTypeMap()->GetType(typeName));
      Lumarin::RefVector<ManagedProperty> properties;
      if (managed)
         managed->GetProperties(properties);
      if (properties.empty())
         return "name";
      DataField* property = properties[_random.Below(properties.size())];
      std::string path = property->GetName();
      // Goes one part deeper with a chance of 70%, as from p to p[1] to p[1].f, until Extend
      // returns null.
      for (Type* type = property->GetType(); type && _random.Chance(.7);)
         type = Extend(path, type);
      return path;
   }

   // Appends one part to the path and returns the type of what it names now. Null means that it
   // can't go on: after .length, or for a type without items or fields, where the path stays as it
   // was.
   Type* Extend(std::string& path, Type* type) {
      if (auto* array = dynamic_cast<ArrayType*>(type)) {
         path += Pick({".length", "[1]", "[-1]", "[01]", "[]", "[99999999999]", "[\"a\"]", "[\"\\a\"]",
                       "[\"d1\"]", "[\"\"]"});
         return path.back() == ']' ? array->GetItemType() : nullptr;
      }
      Lumarin::RefVector<DataProperty> fields;
      if (auto* data = dynamic_cast<DataObjectType*>(type))
         data->GetProperties(fields);
      if (fields.empty())
         return nullptr;
      DataField* field = fields[_random.Below(fields.size())];
      path += "." + field->GetName();
      return field->GetType();
   }

   void Mutate(PropertySpec* spec) {
      Array<PropertyPath>* paths = spec->GetPathSet();
      if (paths->IsEmpty() || _random.Chance(.5))
         paths->Append(MakePath(spec->GetType()));
      else
         paths->SetAt(_random.Below(paths->GetLength()), MakePath(spec->GetType()));
   }

   // Goes down a random branch: a traversal that is picked has its own selections changed in 60%
   // of cases, and otherwise gets a new path. An empty list, or a pick that is no traversal, gets
   // a new entry instead, and there the descent ends.
   void Mutate(DataArray<SelectionSpec>* selections) {
      auto* traversal = selections->IsEmpty() ? nullptr : dynamic_cast<TraversalSpec*>(Pick(selections));
      const char* type = PickType();
      if (!traversal)
         selections->Append(_random.Chance(.5) ? Follow("", type, MakePath(type))
                                               : Named(Pick({"0", "1", "2"})));
      else if (_random.Chance(.6))
         Mutate(traversal->GetSelectSet());
      else
         traversal->SetPath(MakePath(traversal->GetType()));
   }

   TestNetwork _network;
   RandomNetwork _random;
};

}  // namespace

extern "C" std::size_t LLVMFuzzerCustomMutator(std::uint8_t* data, std::size_t size, std::size_t maxSize,
                                               unsigned seed) {
   std::string text;
   try {
      // Even seeds leave the text empty and so go on to libFuzzer's own mutation below. Nothing is
      // written to data before the memcpy, so that mutation gets the input as it came.
      if (seed % 2)
         text = SerializeObjectToSoap(Mutation(seed).Apply(ReadSpec({data, data + size})), GetVersion(false));
   } catch (const Lumarin::Exception&) {
      // An unknown type, or a spec that can be read but not written.
   }
   if (text.empty() || text.size() > maxSize)
      return LLVMFuzzerMutate(data, size, maxSize);
   std::memcpy(data, text.data(), text.size());
   return text.size();
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   const std::string text(data, data + size);
   const Ref<FilterSpec> spec = ReadSpec(text);
   if (!spec)
      return 0;
   // Taken from the text alone, so that an input plays out the same way each time.
   const unsigned seed = std::hash<std::string>()(text);
   const bool isOld = seed % 4 == 0;
   Ref<Rules> rules;
   try {
      rules = Compile(spec, GetVersion(isOld));
   } catch (const Lumarin::Exception&) {
      // To refuse a spec is a proper outcome. Exceptions from Retrieve and Watch are not caught,
      // and so stop the program.
      return 0;
   }
   World world(seed);
   const CallerScope caller(GetVersion(isOld));
   Retrieve(world, rules);
   Watch(world, rules, !isOld);
   return 0;
}
