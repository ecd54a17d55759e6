// The property collector as its clients meet it, over the loopback address: how soon news arrives, what a
// quiet filter costs, and pages. Then, within the process, a flood of changes and the memory of a session.
//
// Arguments choose some of: waits, checks, pages, flood, memory.

#include <deque>
#include <fstream>
#include <future>
#include <set>

#include <sys/resource.h>

#include <tavor/soapAdapter.h>

#include "compare.h"
#include "heapCount.h"
#include "httpPeers.h"
#include "support/collectorClient.h"
#include "support/filterSpecs.h"
#include "support/servedNetwork.h"

namespace {

using namespace Test;
using Lumarin::System::GetThreadPool;
typedef Tavor::Core::PropertyCollector Collector;
typedef std::vector<double> Times;  // in microseconds

const char DEVICE[] = "network.Device";
const int SESSIONS = 1000;

// Microseconds.
template<class Work>
double Time(const Work& work) {
   const Stopwatch stopwatch;
   work();
   return stopwatch.Get() * 1e6;
}

void Pause(int microseconds) {
   std::this_thread::sleep_for(std::chrono::microseconds(microseconds));
}

// Takes a copy, which it can sort. `times` must not be empty, and percent has to be below 100: 21
// times at 50 give index 10, the middle one, and 3,000 at 99 give index 2970.
double GetPercentile(Times times, int percent) {
   std::sort(times.begin(), times.end());
   return times[times.size() * percent / 100];
}

void PrintRatio(const std::string& what, const Times& ours, const char* other, const Times& theirs,
                int percent = 50) {
   const double ourTime = GetPercentile(ours, percent);
   const double theirTime = GetPercentile(theirs, percent);
   std::printf("%s: %.0f us, %s %.0f: %.3f times\n", what.c_str(), ourTime, other, theirTime,
               ourTime / theirTime);
}

int CountThreads() {
   std::ifstream status("/proc/self/status");
   int count = 0;
   for (std::string word; status >> word;)
      if (word == "Threads:")
         status >> count;
   return count;
}

// The text of the first such element; empty when there is none.
std::string Find(const std::string& answer, const std::string& element) {
   // In "<version>12</version>" the first "version>" is at 1, so the text starts at 1 + 7 + 1 = 9
   // and ends before the next "<". An opening tag with attributes isn't matched.
   const std::size_t tag = answer.find(element + ">");
   const std::size_t start = tag + element.size() + 1;
   return tag == std::string::npos ? "" : answer.substr(start, answer.find('<', start) - start);
}

// Gives back the reference that it got, so a temporary answer has to be used within the same
// expression.
const std::string& Expect(const std::string& answer, const std::string& part) {
   if (answer.find(part) == std::string::npos)
      Fail(("no " + part + " in " + answer).c_str());
   return answer;
}

// The arguments go in as they are and so must be finished XML. The target decides who answers: the
// collector by default, or the object "byHand", which passes for one.
std::string MakeCall(const std::string& method, const std::string& arguments,
                     const std::string& target = CollectorClient::WELL_KNOWN_ID) {
   return "<soapenv:Envelope xmlns:soapenv=\"http://schemas.xmlsoap.org/soap/envelope/\" "
          "xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\">"
          "<soapenv:Header><versionURI "
          "xmlns=\"urn:network\">urn:network/2.0</versionURI></soapenv:Header><soapenv:Body><" +
          method + " xmlns=\"urn:network\"><_this type=\"PropertyCollector\">" + target + "</_this>" +
          arguments + "</" + method + "></soapenv:Body></soapenv:Envelope>";
}

// The names of these devices and of all that their members lead to.
std::string MakeSpec(const std::vector<std::string>& roots) {
   // The traversal "down" names itself as the next step, so it goes on from member to member at
   // any depth.
   std::string spec = "<propSet><type>Device</type><pathSet>name</pathSet></propSet>";
   for (const std::string& root : roots)
      spec += "<objectSet><obj type=\"Device\">" + root +
              "</obj><selectSet xsi:type=\"TraversalSpec\"><name>down</name><type>Device</type>"
              "<path>members</path><selectSet><name>down</name></selectSet></selectSet></objectSet>";
   return spec;
}

// A session that keeps its version.
class Watcher : public HttpClient {
public:
   using HttpClient::HttpClient;

