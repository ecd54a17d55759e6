// A client that knows nothing but the changes of one object must hold what the object holds.

#include <algorithm>
#include <random>
#include <thread>

#include <tavor/version.h>
#include "rackFixture.h"
#include "support/leaves.h"
#include "support/longRun.h"

namespace Test {
namespace {

using Lumarin::NarrowToType;

// What the rack holds at and below a path, for a client of this version.
Leaves GetTruth(ServedRack* rack, const PropertyPath& path, Version* version) {
   const std::string name = path.GetIdentifier(0);
   Leaves leaves;
   leaves.Add(name, rack->values[name], version);
   // The length is no leaf of the array and is counted here. The right side is evaluated first, so
   // the new entry does not count itself.
   if (path == "disk.length" && rack->values[name])
      leaves[path] = std::to_string(leaves.size());
   return leaves.At(path);
}

// Random changes of a rack, from so few keys and values that they often undo each other.
class Mechanic {
public:
   explicit Mechanic(unsigned seed) : _random(seed) {}

   // Gives 0 to count - 1, so count must be positive. As a condition, Pick(8) holds in 7 of 8
   // cases and !Pick(8) in one.
   int Pick(int count) { return static_cast<int>(_random() % count); }

   void Work(ServedRack* rack) {
      // Held from reading the old value to recording the new one; otherwise two mechanics could
      // start from the same old value and one change would be lost.
      ScopedWriteLock lock(rack);
      for (int count = 1 + Pick(3); count > 0; count--) {
         static const char* const NAMES[] = {"firmware", "setup",   "setup", "disk",
                                             "disk2",    "devices", "ports", "anything"};
         const std::string name = NAMES[Pick(std::size(NAMES))];
         // Mostly a single item of disk comes or goes; in one of 8 cases the array is replaced as
         // a whole.
         if (name == "disk" && Pick(8))
            ToggleDisk(rack);
         else
            rack->Set(name, Vary(rack->values[name], GetMoType<Rack>()->GetProperty(name), 3));
      }
   }

private:
   void ToggleDisk(ServedRack* rack) {
      const int number = Pick(3);
      auto* const old = Unbox<Array<int>*>(rack->values["disk"]);
      // Works on a copy, so that whoever still holds the old array does not see it change.
      const Ref<Array<int>> disk = old ? new Array<int>(*old) : new Array<int>();
      const std::vector<int>& items = disk->GetItems();
      const auto found = std::find(items.begin(), items.end(), number);
      // Settled before the array is touched, since Append may move the items and leave the
      // iterators dangling.
      const bool adds = found == items.end();
      adds ? disk->Append(number) : disk->RemoveAt(found - items.begin());
      const CheckedPropertyPath path = CheckedPropertyPath("disk[]")[number];
      // Writes past Set, so the change has to be recorded here. Where there was no array yet, no
      // item can be added to it, and the whole property is recorded as assigned.
      if (!std::exchange(rack->values["disk"], disk))
         rack->_RecordAssign(CheckedPropertyPath("disk"));
      else if (adds)
         rack->_RecordAdd(path);
      else
         rack->_RecordRemove(path);
   }

   // A new value for the field; mostly much like the old one, which may be null.
   Ref<Any> Vary(Any* old, DataField* field, int depth) {
      // An optional field is null at depth 0, which ends the descent into nested objects, and in
      // one of 10 cases elsewhere.
      if (field->IsOptional() && (depth == 0 || !Pick(10)))
         return nullptr;
      Type* type = field->GetType();
      if (type->GetKind() == Type::KIND_ANY) {
         Type* const types[] = {GetType<int>(), GetType<Port>(), GetType<Port>()->GetArrayType(),
                                GetType<Fan>()->GetArrayType(), GetType<MoRef>()->GetArrayType()};
         // Keeps the type of the old value in 4 of 5 cases, as a value of another type would have
         // nothing in common with it.
         type = old && Pick(5) ? old->_GetType() : types[Pick(5)];
      }
      // Items of another array type cannot serve as a start for the new ones.
      if (old && type->GetKind() == Type::KIND_ARRAY && old->_GetType() != type)
         old = nullptr;
      if (auto arrayType = dynamic_cast<ArrayType*>(type))
         return VaryArray(old, arrayType, depth);
      return MakeItem(old, type, Pick(3), depth);
   }

