/*
 * Tests how values are copied, compared, boxed, released and measured. Two comparisons run through
 * many of the tests: AreEqualAnys takes any two values and answers false when their types differ,
 * while _IsEqual throws then, and with true as its second argument skips what is unset in the
 * other value. Reference counts serve as evidence that nothing is leaked or shared by mistake. The
 * last tests compute sizes in two ways, from the memory a value holds and from what a visitor
 * meets.
 */
#include <limits>
#include <thread>

#include <gmock/gmock.h>
#include <lumarin/exception.h>

#include <tavor/diff.h>
#include <tavor/fault.h>
#include <tavor/size.h>
#include "fixture.h"

namespace Test {
namespace {

using Tavor::Any;
using Tavor::Array;
using Tavor::Primitive;

TEST(Value, ACopySharesOnlyWhatNeverChanges) {
   Ref<Machine> machine = new Machine();
   machine->SetMain(NewPart("m", std::string("main")));
   machine->SetNeighbours(NewDataArray(NewRef("a")));
   machine->SetExtra(new Primitive<int>(3));

   Ref<Machine> copy = CloneOf(machine);

   // The clone starts with no owner of its own, so this Ref is the only one.
   EXPECT_EQ(copy->GetRefCount(), 1);
   EXPECT_TRUE(Tavor::AreEqualAnys(machine, copy));
   EXPECT_NE(copy->GetMain(), machine->GetMain());
   // References and boxes are shared between the copies, whereas the part, which has setters, is
   // duplicated.
   EXPECT_EQ(copy->GetNeighbours()->GetAt(0), machine->GetNeighbours()->GetAt(0));
   EXPECT_EQ(copy->GetExtra(), machine->GetExtra());
   copy->GetMain()->SetKey("other");
   EXPECT_EQ(machine->GetMain()->GetKey(), "m");
}

TEST(Value, BoxesCompareWhatTheyHold) {
   Ref<Any> one = new Primitive<int>(1);
   Ref<Any> alsoOne = new Primitive<int>(1);
   Ref<Any> longOne = new Primitive<long long>(1);
   Ref<Any> nan = new Primitive<double>(std::numeric_limits<double>::quiet_NaN());
   Ref<Any> sameNan = new Primitive<double>(std::numeric_limits<double>::quiet_NaN());

   EXPECT_TRUE(one->_IsEqual(alsoOne, false));
   // A value of 1 in both does not help: int and long long are different box types.
   EXPECT_THROW(one->_IsEqual(longOne, false), Lumarin::TypeMismatchException);
   EXPECT_FALSE(Tavor::AreEqualAnys(one, longOne));
   EXPECT_FALSE(Tavor::AreEqualAnys(nan, sameNan));
   // The same box equals itself although NaN differs from NaN, so identity is enough here.
   EXPECT_TRUE(Tavor::AreEqualAnys(nan, nan));
}

TEST(Value, ReferencesAreEqualWhenTheirIdsAre) {
   Ref<MoRef> a = NewRef("a");
   // Type and guid differ from those of `a`, only the id is the same.
   Ref<MoRef> elsewhere = new MoRef(Tavor::GetMoType<Hall>(), "a", std::string("guid"));

   EXPECT_TRUE(Tavor::AreEqualAnys(a, elsewhere));
   EXPECT_TRUE(a == elsewhere);
   // Values that are equal must have equal hashes, or a hash table would hold both.
   EXPECT_EQ(hash_value(a), hash_value(elsewhere));
   EXPECT_EQ(elsewhere->ToString(), "test.values.Hall:a");
}

TEST(Value, AnUnsetFieldOfTheNewValueIsNoUpdate) {
   Ref<Part> labelled = NewPart("p", std::string("label"));
   Ref<Part> bare = NewPart("p");

   // The old value comes first. The label that `bare` lacks is taken as not mentioned, not as
   // removed, while in the next line a label is new.
   EXPECT_FALSE(Tavor::IsAnyUpdated(labelled, bare));
   EXPECT_TRUE(Tavor::IsAnyUpdated(bare, labelled));
   EXPECT_FALSE(Tavor::AreEqualAnys(labelled, bare));
   // Partial comparison has a direction: only the argument's unset fields are skipped, so swapping
   // the two gives false.
   EXPECT_TRUE(labelled->_IsEqual(bare, true));
   EXPECT_FALSE(bare->_IsEqual(labelled, true));
}

TEST(Value, NoArrayEqualsAnEmptyOneInAField) {
   Ref<Machine> untouched = new Machine();
   Ref<Machine> read = new Machine();
   // The getters leave empty arrays behind in `read`, while `untouched` has none.
   read->GetParts();
   read->GetNumbers();
   EXPECT_TRUE(Tavor::AreEqualAnys(untouched, read));
   EXPECT_TRUE(untouched->_IsEqual(read, false));
}

TEST(Value, ReadingAnArrayFieldChangesNoPartialComparison) {
   Ref<Machine> full = new Machine();
   full->GetParts()->Append(NewPart("p"));
   full->GetNumbers()->Append(1);
   Ref<Machine> read = new Machine();
   read->GetParts();
   read->GetNumbers();
   // The empty arrays in `read` count as unset and are skipped. The other way round, the items of
   // `full` are missing from `read`.
   EXPECT_TRUE(full->_IsEqual(read, true));
   EXPECT_FALSE(read->_IsEqual(full, true));
}

TEST(Value, BoxesCarryPlainValuesThroughFieldsOfAnyType) {
   Ref<Machine> machine = new Machine();
   // A field that holds nothing unboxes to an unset Optional.
   EXPECT_FALSE(Tavor::Unbox<Lumarin::Optional<int>>(machine->GetExtra()).IsSet());
   // The literal is boxed as a std::string, not as a pointer to characters.
   machine->SetExtra(Tavor::Box("eth0"));
   EXPECT_EQ(Tavor::Unbox<std::string>(machine->GetExtra()), "eth0");
   EXPECT_THROW(Tavor::Unbox<int>(machine->GetExtra()), Lumarin::TypeMismatchException);
   Ref<Part> part = NewPart("p");
   machine->SetExtra(Tavor::Box(part));
   // A data object needs no box around it: the very same part comes back.
   EXPECT_EQ(Tavor::Unbox<Part*>(machine->GetExtra()), part);
}

TEST(Value, TheFieldsOfAllObjectsBelongToEachAndCostOnePointer) {
   // The dynamic type and the dynamic properties together may add one pointer to each object, no
   // more.
   static_assert(sizeof(Tavor::DynamicData) == sizeof(Tavor::DataObject) + sizeof(void*));
   Ref<Part> part = NewPart("p");
   part->GetDynamicProperty()->Append(new Tavor::DynamicProperty("speed", Tavor::Box(1)));
   part->SetDynamicType("acme.FastPart");
   Ref<Part> copy = CloneOf(part);
   EXPECT_TRUE(copy->_IsEqual(part, false));
   // Clearing the copy's list must leave the original's alone, so cloning has to duplicate the
   // list.
   copy->GetDynamicProperty()->Clear();
   EXPECT_EQ(part->GetDynamicProperty()->GetLength(), 1);
   EXPECT_FALSE(copy->_IsEqual(part, false));

   Ref<Part> other = NewPart("p");
   EXPECT_FALSE(other->GetDynamicType().IsSet());
   EXPECT_TRUE(other->GetDynamicProperty()->IsEmpty());
}

TEST(Value, ThreadsThatReadAnArrayFieldAtOnceGetTheSame) {
   // Every part is fresh, so both threads may be the first to ask for its array. Many parts give
   // them many chances to collide.
   std::vector<Ref<Part>> parts;
   for (int i = 0; i < 2000; i++)
      parts.push_back(NewPart("p"));
   // Each thread fills a vector of its own, and only the getter works on shared objects.
   const auto read = [&parts](std::vector<Ref<Any>>& arrays) {
      for (const Ref<Part>& part : parts)
         arrays.push_back(part->GetDynamicProperty());
   };
   std::vector<Ref<Any>> mine, theirs;
   std::thread other([&] { read(theirs); });
   read(mine);
   other.join();
   EXPECT_TRUE(mine == theirs);
}

// Every object on the way goes, the last one too.
TEST(Value, ReleasingAChainTakesNoStackForEachLink) {
   // Stands at the bottom of both chains and shows by its count whether they are gone.
   const Ref<Any> end = Tavor::Box(1);
   Ref<Any> objects = end;
   Ref<Any> arrays = end;
   for (int i = 0; i < 200000; i++) {
      Ref<Machine> machine = new Machine();
      machine->SetExtra(objects);
      objects = machine;
      // The link sits between two other items, so releasing it must not make the array forget the
      // item behind it.
      arrays = NewDataArray<Any>(end, arrays, end);
   }
   // Dropping the head sets off the whole chain. With nested destructors, 200000 links would
   // overflow the stack.
   objects = nullptr;
   arrays = nullptr;
   EXPECT_EQ(end->GetRefCount(), 1);
}

TEST(Value, LinksAreComparedByKey) {
   Ref<Machine> machine = new Machine();
   Ref<Machine> other = new Machine();
   machine->SetFavourite(NewPart("p", std::string("a")));
   other->SetFavourite(NewPart("p", std::string("b")));
   // The labels differ but the keys agree, and for a link that is equality. A different key breaks
   // it even where the label is the same.
   EXPECT_TRUE(Tavor::AreEqualAnys(machine, other));
   EXPECT_TRUE(machine->_IsEqual(other, false));
   other->SetFavourite(NewPart("q", std::string("a")));
   EXPECT_FALSE(Tavor::AreEqualAnys(machine, other));
}

TEST(ReferenceArray, HoldsNullsAndRefusesOtherClasses) {
   Ref<DataArray<Part>> parts = NewDataArray<Part>(NewPart("a"), nullptr, NewPart("c"));
   Ref<Any> note = new Note();
   Ref<Any> box = new Primitive<int>(1);

   // The checked calls accept any value and test its class at run time.
   EXPECT_THROW(parts->CheckedAppend(note), Lumarin::TypeMismatchException);
   EXPECT_THROW(parts->CheckedSetAt(0, box), Lumarin::TypeMismatchException);
   // A refused call leaves the array as it was.
   EXPECT_EQ(parts->GetLength(), 3);
   EXPECT_EQ(parts->GetAt(1), nullptr);

   // Index 3 is the length, where inserting is still allowed. The items go from a, null, c to a,
   // null, c, null, then first, a, null, c, null, and without index 1 to first, null, c, null.
   parts->CheckedInsertAt(3, nullptr);
   parts->CheckedInsertAt(0, NewPart("first"));
   parts->RemoveAt(1);
   Ref<DataArray<Part>> copy = CloneOf(parts);
   ASSERT_EQ(copy->GetLength(), 4);
   EXPECT_EQ(copy->GetAt(0)->GetKey(), "first");
   EXPECT_EQ(copy->GetAt(1), nullptr);
   EXPECT_EQ(copy->GetAt(2)->GetKey(), "c");
   EXPECT_NE(copy->GetAt(2), parts->GetAt(2));
}

TEST(ReferenceArray, ANewValueThatIsRefusedIsReleased) {
   Ref<DataArray<Part>> parts = new DataArray<Part>();
   Ref<Any> content = Tavor::Box(1);
   // Nobody else owns the new KeyAnyValue. If the refusing call did not release it, it would keep
   // its hold on `content` and the count would stay above 1.
   EXPECT_THROW(parts->CheckedAppend(new Tavor::KeyAnyValue("k", content)), Lumarin::TypeMismatchException);
   EXPECT_EQ(content->GetRefCount(), 1);
}

TEST(ReferenceArrayDeathTest, AWrongIndexStopsTheProcess) {
   Ref<DataArray<Any>> array = new DataArray<Any>();
   EXPECT_DEATH(array->GetAt(0), "0 <= index && index < \\(int\\)_vec.size\\(\\)");
   EXPECT_DEATH(array->RemoveAt(-1), "0 <= index");
   // In an empty array, inserting at 0 is fine and 1 is the first wrong index.
   EXPECT_DEATH(array->CheckedInsertAt(1, nullptr), "0 <= index && index <= ");
}

TEST(Fault, ItsMessagesAreNeverNull) {
   Ref<Tavor::MethodFault> fault = new Tavor::MethodFault();
   Tavor::DataProperty* messages = fault->_GetDataType()->GetProperty("faultMessage");
   Ref<Any> held;
   // Reading by way of the property gives an array even though none was set, and IsSet still says
   // no.
   messages->GetObject(fault, held);
   ASSERT_NE(held, nullptr);
   EXPECT_FALSE(messages->IsSet(fault));

   fault->SetFaultMessage(NewDataArray(new Tavor::LocalizableMessage()));
   EXPECT_TRUE(messages->IsSet(fault));
   messages->Unset(fault);
   EXPECT_FALSE(messages->IsSet(fault));
   EXPECT_TRUE(fault->GetFaultMessage()->IsEmpty());
}

TEST(Fault, HasAMessageTextAndACause) {
   Ref<Tavor::MethodFault> fault = new Tavor::MethodFault();
   fault->SetMsg("no paper");
   Tavor::DataProperty* cause = fault->_GetDataType()->GetProperty("faultCause");
   // A subclass of MethodFault is accepted as the cause, a Note is not.
   cause->SetObject(fault, new Tavor::RuntimeFault());
   Ref<Any> note = new Note();
   EXPECT_THROW(cause->SetObject(fault, note), Lumarin::TypeMismatchException);

   Ref<Tavor::MethodFault> copy = CloneOf(fault);
   EXPECT_TRUE(copy->_IsEqual(fault, false));
   EXPECT_NE(copy->GetFaultCause(), fault->GetFaultCause());
   // The text is seen by _IsEqual but not by AreEqualAnys, so the two now disagree.
   copy->SetMsg("");
   EXPECT_FALSE(copy->_IsEqual(fault, false));
   EXPECT_TRUE(Tavor::AreEqualAnys(copy, fault)) << "the text is no property";
   EXPECT_FALSE(copy->_IsEqual(nullptr, false));
   EXPECT_THROW(copy->_IsEqual(note, false), Lumarin::TypeMismatchException);
}

TEST(EstimateAnySize, CountsWhatAValueHolds) {
   struct Case {
      const char* what;
      Ref<Any> value;
      unsigned size;
   };
   Ref<Array<int>> numbers = new Array<int>({1, 2, 3});
   // Room for ten counts in full, though only three numbers are in use.
   numbers->Reserve(10);
   std::string text(100, 'x');
   Ref<Primitive<std::string>> box = new Primitive<std::string>(text);
   Ref<Note> note = new Note("text");
   // The capacity is read from the string inside the box, since a copy may have another one than
   // `text`. An item that stands twice is counted twice.
   const Case cases[] = {
      {"nothing", nullptr, 0},
      {"a number", new Primitive<int>(1), sizeof(Primitive<int>)},
      {"reserved room", numbers, sizeof(Array<int>) + 10 * sizeof(int)},
      {"a text", box, static_cast<unsigned>(sizeof(Primitive<std::string>) + box->GetValue().capacity())},
      {"a null item", NewDataArray<Note>(nullptr), sizeof(DataArray<Note>) + sizeof(void*)},
      {"an item that stands twice", NewDataArray(note.Get(), note.Get()),
       static_cast<unsigned>(sizeof(DataArray<Note>) + 2 * sizeof(void*)) +
          2 * Tavor::EstimateAnySize(note, false)},
   };
   for (const Case& c : cases)
      EXPECT_EQ(Tavor::EstimateAnySize(c.value, false), c.size) << c.what;
}

TEST(EstimateAnySize, CanCountWhatASerializerVisits) {
   // Short texts count with the capacity of an empty string, which depends on the standard
   // library.
   const unsigned room = static_cast<unsigned>(std::string().capacity());
   // An array of two ints, for example, comes to 4 + 2 * 8 = 20.
   const std::pair<Ref<Any>, unsigned> cases[] = {
      {new Primitive<bool>(true), 2},
      {new Primitive<long long>(1), 12},
      {new Primitive<Lumarin::System::DateTime>({}), 48},
      {NewRef("id"), 20 + room},
      {new Array<int>({1, 2}), 4 + 2 * 8},
      {new Slot(7, "text"), 4 + 4 + 8 + 4 + room},  // the object, an unset text, the key, the text
   };
   // The switch outlasts the test, so it is turned back at the end. EXPECT does not leave the test
   // early, so that line is reached after a mismatch too.
   Tavor::SetUseSizingVisitor(true);
   for (const auto& [value, size] : cases)
      for (bool onHeap : {true, false})
         EXPECT_EQ(Tavor::EstimateAnySize(value, onHeap), size) << value->_GetType()->GetName();
   Tavor::SetUseSizingVisitor(false);
}

}  // namespace
}  // namespace Test