   void CreateFilter(const std::vector<std::string>& roots) {
      Expect(Ask(MakeCall("CreateFilter",
                          "<spec>" + MakeSpec(roots) + "</spec><partialUpdates>0</partialUpdates>")),
             "<CreateFilterResponse");
   }
   std::string MakeRequest(const std::string& method) const {
      return MakeCall(method, "<version>" + _version + "</version>");
   }
   // Only sends; TakeNews() blocks for the answer and keeps its version for the next request, so
   // the two have to alternate. The first request goes out with an empty version and brings the
   // present state.
   void Wait() { Send(MakeRequest("WaitForUpdates")); }
   void TakeNews() { _version = Find(Expect(Await(), "objectSet>"), "version"); }

private:
   std::string _version;
};

// What the collector is measured against: its waits are answered by hand, and its other calls are empty.
class ByHand : public Tavor::ManagedObjectImpl {
public:
   ByHand() : ManagedObjectImpl("byHand") {}

   // Passes for a collector, so that its calls name the same methods and go through the same
   // adapter.
   Tavor::Type* _GetType() override { return Tavor::GetMoType<Collector>(); }
   void _Invoke(Tavor::ManagedMethod* method, Lumarin::RefVector<Any>&, Ref<Any>&) override {
      if (method->GetName() != "waitForUpdates")
         return;
      // Tells the server that returning from here doesn't end the call. It has to be set before
      // the activation is in _waits, from where another thread may answer it at once.
      Tavor::GetCurrentActivation()->_completedLater = true;
      const std::lock_guard<std::mutex> lock(_lock);
      _waits.push_back(Tavor::GetCurrentActivation());
   }

   // Looks every 100 microseconds until exactly `count` calls are waiting. The lock lasts for the
   // loop's body only, so it is free during the pause and _Invoke can add to the list.
   Lumarin::RefVector<Tavor::Activation> TakeWaits(std::size_t count) {
      for (;; Pause(100)) {
         const std::lock_guard<std::mutex> lock(_lock);
         if (_waits.size() == count)
            return std::exchange(_waits, {});
      }
   }

private:
   std::mutex _lock;
   Lumarin::RefVector<Tavor::Activation> _waits;
};

class Host : public TestNetwork {
public:
   Host() {
      GetServer()->RegisterManagedObject(byHand);
      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      Lumarin::System::CreateServerSocket("127.0.0.1", 0, _socket);
      Tavor::CreateSoapAdapter(logger, GetServer(), _socket, "/soap", _adapter);
      _adapter->AddVersion(Tavor::FindVersionByQadelName("network.version.version2"),
                           Tavor::SoapAdapter::ENABLED, logger);
      _adapter->Start();
   }
   ~Host() {
      _adapter->Stop();
      GetServer()->UnregisterManagedObject(byHand);
   }

   int GetPort() const { return _socket->GetPort(); }

   // PREFIX0 and so on; each has the next `members` that nobody has yet.
   void AddTree(const std::string& prefix, int count, int members) {
      // From the last to the first, so members exist before the device that lists them. With 3
      // members, device 0 gets 1 to 3 and device 1 gets 4 to 6; with 0, nobody gets any; with at
      // least count - 1, device 0 gets all others.
      for (int i = count - 1; i >= 0; i--) {
         std::vector<std::string> ids;
         for (long long k = 1LL * members * i + 1; k <= 1LL * members * (i + 1) && k < count; k++)
            ids.push_back(prefix + std::to_string(k));
         NetworkObject* device = Add(prefix + std::to_string(i));
         device->Assign("name", Text("switch"));
         device->Assign("members", ToList(ids));
      }
   }