   Ref<Any> VaryArray(Any* old, ArrayType* type, int depth) {
      Ref<Any> array;
      type->CreateInstance(array);
      for (int key = 0; key < KEYS; key++) {
         Ref<Any> item = MakeItem(nullptr, type->GetItemType(), key, 1);
         Ref<Any> before;
         if (old)
            Leaves::ForEachItem(old, [&](Any* each) {
               if (Leaves::GetKey(each) == Leaves::GetKey(item))
                  before = each;
            });
         // An item that was there goes in one of 5 cases; a missing one comes in one of 3, or of
         // 30 for the last key.
         if (before ? !Pick(5) : Pick(key == KEYS - 1 ? 30 : 3))
            continue;
         // Half of the items that stay are the same objects as before, so that changes also show
         // up deep inside an otherwise equal array.
         if (before)
            item = Pick(2) ? before : MakeItem(before, type->GetItemType(), key, depth);
         if (auto numbers = dynamic_cast<Array<int>*>(array.Get()))
            numbers->Append(Unbox<int>(item));
         else if (auto texts = dynamic_cast<Array<std::string>*>(array.Get()))
            texts->Append(Unbox<std::string>(item));
         else
            NarrowToType<DataArrayBase>(array)->CheckedAppend(item);
      }
      return array;
   }

   Ref<Any> MakeItem(Any* old, Type* type, int key, int depth) {
      // The keys begin alike or contain the signs that divide a path, so that cutting or comparing
      // paths as plain text would fail.
      const char* const TEXTS[KEYS] = {"a", "a2", "a.b[", "\"]"};
      switch (type->GetKind()) {
         case Type::KIND_INT: return new Primitive<int>(key);
         case Type::KIND_STRING: return Text(TEXTS[key]);
         case Type::KIND_MANAGED_OBJECT: return NewDevice(TEXTS[key]);
         default: break;
      }
      DataObjectType* dataType = NarrowToType<DataObjectType>(type);
      const auto oldObject = dynamic_cast<DataObject*>(old);
      // An object keeps its own type in 7 of 8 cases if that fits the field; otherwise a Port may
      // become an UplinkPort, which changes the set of fields.
      if (oldObject && oldObject->_GetDataType()->IsA(dataType) && Pick(8))
         dataType = oldObject->_GetDataType();
      else if (type == GetType<Port>() && !Pick(4))
         dataType = GetDoType<UplinkPort>();
      Ref<Any> object;
      dataType->CreateInstance(object);
      for (DataProperty* field : dataType->GetProperties()) {
         Ref<Any> value = oldObject ? Leaves::GetField(oldObject, field->GetName()) : nullptr;
         // The key comes from the caller, so that an item can be found again in the next array.
         // Required fields always vary, optional ones in one of 3 cases; the rest keep the old
         // value, as do fields whose names start with "dynamic".
         if (field->GetName() == "key")
            value = field->IsOptional() && !Pick(4) ? nullptr : MakeItem(nullptr, field->GetType(), key, 0);
         else if (field->GetName().rfind("dynamic", 0) != 0 && (!field->IsOptional() || !Pick(3)))
            value = Vary(value, field, depth - 1);
         field->SetAny(NarrowToType<DataObject>(object), value);
      }
      return object;
   }

   static constexpr int KEYS = 4;  // the last one is rare: it has no path, and its array changes as a whole

