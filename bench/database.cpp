// Calls through Dorn: within one process against the in-process adapter, from another one against a plain
// HTTP server; and what large arguments, large transactions, waits and connections cost.

#include <ctime>
#include <future>
#include <list>

#include <tavor/localMoAdapter.h>

#include "child.h"
#include "compare.h"
#include "database/switch.h"
#include "heapCount.h"
#include "httpPeers.h"

using namespace Test;
using Tavor::Activation;

namespace {

const std::string TEXT = "a short text";
const int IDLE_CONNECTIONS = 200;

// The answer is compared with the text sent, so a wrong one ends the program and never counts as a
// fast call.
double MeasureEchoes(Rack::SwitchStub* stub, int callers, const std::string& text = TEXT, int calls = 1920) {
   return MeasureRate(callers, calls, [&](int) {
      if (stub->Echo(text) != text)
         Fail("a wrong answer");
   });
}

std::string Name(const char* where, int callers) {
   // The inner parentheses make a `std::string` first; without them two character pointers would
   // be added, which doesn't compile. With 8 callers this gives "In one process, 8 calling".
   return where + (", " + std::to_string(callers)) + " calling";
}

void CompareInOneProcess(const SwitchHost& host) {
   const SwitchClient client(ConnectHere(host.tree));
   Ref<Tavor::StubAdapter> adapter;
   CreateLocalMoAdapter(Lumarin::Service::GetDefaultLogger(), new ForwardingServer(host.server), nullptr,
                        true, adapter);
   const Ref<Rack::SwitchStub> local(new Rack::SwitchStub("switch:1", adapter, nullptr));
   // The two sides make different numbers of calls, 1920 and 6400, which is fine because rates are
   // compared and not times.
   for (int callers : {1, 8, 64})
      Compare(
         Name("In one process", callers).c_str(), [&] { return MeasureEchoes(client.stub, callers); },
         "through the pool", [&] { return MeasureEchoes(local, callers, TEXT, 6400); });
   adapter->Close();
}

// All callers share one connection.
void CompareFromAnotherProcess(const SwitchClient& client) {
   // It answers every request with `TEXT`, so `TEXT` serves below both as the request and as the
   // expected answer. Its destructor waits until no connection is left; the clients of
   // `MeasureAnswers` are gone by then.
   PlainServer plain(TEXT);
   for (int callers : {1, 8, 64})
      Compare(
         Name("From another process", callers).c_str(), [&] { return MeasureEchoes(client.stub, callers); },
         "plain HTTP", [&] { return MeasureAnswers(plain.GetPort(), callers, TEXT, TEXT); });
}

void CompareSizes(const char* where, const SwitchClient& client) {
   const std::string small(1 << 20, 'f'), large(10 << 20, 'f');
   // The joined string is a temporary that lives until `Compare` returns, so the pointer into it
   // stays valid.
   Compare((where + std::string(", arguments of 1 MB")).c_str(),
           [&] { return MeasureEchoes(client.stub, 1, small, 1); }, "of 10 MB",
           [&] { return MeasureEchoes(client.stub, 1, large, 1); });
}

// Commands a second, from the first write to the last answer, in transactions of that size.
double MeasureTransactions(const SwitchHost& host, int size) {
   const DornContext context(host.svc->GetDb());
   // `MeasureRate` counts transactions, and the factor turns them into commands. A size of 100
   // gives 100 transactions and a size of 10,000 gives one, so both send 10,000 commands. The size
   // has to divide 10,000 for that.
   return size * MeasureRate(1, 10000 / size, [&](int) {
             std::vector<std::string> entries;
             DornTransaction transaction(context);
             for (int i = 0; i < size; i++) {
                // The path object ends with each turn of the loop, before the next `emplace_back`
                // can move the strings. The vector keeps the entries for the waits after the
                // commit.
                const DornCurrentPath current(context, entries.emplace_back(AddEntry(context, COMMANDS)));
                context["op"] = "invoke";
                context["op/invoke/in/moRef"] = "rack.Switch:switch:1";
                context["op/invoke/in/method"] = "echo";
                context["op/invoke/in/args/#text"] =
                   R"(<config><v k="_type">string</v><v k="_value">x</v></config>)";
             }
             transaction.Commit();
             for (const std::string& entry : entries) {
                // The result of the wait isn't looked at. The status read next decides, and
                // anything but `done` ends the program.
                Dorn_WaitForChange(context, (entry + "status").c_str(), "", 0, 60000);
                if (Read(context, entry + "status") != "done")
                   Fail("a command was not answered");
                // Removing the entry is part of the measured time, and keeps answered commands
                // from piling up for the next transaction.
                Dorn_LocalArrayUnset(context, entry.c_str(), 1);
             }
          });
}

void MeasureWaiting(const char* where, const SwitchHost& host, const SwitchClient& client) {
   std::vector<std::future<std::string>> calls;
   // `std::launch::async` gives each call a thread at once. A deferred call would start only when
   // its future is asked, and so would never be held.
   for (int i = 0; i < 1000; i++)
      calls.push_back(std::async(std::launch::async, [&] { return client->Hold(); }));
   const Lumarin::RefVector<Activation> held = host.served->TakeHeld(calls.size());
   // Both clocks start after the calls have been taken, so starting the threads isn't counted.
   // `std::clock` adds up the processor time of all threads in this process: 0.04 s used in 4 s
   // prints as 1.0%.
   const std::clock_t used = std::clock();
   const Stopwatch stopwatch;
   std::this_thread::sleep_for(std::chrono::seconds(4));
   std::printf("%s, 1000 blocking calls that wait: %.1f%% of one core\n", where,
               100.0 * (std::clock() - used) / CLOCKS_PER_SEC / stopwatch.Get());
   // The calls must be answered before `calls` goes out of scope: the destructor of a future from
   // `std::async` blocks until its call has returned.
   for (const Ref<Activation>& activation : held)
      activation->_response->SetDone(new Tavor::Primitive<std::string>(TEXT));
}

// The `shared_ptr<void>` still destroys the list as what it is, so the connections last as long as
// the returned pointer.
std::shared_ptr<void> MakeIdleConnections(const std::string& tree) {
   const auto clients = std::make_shared<std::list<SwitchClient>>();
   for (int i = 0; i < IDLE_CONNECTIONS; i++)
      clients->emplace_back(ConnectAsGuest(tree))->Echo(std::string(100000, 'f'));
   return clients;
}

void MeasureIdleConnections(Child& idlers) {
   std::this_thread::sleep_for(std::chrono::milliseconds(200));  // what is being freed would count as a gain
   const HeapCount heap;
   idlers.Run();
   std::printf("An idle connection with its session: %lld bytes\n", heap.GetBytes() / IDLE_CONNECTIONS);
}

}  // namespace

