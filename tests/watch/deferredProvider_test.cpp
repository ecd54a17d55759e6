// Objects that collect what is recorded until their write lock is released.

#include <thread>

#include "providerFixture.h"

namespace Test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class DeferredTest : public ProviderTest {
protected:
   DeferredTest() : ProviderTest(true) {}
};

TEST_F(DeferredTest, CommitsWhenTheWriteLockIsReleased) {
   _rack->Set("setup", NewLayout("top"));
   Watch({"disk", "setup"});
   // Set and Watch may have read the rack already. From here on, reads are counted for the commit
   // alone.
   _rack->reads = 0;
   {
      ScopedWriteLock lock(_rack);
      _rack->Set("setup", NewLayout("low", NewDataArray(NewPort("a"))));
      // Adding and then removing the same item cancel out, so the changes listed below name
      // nothing of disk.
      _rack->_RecordAdd(CheckedPropertyPath("disk[]")[2]);
      _rack->_RecordRemove(CheckedPropertyPath("disk[]")[2]);
      EXPECT_EQ(_listener->changes, 0);
   }
   // Three records under one lock make one notification and one read, that of setup.
   EXPECT_EQ(_listener->changes, 1);
   EXPECT_EQ(_rack->reads, 1);

   // Readers are served while a writer holds the lock.
   ScopedWriteLock lock(_rack);
   // The reader needs a thread of its own, since the writer's own reads wouldn't show whether
   // others have to wait. If they did, join() would never return, as the lock is held until the
   // end of the test.
   std::thread([&] {
      const Caller caller;
      EXPECT_EQ(Changes(), R"(assign setup.name low, add setup.ports["a"] Port)");
      EXPECT_EQ(Contents({"disk", "setup.name"}), "disk [0], setup.name low");
      EXPECT_EQ(Fetch("setup.name"), "low");
   }).join();
   // Still the one read of the commit: the other thread got what had been kept, without calling a
   // getter.
   EXPECT_EQ(_rack->reads, 1);
}

TEST_F(DeferredTest, KeepsWhatAGetterThrewInTheCommit) {
   // The failing getters are in place before each Set, so the commit at the end of Set is what
   // runs into them.
   FailReading("disk", [] { throw Fault::NotSupported::Exception(new Fault::NotSupported()); });
   _rack->Set("disk", Ints({1}));
   FailReading("disk2", [] { throw Lumarin::TimeoutException(); });
   _rack->Set("disk2", Ref<Any>(new Primitive<int>(1)));
   FailReading("firmware", [] { throw std::runtime_error("no flash"); });
   _rack->Set("firmware", Text("2.0"));
   // From here on a getter would succeed. Faults that still show up below must therefore come from
   // what the commits kept.
   _rack->onRead = nullptr;

   const std::string failure = "Error fetching property test.watch.Rack:rack-1.";
   // The NotSupported fault of disk isn't logged; the two other exceptions are.
   EXPECT_THAT(_log.GetLines(), ElementsAre("4 PropertyProvider: " + failure + "disk2: Operation timed out",
                                            "4 PropertyProvider: " + failure + "firmware: no flash"));
   // Clients see the text of the timeout, but for firmware only the path. "no flash" stays in the
   // log.
   EXPECT_EQ(Contents({"disk", "disk2", "firmware"}),
             "disk lacks: NotSupported, disk2 lacks: " + failure +
                "disk2: Operation timed out, firmware lacks: " + failure + "firmware");
   EXPECT_THROW(Fetch("disk"), Fault::NotSupported::Exception);
   // A further change replaces the kept fault with a value.
   _rack->Set("disk", Ints({2}));
   EXPECT_EQ(Fetch("disk[2]"), "2");
}

TEST_F(DeferredTest, OneCallersFaultIsNotKeptForAll) {
   FailReading("firmware", [] { throw Fault::SecurityError::Exception(new Fault::SecurityError()); });
   EXPECT_EQ(Contents({"firmware"}), "firmware lacks: SecurityError");
   EXPECT_EQ(Watch({"firmware"}), "firmware lacks: SecurityError");
   // No Set comes between this and the next read, yet the value appears. So a SecurityError,
   // unlike NotSupported in the test above, is not kept, neither by a retrieval nor by a watch.
   _rack->onRead = nullptr;
   EXPECT_EQ(Contents({"firmware"}), "firmware 1.0");
}

TEST_F(DeferredTest, ANewOrderOfItemsIsRetrieved) {
   // Reads the whole list as a client would and gives the key of its first item, which tells the
   // two orders apart.
   const auto first = [&] {
      Ref<Any> ports;
      _rack->_FetchProperty(_rack->_GetRef()->GetMoType()->GetProperty("ports"), ports);
      return Unbox<DataArray<Port>*>(ports)->GetAt(0)->GetKey();
   };
   _rack->Set("ports", NewDataArray(NewPort("a"), NewPort("b")));
   Watch({"ports"});
   EXPECT_EQ(first(), "a");
   {
      ScopedWriteLock lock(_rack);
      // Set returns false, as the same keys in another order are no change to report. The new
      // order must nevertheless be seen once the lock is released.
      EXPECT_FALSE(_rack->Set("ports", NewDataArray(NewPort("b"), NewPort("a"))));
      std::thread([&] { EXPECT_EQ(first(), "a"); }).join();  // doesn't wait for the writer
   }
   EXPECT_EQ(first(), "b");

   // Nobody hears of it, so nobody may lose the value by it either.
   FailReading("ports", [] { throw Lumarin::TimeoutException(); });
   // The getter fails while this order is committed, so the list that was kept before, with b in
   // front, is still served.
   EXPECT_FALSE(_rack->Set("ports", NewDataArray(NewPort("a"), NewPort("b"))));
   EXPECT_EQ(first(), "b");
   EXPECT_EQ(Changes(), "");
}

TEST_F(DeferredTest, AWritersOwnReadsAreNotKept) {
   {
      ScopedWriteLock lock(_rack);
      // Writes past Set, so that the value and the record of it are separate steps and a read can
      // fall between them.
      _rack->values["disk"] = Ints({2});
      _rack->_RecordAdd(CheckedPropertyPath("disk[]")[2]);
      // The writer sees its own unfinished state, one item. Had this read been kept, the last line
      // would show [1] instead of [0].
      EXPECT_EQ(Fetch("disk"), "[1]");
      _rack->values["disk"] = nullptr;
      _rack->_RecordRemove(CheckedPropertyPath("disk[]")[2]);
   }
   EXPECT_EQ(Fetch("disk"), "[0]");
}

TEST_F(DeferredTest, ARefusedOperationSilencesNothing) {
   Watch({"disk", "firmware"});
   {
      ScopedWriteLock lock(_rack);
      _rack->values["disk"] = Ints({1});
      // The path names the whole array rather than an item, so the add is refused and logged when
      // the lock is released. Even so, disk is reported, and so is firmware, which was recorded
      // after it.
      _rack->_RecordAdd(CheckedPropertyPath("disk"));
      _rack->Set("firmware", Text("2.0"));
   }
   EXPECT_THAT(_log.GetLines(), ElementsAre(HasSubstr("InvalidProperty")));
   EXPECT_EQ(Changes(), "add disk [1], assign firmware 2.0");
   // Another commit must work as usual and not bring up the refused add again, so the log stays at
   // one line.
   _rack->Set("firmware", Text("3.0"));
   EXPECT_EQ(Changes(), "assign firmware 3.0");
   EXPECT_EQ(_log.GetLines().size(), 1u);
}

}  // namespace
}  // namespace Test
