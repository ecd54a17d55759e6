/*
 * Feeds short scripts of operations to a property journal and compares its answers, shown as text
 * in the same notation. Record plays a script; Ask queries what came after a version and keeps the
 * version of the answer in _version, so that the next question can go on from there. The ChangeMap
 * tests work on the map alone, without a journal. The random ones check the quick path searches
 * against a plain scan with IsBelow. Limits are set through GetPropertyJournalSetting, which
 * outlives a single journal, so a test sets them before it records.
 */
#include <tavor/propertyJournal.h>

#include <random>

#include "rackFixture.h"
#include "tavor/watch/pathsBelow.h"

namespace Test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
typedef PropertyJournal Journal;

// Operations are written as a sign and a path: +a[1] adds, -a[1] removes, =a assigns, ?a is an indirect
// change. "|" closes the version.
const std::string SIGNS = "+-=?";

template<class Visit>
void ForEachWord(const std::string& text, const Visit& visit) {
   std::istringstream words(text);
   for (std::string word; words >> word;)
      visit(word);
}

// The position in SIGNS is the value of the operation, so the order of the signs has to match the
// enum: "=a" gives 2, which must be OP_ASSIGN. A word without a sign would turn npos into an
// operation.
Journal::OpType GetOp(const std::string& word) {
   return static_cast<Journal::OpType>(SIGNS.find(word[0]));
}

// Entries come in the order of the map, not of recording, so expected texts have to be sorted as
// paths are. An empty map gives "", which stands for no change.
std::string Show(const Journal::ChangeMap& changes) {
   std::string text;
   for (const auto& [path, op] : changes)
      text += (text.empty() ? "" : " ") + (SIGNS.at(op) + path);
   return text;
}

PropertySet Paths(const std::string& text) {
   PropertySet paths;
   ForEachWord(text, [&](const std::string& path) { paths.insert(path); });
   return paths;
}

// Passes itself to GetStats while it is being constructed; both fields are ready by then, as
// members are initialised before the constructor's body runs. The names go into text to check the
// layout, the numbers into values.
class Stats : public Lumarin::PerfCounter::LwStatsBuilder {
public:
   explicit Stats(Journal* journal) { journal->GetStats(*this); }
   void BeginGroup(const std::string& name) override { text += name + "("; }
   void Add(const std::string& name, long long value) override {
      text += " " + name;
      values[name] = value;
   }
   void EndGroup() override { text += " )"; }

   std::string text;
   std::map<std::string, long long> values;
};

class JournalTest : public WatchTest {
protected:
   JournalTest() { Renew(); }

   // A journal with a listener, of which version 1 is known.
   void Renew() {
      CreatePropertyJournal(_journal);
      // The listener must be there before anything is recorded, since a journal without one keeps
      // no entries. Snap then closes version 1, so that the first operation of a script belongs to
      // version 2.
      _journal->RegisterChangeListener(_listener, _watched);
      _journal->Snap();
   }

   // The last version of a script stays open until the next Ask or Snap: "+a[1] | +a[2]" closes
   // version 2 and leaves +a[2] in the open version 3. If an operation throws, the rest of the
   // script is not played.
   void Record(const std::string& script) {
      ForEachWord(script, [&](const std::string& word) {
         if (word == "|")
            _journal->Snap();
         else
            _journal->RecordAndNotifyChange(nullptr, word.substr(1), GetOp(word));
      });
   }

   std::string Ask(long long since, const std::string& paths, bool partial = true) {
      Journal::ChangeMap changes;
      PropValueSet values;
      const bool mayHaveChanged = _journal->HasChanged(since, Paths(paths));
      _version = _journal->GetChangeMap(since, Paths(paths), partial, changes, values);
      // Two rules hold for every question: the version moves on exactly when there is something to
      // tell, and HasChanged may say yes for nothing but never no for something. After "+a[1] |
      // -a[1]" a partial answer is empty, so its version stays 1.
      EXPECT_EQ(changes.empty(), _version == since);
      EXPECT_TRUE(changes.empty() || mayHaveChanged);
      return Show(changes);
   }

