/*
 * Checks that KnownCast gives the same pointers as dynamic_cast for classes whose bases lie at
 * different offsets. The constructors of Left and Right compare too, so casts are also tried on
 * half-built objects. Four threads go through the same 20 classes twice, so first and repeated
 * casts of a class can overlap.
 */
#include <tavor/knownCast.h>

#include <thread>

#include <gtest/gtest.h>

namespace Tavor {
namespace {

using Lumarin::Object;

// The way from `Object` to `Left` is another in each class, and while each base is being made.
struct Left : virtual Object {
   Left() { Compare(this); }
   static void Compare(Object* object);
   int padding = 0;
};
struct Right : virtual Object {
   Right() { Left::Compare(this); }
   int padding = 0;
};
// Moves the bases that follow: the array has 1 byte for size 0 and 153 for size 19.
template<int size>
struct Padding {
   virtual ~Padding() {}
   char bytes[size * 8 + 1];
};
template<int size>
struct Both : Padding<size>, virtual Left, Right, Lumarin::ObjectImpl {};

void Left::Compare(Object* object) {
   EXPECT_EQ(KnownCast<Left>(object), dynamic_cast<Left*>(object));
   EXPECT_EQ(KnownCast<Right>(object), dynamic_cast<Right*>(object));
   EXPECT_EQ(KnownCast<Right>(dynamic_cast<Left*>(object)),
             dynamic_cast<Right*>(dynamic_cast<Left*>(object)));
   // None of the objects is a WeakLink, so this covers the failing cast.
   EXPECT_EQ(KnownCast<Lumarin::WeakLink>(object), nullptr);
}

template<int... sizes>
void CompareCasts(std::integer_sequence<int, sizes...>) {
   (Left::Compare(Lumarin::Ref<Object>(new Both<sizes>())), ...);
}

TEST(KnownCast, GivesWhatADynamicCastGives) {
   std::vector<std::thread> threads;
   for (int i = 0; i < 4; i++)
      threads.emplace_back([] {
         for (int round = 0; round < 2; round++)
            CompareCasts(std::make_integer_sequence<int, 20>());
      });
   for (std::thread& thread : threads)
      thread.join();
}

}  // namespace
}  // namespace Tavor
