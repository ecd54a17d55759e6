/*
 * Checks the ownership types that the library rests on: counted references, atomic slots, weak
 * links, optional values and functors. Small local classes record their destruction in a flag or
 * counter, so a test can tell when the last reference went as well as what the count says. The
 * threaded tests let several threads race for one slot or one dying target and then check the
 * outcome, which must be the same for any order.
 */
#include <thread>

#include <gtest/gtest.h>
#include <boost/function.hpp>

#include <lumarin/exception.h>
#include <lumarin/functor.h>
#include <lumarin/object.h>

namespace Lumarin {

namespace {

class Tracked : public ObjectImpl {
public:
   explicit Tracked(bool& isGone) : _isGone(isGone) {}
   ~Tracked() override { _isGone = true; }

private:
   bool& _isGone;
};

class Named : public virtual Object {
public:
   virtual int Add(int a, const std::string& text, int& sum) {
      sum = a + static_cast<int>(text.size());
      return sum;
   }
};
class Other : public virtual Object {};
class NamedImpl : public Named, public ObjectImpl {};

TEST(Ref, KeepsAFieldAliveThatIsSetToWhatItHolds) {
   bool isGone = false;
   Ref<Tracked> field = new Tracked(isGone);
   // The new reference must be taken before the old one is dropped. The other way round the count
   // would go from 1 to 0 and the object would be gone before it is held again.
   field = field.Get();
   EXPECT_FALSE(isGone);
   EXPECT_EQ(field->GetRefCount(), 1);
   field = nullptr;
   EXPECT_TRUE(isGone);
}

// Accessors hand out the address of a Ref as a T**.
TEST(Ref, IsOnePointer) {
   Ref<const Named> ref = new NamedImpl;
   static_assert(sizeof ref == sizeof(void*) && sizeof(AtomicRef<Named>) == sizeof(void*));
   EXPECT_EQ(*reinterpret_cast<const Named**>(&ref), ref.Get());
}

TEST(Ref, ComparesAndHashesByAddress) {
   const Ref<NamedImpl> object = new NamedImpl;
   // Object is a virtual base, so this pointer may hold another address than the one to NamedImpl.
   // Comparisons have to convert before they compare.
   const Ref<Object> same = object;
   const Ref<Object> other = new NamedImpl;
   EXPECT_TRUE(object == same && same == object.Get() && object.Get() == same);
   EXPECT_TRUE(object != other && object != nullptr && other != object.Get());
   RefHashMap<int, Object> byNumber;
   boost::unordered_map<Ref<Object>, int> byObject;
   byObject[object] = 1;
   byObject[other] = 2;
   EXPECT_EQ(byObject[same], 1);
}

TEST(ObjectImpl, CopiesStartWithoutReferencesAndAssignmentKeepsTheCount) {
   const Ref<NamedImpl> object = new NamedImpl;
   const Ref<NamedImpl> second = object;
   // The source has two references here. The copy must not inherit that number, or it would never
   // be destroyed.
   const Ref<NamedImpl> copy = new NamedImpl(*object);
   EXPECT_EQ(copy->GetRefCount(), 1);
   *object = *copy;
   // Assignment takes over the contents but not the count. With the copy's count of 1, the object
   // would be destroyed while a reference still pointed to it.
   EXPECT_EQ(object->GetRefCount(), 2);
}

TEST(AtomicRef, LetsOneOfManyInstall) {
   AtomicRef<Object> slot;
   std::atomic<int> gone(0);
   class Counted : public ObjectImpl {
   public:
      explicit Counted(std::atomic<int>& gone) : _gone(gone) {}
      ~Counted() override { ++_gone; }

   private:
      std::atomic<int>& _gone;
   };
   std::vector<Object*> seen(4);
   std::vector<std::thread> threads;
   // Each thread offers an object of its own and gets back the one that ended up in the slot. The
   // three losers are destroyed, so all four results are equal and gone is 3.
   for (Object*& result : seen)
      threads.emplace_back([&] { result = slot.InstallIfNull(new Counted(gone)); });
   for (std::thread& thread : threads)
      thread.join();
   EXPECT_EQ(seen, std::vector<Object*>(4, slot.Get()));
   EXPECT_EQ(gone, 3);
   // Exchange hands over the slot's reference as a temporary. It is the last one, so the object is
   // destroyed at the end of this statement and gone becomes 4.
   EXPECT_EQ(slot.Exchange(nullptr)->GetRefCount(), 1);
   EXPECT_EQ(gone, 4);
   EXPECT_EQ(slot.Get(), nullptr);
}

TEST(NarrowToType, FindsTheClassOrTellsBoth) {
   const Ref<Object> object = new NamedImpl;
   EXPECT_EQ(NarrowToType<Named>(object), object);
   EXPECT_EQ(NarrowToType<const Named>(static_cast<const Object*>(object)), object);
   // Null is no mismatch: it passes through as null.
   EXPECT_EQ(NarrowToType<Named>(Ref<Object>()), nullptr);
   try {
      NarrowToType<Other>(object);
      FAIL() << "narrowed to a class that it is not";
   } catch (const TypeMismatchException& e) {
      // The message names the class asked for first and then the real class of the object, not the
      // Object that the reference is declared with.
      EXPECT_EQ(
         e.GetMessage(),
         "Expected Lumarin::(anonymous namespace)::Other found Lumarin::(anonymous namespace)::NamedImpl");
   }
}

TEST(WeakLink, GivesTheTargetUntilItsLastReferenceGoes) {
   class Target : public WeakLinkableImpl<ObjectImpl> {};
   Ref<Target> target = new Target;
   Ref<WeakLink> link;
   Ref<WeakLink> sameLink;
   target->AttachWeakRef(link);
   target->AttachWeakRef(sameLink);
   // A target has one link, which all who attach share.
   EXPECT_EQ(link, sameLink);
   Ref<Object> found;
   link->GetTarget(found);
   EXPECT_EQ(found, target);
   // One reference is the target's own and one is found's. The link adds none, so it cannot keep
   // the target alive.
   EXPECT_EQ(target->GetRefCount(), 2);
   found = nullptr;
   target = nullptr;
   link->GetTarget(found);
   EXPECT_EQ(found, nullptr);
}

// The sanitizers see an object that is used after its end.
TEST(WeakLink, MayBeAskedWhileTheTargetGoes) {
   class Target : public WeakLinkableImpl<ObjectImpl> {
   public:
      int value = 7;
   };
   for (int round = 0; round < 500; ++round) {
      Ref<Target> target = new Target;
      Ref<WeakLink> link;
      target->AttachWeakRef(link);
      std::thread asking([link] {
         // Asks until the target is gone. A target found in time is held by found and must be
         // whole, even if the main thread drops its reference meanwhile; this thread may then be
         // the one that destroys it.
         for (bool isThere = true; isThere;) {
            Ref<Object> found;
            link->GetTarget(found);
            isThere = found != nullptr;
            EXPECT_TRUE(!isThere || NarrowToType<Target>(found)->value == 7);
         }
      });
      target = nullptr;
      asking.join();
   }
}

TEST(Optional, TellsAnEmptyTextFromNone) {
   Optional<std::string> text;
   // An unset value differs from a set one, even when the set text is empty.
   EXPECT_FALSE(text == Optional<std::string>(""));
   EXPECT_THROW(text.Get(), NotInitializedException);
   text.Set("");
   EXPECT_TRUE(text.IsSet() && text == Optional<std::string>(""));
   text.Unset();
   EXPECT_TRUE(text == Optional<std::string>());
   try {
      Optional<int>().Get();
      FAIL() << "got a value that is not there";
   } catch (const NotInitializedException& e) {
      EXPECT_EQ(e.GetMessage(), "optional value not set");
   }
}

TEST(Optional, TakesWhatMakesItsValue) {
   const Optional<std::string> text = "abc";
   EXPECT_EQ(text.Get(), "abc");
   static_assert(std::is_convertible_v<int, Optional<long long>>);
   // A pointer converts to bool, so without this ban a text or a reference would silently become
   // true.
   static_assert(!std::is_constructible_v<Optional<bool>, const char(&)[6]>);
   static_assert(!std::is_constructible_v<Optional<bool>, Ref<Named>>);
   // A null pointer would otherwise be taken for the characters of a string.
   static_assert(!std::is_constructible_v<Optional<std::string>, std::nullptr_t>);
}

TEST(Functor, CallsTheMethodWithBoundArgumentsFirst) {
   bool isGone = false;
   const Ref<Named> object = new NamedImpl;
   // The 3 is bound to the first parameter, and the call supplies the rest: 3 plus the four
   // letters of "four" makes 7. The result also arrives in sum, so references are passed on as
   // such.
   Functor<int, const std::string&, int&> add = MakeFunctor(object.Get(), &Named::Add, 3);
   int sum = 0;
   EXPECT_EQ(add("four", sum), 7);
   EXPECT_EQ(sum, 7);

   // The tracked object lives as long as some functor holds this callable. Clearing holder leaves
   // the copy, moving empties the copy, and overwriting moved drops the last one.
   Functor<void> holder = [tracked = Ref<Tracked>(new Tracked(isGone))] {};
   Functor<void> copy = holder;
   holder.Clear();
   EXPECT_FALSE(isGone || holder.IsSet());
   Functor<void> moved = std::move(copy);
   EXPECT_FALSE(copy.IsSet());
   moved = Functor<void>();
   EXPECT_TRUE(isGone);
   // The functor holds a reference to its target besides the one in object, so the target cannot
   // go while add exists.
   EXPECT_EQ(object->GetRefCount(), 2);
}

TEST(Functor, IsEmptyWhenItsCallableIs) {
   // Wrapping an empty function as if it were a callable would make IsSet promise a call that can
   // only throw.
   EXPECT_FALSE(Functor<void>(boost::function<void()>()).IsSet());
   EXPECT_FALSE(Functor<void>(std::function<void()>()).IsSet());
}

TEST(FunctorDeathTest, StopsWhenAnEmptyOneIsCalled) {
   // The pattern also asks for the file and line of the assertion, so the message must say where
   // it failed.
   EXPECT_DEATH(Functor<void>()(), "Assertion failed: IsSet\\(\\) \\(.*functor:[0-9]+\\)");
}

}  // namespace

}  // namespace Lumarin