   const PropertySet _watched = Paths("a");
   const Ref<Listener> _listener = new Listener();
   Ref<Journal> _journal;
   long long _version = 0;  // of the last answer
};

TEST(ChangeMap, FoldsOperations) {
   // Adding and removing cancel out, removing and adding make an assignment, and an added item
   // stays added when it is assigned. A change below a recorded one is swallowed, and a change
   // above others replaces them: in the last case =a drops a.b and a[2], but not a2 and ab, which
   // only begin alike.
   const std::pair<const char*, const char*> cases[] = {
      {"+a[1] -a[1]", ""},
      {"-a[1] +a[1]", "=a[1]"},
      {"+a[1] =a[1]", "+a[1]"},
      {"=a[1] -a[1]", "-a[1]"},
      {"=a -a.b[1]", "=a"},
      {"=a[1].b -a[1]", "-a[1]"},
      {"=a.b =a2 +a[2] =ab =a", "=a =a2 =ab"},
   };
   for (const auto& [script, expected] : cases) {
      Journal::ChangeMap changes;
      ForEachWord(script, [&](const std::string& word) { changes.ApplyChange(word.substr(1), GetOp(word)); });
      EXPECT_EQ(Show(changes), expected) << script;
   }
}

TEST(ChangeMap, TellsWhatAChangeAboveMeans) {
   Journal::ChangeMap changes;
   changes.ApplyChange("a", Journal::OP_ASSIGN);
   changes.ApplyChange("b[1]", Journal::OP_REMOVE);
   Journal::OpType op = Journal::OP_EMPTY;
   // Containing means strictly above, so the entry for "a" does not contain "a" itself.
   EXPECT_FALSE(changes.HasContainingChange("a", &op));
   EXPECT_FALSE(changes.HasContainingChange("ab.c", &op));
   // What lies below an assigned path has changed indirectly; what lies below a removed one is
   // removed with it. The operation of the container is therefore not simply passed on.
   EXPECT_TRUE(changes.HasContainingChange("a.b.c", &op));
   EXPECT_EQ(Journal::OpTypeString(op), "INDIRECT_CHANGE");
   EXPECT_TRUE(changes.HasContainingChange("b[1].c", &op));
   EXPECT_EQ(Journal::OpTypeString(op), "REMOVE");
}

TEST(ChangeMap, FindsAChangeAboveAmongItsNeighbours) {
   Journal::ChangeMap changes;
   for (const char* path : {"a.b[1].a", "a.b[1].b[2]", "a.b[1].b2", "a.b2", "a2", "b"})
      changes.ApplyChange(path, Journal::OP_ASSIGN);
   // Each path lies below exactly one entry, in the order of the list above. Those of the next
   // list miss an entry by one part, such as b[3] beside b[2].
   for (const char* path : {"a.b[1].a.b", "a.b[1].b[2].a.b", "a.b[1].b2[1]", "a.b2.c", "a2[1]", "b.a"})
      EXPECT_TRUE(changes.HasContainingChange(path)) << path;
   for (const char* path : {"a.a.b", "a.b[1].b[1].a", "a.b[1].b[3].a", "a.b[1].c.a", "a.b3.c", "a3.b", "c.a"})
      EXPECT_FALSE(changes.HasContainingChange(path)) << path;
}

// With neighbours of all kinds: names that begin alike, and digits, which stand between "." and "[".
PropertyPath MakePath(std::mt19937& random) {
   static const char* const PARTS[] = {".a", ".a1", ".ab", "[1]", "[11]", "[\"1\"]", "[\"a.b[\"]"};
   std::string path = "a";
   // With 0 to 3 parts out of 7 there are at most 1 + 7 + 49 + 343 = 400 paths, so 20 picks often
   // contain each other.
   for (unsigned parts = random() % 4; parts > 0; parts--)
      path += PARTS[random() % std::size(PARTS)];
   return path;
}

