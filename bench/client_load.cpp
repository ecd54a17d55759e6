// What a client costs and how soon it gives up, in numbers that tests can't afford or rely on.

#include <cstdio>
#include <deque>

#include <lumarin/date_time.h>
#include <lumarin/system.h>
#include <tavor/box.h>

#include "client/clients.h"
#include "compare.h"
#include "heapCount.h"

using Lumarin::Ref;

namespace {

int CountThreads() {
   std::vector<std::string> threads;
   return Lumarin::System::File::ListDirectory("/proc/self/task", threads);
}

// The server, which is this thread, answers when all calls have come.
void MeasureCallsInFlight(int count) {
   ReservedPort port;
   port.Listen();
   const Ref<Tavor::StubAdapter> adapter = Client().Connect(port.GetPort());
   const Ref<Rack::DeviceStub> device = MakeStub(adapter);
   const int threadsBefore = CountThreads();
   // One counter for each call, and only a call that ended exactly once with a result stands at 1:
   // an end without a result adds 0, and a second result makes 2. They are atomic since callbacks
   // may run on other threads.
   std::deque<std::atomic<int>> ends(count);
   Event ended;
   std::deque<Peer> peers;
   for (int i = 0; i < count; i++) {
      Ref<Lumarin::System::ScheduledItem> item;
      device->Echo(
         "eth0",
         [&, i](auto*, auto*, Tavor::Any* result) {
            ends[i] += result != nullptr;
            ended.Report();
         },
         item);
      // Reading each request before the next call starts ensures that every call is with the
      // server, unanswered, when the threads are counted.
      peers.emplace_back(port.Accept()).ReadRequest();
   }
   const int threads = CountThreads();
   for (Peer& peer : peers)
      peer.Send(MakeResponse(GetEchoReply("eth0")));
   // The callbacks refer to locals of this function, so it can't go on before all have reported.
   ended.Wait(count);
   std::printf(
      "%d calls in flight: %d threads, %d before them; %d ended once, "
      "with their result\n",
      count, threads, threadsBefore, static_cast<int>(std::count(ends.begin(), ends.end(), 1)));
}

void MeasureIdleClients() {
   const int count = 2000;
   ReservedPort port;
   port.Listen();
   std::vector<Ref<Tavor::StubAdapter>> adapters(count);
   std::vector<int> sockets(count);
   const std::string reply =
      MakeResponse(GetEchoReply("eth0"), "200 OK", "Set-Cookie: session=" + std::string(64, 'x') + "\r\n");
   // Starts after the vectors and the reply are made, so these stay out of the count.
   const HeapCount heap;
   for (int i = 0; i < count; i++) {
      Tavor::CreateSoapStubAdapter("127.0.0.1", port.GetPort(), "/soap", GetRackVersion(), adapters[i]);
      // Started without blocking, since this thread has to play the server before the outcome can
      // come.
      const Outcome outcome = StartEcho(adapters[i]);
      // This descriptor is kept and Peer gets a duplicate, so the connection stays open when Peer
      // is gone, and the client is idle but connected.
      sockets[i] = port.Accept();
      Peer peer(dup(sockets[i]));
      peer.ReadRequest();
      peer.Send(reply);
      outcome.Get();
   }
   std::printf("An idle client with its connection: %lld bytes of heap\n", heap.GetBytes() / count);
   for (int i = 0; i < count; i++) {
      adapters[i]->Close();
      close(sockets[i]);
   }
}

// 200 blocking calls to a server that says nothing.
void MeasureGivingUp(const char* what, const Client& client) {
   const int count = 200;
   ScriptedServer server([](Peer& peer) { peer.Stall(); });
   const Ref<Rack::DeviceStub> device = MakeStub(client.Connect(server.GetPort()));
   std::vector<double> seconds(count);
   // One call for each of 200 threads. The thread's number is also its slot in `seconds`, so no
   // lock is needed.
   MeasureRate(count, count, [&](int thread) {
      const Stopwatch stopwatch;
      GetThrown<Lumarin::Exception>([&] { device->Run(); });
      seconds[thread] = stopwatch.Get();
   });
   // Gives the server time to notice the closed connections before the open ones are counted.
   std::this_thread::sleep_for(std::chrono::milliseconds(200));
   const auto [least, most] = std::minmax_element(seconds.begin(), seconds.end());
   std::printf("%s: calls end after %.3f to %.3f s; %d connections are left\n", what, *least, *most,
               server.GetOpen());
}

}  // namespace

int main() {
   // The server's ends are in this process too, so 4,000 calls take 8,000 descriptors.
   AllowAllFiles();
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
   for (int count : {10, 10, 4000})  // the first starts the threads that stay
      MeasureCallsInFlight(count);
   MeasureIdleClients();

   Client client;
   client.blockingTimeout = 1000000;
   MeasureGivingUp("A time-out of 1 s", client);
   // With no time-out for the call itself, only the pings can end it.
   client.blockingTimeout = NEVER;
   client.pingInterval = 500000;
   client.pingTimeout = 1000000;
   MeasureGivingUp("Pings every 0.5 s with a time-out of 1 s", client);
}