   std::mt19937 _random;
};

// Holds a picture for each path it watches, built from nothing but the answers of the rack. Ask
// fetches what came after _known and has Apply edit the pictures; Check compares them with the
// rack itself. A client belongs to one thread at a time; only the count in its listener is raised
// from others.
class Client {
public:
   Client(ServedRack* rack, Mechanic& chance)
      : _rack(rack),
        _version(GetVersionMap()->GetVersion(chance.Pick(3) ? "test.watch.version2" : "test.watch.version1")),
        _partial(chance.Pick(4)) {
      static const char* const PATHS[] = {"firmware",
                                          "setup",
                                          "setup",
                                          "setup.port",
                                          "setup.port2",
                                          "setup.ports",
                                          "setup.port.speed",
                                          "setup.ports[\"a\"]",
                                          "setup.ports[\"a2\"].ports",
                                          "setup.slots[1].label",
                                          "setup.extra",
                                          "setup.uplink",
                                          "setup.trunk",
                                          "disk",
                                          "disk.length",
                                          "disk2",
                                          "disk[1]",
                                          "devices",
                                          "ports",
                                          "ports[\"a\"].lanes",
                                          "anything"};
      for (int count = 1 + chance.Pick(6); count > 0; count--)
         _paths.insert(PATHS[chance.Pick(std::size(PATHS))]);
      // The rack has to be told whether one watched path lies within another, such as setup.port
      // in setup. Equal paths have already merged in the set.
      for (const PropertyPath& a : _paths)
         for (const PropertyPath& b : _paths)
            _nested = _nested || (a != b && a.IsPrefix(b));
      ToggleListening();
   }
   ~Client() { _rack->_UnregisterChangeListener(_listener); }

   void ToggleListening() {
      _listens = !_listens;
      _listener->changes++;  // it may have missed something
      _listens ? _rack->_RegisterChangeListener(_listener, _paths)
               : _rack->_UnregisterChangeListener(_listener);
   }

   // A listener asks only when it was told.
   void Ask(bool losesAnswer = false) {
      // Resets the count before asking, so that a change made during the question leads to another
      // one. For an answer that gets lost the count is left alone, or the repeated question would
      // never be asked.
      if (_listens && !losesAnswer && _listener->changes.exchange(0) == 0)
         return;
      Ref<DataArray<Change>> changes;
      Ref<DataArray<MissingProperty>> missing;
      const Caller caller(_version);
      const long long version = _rack->_GetChanges(_known, _paths, _nested, _partial, changes, missing);
      // A lost answer leaves _known as it was, so the next question must bring the same changes
      // again.
      if (losesAnswer || version == _known)
         return;
      _known = version;
      ASSERT_TRUE(missing->IsEmpty()) << missing->GetAt(0)->GetPath();
      for (const PropertyPath& path : _paths)
         Apply(changes, path);
   }

   void Check() {
      // Holds only while no writer is at work after the last Ask. A path that never had an answer
      // gets an empty picture here.
      for (const PropertyPath& path : _paths)
         ASSERT_EQ(_pictures[path], GetTruth(_rack, path, _version)) << path;
   }

private:
   void Apply(DataArray<Change>* changes, const PropertyPath& requested) {
      Leaves& picture = _pictures[requested];
      std::vector<std::string> applied;
      for (int i = 0; i < changes->GetLength(); i++) {
         Change* change = changes->GetAt(i);
         const PropertyPath& path = change->GetName();
         // Skips what answers another watched path. With setup and setup.port watched, =setup
         // already brings the port, and the =setup.port after it is not for this picture. This
         // relies on a container coming before its parts. disk.length is no part of what disk
         // holds, so it counts only for those who asked for it.
         const bool isAnothersAnswer =
            std::any_of(applied.begin(), applied.end(), [&](auto& above) { return path.IsPrefix(above); }) ||
            (path == "disk.length" && path != requested);
         if (!path.IsPrefix(requested) || isAnothersAnswer)
            continue;
         applied.push_back(path);
         // A path that is watched itself comes as a whole and may be new to the picture; others
         // must fit what is there.
         if (!_paths.count(path))
            CheckFits(change, picture);
         // Leaves that the new value no longer has would stay behind if it were only added.
         picture.EraseAt(path);
         picture.Add(path, change->GetVal(), _version);
      }
   }

