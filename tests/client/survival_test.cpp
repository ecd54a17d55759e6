// Calls under load and against servers that misbehave.

#include <list>
#include <random>

#include <gmock/gmock.h>

#include <tavor/box.h>

#include "clients.h"
#include "support/builtProgram.h"
#include "support/longRun.h"

namespace {

using Lumarin::Ref;
using Tavor::StubAdapter;

// The text of an echo request; "" for another.
std::string GetEchoText(const std::string& request) {
   const std::size_t begin = request.find("<text>");
   return begin == std::string::npos ? "" : request.substr(begin + 6, request.find("</text>") - begin - 6);
}

class Threads {
public:
   Threads(int count, const std::function<void(int)>& run) {
      for (int i = 0; i < count; i++)
         _threads.emplace_back(run, i);
   }
   ~Threads() {
      for (std::thread& thread : _threads)
         thread.join();
   }

private:
   std::vector<std::thread> _threads;
};

TEST(Survival, ManyCallsAreInFlightAtOnce) {
   const int count = 300;
   ReservedPort port;
   port.Listen();
   const Ref<StubAdapter> adapter = Client().Connect(port.GetPort());
   std::list<Outcome> calls;
   std::list<std::pair<Peer, std::string>> asked;
   for (int i = 0; i < count; i++) {
      calls.push_back(StartEcho(adapter, std::to_string(i)));
      auto& [peer, text] = asked.emplace_front(port.Accept(), "");
      text = GetEchoText(peer.ReadRequest());
   }
   for (auto& [peer, text] : asked)
      peer.Send(MakeResponse(GetEchoReply(text)));
   int i = 0;
   for (const Outcome& call : calls)
      EXPECT_EQ(Tavor::Unbox<std::string>(call.Get()), std::to_string(i++));
}

TEST(Survival, AConnectionBreaksAfterEveryByte) {
   const std::string reply = MakeResponse(GetEchoReply("eth0"));
   const std::size_t requestSize = 500;  // at least
   std::atomic<std::size_t> cut{0};
   ScriptedServer server([&](Peer& peer) {
      if (cut % 2 == 0)
         peer.Break();
      if (cut < requestSize)
         peer.ReadBytes(cut);
      else if (!peer.ReadRequest().empty())
         peer.Send(reply.substr(0, cut - requestSize));
   });
   const Ref<StubAdapter> adapter = Client().Connect(server.GetPort());
   for (; cut < requestSize + reply.size(); cut++) {
      if (cut % 3 == 0)
         ASSERT_THROW(StartEcho(adapter).Get(), Lumarin::Http::ConnectionException) << cut;
      else
         ASSERT_THROW(MakeStub(adapter)->Echo("eth0"), Lumarin::Http::ConnectionException) << cut;
      ASSERT_EQ(server.GetAccepted(), static_cast<int>(cut + 1)) << "never repeated";
   }
}

// Each call has a number, which it sends and must get back, if it gets anything.
class Chaos {
public:
   static const int THREADS = 64;
   static const int CALLS = 20;  // of each thread

   explicit Chaos(unsigned seed) : _random(seed) {
      _client.blockingTimeout = 100000;
      _client.pingInterval = 5000;
      _client.pingTimeout = 50000;
      _adapter = _client.Connect(_server.GetPort());
   }

   void Run() {
      {
         const Threads threads(THREADS, [this](int thread) {
            for (int i = 0; i < CALLS; i++) {
               Call(thread * CALLS + i);
               Disturb();
            }
         });
      }
      _adapter->Close();
      EXPECT_TRUE(Eventually([&] { return _endCount >= THREADS * CALLS; }));
      EXPECT_TRUE(Eventually([&] { return _server.GetOpen() == 0; }));
      for (int number = 0; number < THREADS * CALLS; number++) {
         EXPECT_EQ(_ends[number], 1);
         EXPECT_LE(_arrivals[number], 1);
      }
   }

private:
   int Draw(std::size_t count) {
      const std::lock_guard<std::mutex> lock(_lock);
      return static_cast<int>(_random() % count);
   }

   Ref<StubAdapter> GetAdapter() {
      const std::lock_guard<std::mutex> lock(_lock);
      return _adapter;
   }

