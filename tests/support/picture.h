/*
 * Flattens values into leaves by object id, in two independent ways. `Picture` folds pages and
 * updates into its `objects` and throws when one contradicts what came before, so they have to be
 * applied in order. `PlainWalk` reads the objects themselves, from the roots of the spec on, and
 * fills a `Picture` without any update. Both end in the same kind of map, so comparing `objects`
 * shows whether the updates added up.
 */
#pragma once

// What a client knows of the objects of one filter, from nothing but updates; and what it should know, worked
// out from the spec and the objects in the plainest way.
//
//    Picture picture(spec, version);
//    picture.Apply(filterUpdate);
//    EXPECT_EQ(picture.objects, GetTruePicture(network, spec, version).objects);

#include <algorithm>
#include <map>
#include <set>
#include <stdexcept>
#include <string>
#include <vector>

#include "filterSpecs.h"
#include "leaves.h"
#include "servedNetwork.h"

namespace Test {

class Picture {
public:
   typedef Tavor::Core::PropertyCollector Collector;

   // For when no path is requested that lies below another.
   Picture() = default;
   // The paths of all property specs go into one set, whatever type they are for. Only
   // `HasOwnAnswer` asks it.
   Picture(FilterSpec* spec, Tavor::Version* version) : _version(version) {
      for (int i = 0; i < spec->GetPropSet()->GetLength(); i++)
         for (const Tavor::PropertyPath& path : spec->GetPropSet()->GetAt(i)->GetPathSet()->GetItems())
            _requested.insert(path);
   }

   // Throws `std::logic_error` for an update that doesn't fit what the client has.
   void Apply(Collector::FilterUpdate* update) {
      // Departures come first, so an object update for the same id in this filter update still
      // counts.
      for (int i = 0; i < update->GetMissingSet()->GetLength(); i++)
         objects.erase(update->GetMissingSet()->GetAt(i)->GetObj()->GetId());
      for (int i = 0; i < update->GetObjectSet()->GetLength(); i++)
         Apply(update->GetObjectSet()->GetAt(i));
   }

   void Apply(Tavor::DataArray<Collector::ObjectContent>* page) {
      for (int i = 0; i < page->GetLength(); i++) {
         const Collector::ObjectContent* content = page->GetAt(i);
         const auto [object, isNew] = objects.try_emplace(content->GetObj()->GetId());
         // `objects` outlives the call, so an id that an earlier page brought is refused like one
         // that stands twice in this page.
         Require(isNew, "comes twice", object->first);
         for (int k = 0; k < content->GetPropSet()->GetLength(); k++)
            object->second.Add(content->GetPropSet()->GetAt(k)->GetName(),
                               content->GetPropSet()->GetAt(k)->GetVal(), _version);
         NoteMissing(content->GetMissingSet(), object->second);
      }
   }

   std::map<std::string, Leaves> objects;  // by id

private:
   static void Require(bool condition, const std::string& complaint, const std::string& subject) {
      if (!condition)
         throw std::logic_error(subject + " " + complaint);
   }

   // Whether the path lies in a part of `below` that was requested by itself. Then it has answers of its own.
   bool HasOwnAnswer(const Tavor::PropertyPath& path, const std::string& below) const {
      // With "config" and "config.ports" requested, `config.ports["a"].speed` has its own answer
      // below "config", and `config.location` has none. `requested != below` keeps a path from
      // being its own exception.
      return std::any_of(_requested.begin(), _requested.end(), [&](const Tavor::PropertyPath& requested) {
         return requested != below && requested.IsPrefix(below) && path.IsPrefix(requested);
      });
   }

   // Where "config" is missing, `config.location` goes, but leaves below a separately requested
   // "config.ports" stay. `At` returns a copy, so erasing from `leaves` doesn't disturb the loop.
   void NoteMissing(Tavor::DataArray<Collector::MissingProperty>* missing, Leaves& leaves) const {
      for (int i = 0; i < missing->GetLength(); i++) {
         const Tavor::PropertyPath& path = missing->GetAt(i)->GetPath();
         for (const auto& [known, text] : leaves.At(path))
            if (!HasOwnAnswer(known, path))
               leaves.erase(known);
         leaves[path] = "missing";
      }
   }

   // Any kind but Modify drops the old leaves, so an object that enters again starts empty.
   // Leaving while unknown is no error.
   void Apply(Collector::ObjectUpdate* update) {
      const std::string& id = update->GetObj()->GetId();
      if (update->GetKind() == Collector::ObjectUpdate::Kind::Modify)
         Require(objects.count(id), "is modified, but unknown", id);
      else
         objects.erase(id);
      if (update->GetKind() == Collector::ObjectUpdate::Kind::Leave)
         return;
      Leaves& leaves = objects[id];
      // Adds and removes are checked against the state before this update, not against the changes
      // ahead of them. So a path that is removed and added again within one update is refused.
      const Leaves before = leaves;
      for (int i = 0; i < update->GetChangeSet()->GetLength(); i++) {
         const Collector::Change* change = update->GetChangeSet()->GetAt(i);
         const std::string& path = change->GetName();
         // With "config" missing, a change of `config.location` is refused, unless that path or
         // one between the two was requested by itself. A change of "config" itself is welcome: it
         // ends the missing state.
         for (const auto& [above, text] : leaves)
            Require(text != "missing" || path == above || !Tavor::PropertyPath(path).IsPrefix(above) ||
                       HasOwnAnswer(path, above),
                    "changes within what is missing", id + " " + path);
         if (change->GetOp() == Collector::Change::Op::Add)
            Require(!before.count(path) || before.at(path) == "missing", "is added, but there",
                    id + " " + path);
         if (change->GetOp() == Collector::Change::Op::Remove)
            Require(before.count(path), "is removed, but not there", id + " " + path);
         // The new value may have fewer leaves than the old one: when ports "a" and "b" become
         // just "a", those of "b" would stay behind. A null value adds no leaf, so only the
         // erasing remains.
         leaves.EraseAt(path);
         leaves.Add(path, change->GetVal(), _version);
      }
      // Last, so that "missing" wins over leaves that the changes have just put there.
      NoteMissing(update->GetMissingSet(), leaves);
   }