   const Ref<ByHand> byHand{new ByHand()};

private:
   const ServedCollector _served{GetServer()};
   Ref<Lumarin::System::ServerSocket> _socket;
   Ref<Tavor::SoapAdapter> _adapter;
};

// What the collector says of a new name.
Ref<Collector::UpdateSet> MakeUpdateSet(Host& host) {
   CollectorClient client(host.GetServer());
   client.CreateFilter(Spec({Report(DEVICE, {"name"})}, {From(host.To("shared"))}));
   // The first check takes the whole state, as version 1, so the second holds nothing but the new
   // name.
   client.Check("")->GetResult();
   host.Find("shared")->Assign("name", Text("new"));
   return client.Check("1")->GetResult<Collector::UpdateSet>();
}

// Every session watches a device of its own, and one that all share.
class WaitingCrowd {
public:
   explicit WaitingCrowd(Host& host) : _host(host) {
      host.Add("shared");
      _update = MakeUpdateSet(host);
      host.AddTree("own", SESSIONS, 0);
      for (int i = 0; i < SESSIONS; i++) {
         Watcher& watcher = _watchers.emplace_back(host.GetPort());
         watcher.CreateFilter({"own" + std::to_string(i), "shared"});
         // The first wait is answered at once with the present state. The second has nothing to
         // tell yet and stays open, which is how the measurements below expect to find every
         // watcher.
         watcher.Wait();
         watcher.TakeNews();
         watcher.Wait();
         _others.emplace_back(host.GetPort()).Ask(MakeCall("CancelWaitForUpdates", "", "byHand"));
      }
   }

   // The setter counts too: the thread that it wakes may take its processor, and be done before it returns.
   void MeasureNewsForOne() {
      Times ours, theirs;
      for (int i = 0; i < 3 * SESSIONS; i++) {
         Watcher& watcher = _watchers[i % SESSIONS];
         const Ref<NetworkObject> device = _host.Find("own" + std::to_string(i % SESSIONS));
         Pause(500);
         ours.push_back(Time([&] {
            device->Assign("name", Text("new"));
            watcher.TakeNews();
         }));
         watcher.Wait();

         HttpClient& other = _others[i % SESSIONS];
         other.Send(WAIT_BY_HAND);
         // Returns when the wait has reached the server, so the time below covers the answer
         // alone.
         const auto waits = _host.byHand->TakeWaits(1);
         Pause(500);
         theirs.push_back(Time([&] {
            AnswerByHand(waits);
            Expect(other.Await(), "objectSet>");
         }));
      }
      PrintRatio("News for one of 1,000 sessions, median", ours, "by hand", theirs);
      PrintRatio("News for one of 1,000 sessions, 99th percentile", ours, "by hand", theirs, 99);
   }

   void MeasureNewsForAll() {
      Times ours, theirs, setter, queueing;
      const Ref<NetworkObject> shared = _host.Find("shared");
      const int threadsBefore = CountThreads();
      for (int round = 0; round < 21; round++) {
         // Gives the waits that were sent before some time to arrive, as nothing on the
         // collector's side tells when they have.
         Pause(50000);
         // The inner time is how long the setter keeps its caller; the outer one runs until the
         // last session has its news.
         ours.push_back(Time([&] {
            setter.push_back(Time([&] { shared->Assign("name", Text("new")); }));
            for (Watcher& watcher : _watchers)
               watcher.TakeNews();
         }));
         if (round == 0)
            std::printf("News for all: %d threads are started beside %d\n", CountThreads() - threadsBefore,
                        threadsBefore);
         for (Watcher& watcher : _watchers)
            watcher.Wait();

         for (HttpClient& other : _others)
            other.Send(WAIT_BY_HAND);
         const auto waits = _host.byHand->TakeWaits(SESSIONS);
         Pause(50000);
         theirs.push_back(Time([&] {
            // The counterpart of the setter: the caller only queues 1,000 items, and the pool does
            // the answering.
            queueing.push_back(Time([&] { AnswerByHand(waits); }));
            for (HttpClient& other : _others)
               Expect(other.Await(), "objectSet>");
         }));
      }
      PrintRatio("News for all 1,000 sessions", ours, "by hand", theirs);
      PrintRatio("News for all, the setter is held up", setter, "1,000 items for the pool", queueing);
   }

private:
   static inline const std::string WAIT_BY_HAND =
      MakeCall("WaitForUpdates", "<version>1</version>", "byHand");