   void Serve(Peer& peer) {
      if (Draw(20) == 0)
         return peer.Send(MakeResponse("", "413 Too Large", "Connection: close\r\n"));
      if (Draw(20) == 0)
         return void(peer.ReadBytes(Draw(100)));
      for (std::string request; !(request = peer.ReadRequest()).empty();) {
         const std::string text = GetEchoText(request);
         if (!text.empty())
            _arrivals[std::stoi(text)]++;
         std::string reply =
            MakeResponse(text.empty() ? "<service><instanceId>a</instanceId></service>" : GetEchoReply(text));
         switch (Draw(20)) {
            case 0: peer.Break(); [[fallthrough]];
            case 1: return peer.Send(reply.substr(0, Draw(reply.size())));
            case 2: peer.Send(reply.substr(0, Draw(reply.size()))); return peer.Stall();
            case 3: return peer.Send(reply);
            case 4: reply[Draw(reply.size())] = '\0'; return peer.Send(reply);
            default: peer.Send(reply);
         }
      }
   }

   void End(int number, Tavor::Any* result) {
      if (result != nullptr) {
         EXPECT_EQ(Tavor::Unbox<std::string>(result), std::to_string(number));
      }
      _ends[number]++;
      _endCount++;
   }

   void Call(int number) {
      const Ref<Rack::DeviceStub> device = MakeStub(GetAdapter());
      try {
         if (Draw(2) == 0)
            return End(number, Tavor::Box(device->Echo(std::to_string(number))));
         Ref<Lumarin::System::ScheduledItem> item;
         device->Echo(
            std::to_string(number), [=](auto*, auto*, Tavor::Any* result) { End(number, result); }, item);
         std::this_thread::sleep_for(std::chrono::microseconds(Draw(300)));
         if (Draw(3) == 0)
            item->Cancel();
      } catch (const Lumarin::Exception&) {
         End(number, nullptr);
      }
   }

   void Disturb() {
      const int choice = Draw(60);
      if (choice == 0) {
         Ref<StubAdapter> other = _client.Connect(_server.GetPort());
         std::unique_lock<std::mutex> lock(_lock);
         std::swap(other, _adapter);
         lock.unlock();
         other->Close();
      } else if (choice == 1) {
         Ref<Lumarin::Http::UserAgent> agent;
         Lumarin::NarrowToType<Tavor::SoapStubAdapter>(GetAdapter())->GetUserAgent(agent);
         if (agent)
            agent->Reset();
      }
   }

   Client _client;
   std::mutex _lock;
   std::mt19937 _random;       // guarded by _lock
   Ref<StubAdapter> _adapter;  // the same
   std::atomic<int> _arrivals[THREADS * CALLS] = {}, _ends[THREADS * CALLS] = {}, _endCount{0};
   ScriptedServer _server{[this](Peer& peer) { Serve(peer); }};
};

TEST(Survival, EveryCallEndsOnceWhateverServerAndCallersDo) {
   RunWithSeeds(1, [](unsigned seed) { Chaos(seed).Run(); });
}

// It is killed when the last reference goes.
Ref<Lumarin::System::SysCommand> StartHost(int port) {
   Ref<Lumarin::System::SysCommand> host;
   Lumarin::System::GetSystemFactory()->CreateSysCommand(BuiltProgram("rack_host", {std::to_string(port)}),
                                                         host);
   Ref<Lumarin::Reader> output;
   char said;
   if (!host->Start() || (host->GetOutput(1, output), output->Read(&said, 1)) != 1)
      throw std::runtime_error("the host doesn't start");
   return host;
}

bool IsRefused(int port) {
   const auto call = [&] { MakeStub(Client().Connect(port))->Echo(""); };
   return GetThrown<Lumarin::Http::ConnectionException>(call).find("refused") != std::string::npos;
}

TEST(Survival, TheFirstCallToARestartedServerSucceeds) {
   const ReservedPort port;
   const Ref<StubAdapter> adapter = Client().Connect(port.GetPort());
   std::atomic<bool> isOver{false};
   std::atomic<int> answered{0};
   const Threads load(4, [&](int) {
      while (!isOver) {
         try {
            answered += MakeStub(adapter)->Echo("eth0") == "eth0";
         } catch (const Lumarin::Http::ConnectionException&) {
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
         }
      }
   });
   for (int i = 0; i < 4 * GetTestLength(); i++) {
      EXPECT_NO_THROW({
         const Ref<Lumarin::System::SysCommand> host = StartHost(port.GetPort());
         EXPECT_EQ(MakeStub(adapter)->Echo("first"), "first");
         answered = 0;
         EXPECT_TRUE(Eventually([&] { return answered > 20; }));
      });
      EXPECT_TRUE(Eventually([&] { return IsRefused(port.GetPort()); }));
   }
   isOver = true;
}

}  // namespace