   Tavor::PropertySet _requested;
   Tavor::Version* _version = nullptr;
};

// Follows a spec as its words say. It knows no versions, and no `length`.
class PlainWalk {
public:
   // Does the whole walk; `picture` is complete when it returns.
   PlainWalk(TestNetwork& network, FilterSpec* spec, Tavor::Version* version)
      : _network(network), _spec(spec), _version(version) {
      for (int i = 0; i < spec->GetObjectSet()->GetLength(); i++) {
         const ObjectSpec* root = spec->GetObjectSet()->GetAt(i);
         // Names and followed steps count for one root only. Another root may use the same name
         // for another traversal, and walks its own way through objects already seen.
         _named.clear();
         _followed.clear();
         // Before the visit, because a selection may name a traversal that stands later or deeper.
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

   // Takes the whole property apart and keeps what lies at or below the path. For
   // `config.ports["a"].peer` it gets "config". A fault makes the requested path missing, not the
   // property's name.
   Leaves Read(NetworkObject* object, const Tavor::PropertyPath& path) const {
      const std::string name = path.GetIdentifier(0);
      const Ref<Any> value = object->Get(name);
      Leaves leaves;
      if (NetworkObject::AsFault(value))
         leaves[path] = "missing";
      else
         leaves.Add(name, Leaves::Read(object->_GetRef()->GetMoType()->GetProperty(name), value), _version);
      return leaves.At(path);
   }

   // Goes into nested traversals, but doesn't follow names, so it ends even where traversals call
   // each other. Of two with one name, the later wins.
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
      // A reference may outlive its object; the way simply ends there.
      const Ref<NetworkObject> object = _network.Find(id);
      if (!object)
         return;
      // An unset `skip` means show. An object skipped on one way still appears if another way
      // shows it.
      if (skip != true)
         Show(object, object->_GetRef()->GetMoType(), object->_GetRef()->GetMoType());
      for (int i = 0; i < selections->GetLength(); i++) {
         auto* traversal = dynamic_cast<TraversalSpec*>(selections->GetAt(i));
         traversal = traversal ? traversal : _named.at(selections->GetAt(i)->GetName().Get());
         // Each traversal is followed once from each object, which ends loops. The type is checked
         // first, so only steps really taken are noted.
         if (object->_GetRef()->GetMoType()->IsA(ToType(traversal->GetType())) &&
             _followed.emplace(id, traversal).second)
            for (const auto& [path, text] : Read(object, traversal->GetPath()))
               if (text.compare(0, 2, "->") == 0)
                  Visit(text.substr(2), traversal->GetSkip(), traversal->GetSelectSet());
      }
   }

   // What the specs of `type` and its bases ask for. "All" reaches down to the next type with its own spec.
   void Show(NetworkObject* object, Tavor::ManagedObjectType* type, Tavor::ManagedObjectType* lowest) {
      // If only devices have a spec, and it says "all", `lowest` is still the gateway type when
      // the walk gets to it, so a gateway shows "slots" too. With a spec for gateways as well,
      // `lowest` has moved up, and "all" gives just what devices have.
      bool hasSpec = false;
      for (int i = 0; i < _spec->GetPropSet()->GetLength(); i++) {
         const PropertySpec* report = _spec->GetPropSet()->GetAt(i);
         if (ToType(report->GetType()) != type)
            continue;
         hasSpec = true;
         // Makes an entry even if no path yields a leaf. `merge` keeps leaves already there, which
         // are the same ones when specs overlap or the object is visited again.
         Leaves& leaves = picture.objects[object->_GetRef()->GetId()];
         for (const Tavor::PropertyPath& path : GetPaths(report, lowest))
            leaves.merge(Read(object, path));
      }
      if (type->GetBaseType())
         Show(object, type->GetBaseType(), hasSpec ? type->GetBaseType() : lowest);
   }

   std::vector<Tavor::PropertyPath> GetPaths(const PropertySpec* report,
                                             Tavor::ManagedObjectType* type) const {
      if (report->GetAll() != true)
         return report->GetPathSet()->GetItems();
      Lumarin::RefVector<Tavor::ManagedProperty> properties;
      type->GetProperties(properties);
      std::vector<Tavor::PropertyPath> paths;
      for (Tavor::ManagedProperty* property : properties)
         if (property->IsVisible(_version))
            paths.push_back(property->GetName());
      return paths;
   }

   TestNetwork& _network;
   FilterSpec* const _spec;
   Tavor::Version* const _version;
   std::map<std::string, TraversalSpec*> _named;
   std::set<std::pair<std::string, TraversalSpec*>> _followed;
};

// While nothing changes.
inline Picture GetTruePicture(TestNetwork& network, FilterSpec* spec, Tavor::Version* version = nullptr) {
   return PlainWalk(network, spec, version).picture;
}

}  // namespace Test