   // All answers share one update set, made in advance, so what is measured is the delivery and
   // not the finding of changes. Each item holds its own references to the wait and the update.
   void AnswerByHand(const Lumarin::RefVector<Tavor::Activation>& waits) {
      for (const Ref<Tavor::Activation>& wait : waits)
         GetThreadPool()->QueueWork([wait, update = _update] { wait->_response->SetDone(update); });
   }

   Host& _host;
   Ref<Collector::UpdateSet> _update;
   std::deque<Watcher> _watchers;
   std::deque<HttpClient> _others;  // wait by hand
};

void MeasureQuietCheck(const char* what, Watcher& watcher) {
   // Takes the present state first, so that the version in `check` is current and no check has
   // news.
   watcher.Wait();
   watcher.TakeNews();
   const std::string check = watcher.MakeRequest("CheckForUpdates");
   const std::string empty = MakeCall("CheckForUpdates", "<version>1</version>", "byHand");
   // The answer to an empty call is the pattern for both kinds, so a check that did bring news
   // would fail below.
   const std::string nothing = watcher.Ask(empty);
   Times ours, theirs;
   for (int i = 0; i < 2000; i++) {
      ours.push_back(Time([&] { Expect(watcher.Ask(check), nothing); }));
      theirs.push_back(Time([&] { Expect(watcher.Ask(empty), nothing); }));
   }
   PrintRatio(std::string("A check without news, ") + what, ours, "an empty call", theirs);
}

void MeasureChecks(Host& host) {
   host.AddTree("quiet", 100000, 100);
   Watcher large(host.GetPort());
   large.CreateFilter({"quiet0"});
   MeasureQuietCheck("one filter over 100,000 objects", large);
   Watcher many(host.GetPort());
   // These lie in the tree's last row and have no members, as 99,000 * 100 + 1 is past its end, so
   // each filter covers one object.
   for (int i = 0; i < 1000; i++)
      many.CreateFilter({"quiet" + std::to_string(99000 + i)});
   MeasureQuietCheck("1,000 filters", many);
}

void MeasurePages(Host& host, const std::string& shape, int members) {
   host.AddTree(shape, 10000, members);
   HttpClient client(host.GetPort());
   const std::string specs = "<specSet>" + MakeSpec({shape + "0"}) + "</specSet>";
   Times whole, paged, first;
   for (int round = 0; round < 21; round++) {
      whole.push_back(Time([&] { Expect(client.Ask(MakeCall("RetrieveProperties", specs)), "propSet>"); }));
      int pages = 1;
      paged.push_back(Time([&] {
         std::string page;
         first.push_back(
            Time([&] { page = client.Ask(MakeCall("RetrievePropertiesEx", specs + "<options/>")); }));
         // Each page but the last has a token for the next one. 10,000 objects have to come in 100
         // pages, hence 99 turns after the first page.
         for (std::string token; !(token = Find(page, "token")).empty(); pages++)
            page = client.Ask(MakeCall("ContinueRetrievePropertiesEx", "<token>" + token + "</token>"));
      }));
      if (pages != 100)
         Fail("not 100 pages");
   }
   PrintRatio("10,000 objects as a " + shape + " in pages of 100", paged, "in one piece", whole);
   PrintRatio("   the first page", first, "all pages", paged);
}

void MeasureFlood(Host& host) {
   const int OBJECTS = 1000;
   host.AddTree("busy", OBJECTS + 1, OBJECTS);
   CollectorClient client(host.GetServer());
   client.CreateFilter(
      Spec({Report(DEVICE, {"name"})}, {From(host.To("busy0"), {Follow("", DEVICE, "members")})}));
   // The present state is taken before the hook is set, so this reading of busy0 doesn't set it
   // off.
   client.Check("")->GetResult();

   std::promise<void> isComputing, isOver;
   // Holds up the computation that reads busy0 until isOver is set. A promise can be set only
   // once, so busy0 may be read just once while the hook is there.
   host.onRead = [&](NetworkObject* object) {
      if (object->_GetRef()->GetId() == "busy0") {
         isComputing.set_value();
         isOver.get_future().wait();
      }
   };
   host.Find("busy0")->Assign("name", Text("held"));
   Ref<Reply> reply = client.Wait("1");
   isComputing.get_future().wait();
   Pause(100000);  // until the pool has freed the first answer
   const auto flood = [&](int changes, const char* name) {
      const HeapCount heap;
      // Goes round busy1 to busy1000 and leaves out busy0, whose reading is held up.
      for (int i = 0; i < changes; i++)
         host.Find("busy" + std::to_string(1 + i % OBJECTS))->Assign("name", Text(name));
      return heap.GetBytes();
   };
   const long long bytes = flood(OBJECTS, "early");
   // 99,000 more changes to the same objects. Beside the first number, this shows whether memory
   // grows with the changes or with the objects.
   const long long moreBytes = flood(98 * OBJECTS, "early") + flood(OBJECTS, "last");
   isOver.set_value();

   int answers = 0;
   int lastValues = 0;
   // Goes on from version to version until an answer has no update set.
   while (const Ref<Collector::UpdateSet> set = reply->GetResult<Collector::UpdateSet>()) {
      answers++;
      const auto* updates = set->GetFilterSet()->GetAt(0)->GetObjectSet();
      // The sum is 1,000 in the end if each object's last value is told once; busy0 says "held"
      // and doesn't count.
      for (int i = 0; i < updates->GetLength(); i++)
         lastValues += updates->GetAt(i)->GetChangeSet()->GetAt(0)->GetVal()->_IsEqual(Text("last"), false);
      reply = client.Check(set->GetVersion());
   }
   // The hook refers to the promises above, which end with this function.
   host.onRead = nullptr;
   std::printf(
      "100,000 changes to 1,000 objects during a computation: %d last values in %d answers; the "
      "first 1,000 changes take %lld bytes, the others %lld\n",
      lastValues, answers, bytes, moreBytes);
}

void MeasureMemory(Host& host) {
   host.AddTree("small", SESSIONS, 0);
   std::deque<CollectorClient> clients;
   // The devices are made before, so only the sessions are counted; the deque keeps all of them
   // alive until then.
   const HeapCount heap;
   for (int i = 0; i < SESSIONS; i++) {
      CollectorClient& client = clients.emplace_back(host.GetServer());
      client.CreateFilter(Spec({Report(DEVICE, {"name"})}, {From(host.To("small" + std::to_string(i)))}));
      client.Check("")->GetResult();
   }
   std::printf("A session with a collector and a filter on one object: %lld bytes\n",
               heap.GetBytes() / SESSIONS);
}

}  // namespace

int main(int argc, char** argv) {
   rlimit files;
   getrlimit(RLIMIT_NOFILE, &files);
   files.rlim_cur = files.rlim_max;  // both ends of 2,000 connections
   setrlimit(RLIMIT_NOFILE, &files);

   const std::set<std::string> chosen(argv + 1, argv + argc);
   // Without arguments everything is wanted.
   const auto isWanted = [&](const char* name) { return chosen.empty() || chosen.count(name); };
   Host host;
   if (isWanted("waits")) {
      WaitingCrowd crowd(host);
      crowd.MeasureNewsForOne();
      crowd.MeasureNewsForAll();
   }
   if (isWanted("checks"))
      MeasureChecks(host);
   if (isWanted("pages")) {
      // The shape is also the prefix of the ids, so it has to be new to this host. With 10,000
      // members device 0 takes all the others, which makes the star.
      MeasurePages(host, "tree", 3);
      MeasurePages(host, "star", 10000);
   }
   if (isWanted("flood"))
      MeasureFlood(host);
   if (isWanted("memory"))
      MeasureMemory(host);
}