TEST(PathsBelow, FindsAllThatStandAbove) {
   std::mt19937 random(1);
   for (int i = 0; i < 2000; i++) {
      PropertySet paths;
      for (int j = 0; j < 20; j++)
         paths.insert(MakePath(random));
      const PropertyPath path = MakePath(random);
      PropertySet expected, found;
      for (const PropertyPath& other : paths)
         if (IsBelow(path, other))
            expected.insert(other);
      for (const auto& above : FindAbove(paths, path))
         found.insert(*above);
      ASSERT_EQ(found, expected) << path;
   }
}

TEST(ChangeMap, KeepsNothingBelowAnother) {
   std::mt19937 random(1);
   for (int i = 0; i < 2000; i++) {
      Journal::ChangeMap changes;
      for (int j = 0; j < 20; j++) {
         const PropertyPath path = MakePath(random);
         Journal::ChangeMap expected = changes;
         if (!changes.HasContainingChange(path)) {
            expected[path] = Journal::OP_ASSIGN;
            // Walks the unchanged map and erases from the copy, as erasing the entry being visited
            // would invalidate the iterator.
            for (const auto& entry : changes)
               if (IsBelow(entry.first, path))
                  expected.erase(entry.first);
         }
         changes.ApplyChange(path, Journal::OP_ASSIGN);
         ASSERT_EQ(Show(changes), Show(expected)) << path;
      }
   }
}

TEST_F(JournalTest, TellsWhatOperationsComeTo) {
   const struct {
      const char* script;
      const char* asked;
      const char* whole;
      const char* partial;
   } cases[] = {
      {"=a", "a.b b", "=a.b", "=a.b"},
      {"=a.b", "a.c", "", ""},
      {"=a.b | -a.c[2]", "a", "=a", "=a.b -a.c[2]"},
      {"+a[1] | -a[1]", "a", "=a", ""},
      {"+a[1] | -a[1] | +a[1] | =a[1].x", "a", "=a", "+a[1]"},
      {"-a[1] | +a[1]", "a", "=a", "=a[1]"},
      {"=a[1] | -a[1]", "a[1] a[1].x", "-a[1] =a[1].x", "-a[1] =a[1].x"},
      {"+a[5]", "a.length a[4]", "=a.length", "=a.length"},
      {"=a.b.c =a.b", "a", "=a", "=a.b"},
      {"=a.b =a.b.c", "a", "=a", "=a.b"},
      {"?a | =a.b", "a", "?a", "?a"},
      {"?a", "a.b", "=a.b", "=a.b"},
      // Strangers stand between a path and what lies below it.
      {"=a.b =a2 +a[1]", "a", "=a", "=a.b +a[1]"},
      {"=a.b2 +a.b[1] =a.b", "a", "=a", "=a.b =a.b2"},
      {R"(+a["x.y"] =a["x"].y)", "a", "=a", R"(=a["x"].y +a["x.y"])"},
      // A field may have the name of an array's length.
      {"+a.b", "a.length.unit", "=a.length.unit", "=a.length.unit"},
   };
   for (const auto& each : cases) {
      SCOPED_TRACE(each.script);
      Renew();
      Record(each.script);
      EXPECT_EQ(Ask(1, each.asked, false), each.whole);
      // Asks from version 1 again: an answer uses nothing up, so other clients can still get the
      // same changes. The line after it goes on from the partial answer and must find nothing new,
      // even where that answer was empty and the version is still 1.
      EXPECT_EQ(Ask(1, each.asked, true), each.partial);
      EXPECT_EQ(Ask(_version, each.asked), "");
   }
   EXPECT_THAT(_log.GetLines(), IsEmpty());
}