int main() {
   std::setvbuf(stdout, nullptr, _IOLBF, 0);
   const std::string here = MakeTreeName(), there = MakeTreeName();
   Child server([&] { return std::make_shared<SwitchHost>(there); });
   Child idlers([&] { return MakeIdleConnections(here); });
   server.Run();
   const SwitchHost host(here);
   const SwitchClient near(ConnectHere(here)), far(ConnectAsGuest(there));

   CompareInOneProcess(host);
   CompareFromAnotherProcess(far);  // each caller opens a socket of its own
   // Only the name goes. `far` is connected already and is used again below.
   unlink(there.c_str());
   Compare(
      "Commands in one transaction of 10,000", [&] { return MeasureTransactions(host, 10000); },
      "in those of 100", [&] { return MeasureTransactions(host, 100); });
   MeasureWaiting("In one process", host, near);
   MeasureWaiting("Through the socket", host, SwitchClient(ConnectAsGuest(here)));

   MeasureIdleConnections(idlers);

   CompareSizes("From another process", far);
   CompareSizes("In one process", near);
   // The allocator keeps blocks of 1 MB for the next call, while those of 10 MB go back to the system and
   // come as fresh pages each time. From here on it treats both alike.
   mallopt(M_MMAP_THRESHOLD, 128 << 10);
   // The allocator can still serve a request from free blocks in its heap, whatever the threshold;
   // this gives their pages back first.
   malloc_trim(0);
   CompareSizes("In one process, all memory fresh", near);
}
