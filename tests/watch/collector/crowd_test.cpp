// No update is lost, doubled or torn, while many clients watch and everything comes and goes.
//
// A long run (support/longRun.h) has more sessions and devices too.

#include <filesystem>
#include <random>

#include "fixture.h"
#include "support/longRun.h"

using namespace Test;

namespace {

const bool IS_LONG = GetTestLength() > 1;
const int CHANGES = 2000 * GetTestLength();
const int SESSIONS = IS_LONG ? 100 : 8;
const int DEVICES = IS_LONG ? 200 : 20;
// There are this many writers and as many watching threads. CHANGES and SESSIONS are divided among
// them: in a short run with length 1, 500 changes for each writer and 2 clients for each watching
// thread.
const int THREADS = 4;

// A rack of devices. Each change gives `name` and `members2` of one the same number, a higher one than ever.
// Those whose ids begin with "r" are also replaced.
class Rack {
public:
   explicit Rack(TestNetwork& network) : _network(network), _rack(network.Add("rack")) {
      for (int i = 0; i < DEVICES; i++)
         _ids.push_back(AddDevice());
      _rack->Set("members", _network.ToList(_ids));
   }

   // Of 100 draws, 2 swap a member for a new device and 4 replace the object behind an "r" id. The
   // rest, and those 4 when the id begins with "n", give a device a new number.
   void Change(std::mt19937& random) {
      std::unique_lock<std::mutex> lock(_lock);
      std::string& id = _ids[random() % DEVICES];
      const unsigned choice = random() % 100;
      if (choice < 2) {
         // The new device is served before the list names it, and the old one is removed only when
         // the list no longer does. In another order the list would name a device that is not
         // there.
         const std::string gone = std::exchange(id, AddDevice());
         _rack->Set("members", _network.ToList(_ids));
         _network.Remove(gone);
      } else if (choice < 6 && id[0] == 'r') {
         _network.Serve(MakeDevice(id));
      } else {
         // The Ref keeps the device alive after the unlock, even if another writer removes it
         // meanwhile.
         const Ref<NetworkObject> device = _network.Find(id);
         // Renumber may have to wait for the device's own lock, and the other writers need not
         // wait along. `id` refers into _ids and must not be used from here on.
         lock.unlock();
         Renumber(device);
      }
   }

   // Of all members, or of a few devices that may be gone at any time.
   Ref<FilterSpec> MakeSpec(std::mt19937& random, bool isOfAll) {
      Lumarin::RefVector<ObjectSpec> roots;
      const std::lock_guard<std::mutex> lock(_lock);
      // The picks are independent, so one device may be drawn more than once.
      for (int i = 0; i < 10 && !isOfAll; i++)
         roots.push_back(From(_network.To(_ids[random() % DEVICES])));
      if (isOfAll)
         roots.push_back(From(_rack->_GetRef(), {Follow("", DEVICE, "members")}, SKIP));
      return Spec({Report(DEVICE, {"name", "members2"})}, roots);
   }

private:
   void Renumber(NetworkObject* device) {
      // The number is drawn under the write lock. Drawn earlier, a lower one could be set after a
      // higher one, and the watchers would see the device go back. Both properties change under
      // the same lock, so a reader finds them equal.
      const Lumarin::System::ScopedWriteLock lock(device);
      const int number = ++_lastNumber;
      device->Set("name", Text(std::to_string(number)));
      device->Set("members2", Number(number));
   }
   Ref<NetworkObject> MakeDevice(const std::string& id) {
      const Ref<NetworkObject> device =
         _network.Make(id, Tavor::GetMoType<Network::Device>(), id.back() == '7');
      // Done before the device is served, so nobody meets one without a name, which std::stoi
      // could not read.
      Renumber(device);
      return device;
   }
   std::string AddDevice() {
      // Ids come from the same counter as the names and are never used again. Number 3 gives "r3"
      // and 4 gives "n4", so multiples of three can be replaced.
      const int number = ++_lastNumber;
      return _network.Serve(MakeDevice((number % 3 ? "n" : "r") + std::to_string(number)))
         ->_GetRef()
         ->GetId();
   }

   TestNetwork& _network;
   const Ref<NetworkObject> _rack;
   // Atomic because Renumber also runs without _lock.
   std::atomic<int> _lastNumber{0};
   std::mutex _lock;
   std::vector<std::string> _ids;  // guarded by _lock
};

// A client with two filters that always has one request under way.
class Watcher {
public:
   // The generator belongs to the calling thread and is shared by its watchers, so a Watcher must
   // stay on that thread.
   Watcher(Tavor::AdapterServer* server, Rack& rack, std::mt19937& random)
      : _client(server), _rack(rack), _random(random) {
      for (int place : {0, 1})
         CreateFilter(place);
      Ask();
   }
   ~Watcher() {
      // Closing comes first, since the open request may be a wait without a limit.
      _client.session->CloseSession();
      _reply->GetFault();
   }