TEST_F(JournalTest, EachVersionGetsWhatCameAfterIt) {
   // The operations fall into versions 2, 3 and 4. Since version 1, a[1] has come and gone and is
   // not mentioned; since version 2 it has only gone.
   Record("+a[1] | +a[2] | -a[1]");
   EXPECT_EQ(Ask(1, "a"), "+a[2]");
   EXPECT_EQ(Ask(2, "a"), "-a[1] +a[2]");
   EXPECT_EQ(Ask(3, "a"), "-a[1]");
   EXPECT_EQ(_version, 4);
   EXPECT_EQ(_journal->Snap(), 4);
   EXPECT_FALSE(_journal->HasChanged(4, _watched));
   EXPECT_FALSE(_journal->HasChanged(1, Paths("a2 b")));
   // Version 0 stands for a client that knows nothing, so each path asked for is reported, even
   // b.c, which never changed.
   EXPECT_EQ(Ask(0, "a b.c"), "?a ?b.c");

   // Versions that it never gave out: the current one, and one of an earlier object with the same id.
   EXPECT_EQ(Ask(5, "a"), "");
   // Version 6 lies beyond the current 5, so the client is treated as one that knows nothing and
   // is sent back to version 4.
   EXPECT_EQ(Ask(6, "a b"), "?a ?b");
   EXPECT_EQ(_version, 4);
   EXPECT_THAT(_log.GetLines(),
               ElementsAre("8 PropertyJournal: [HasChanged](base6, cur5): Detected possible moId reuse"));
}

TEST_F(JournalTest, RemembersThatItForgot) {
   // Each way loses the history after version 1 by other means. The last one records three whole
   // properties against a threshold of 2: they hold no detail that could be given up, so the
   // history itself has to go.
   const std::pair<const char*, std::function<void()>> ways[] = {
      {"invalidated", [&] { _journal->RecordInvalidate(); }},
      {"nobody listened",
       [&] {
          _journal->UnregisterChangeListener(_listener);
          Record("=b");
          _journal->RegisterChangeListener(_listener, _watched);
       }},
      {"grown too large",
       [&] {
          GetPropertyJournalSetting().journalMaxChange = 2;
          Record("=b =c =d");
       }},
      {"pruned in vain",
       [&] {
          GetPropertyJournalSetting().journalNumPruneThreshold = 2;
          Record("=b =c =d");
       }},
   };
   for (const auto& [name, forget] : ways) {
      SCOPED_TRACE(name);
      Renew();
      forget();
      // The settings are shared by all journals; left in place, the small limits would also hit
      // the records below and the next round.
      GetPropertyJournalSetting() = {};
      Record("=a");
      // Only a and not b is recorded after the loss, but b may have changed in the lost part, so
      // both are reported. From the version of this answer on, the journal is exact again.
      EXPECT_EQ(Ask(1, "a b"), "?a ?b");
      Record("=a");
      EXPECT_EQ(Ask(_version, "a b"), "=a");
   }
}

TEST_F(JournalTest, WithoutListenersItOnlyKnowsThatSomethingChanged) {
   _journal->UnregisterChangeListener(_listener);
   EXPECT_EQ(Ask(1, "a"), "");
   Record("=b =b");
   EXPECT_EQ(Stats(_journal).values["NumJournalEntries"], 0);
   // Only b has changed, but without entries the journal cannot tell which property it was.
   EXPECT_EQ(Ask(1, "a"), "?a");
   EXPECT_EQ(Ask(_version, "a"), "");
}

