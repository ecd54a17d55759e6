/*
 * Checks how two values are compared and how the paths of their differences are sorted into added,
 * deleted and modified. Most tests build a value before and after a change, compare the two and
 * match the printed paths against one text. Two algorithms do the comparison, and a switch for the
 * whole process selects one; the parameterised tests run with both. Tests that turn the switch
 * must set it back to true, because the others rely on that setting. The last test lets the
 * algorithms check each other and reads the log.
 */
#include <functional>
#include <mutex>

#include <gmock/gmock.h>
#include <lumarin/exception.h>
#include <lumarin/log.h>

#include <qadel/core/faults.h>
#include <tavor/diff.h>
#include "fixture.h"
#include "support/capturedLog.h"

namespace Test {
namespace {

using Tavor::PropertyDiffSet;
using Tavor::PropertyPath;
using testing::Contains;
using testing::EndsWith;
using testing::HasSubstr;

// All paths of a difference in one text: "+added -deleted ~modified".
std::string Print(const PropertyDiffSet& diffSet) {
   // The three groups come in a fixed order, but paths keep their order within a group, so the
   // tests also check the order in which changes are reported.
   std::string text;
   for (const PropertyPath& path : diffSet.added)
      text += "+" + path + " ";
   for (const PropertyPath& path : diffSet.deleted)
      text += "-" + path + " ";
   for (const PropertyPath& path : diffSet.modified)
      text += "~" + path + " ";
   // Drops the blank behind the last path. No difference at all gives an empty text.
   return text.substr(0, text.size() - (text.empty() ? 0 : 1));
}

Slot* NewSlot(int key, const std::string& text) {
   return new Slot(key, text);
}

// before and after each fill a new Machine of their own, and difference is what Print must return
// for the pair.
struct Case {
   const char* what;
   std::function<void(Machine*)> before;
   std::function<void(Machine*)> after;
   const char* difference;
};

const std::function<void(Machine*)> NOTHING = [](Machine*) {};

// Items with keys are matched by key and not by position. In "keyed items", a is gone, c is new, b
// differs in its label and d is the same, which gives one path for each of the first three. Text
// and reference keys are quoted in a path, numbers are not.
const Case CASES[] = {
   {"nothing", NOTHING, NOTHING, ""},
   {"a text", [](Machine* m) { m->SetName("a"); }, [](Machine* m) { m->SetName("b"); }, "~m.name"},
   {"an optional field", NOTHING, [](Machine* m) { m->SetColour(Colour::Blue); }, "~m.colour"},
   {"a primitive array is one value",
    [](Machine* m) {
       // The same numbers in another order count as a change here, since the array is compared as
       // a whole and reported without an index.
       m->SetNumbers(new Tavor::Array<int>({1, 2}));
    },
    [](Machine* m) {
       m->SetNumbers(new Tavor::Array<int>({2, 1}));
    },
    "~m.numbers"},
   {"keyed items",
    [](Machine* m) { m->SetParts(NewDataArray(NewPart("a"), NewPart("b", std::string("x")), NewPart("d"))); },
    [](Machine* m) { m->SetParts(NewDataArray(NewPart("b", std::string("y")), NewPart("c"), NewPart("d"))); },
    "+m.parts[\"c\"] -m.parts[\"a\"] ~m.parts[\"b\"].label"},
   {"a new order of keyed items", [](Machine* m) { m->SetParts(NewDataArray(NewPart("a"), NewPart("b"))); },
    [](Machine* m) { m->SetParts(NewDataArray(NewPart("b"), NewPart("a"))); }, ""},
   {"items with numbers as keys", [](Machine* m) { m->SetSlots(NewDataArray(NewSlot(7, "a"))); },
    [](Machine* m) { m->SetSlots(NewDataArray(NewSlot(7, "b"), NewSlot(8, "c"))); },
    "+m.slots[8] ~m.slots[7].text"},
   {"items with references as keys",
    [](Machine* m) { m->SetCables(NewDataArray(new Cable(NewRef("x"), "a"))); },
    [](Machine* m) { m->SetCables(NewDataArray(new Cable(NewRef("x"), "b"))); }, "~m.cables[\"x\"].text"},
   {"items without a key", [](Machine* m) { m->SetNotes(NewDataArray(new Note("a"))); },
    [](Machine* m) { m->SetNotes(NewDataArray(new Note("b"))); }, "~m.notes"},
   {"an item that is null makes the array one value",
    [](Machine* m) { m->SetParts(NewDataArray(NewPart("a"))); },
    [](Machine* m) { m->SetParts(NewDataArray<Part>(NewPart("a"), nullptr)); }, "~m.parts"},
   {"so does one whose key is null",
    [](Machine* m) { m->SetCables(NewDataArray(new Cable(NewRef("x"), "a"))); },
    [](Machine* m) { m->SetCables(NewDataArray(new Cable(nullptr, "a"))); }, "~m.cables"},
   {"of items with one key the last counts",
    [](Machine* m) { m->SetSlots(NewDataArray(NewSlot(1, "a"), NewSlot(1, "b"), NewSlot(2, "c"))); },
    [](Machine* m) {
       // The last item with a key stands for it. Key 1 ends with "b" on both sides, so its first
       // item, now "x", goes unnoticed. Key 2 goes from "c" to "y" and is reported.
       m->SetSlots(NewDataArray(NewSlot(1, "x"), NewSlot(1, "b"), NewSlot(2, "c"), NewSlot(2, "y")));
    },
    "~m.slots[2].text"},
   {"a reference that stood twice is still there",
    [](Machine* m) { m->SetNeighbours(NewDataArray(NewRef("a"), NewRef("b"), NewRef("a"))); },
    [](Machine* m) { m->SetNeighbours(NewDataArray(NewRef("a"), NewRef("b"))); }, ""},
   {"an item changes behind one that was put in",
    [](Machine* m) { m->SetSlots(NewDataArray(NewSlot(1, "a"), NewSlot(3, "c"), NewSlot(4, "d"))); },
    [](Machine* m) {
       // Slot 3 moves from the second place to the third. It must still be compared with the old
       // slot 3, or the insertion would make the slots behind it look changed.
       m->SetSlots(NewDataArray(NewSlot(1, "a"), NewSlot(2, "b"), NewSlot(3, "x"), NewSlot(4, "d")));
    },
    "+m.slots[2] ~m.slots[3].text"},
   {"references", [](Machine* m) { m->SetNeighbours(NewDataArray(NewRef("a"), NewRef("b"))); },
    [](Machine* m) { m->SetNeighbours(NewDataArray(NewRef("b"), NewRef("c"))); },
    "+m.neighbours[\"c\"] -m.neighbours[\"a\"]"},
   {"a link still leads to the same key", [](Machine* m) { m->SetFavourite(NewPart("a")); },
    [](Machine* m) { m->SetFavourite(NewPart("a", std::string("x"))); }, ""},
   {"a link to another key", [](Machine* m) { m->SetFavourite(NewPart("a")); },
    [](Machine* m) { m->SetFavourite(NewPart("b")); }, "~m.favourite"},
   {"string links are a set",
    [](Machine* m) {
       // "x" stands here twice, yet its removal is reported once.
       m->SetUses(new Tavor::Array<std::string>({"x", "y", "x"}));
    },
    [](Machine* m) {
       m->SetUses(new Tavor::Array<std::string>({"y", "z"}));
    },
    "+m.uses[\"z\"] -m.uses[\"x\"]"},
   {"another type in an any", [](Machine* m) { m->SetExtra(new Tavor::Primitive<int>(1)); },
    [](Machine* m) { m->SetExtra(NewPart("a")); }, "~m.extra"},
   {"an empty array in an any", NOTHING, [](Machine* m) { m->SetExtra(new DataArray<MoRef>()); }, "~m.extra"},
};

class DiffAnysTest : public testing::TestWithParam<bool> {
protected:
   // Runs before the test's body, so the whole test uses the chosen algorithm: true is the walk
   // over types, false the comparison by fields.
   DiffAnysTest() { Tavor::SetUseDiffVisitor(GetParam()); }
   // Done in the destructor so that the switch is restored however the test ends.
   ~DiffAnysTest() override { Tavor::SetUseDiffVisitor(true); }
};

TEST_P(DiffAnysTest, FindsWhatChanged) {
   for (const Case& c : CASES) {
      Ref<Machine> before = new Machine();
      Ref<Machine> after = new Machine();
      c.before(before);
      c.after(after);
      PropertyDiffSet diffSet;
      // DiffAnys must empty the set first. This entry would otherwise show up in the printed text.
      diffSet.added.push_back("left from before");
      Tavor::DiffAnys("m", before, after, diffSet);
      EXPECT_EQ(Print(diffSet), c.difference) << c.what;
   }
}

TEST_P(DiffAnysTest, ArraysWithOtherKindsOfKeysAreOneValue) {
   // Slots, parts and cables have keys that can be written into a path. The keys of these items
   // cannot be used so, and a changed key makes the whole array one modified value.
   const std::pair<Ref<Tavor::Any>, Ref<Tavor::Any>> arrays[] = {
      {NewDataArray(new Serial(1)), NewDataArray(new Serial(2))},
      {NewDataArray(new Lamp(Colour::Red)), NewDataArray(new Lamp(Colour::Blue))},
      {NewDataArray(new Driver("a")), NewDataArray(new Driver("b"))},
      {NewDataArray(new Route(new Tavor::Array<std::string>({"a"}))),
       NewDataArray(new Route(new Tavor::Array<std::string>({"b"})))}};
   for (const auto& [before, after] : arrays) {
      PropertyDiffSet diffSet;
      Tavor::DiffAnys("a", before, after, diffSet);
      EXPECT_EQ(Print(diffSet), "~a") << before->_GetType()->GetName();
      // A clone is another object with the same content, so this shows that values are compared
      // and not addresses. The set is used again without being emptied by hand.
      Tavor::DiffAnys("a", before, Ref<Tavor::Any>(before->_Clone()), diffSet);
      EXPECT_EQ(Print(diffSet), "");
   }
}

TEST(DiffAnys, ListsTheItemsThatCameWithAValue) {
   Ref<Machine> before = new Machine();
   Ref<Machine> after = new Machine();
   // main is null in the old machine. The new value is reported as modified, and the keyed items
   // inside it as added.
   after->SetMain(NewPart("m"));
   after->GetMain()->SetParts(NewDataArray(NewPart("a")));
   PropertyDiffSet diffSet;
   Tavor::DiffAnys("m", before, after, diffSet);
   EXPECT_EQ(Print(diffSet), "+m.main.parts[\"a\"] ~m.main");
   // The other direction is not a mirror image: when main goes away, the items it held are not
   // listed as deleted.
   Tavor::DiffAnys("m", after, before, diffSet);
   EXPECT_EQ(Print(diffSet), "~m.main");
}

TEST(DiffAnys, ListsAdditionsInTheNewOrderAndTheRestInTheOld) {
   // Builds a part with a single inner part, so that a and b stay while their contents are
   // exchanged.
   const auto newPart = [](const char* key, const char* inner) {
      Part* part = NewPart(key);
      part->SetParts(NewDataArray(NewPart(inner)));
      return part;
   };
   // Additions follow the new array, b, y, a, and deletions the old one, a, x, b. Inner changes
   // are listed at the place of their outer item, between the outer additions or deletions.
   Ref<Tavor::Any> before = NewDataArray(newPart("a", "1"), NewPart("x"), newPart("b", "2"));
   Ref<Tavor::Any> after = NewDataArray(newPart("b", "3"), NewPart("y"), newPart("a", "4"));
   PropertyDiffSet diffSet;
   Tavor::DiffAnys("p", before, after, diffSet);
   EXPECT_EQ(Print(diffSet), R"(+p["b"].parts["3"] +p["y"] +p["a"].parts["4"] )"
                             R"(-p["a"].parts["1"] -p["x"] -p["b"].parts["2"])");
}

TEST(DiffAnys, ReportsAnAnyThatHeldAnArrayWithKeys) {
   Ref<Machine> before = new Machine();
   Ref<Machine> after = new Machine();
   after->SetExtra(new Tavor::Primitive<int>(1));
   PropertyDiffSet diffSet;
   // An empty array has no items to report, so replacing it gives the path of the field alone.
   before->SetExtra(new DataArray<MoRef>());
   Tavor::DiffAnys("m", before, after, diffSet);
   EXPECT_EQ(Print(diffSet), "~m.extra");
   // With one item in the array its removal is listed as well, next to the change of the field.
   before->SetExtra(NewDataArray(NewRef("a")));
   Tavor::DiffAnys("m", before, after, diffSet);
   EXPECT_EQ(Print(diffSet), "-m.extra[\"a\"] ~m.extra");
   // Null in place of the number gives the same result, so the deletions do not depend on what
   // follows the array.
   after->SetExtra(nullptr);
   Tavor::DiffAnys("m", before, after, diffSet);
   EXPECT_EQ(Print(diffSet), "-m.extra[\"a\"] ~m.extra");
   // With the sides exchanged the item counts as added.
   Tavor::DiffAnys("m", after, before, diffSet);
   EXPECT_EQ(Print(diffSet), "+m.extra[\"a\"] ~m.extra");
}

TEST(DiffAnys, DoesNotFollowLinksRoundInCircles) {
   Ref<Machine> before = new Machine();
   Ref<Machine> after = new Machine();
   before->SetFavourite(NewPart("a"));
   after->SetFavourite(NewPart("b"));
   PropertyDiffSet diffSet;
   Tavor::DiffAnys("m", before, after, diffSet);
   // A link is compared by the key of the part it leads to. The result is the path of the link
   // itself, with nothing from inside the part.
   EXPECT_EQ(Print(diffSet), "~m.favourite");
}

// The difference of one property of a hall.
std::string DiffProperty(const char* name, Tavor::Any* before, Tavor::Any* after,
                         const char* basePath = nullptr) {
   // Callers pass objects fresh from new. These references own them until the function returns,
   // and also free them when the comparison throws.
   Ref<Tavor::Any> heldBefore = before, heldAfter = after;
   Tavor::ManagedProperty* property = Tavor::GetMoType<Hall>()->GetProperty(name);
   PropertyDiffSet diffSet;
   const PropertyPath path = basePath == nullptr ? "" : basePath;
   // A null base path means that the values are those of the whole property. An empty text is
   // different: it is passed on as a path and refused.
   Tavor::DiffManagedProperty(property, before, after, diffSet.added, diffSet.deleted, diffSet.modified,
                              basePath == nullptr ? nullptr : &path);
   return Print(diffSet);
}

TEST(DiffManagedProperty, ComparesTheValuesOfAProperty) {
   EXPECT_EQ(DiffProperty("owner", NewRef("a"), NewRef("b")), "~owner");
   EXPECT_EQ(DiffProperty("guests", NewDataArray(NewRef("a")), NewDataArray(NewRef("b"))),
             "+guests[\"b\"] -guests[\"a\"]");
   EXPECT_EQ(DiffProperty("anything", new Tavor::Primitive<int>(1), NewPart("a")), "~anything");
   // The base path is not looked at when one of the values is null, so even one that leads nowhere
   // passes and the property itself is reported.
   EXPECT_EQ(DiffProperty("machine", nullptr, new Machine(), "nonsense"), "~machine");
   EXPECT_EQ(DiffProperty("machine", nullptr, nullptr), "");
   EXPECT_THROW(DiffProperty("machine", new Machine(), new Note()), Lumarin::TypeMismatchException);
}

TEST(DiffManagedProperty, ComparesAPartOfAProperty) {
   // With a base path the two values are the part found there, not the whole machine, and the path
   // stands in front of what is reported.
   EXPECT_EQ(DiffProperty("machine", NewPart("a"), NewPart("a", std::string("x")), "machine.parts[\"a\"]"),
             "~machine.parts[\"a\"].label");

   // How the property refers to its objects says nothing about their parts.
   EXPECT_EQ(DiffProperty("model", NewPart("a"), NewPart("a", std::string("x")), "model.parts[\"a\"]"),
             "~model.parts[\"a\"].label");
   EXPECT_EQ(DiffProperty("uses", new Tavor::Primitive<std::string>("x"),
                          new Tavor::Primitive<std::string>("y"), "uses[\"x\"]"),
             "~uses[\"x\"]");

   // Each path is paired with what the fault must name. Inside the property that is the path up to
   // the first step that fails: "gone" is reported without the ".x" behind it, and notes[1] fails
   // because notes have no key. For another property it is the whole path.
   const std::pair<const char*, const char*> wrongPaths[] = {
      {"", ""},
      {"other.parts", "other.parts"},
      {"machine.parts[\"a\"].gone.x", "machine.parts[\"a\"].gone"},
      {"machine.notes[1].text", "machine.notes[1]"},
   };
   for (const auto& [path, refused] : wrongPaths) {
      try {
         DiffProperty("machine", NewPart("a"), NewPart("b"), path);
         ADD_FAILURE() << path;
      } catch (const Tavor::Fault::InvalidArgument::Exception& e) {
         auto fault = static_cast<Tavor::Fault::InvalidArgument*>(e.GetFault());
         EXPECT_EQ(fault->GetInvalidProperty().Get(), refused);
      }
   }
}

// Whoever is told of an item looks for it by its path.
TEST(DiffManagedProperty, AnArrayIsOneValueUnlessEachPathLeadsToOneItem) {
   // These parts share the key "a" and differ in their label, which makes duplicate keys easy to
   // build below.
   const auto a = [](const char* label) { return NewPart("a", std::string(label)); };
   const auto b = [] { return NewPart("b"); };
   const auto texts = [](std::initializer_list<std::string> items) {
      return new Tavor::Array<std::string>(items);
   };
   for (const bool walksTypes : {true, false}) {
      Tavor::SetUseDiffVisitor(walksTypes);
      // A backslash or a quote cannot stand in a quoted key, so one such key turns the whole array
      // into a single value.
      for (const char* key : {"DOMAIN\\user", "say \"hi\""}) {
         EXPECT_EQ(DiffProperty("parts", new DataArray<Part>(), NewDataArray(NewPart(key))), "~parts") << key;
         EXPECT_EQ(DiffProperty("uses", texts({}), texts({key})), "~uses") << key;
      }
      const auto diff = [](DataArray<Part>* before, DataArray<Part>* after) {
         return DiffProperty("parts", before, after);
      };
      // The path parts["a"] would fit two items on each side, so the change from "2" to "3" cannot
      // be given a path of its own. A key that is doubled on one side alone has the same effect in
      // the next three checks.
      EXPECT_EQ(diff(NewDataArray(a("1"), a("2")), NewDataArray(a("1"), a("3"))), "~parts");
      EXPECT_EQ(diff(NewDataArray(a("1"), a("2")), NewDataArray(a("1"))), "~parts");
      EXPECT_EQ(diff(NewDataArray(a("1"), b()), NewDataArray(a("1"), b(), a("2"))), "~parts");
      EXPECT_EQ(diff(NewDataArray(a("1")), NewDataArray(b(), a("1"), a("2"))), "~parts");
      // Doubled keys alone are no difference: arrays with equal content report nothing.
      EXPECT_EQ(diff(NewDataArray(a("1"), a("2")), NewDataArray(a("1"), a("2"))), "");
      EXPECT_EQ(diff(NewDataArray(a("1")), NewDataArray(a("1"), b())), "+parts[\"b\"]");
      // Stricter than DiffAnys, for which a reference that stood twice and now stands once is no
      // change.
      EXPECT_EQ(DiffProperty("uses", texts({"x", "x"}), texts({"x"})), "~uses");
      EXPECT_EQ(DiffProperty("guests", NewDataArray(NewRef("x"), NewRef("x")), NewDataArray(NewRef("x"))),
                "~guests");
   }
   // This test has no fixture to do it, and the loop ends with the switch at false.
   Tavor::SetUseDiffVisitor(true);
}

// A box with a long key, and many things in it that changed.
TEST_P(DiffAnysTest, LongKeysOverManyChangesAreOneChange) {
   // The outer key is part of the path of each of the 3000 inner parts, so the length of all paths
   // together grows with keyLength times 3000.
   const auto newParts = [](std::size_t keyLength, const char* label) {
      Part* outer = NewPart(std::string(keyLength, 'k'));
      Ref<DataArray<Part>> inner = new DataArray<Part>();
      for (int i = 0; i < 3000; i++)
         inner->Append(NewPart(std::to_string(i), std::string(label)));
      outer->SetParts(inner);
      return Ref<Tavor::Any>(NewDataArray(outer));
   };
   PropertyDiffSet diffSet;
   // Here the key alone adds 6000 * 3000, or 18 million characters, and the changes are still
   // listed one by one. With 7000 it is 21 million, and the result shrinks to the path of the
   // array. The limit lies between the two.
   Tavor::DiffAnys("p", newParts(6000, "a"), newParts(6000, "b"), diffSet);
   EXPECT_EQ(diffSet.modified.size(), 3000u);
   Tavor::DiffAnys("p", newParts(7000, "a"), newParts(7000, "b"), diffSet);
   EXPECT_EQ(Print(diffSet), "~p");
}

INSTANTIATE_TEST_SUITE_P(ByWalkAndByFields, DiffAnysTest, testing::Values(true, false));

TEST(DiffAnys, InValidationModeLogsWhereTheAlgorithmsDisagree) {
   CapturedLog log;
   // The setter returns the setting before the call: false here, and true when the mode is
   // switched off again below.
   EXPECT_FALSE(Tavor::SetValidateDiffResults(true));
   // The comparison by fields gives the result in this test. It does not list items that came with
   // a new value, whereas the walk does, so the two are bound to differ.
   Tavor::SetUseDiffVisitor(false);

   Ref<Machine> before = new Machine();
   Ref<Machine> after = new Machine();
   after->SetMain(NewPart("m"));
   after->GetMain()->SetParts(NewDataArray(NewPart("a")));
   PropertyDiffSet diffSet;
   Tavor::DiffAnys("m", before, after, diffSet);

   // Both switches are put back before the results are checked, so a failed check cannot carry
   // them into other tests.
   Tavor::SetUseDiffVisitor(true);
   EXPECT_TRUE(Tavor::SetValidateDiffResults(false));
   EXPECT_EQ(Print(diffSet), "~m.main");
   // The logged line names the path that the walk found and that is absent from the returned set.
   EXPECT_THAT(log.GetLines(), Contains(EndsWith("< (added) m.main.parts[\"a\"]")));
   EXPECT_THAT(log.GetLines(), Contains(HasSubstr("DiffAnys returns different results")));
}

}  // namespace
}  // namespace Test