   void Step() {
      // An answer is taken only when it is there, so one quiet client does not hold up the others
      // on this thread.
      if (_reply->IsAnswered()) {
         Take();
         Ask();
      }
      // Draws 0 and 1 replace the filter in that place, and 2 to 9 cancel the wait: 1 step in 200
      // and 1 in 50.
      if (const unsigned choice = _random() % 400; choice < 2) {
         _client.Call(_filters[choice].reference, "destroy");
         CreateFilter(choice);
      } else if (choice < 10) {
         _client.CancelWait();
      }
   }

   // Nothing changes any more.
   void ExpectTruePictures(TestNetwork& network) {
      // The open request is ended and its answer taken, be it news or a cancellation. Then Check
      // is repeated until it has no more news, as one answer need not hold everything.
      _client.CancelWait();
      Take();
      do
         _reply = _client.Check(_version);
      while (Take());
      for (Filter& filter : _filters)
         EXPECT_EQ(filter.picture.objects, GetTruePicture(network, filter.spec).objects);
   }

private:
   // The picture is built from updates alone, so a lost update remains visible in it.
   struct Filter {
      Ref<FilterSpec> spec;
      Ref<MoRef> reference;
      Picture picture;
   };

   void CreateFilter(int place) {
      const Ref<FilterSpec> spec = _rack.MakeSpec(_random, place == 0);
      // A new filter starts with an empty picture, since its first update tells everything anew.
      _filters[place] = {spec, _client.CreateFilter(spec, _random() % 2)->GetResult<MoRef>(), {}};
   }

   void Ask() {
      const int maxSeconds = _random() % 5;
      // Nine requests in ten have limits, 0 to 4 seconds and a size of 1 to 5; the others wait
      // without one.
      _reply = _random() % 10 ? _client.WaitEx(_version, maxSeconds, int(1 + _random() % 5))
                              : _client.Wait(_version);
   }

   // False when there was no news.
   bool Take() {
      // A null set means that the time ran out or the wait was canceled, and _version stays as it
      // is.
      const Ref<Collector::UpdateSet> set = _reply->GetResult<Collector::UpdateSet>();
      if (set == nullptr) {
         EXPECT_THAT(Told(_reply), testing::AnyOf("nothing", "RequestCanceled"));
         return false;
      }
      _version = set->GetVersion();
      // Updates are matched by the filter's id. One for a filter destroyed in the meantime finds
      // no match and is dropped.
      for (int i = 0; i < set->GetFilterSet()->GetLength(); i++)
         for (Filter& filter : _filters)
            if (set->GetFilterSet()->GetAt(i)->GetFilter()->GetId() == filter.reference->GetId())
               Apply(set->GetFilterSet()->GetAt(i), filter.picture);
      return true;
   }

   static void Apply(Collector::FilterUpdate* update, Picture& picture) {
      // The old numbers are noted before the picture takes the update, which overwrites them.
      std::map<std::string, int> before;  // 0 for one that enters
      for (int i = 0; i < update->GetObjectSet()->GetLength(); i++) {
         const std::string& id = update->GetObjectSet()->GetAt(i)->GetObj()->GetId();
         const bool isNew =
            before.emplace(id, picture.objects.count(id) ? std::stoi(picture.objects[id]["name"]) : 0).second;
         EXPECT_TRUE(isNew) << id << " stands twice in one answer";
      }
      picture.Apply(update);
      // Objects that left are skipped. For the rest the number must have grown, and as numbers
      // begin at 1, one that enters passes against 0.
      for (const auto& [id, old] : before) {
         if (picture.objects.count(id) == 0)
            continue;
         Leaves& device = picture.objects[id];
         EXPECT_EQ(device["name"], device["members2"]) << id << " is torn";
         // One that was replaced may be read whole once more.
         EXPECT_TRUE(id[0] == 'r' || std::stoi(device["name"]) > old) << id << " tells what was known";
      }
   }