TEST_F(JournalTest, ACutHistoryGivesTheWhole) {
   GetPropertyJournalSetting().journalChangeEntryLimit = 2;
   Record("+a[1] | -a[1] | +a[1] =a[2].x | =b | =b | =b");
   // The three changes of a[1] exceed the limit of 2, so the one of version 2 is dropped. From
   // version 1 the parts no longer add up and the whole of a is given. From version 2 the two kept
   // changes, -a[1] and +a[1], suffice and make =a[1].
   EXPECT_EQ(Ask(1, "a"), "=a");
   EXPECT_EQ(Ask(1, "a[1]"), "?a[1]");
   EXPECT_EQ(Ask(2, "a b"), "=a[1] =a[2].x =b");

   const Stats stats(_journal);
   EXPECT_EQ(stats.text,
             "PropertyJournal( NumJournalEntries TotalEntryVersions TotalSize Listeners Overflows )");
   EXPECT_EQ(stats.values.at("NumJournalEntries"), 6);
   EXPECT_EQ(stats.values.at("TotalEntryVersions"), 7);
   EXPECT_EQ(stats.values.at("Listeners"), 1);
   EXPECT_EQ(stats.values.at("Overflows"), 2);

   // A client that asks for parts as well has them with the whole.
   Renew();
   Record("+a.x[1] | -a.x[1] | +a.x[1] +a.y[1] -a.z[1]");
   // Once a is given as a whole, the paths below it are assigned too, instead of +a.y[1] and
   // -a.z[1]. Nothing happened to a.u, so it is left out.
   EXPECT_EQ(Ask(1, "a a.u a.y a.z[1]"), "=a =a.y =a.z[1]");
}

TEST_F(JournalTest, PruningGivesUpTheOldestDetailFirst) {
   GetPropertyJournalSetting().journalNumPruneThreshold = 6;
   Record("=b.x =b2 =b[1].y | =a.x =a.y");
   // The changes of b are from version 2 and older than those of a, so b.x and b[1].y shrink to =b
   // while a.x and a.y stay. A client at version 2 loses nothing by it.
   EXPECT_EQ(Ask(1, "a b b2"), "=a.x =a.y =b =b2");
   EXPECT_EQ(Ask(2, "a b b2"), "=a.x =a.y");
   EXPECT_EQ(Stats(_journal).values["NumJournalEntries"], 5);
}

TEST_F(JournalTest, LogsOperationsThatCannotFollowEachOther) {
   Record("+a[1] | =a | +a[1]");  // the array was replaced in between
   EXPECT_THAT(_log.GetLines(), IsEmpty());

   // The leading "|" closes version 4, which keeps the +a[1] before it out of the last question.
   Record("| =a[2] | +a[2] | -a[3] | =a[3]");
   const std::string start = "4 PropertyJournal: [ValidateChange]INVALID operations on path ";
   EXPECT_THAT(_log.GetLines(),
               ElementsAre(start + "a[2]: lastOp=ASSIGN, thisOp=ADD - ADD can only follow REMOVE",
                           start + "a[3]: lastOp=REMOVE, thisOp=ASSIGN - no other operation except ADD can "
                                   "follow REMOVE."));
   // The journal complains but records all the same, and folds as usual: = and + make +a[2], - and
   // = make =a[3].
   EXPECT_EQ(Ask(4, "a"), "+a[2] =a[3]");
}

TEST_F(JournalTest, AddingAWholePropertyIsRecordedToldAndRefused) {
   EXPECT_THROW(Record("+a"), Core::InvalidProperty::Exception);
   // The exception comes only after the change has been recorded and the listener told. The broken
   // path further down is refused before it leaves a trace in the journal.
   EXPECT_EQ(_listener->changes, 1);
   EXPECT_EQ(Ask(1, "a"), "+a");
   EXPECT_THROW(Record("=a[1"), Core::InvalidProperty::Exception);
   EXPECT_EQ(Ask(_version, "a"), "");
}

