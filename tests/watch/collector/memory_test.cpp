// Memory that runs out between two cycles.

#include "fixture.h"
#include "support/scarceMemory.h"

using namespace Test;

namespace {

// The thread whose next allocation fails, by the address of its mark.
std::atomic<const char*> scarceThread{nullptr};
thread_local const char mark = 0;

}  // namespace

static bool MustAllocationFail() {
   if (scarceThread != &mark)
      return false;
   scarceThread = nullptr;
   return true;
}

namespace {

// The thread of the first that is answered has no memory then to send for another cycle.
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
   for (int i = 0; i < 100; i++) {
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
   for (const ReplyRef& wait : waits)
      EXPECT_EQ(Told(wait), "2: modify d1 name=x");
   scarceThread = nullptr;
}

}  // namespace