   // Real clients edit values, and can do only so much.
   static void CheckFits(Change* change, const Leaves& picture) {
      const PropertyPath& path = change->GetName();
      const Change::Op op = change->GetOp();
      // A field can only be assigned, and the object that holds it must be known. An item is added
      // only if the picture lacks it, and assigned or removed only if it is there.
      if (path.back() != ']') {
         EXPECT_TRUE(op == Change::Op::Assign && picture.count(path.Parent())) << path;
         return;
      }
      EXPECT_EQ(picture.count(path), op != Change::Op::Add) << path;
      EXPECT_EQ(change->GetVal() == nullptr, op == Change::Op::Remove) << path;
      // A number or a text is its own key, so another value is another item; only objects and
      // references can be assigned in place.
      if (op == Change::Op::Assign) {
         EXPECT_TRUE(dynamic_cast<DataObject*>(change->GetVal()) || dynamic_cast<MoRef*>(change->GetVal()))
            << path;
      }
   }

   ServedRack* const _rack;
   Version* const _version;
   const bool _partial;
   const Ref<Listener> _listener = new Listener();
   PropertySet _paths;
   bool _nested = false;
   bool _listens = false;
   long long _known = 0;  // version of the rack
   std::map<PropertyPath, Leaves> _pictures;
};

using PictureTest = WatchTest;

TEST_F(PictureTest, IsRightWheneverAClientHasAsked) {
   // Small limits make the journal give up detail or history, and the pictures must be right all
   // the same. The seeds take turns: 7 % 5 picks {8, 4, 2}.
   const PropertyJournalSetting limits[] = {{}, {8192, 1024, 2}, {8, 4, 2}, {30, 12, 1}, {-1, 40, -1}};
   RunWithSeeds(100, [&](unsigned seed) {
      Mechanic mechanic(seed);
      GetPropertyJournalSetting() = limits[seed % std::size(limits)];
      const Ref<ServedRack> rack = new ServedRack("rack", mechanic.Pick(2));
      std::list<Client> clients;
      for (int count = 1 + mechanic.Pick(3); count > 0; count--)
         clients.emplace_back(rack, mechanic);
      // A failed ASSERT only leaves the method of the client, so the loop has to look for failures
      // itself.
      for (int round = 0; round < 30 && !HasFailure(); round++) {
         mechanic.Work(rack);
         for (Client& client : clients) {
            if (!mechanic.Pick(20))
               client.ToggleListening();
            // Each client loses an answer in each round, then mostly skips the real question, so
            // that changes of several rounds pile up.
            client.Ask(true);
            if (mechanic.Pick(3))
               continue;
            client.Ask();
            // Checked even if Ask did nothing because the listener was not told, so a missing
            // notice fails here.
            client.Check();
         }
      }
      EXPECT_THAT(_log.GetLines(), testing::IsEmpty());
   });
}

TEST_F(PictureTest, IsRightAfterWritersAndClientsHaveRaced) {
   RunWithSeeds(4, [](unsigned seed) {
      Mechanic chance(seed);
      const Ref<ServedRack> rack = new ServedRack("rack", seed % 2);
      // Threads keep references to the clients while more are added, which a vector would move.
      // Declared after the rack, since their destructors still use it.
      std::list<Client> clients;
      std::atomic<int> writers{3};
      std::vector<std::thread> threads;
      for (int i = 0; i < 3; i++) {
         Client& client = clients.emplace_back(rack, chance);
         // Each thread has a generator of its own, as they cannot be shared without a lock. The
         // seed is drawn here, before the thread starts, and so does not depend on the race.
         threads.emplace_back([&, mechanic = Mechanic(chance.Pick(1000000))]() mutable {
            for (int round = 0; round < 40; round++)
               mechanic.Work(rack);
            writers--;
         });
         threads.emplace_back([&, own = Mechanic(chance.Pick(1000000))]() mutable {
            while (writers > 0) {
               own.Pick(50) ? client.Ask() : client.ToggleListening();
               std::this_thread::yield();
            }
         });
      }
      for (std::thread& thread : threads)
         thread.join();
      for (Client& client : clients) {
         // With all threads joined, one more question must make up for whatever the race left
         // open.
         client.Ask();
         client.Check();
      }
   });
}

}  // namespace
}  // namespace Test