TEST_F(JournalTest, TellsTheListenersOfAProperty) {
   const PropertySet sets[] = {Paths("b.x"), Paths("b2 b[1]"), Paths("b2 bb"), Paths("a b"), {""}};
   Lumarin::RefVector<Listener> listeners;
   for (const PropertySet& set : sets) {
      listeners.push_back(new Listener());
      _journal->RegisterChangeListener(listeners.back(), _watched);
      _journal->RegisterChangeListener(listeners.back(), set);
   }
   const auto count = [&] {
      std::string counts;
      for (Listener* listener : listeners)
         counts += std::to_string(listener->changes) + (listener->destructions ? "d" : "");
      return counts;
   };

   Record("=b.y");
   // Listeners are found by the first name of their paths: b.y reaches those of b.x, b[1] and b,
   // but not those of b2 and bb.
   EXPECT_EQ(count(), "11010");
   Journal::ChangeMap changes;
   for (const char* path : {"a", "b.x", "b2"})
      changes.ApplyChange(path, Journal::OP_ASSIGN);
   _journal->CommitChangesAndNotify(nullptr, changes, {});
   // Changes committed together make one notice: the listener of a and b goes from 1 to 2, not to
   // 3. The last one stays at 0 although a changed, since its second registration replaced the
   // first.
   EXPECT_EQ(count(), "22120");
   // RecordOp tells nobody; the counts below rise by one only, for the Record that follows.
   _journal->RecordOp(Journal::OP_ASSIGN, CheckedPropertyPath("b"));
   _journal->UnregisterChangeListener(_listener);
   _journal->UnregisterChangeListener(listeners[1]);
   _journal->UnregisterChangeListener(listeners[1]);
   Record("=b");
   EXPECT_EQ(count(), "32130");

   _journal->NotifyDestroyed(nullptr);
   Record("=b");
   // Only listeners still registered hear of the destruction, so listeners[1] has no d. It also
   // ends their registrations, and the last =b raises no count.
   EXPECT_EQ(count(), "3d21d3d0d");
   EXPECT_EQ(listeners[0]->GetRefCount(), 1);
}

TEST_F(JournalTest, ListenersAndLogSinksMayAskIt) {
   std::string seen;
   // The change must be in the journal before listeners are told, and no lock that Ask needs may
   // be held meanwhile. The same goes for the log sink below, which calls Snap from within
   // RecordOp.
   _listener->onChange = [&] { seen = Ask(1, "a"); };
   Record("=a.b");
   EXPECT_EQ(seen, "=a.b");

   Lumarin::Service::SetLogSink([&](int, const std::string&, const std::string& text) {
      _journal->Snap();
      seen = text;
   });
   _journal->RecordOp(Journal::OP_ADD, CheckedPropertyPath("a.b"));
   EXPECT_THAT(seen, HasSubstr("ADD can only follow REMOVE"));
}

TEST_F(JournalTest, KeepsValuesUntilTheirPropertyChanges) {
   const auto kept = [&] {
      PropValueSet values;
      _journal->GetValues(Paths("a.x b c"), values);
      // Values are kept per property, so a.x finds the one of a. A property without a kept value
      // comes out as "-".
      return Brief(values["a"].value) + Brief(values["b"].value) + Brief(values["c"].value);
   };
   Journal::ChangeMap changes;
   changes.ApplyChange("a.x", Journal::OP_ASSIGN);
   _journal->UpdateValues({{"a", {Text("0")}}, {"b", {Text("2")}}, {"c", {Text("3")}}});
   _journal->CommitChangesAndNotify(nullptr, changes, {{"a", {Text("1")}}});
   EXPECT_EQ(kept(), "123");

   PropValueSet attached;
   _journal->GetChangeMap(1, Paths("a b"), false, changes, attached);
   // Only a has changed since version 1, so the kept value of b is not attached.
   EXPECT_EQ(attached.size(), 1u);
   EXPECT_EQ(Brief(attached["a"].value), "1");

   Record("=a.y");
   _journal->UnregisterChangeListener(_listener);
   _journal->RecordOp(Journal::OP_ASSIGN, CheckedPropertyPath("b"));
   // A change anywhere in a property drops its value, with or without listeners; c was not touched
   // and keeps its own.
   EXPECT_EQ(kept(), "--3");
   _journal->RecordInvalidate();
   EXPECT_EQ(kept(), "---");
}

}  // namespace
}  // namespace Test
