// Memory that runs out within the cycles of collectors, and between them.

#include <lumarin/insist.h>

#include "fixture.h"
#include "support/scarceMemory.h"

using namespace Test;

namespace {

// The thread whose next allocation fails, by the address of its mark.
std::atomic<const char*> scarceThread{nullptr};
thread_local const char mark = 0;
// The thread whose allocations all fail.
std::atomic<const char*> poorThread{nullptr};

// Counts down the allocations of the test's own thread, or of all others. The one that reaches 0 fails.
std::atomic<int> countdown{0};
std::atomic<bool> countsTestThread{false};
const char* const testThread = &mark;

}  // namespace

static bool MustAllocationFail() {
   if (scarceThread == &mark) {
      scarceThread = nullptr;
      return true;
   }
   if (poorThread == &mark)
      return true;
   return countdown > 0 && (&mark == testThread) == countsTestThread && --countdown == 0;
}

namespace {

// The thread of the first that is answered has no memory then for what comes next.
class ScarceReply : public Reply {
public:
   explicit ScarceReply(std::atomic<int>& answers) : _answers(answers) {}
   void SetDone(Any* result) override {
      const bool isFirst = _answers++ == 0;
      Reply::SetDone(result);
      if (isFirst)
         scarceThread = &mark;
   }

private:
   std::atomic<int>& _answers;
};

typedef CollectorTest MemoryTest;

// More clients wait than may compute at once.
TEST_F(MemoryTest, ThatRunsOutAfterACycleStopsNoOther) {
   std::atomic<int> answers{0};
   std::vector<std::unique_ptr<CollectorClient>> clients;
   std::vector<ReplyRef> waits;
   for (int i = 0; i < 600; i++) {
      CollectorClient& client = *clients.emplace_back(std::make_unique<CollectorClient>(_server));
      client.CreateFilter(Names({"d1"}));
      client.Check("")->GetResult();
      const ReplyRef reply(new ScarceReply(answers));
      const Ref<Tavor::Activation> wait(
         new Tavor::Activation(client.collector, client.collector->GetMoType()->GetMethod("waitForUpdates"),
                               {Text("1")}, client.session, nullptr, reply, nullptr));
      dynamic_cast<Tavor::DirectAdapterServer&>(*_server).InvokeHere(wait);
      client.AwaitRest();
      waits.push_back(reply);
   }
   std::promise<void> mayRead;
   _network.onRead = [isOpen = mayRead.get_future().share()](NetworkObject*) { isOpen.wait(); };
   Rename("d1", "x");
   for (const std::unique_ptr<CollectorClient>& client : clients)
      while (client->IsAtRest())
         std::this_thread::sleep_for(std::chrono::milliseconds(1));
   mayRead.set_value();
   int failures = 0;
   for (const ReplyRef& wait : waits)
      failures += Told(wait) != "2: modify d1 name=x";
   EXPECT_LE(failures, 1);
   scarceThread = nullptr;
}

// Each allocation of a cycle, or of the way to one, fails once. A client that waits is answered, and so is
// one that calls meanwhile. Then the collector works as before.
TEST_F(MemoryTest, ThatRunsOutEndsNoMoreThanAWait) {
   _client->CreateFilter(Names({"d1"}))->GetResult();
   for (const bool isInCycle : {false, true}) {
      countsTestThread = !isInCycle;
      bool wasReached = true;
      for (int failing = 1; wasReached; failing++) {
         const std::string name = std::to_string(isInCycle) + "-" + std::to_string(failing);
         SCOPED_TRACE(name);
         const ReplyRef wait =
            _client->Wait(_client->Check("")->GetResult<Collector::UpdateSet>()->GetVersion());
         _client->AwaitRest();
         ReplyRef check;
         OnNextRead([&] {
            const int rest = isInCycle ? countdown.exchange(0) : 0;
            check = _client->Check("");
            if (isInCycle)
               countdown = rest;
         });
         {
            const Lumarin::System::ScopedWriteLock lock(_network.Find("d1"));
            Rename("d1", name);
            countdown = failing;
         }
         if (isInCycle)
            Told(wait);
         wasReached = countdown.exchange(0) == 0;
         Told(wait);
         _client->AwaitRest();
         OnNextRead(nullptr);
         if (check)
            Told(check);
         EXPECT_THAT(Told(_client->Check("")), testing::EndsWith(": enter d1 name=" + name));
      }
   }
}

// Two filters: what the cycle has gathered for the first is what it lacks for the second.
TEST_F(MemoryTest, ThatACycleHoldsItselfComesBack) {
   class Hoard : public Tavor::Primitive<std::string> {
   public:
      Hoard() : Primitive("all") {}
      ~Hoard() override { poorThread = nullptr; }
   };
   _network.Find("d1")->Set("name", Ref<Hoard>(new Hoard()));
   Watch({"d1"});
   Watch({"d2"});
   OnNextRead([this] {
      OnNextRead([this] {
         Rename("d1", "a");  // now only the answer has the hoard
         poorThread = &mark;
      });
   });
   EXPECT_THAT(Told(_client->Check("")), testing::StartsWith("SystemError"));
   EXPECT_THAT(Told(_client->Check("")), testing::EndsWith(": enter d1 name=a | enter d2 name=b"));
}

// A thread that waits for the changed object may hold the memory that is missing.
TEST_F(MemoryTest, ThatReadersHoldComesBack) {
   NetworkObject* const object = _network.Add("d4", true);
   Watch({"d4"});
   std::future<void> reader;
   {
      const Lumarin::System::ScopedWriteLock lock(object);
      Rename("d4", "x");
      reader = std::async(std::launch::async, [object] {
         const Lumarin::System::ScopedReadLock lock(object);
         poorThread = nullptr;
      });
      poorThread = &mark;
   }
   reader.get();
   Rename("d4", "y");
   EXPECT_THAT(Told(_client->Check("")), testing::EndsWith(": enter d4 name=y"));
}

// What a wait may be told when any allocation has failed once.
auto IsNews(const std::string& news) {
   return testing::AnyOf(testing::EndsWith(": " + news), testing::StartsWith("SystemError"));
}

TEST_F(MemoryTest, ThatRunsOutHidesNoCommit) {
   _network.Add("d4", true)->Set("name", Text(""));
   _client->CreateFilter(Names({"d4"}))->GetResult();
   countsTestThread = true;
   bool wasReached = true;
   for (int failing = 1; wasReached; failing++) {
      const ReplyRef wait =
         _client->Wait(_client->Check("")->GetResult<Collector::UpdateSet>()->GetVersion());
      _client->AwaitRest();
      {
         const Lumarin::System::ScopedWriteLock lock(_network.Find("d4"));
         Rename("d4", std::to_string(failing));
         countdown = failing;
      }
      wasReached = countdown.exchange(0) == 0;
      EXPECT_THAT(Told(wait), IsNews("modify d4 name=" + std::to_string(failing)));
   }
}

TEST_F(MemoryTest, ThatRunsOutHidesNobodyWhoComesOrGoes) {
   const Ref<FilterSpec> spec = Names({"d1", "new"});
   spec->SetReportMissingObjectsInResults(true);
   _client->CreateFilter(spec)->GetResult();
   countsTestThread = true;
   const auto begin = [this] {
      const ReplyRef wait =
         _client->Wait(_client->Check("")->GetResult<Collector::UpdateSet>()->GetVersion());
      _client->AwaitRest();
      return wait;
   };
   bool wasReached = true;
   for (int failing = 1; wasReached; failing++) {
      const Ref<NetworkObject> object = _network.Make("new", Tavor::GetMoType<Network::Device>());
      object->Set("name", Text("x"));
      ReplyRef wait = begin();
      countdown = failing;
      Lumarin::Insist([&] { _server->RegisterManagedObject(object); });
      wasReached = countdown.exchange(0) == 0;
      EXPECT_THAT(Told(wait), IsNews("enter new name=x"));
      wait = begin();
      countdown = failing;
      _server->UnregisterManagedObject(object);
      wasReached |= countdown.exchange(0) == 0;
      EXPECT_THAT(Told(wait), IsNews("(no new)"));
   }
}

// Of each page or session that can't be kept or ended at once, TearDown finds what is left.
TEST_F(MemoryTest, ThatRunsOutLeavesNoPages) {
   const Ref<FilterSpec> spec = Names({"d1", "d2"});
   countsTestThread = true;
   bool wasReached = true;
   for (int failing = 1; wasReached; failing++) {
      const Lumarin::RefVector<Any> arguments = {Tavor::NewDataArray(spec.Get()),
                                                 new Collector::RetrieveOptions(1)};
      countdown = failing;
      try {
         _client->Call(_client->collector, "retrievePropertiesEx", arguments);
      } catch (const std::bad_alloc&) {
      }
      wasReached = countdown.exchange(0) == 0;
   }
}

TEST_F(MemoryTest, ThatRunsOutAtTheEndOfASessionLeavesNoCollector) {
   countsTestThread = true;
   bool wasReached = true;
   for (int failing = 1; wasReached; failing++) {
      CollectorClient client(_server);
      client.CreateFilter(Names({"d1"}))->GetResult();
      const ReplyRef wait = client.Wait(client.Check("")->GetResult<Collector::UpdateSet>()->GetVersion());
      client.AwaitRest();
      countdown = failing;
      client.session->CloseSession();
      wasReached = countdown.exchange(0) == 0;
      EXPECT_EQ(Told(wait), "RequestCanceled") << failing;
   }
}

}  // namespace
