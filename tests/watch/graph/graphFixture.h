/*
 * Serves a small network to the tests of filter graphs and turns answers into text that can be
 * compared in one line. Tests add devices, describe a selection with Below or a spec of their own,
 * and get pages through Retrieve or hand a page or an update to Show. Objects are sorted by their
 * text, so the order in which a graph is walked doesn't matter, while the properties of one object
 * keep the order of the answer. The server looks up its providers in the network of the same
 * fixture.
 */
#pragma once

#include <algorithm>

#include <gtest/gtest.h>

#include "hookedServer.h"
#include "support/picture.h"
#include "support/plainFilter.h"

namespace Test {

inline const char* const DEVICE = "network.Device";
inline const char* const SWITCH = "network.Switch";
inline const char* const TASK = "network.Task";

// Answers are shown as text, their entries sorted: "enter d1 name=x; leave d2".
class GraphTest : public testing::Test {
protected:
   typedef Tavor::Core::PropertyCollector Collector;

   // Its name is its id in capitals.
   template<class T = Network::Device>
   NetworkObject* Add(const std::string& id, const std::vector<std::string>& members = {}) {
      // The properties are set before the object is served, so nobody meets it half filled.
      // Members may name objects that are added later or not at all. The result is a plain
      // pointer, which lives on only as long as the network holds the object.
      std::string name = id;
      std::transform(name.begin(), name.end(), name.begin(), ::toupper);
      const Ref<NetworkObject> device = _network.Make(id, Tavor::GetMoType<T>());
      device->Set("name", Text(name));
      device->Set("members", _network.ToList(members));
      return _network.Serve(device);
   }
   void Set(const std::string& id, const std::string& property, Any* value) {
      _network.Find(id)->Set(property, value);
   }
   void SetMembers(const std::string& id, const std::vector<std::string>& members) {
      Set(id, "members", _network.ToList(members));
   }

   // These paths of a root and of its members, and of theirs.
   Ref<FilterSpec> Below(const std::string& root, const std::vector<std::string>& paths = {},
                         bool skip = false) {
      // The step "down" names itself as the next one, which makes it recursive: from rack to d1,
      // from d1 to its own members, and so on. With `skip` the root is followed but not reported.
      return Spec({Report(DEVICE, paths)},
                  {From(_network.To(root), {Follow("down", DEVICE, "members", {Named("down")})}, skip)});
   }

   static std::string Show(FilterUpdate* update) {
      // Indexed by the numeric value of the kind, as OPS is by that of the operation, so both must
      // keep the order of their enums. Operation 2 on a name D1 of an object that enters reads
      // "enter d1 name=D1".
      static const char* const KINDS[] = {"modify ", "enter ", "leave "};
      static const char* const OPS[] = {" +", " -", " ", " ?"};
      std::vector<std::string> entries;
      for (int i = 0; i < update->GetObjectSet()->GetLength(); i++) {
         const Collector::ObjectUpdate* object = update->GetObjectSet()->GetAt(i);
         std::string entry = KINDS[static_cast<int>(object->GetKind())] + object->GetObj()->GetId();
         for (int k = 0; k < object->GetChangeSet()->GetLength(); k++) {
            const Collector::Change* change = object->GetChangeSet()->GetAt(k);
            entry += OPS[static_cast<int>(change->GetOp())] + Show(change->GetName(), change->GetVal());
         }
         entries.push_back(entry + Show(object->GetMissingSet()));
      }
      for (int i = 0; i < update->GetMissingSet()->GetLength(); i++) {
         const Collector::MissingObject* missing = update->GetMissingSet()->GetAt(i);
         // The fault has to name the same object as the entry that carries it.
         auto* fault = Lumarin::NarrowToType<Tavor::Fault::ManagedObjectNotFound>(missing->GetFault());
         EXPECT_EQ(fault->GetObj()->GetId(), missing->GetObj()->GetId());
         entries.push_back("missing " + missing->GetObj()->GetId());
      }
      return Join(entries);
   }

   static std::string Show(Page* page) {
      std::vector<std::string> entries;
      for (int i = 0; i < page->GetLength(); i++) {
         const Collector::ObjectContent* content = page->GetAt(i);
         std::string entry = content->GetObj()->GetId();
         for (int k = 0; k < content->GetPropSet()->GetLength(); k++)
            entry += " " + Show(content->GetPropSet()->GetAt(k)->GetName(),
                                content->GetPropSet()->GetAt(k)->GetVal());
         entries.push_back(entry + Show(content->GetMissingSet()));
      }
      return Join(entries);
   }

   std::string Retrieve(Rules* rules) {
      Ref<Page> page;
      // A size of -1 sets no limit, so the first page must also be the last.
      EXPECT_TRUE(Ref<ContentsRetriever>(new ContentsRetriever(_server, rules, -1))->GetContents(page));
      return Show(page);
   }
   std::string Retrieve(FilterSpec* spec) { return Retrieve(Compile(spec)); }

   TestNetwork _network;
   // Declared after the network because it is built from it, and so destroyed before it.
   const Ref<HookedServer> _server = new HookedServer(_network);
   const CallerScope _caller;

private:
   // Only texts are shown with their values.
   static std::string Show(const std::string& path, Any* value) {
      // Other types, and null, fail the cast and are shown by their path alone.
      auto* text = dynamic_cast<Tavor::Primitive<std::string>*>(value);
      return text ? path + "=" + text->GetValue() : path;
   }
   static std::string Show(Tavor::DataArray<Collector::MissingProperty>* missing) {
      std::string text;
      // A property that couldn't be read appears as its path after an exclamation mark, for
      // example "d2 !name".
      for (int i = 0; i < missing->GetLength(); i++)
         text += " !" + missing->GetAt(i)->GetPath();
      return text;
   }
   // Takes the entries by value, as it sorts them.
   static std::string Join(std::vector<std::string> entries) {
      std::sort(entries.begin(), entries.end());
      std::string text;
      for (const std::string& entry : entries)
         text += (text.empty() ? "" : "; ") + entry;
      return text;
   }
};

}  // namespace Test