   CollectorClient _client;
   Rack& _rack;
   std::mt19937& _random;
   Filter _filters[2];
   std::string _version;
   ReplyRef _reply;
};

class CrowdTest : public CollectorTest {
protected:
   // Clients that wait for changes of "d1", without a limit.
   void LetWait(int count) {
      for (int i = 0; i < count; i++) {
         CollectorClient& client = *_clients.emplace_back(std::make_unique<CollectorClient>(_server));
         client.CreateFilter(Names({"d1"}));
         // Takes the first picture, so that the wait below is for what comes after version 1.
         client.Check("")->GetResult();
         _waits.push_back(client.Wait("1"));
      }
      // A change made after this meets waits that are already under way.
      for (const std::unique_ptr<CollectorClient>& client : _clients)
         client->AwaitRest();
   }
   void ExpectAllAreTold(const std::string& news) {
      for (const ReplyRef& wait : _waits)
         EXPECT_EQ(Told(wait), news);
      _clients.clear();
   }

private:
   std::vector<std::unique_ptr<CollectorClient>> _clients;
   std::vector<ReplyRef> _waits;
};

TEST_F(CrowdTest, EverybodyIsWoken) {
   LetWait(30);
   Rename("d1", "x");
   ExpectAllAreTold("2: modify d1 name=x");
}

// The writer has the lock again before anybody can look.
TEST_F(CrowdTest, WhoWaitsForABusyObjectLeavesThreadsToOthers) {
   // On Linux this directory has one entry for each thread of the process.
   const auto countThreads = [] {
      const std::filesystem::directory_iterator threads("/proc/self/task");
      return std::distance(begin(threads), end(threads));
   };
   LetWait(700);
   const auto before = countThreads();
   {
      Rename("d1", "x");
      const Lumarin::System::ScopedWriteLock lock(_network.Find("d1"));
      std::this_thread::sleep_for(std::chrono::milliseconds(300));
      // One blocked thread for each of the 700 waits would exceed this limit.
      EXPECT_LT(countThreads(), before + 600);
   }
   ExpectAllAreTold("2: modify d1 name=x");
}

TEST_F(CrowdTest, WhoWatchesASlowObjectSilencesNobodyElse) {
   std::atomic<bool> isSlow{false};
   std::atomic<int> readers{0};
   std::promise<void> mayGoOn;
   // Holds up whoever reads "d1" while isSlow is set. The increment is never zero, it stands in
   // the condition only to count the reader.
   _network.onRead = [&, goOn = mayGoOn.get_future().share()](NetworkObject* object) {
      if (isSlow && object->_GetRef()->GetId() == "d1" && ++readers)
         goOn.wait();
   };
   LetWait(200);
   Watch({"d2"});
   const ReplyRef other = _client->Wait(_client->Check("")->GetResult<Collector::UpdateSet>()->GetVersion());
   // Set only now, as the first pictures also read "d1" and would hang.
   isSlow = true;
   Rename("d1", "x");
   // All 200 are now stuck in a read at the same time, and "d2" must be told regardless.
   EXPECT_TRUE(Eventually([&] { return readers == 200; }));
   Rename("d2", "y");
   EXPECT_TRUE(other->Await(std::chrono::seconds(20)));
   // The readers have to be let go before their answers can be expected.
   mayGoOn.set_value();
   ExpectAllAreTold("2: modify d1 name=x");
}

TEST_F(CrowdTest, AtRestEveryPictureIsRight) {
   Tavor::SetPropertyCollectorMaxWaitUnits(1000);
   Rack rack(_network);
   std::atomic<int> steps{0}, writers{THREADS};

   const auto write = [&](unsigned seed) {
      std::mt19937 random(seed);
      for (int i = 0; i < CHANGES / THREADS; i++) {
         // Ties the writers to the clients: a writer makes its change number 10 only after 40
         // steps by all clients together. Otherwise the changes could be over before much was
         // watched.
         while (steps < i * THREADS)  // the clients have their say in between
            std::this_thread::sleep_for(std::chrono::microseconds(100));
         rack.Change(random);
      }
      // At zero the watching threads leave their loop, so this comes after the last change.
      writers--;
   };
   const auto watch = [&](unsigned seed) {
      std::mt19937 random(seed);
      const auto make = [&] { return std::make_unique<Watcher>(_server, rack, random); };
      std::vector<std::unique_ptr<Watcher>> watchers(SESSIONS / THREADS);
      std::generate(watchers.begin(), watchers.end(), make);
      while (writers > 0) {
         for (std::unique_ptr<Watcher>& watcher : watchers) {
            // About one step in 500 gives the place to a new client. The old one is destroyed,
            // with its request still open, after the new one has been made.
            if (random() % 500 == 0)
               watcher = make();
            watcher->Step();
            steps++;
         }
         std::this_thread::sleep_for(std::chrono::microseconds(200));
      }
      // All writers are done here, so what the clients have pieced together can be compared with
      // the real state.
      for (const std::unique_ptr<Watcher>& watcher : watchers)
         watcher->ExpectTruePictures(_network);
   };

   std::vector<std::thread> threads;
   for (int i = 0; i < THREADS; i++) {
      // Each thread has its own generator and seed: with 4 threads, writers take the first four
      // seeds and watchers the next four.
      threads.emplace_back(write, GetFirstSeed() + i);
      threads.emplace_back(watch, GetFirstSeed() + THREADS + i);
   }
   for (std::thread& thread : threads)
      thread.join();
}

}  // namespace
