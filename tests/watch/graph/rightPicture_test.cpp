// The right picture, always: a client that knows nothing but updates holds what the server holds whenever all
// is quiet.

#include <atomic>
#include <chrono>
#include <deque>
#include <optional>
#include <set>
#include <thread>

#include <gtest/gtest.h>

#include <tavor/propertyCache.h>
#include <tavor/simpleText.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>

#include "hookedServer.h"
#include "support/capturedLog.h"
#include "support/longRun.h"
#include "support/picture.h"
#include "support/plainFilter.h"
#include "support/randomNetwork.h"
#include "tavor/watch/settings.h"

namespace Test {
namespace {

// The four fractions are chances from 0 to 1. Cut short means that clients ask for one to three
// objects at a time instead of for everything.
struct Situation {
   const char* name;
   double lost;      // answers
   double busy;      // reads during which something changes
   double replaced;  // changes by which an object leaves, comes back, or gives way to another
   double failing;   // reads that throw, though the value is there
   bool isCutShort;
   int filters;
   int clients;
   unsigned history;
   Tavor::PropertyJournalSetting limits;
};

// The names become parts of test names, so they have to be unique and may hold only letters and
// digits.
const Situation SITUATIONS[] = {
   {"Calm", 0, 0, 0, 0, false, 1, 1, 10, {}},
   {"LostAnswers", .3, .2, 0, 0, false, 1, 1, 10, {}},
   {"ReplacedObjects", 0, .2, .06, .06, false, 2, 2, 10, {}},
   {"AnswersCutShort", .2, .2, .06, 0, true, 2, 1, 10, {}},
   {"SharedChecker", .2, .2, .06, .06, true, 1, 3, 10, {}},
   {"SmallLimits", .2, .1, .06, 0, false, 1, 2, 3, {12, 6, 3}},
   {"TinyLimits", .3, .1, .06, .06, true, 2, 2, 2, {8, 4, 2}},
   {"ShortEntries", .3, 0, 0, 0, false, 1, 1, 10, {8192, 1024, 2}},
};

// `part` counts the answers that were cut short; it is 0 for a complete one.
struct Position {
   // A client that knows nothing is at {0, 0}. {7, 0} stands for a complete answer and {7, 3} for
   // a part of a computation that started from version 7.
   long long version = 0;
   int part = 0;

   bool operator==(const Position& other) const { return version == other.version && part == other.part; }
};

struct Answer {
   Position position;
   std::map<PlainFilter*, Ref<FilterUpdate>> updates;  // no empty ones
};

// Numbers the answers of several filters as the property collector does.
class Numbering {
public:
   // Nothing when the client has to begin anew. With `onlyTriggered`, filters that were told nothing rest.
   std::optional<Answer> Ask(const Position& from, int most, bool onlyTriggered) {
      // Only the latest part can be continued. A request from elsewhere drops the open
      // computation. If it named a part, the client must begin anew; otherwise a new computation
      // starts from its version.
      if (!from.part || !(from == _open)) {
         Abandon();
         if (from.part || !Begin(from.version, onlyTriggered))
            return {};
      }
      Answer answer;
      // A filter leaves the queue only when it is done. One that overflows returns from inside the
      // loop and stays in front, so the next request goes on with it.
      for (; !_waiting.empty(); _waiting.pop_front()) {
         PlainFilter* filter = _waiting.front();
         const Ref<FilterUpdate> update = filter->Compute(from.version, _version, most);
         // Gathered over the parts of a computation, since an earlier part may have recorded
         // something even if the last one doesn't.
         _isVersionUsed = _isVersionUsed || filter->hasRecorded;
         // Empty updates are left out, so that a client that waits can tell that there was no
         // news.
         if (!update->GetObjectSet()->IsEmpty() || !update->GetMissingSet()->IsEmpty())
            answer.updates[filter] = update;
         if (filter->checker->HasOverflowedUpdates()) {
            // The version remains that of the base, as the client isn't up to date yet. Part
            // numbers are never used twice, so an old part can't be mistaken for the open one.
            answer.position = _open = {from.version, ++_parts};
            return answer;
         }
      }
      _open = {};
      // Gives the number back when no filter recorded anything under it. From version 5 the
      // computation runs as 6, and then the answer is 5 again.
      _version -= !_isVersionUsed;
      answer.position = {_version, 0};
      return answer;
   }

   // A deque, because the queue and the answers hold pointers to its elements, which adding at the
   // end doesn't move.
   std::deque<PlainFilter> filters;

private:
   // Only the filter in front can be in the middle of its updates. Those behind it haven't begun,
   // and those before it are finished and gone from the queue.
   void Abandon() {
      if (!_waiting.empty())
         _waiting.front()->checker->FlushUpdates();
      _waiting.clear();
      _open = {};
   }

   // All filters are asked before one is queued or the version moves, so a refusal changes
   // nothing. A filter that has no checker yet has no objection.
   bool Begin(long long base, bool onlyTriggered) {
      for (PlainFilter& filter : filters)
         if (filter.checker && !filter.checker->CanAnswerFrom(base))
            return false;
      // When nothing was triggered the queue stays empty. Then Ask computes nothing, and the new
      // number is taken back.
      for (PlainFilter& filter : filters)
         if (!onlyTriggered || filter.IsTriggered())
            _waiting.push_back(&filter);
      _version++;
      _isVersionUsed = false;
      return true;
   }

   long long _version = 0;
   bool _isVersionUsed = false;
   int _parts = 0;
   Position _open;
   std::deque<PlainFilter*> _waiting;
};

// A property cache at the other end of a wire.
class RemoteCache {
   typedef Tavor::Core::PropertyCollector::ObjectUpdate ObjectUpdate;

public:
   explicit RemoteCache(Tavor::Version* version) : _version(version) {
      Tavor::CreatePropertyCache(false, _cache);
   }

   void Apply(FilterUpdate* update) {
      Ref<Any> received;
      // The detour through SOAP gives the cache only what the wire carries in the client's
      // version, never the server's own objects.
      Tavor::DeserializeSoapToObject(Tavor::SerializeObjectToSoap(update->GetObjectSet(), _version), received,
                                     _version, Tavor::GetType<ObjectUpdate>()->GetArrayType(), nullptr);
      Ref<Tavor::DataArray<ObjectUpdate>> updates =
         Lumarin::NarrowToType<Tavor::DataArray<ObjectUpdate>>(received);
      _cache->ApplyUpdates(updates);
   }

   // What it holds of the properties in a picture.
   std::map<std::string, Leaves> Show(const Picture& picture) const {
      // The picture supplies only the ids and paths to look for; the values come from the cache,
      // except that "missing" is copied. The result has the same form as the picture, so the two
      // can be compared directly.
      std::map<std::string, Leaves> shown;
      for (const auto& [id, leaves] : picture.objects) {
         Leaves& copy = shown[id];
         for (const auto& [path, text] : leaves) {
            // Paths can lead into a property, while the cache is asked for whole ones. The first
            // path fetches the value and may fill in others, which are then not fetched again.
            const std::string name = Tavor::PropertyPath(path).GetIdentifier(0);
            Ref<Any> value;
            if (text == "missing")
               copy[path] = text;
            else if (!copy.count(path))
               _cache->GetAnyProperty(id, name, value);
            copy.Add(name, value);
         }
      }
      return shown;
   }

private:
   Tavor::Version* const _version;
   Ref<Tavor::PropertyCache> _cache;
};

struct Known {
   Picture picture;
   RemoteCache cache;  // in use when only whole properties are reported
};

struct Client {
   Position position;
   std::map<std::size_t, Known> known;  // by the number of the filter
};

// What getters throw, and what clients make of it is the same.
void ThrowAnything(int kind) {
   // Callers pass 0 to 2; anything above 1 ends in the security fault.
   switch (kind) {
      case 0: throw Lumarin::TimeoutException();
      case 1: throw std::runtime_error("no answer");
      default: throw Tavor::Fault::SecurityError::Exception(new Tavor::Fault::SecurityError);
   }
}

// Refuses reads now and then.
class Doorkeeper : public virtual Tavor::ActivationValidator, public Lumarin::ObjectImpl {
public:
   bool Validate(Tavor::Activation* activation) override {
      // Lets everything through until a test sets the function. A refusal puts the fault in the
      // response and stops the call.
      if (!refuses || !refuses(activation->_target))
         return true;
      activation->_response->SetError(new Tavor::Fault::SecurityError);
      return false;
   }

   std::function<bool(Tavor::MoRef*)> refuses;
};

// A network, its filters and their clients.
class Trial {
public:
   // One seed decides everything, so the order in which random numbers are drawn is part of a
   // trial. Moving a draw, or a member that is initialized with one, changes what a seed stands
   // for.
   Trial(const Situation& situation, unsigned seed)
      : random(network, seed), _situation(situation), _clients(situation.clients) {
      // This setting is global. It is set before the network is populated and put back by the
      // destructor, so trials must not overlap.
      Tavor::GetPropertyJournalSetting() = situation.limits;
      random.changesTypes = random.Chance(.3);
      random.isOld = random.Chance(.3);
      _version = Tavor::FindVersionByQadelName(random.isOld ? "network.version.version1"
                                                            : "network.version.version2");
      random.Populate();
      if (situation.failing > 0)
         network.GetServer()->AddActivationValidator(_doorkeeper);
      for (int i = 0; i < situation.filters; i++) {
         // A spec and its filter share an index, on which Ask and GetKnown rely.
         _specs.push_back(random.MakeSpec(_hasCaches));
         _numbering.filters.emplace_back(_server, Compile(_specs.back(), _version), random.Chance(.6),
                                         situation.history);
      }
   }
   ~Trial() { Tavor::GetPropertyJournalSetting() = {}; }

   void Change(RandomNetwork& by, NetworkObject* locked = nullptr) {
      // With .06, about 94 of 100 changes are ordinary, 2 remove an object and 4 replace one.
      // `locked` matters only to ordinary changes.
      if (!by.Chance(_situation.replaced))
         by.Change(locked);
      else if (by.Chance(.3))
         by.Remove();
      else
         by.Replace();
   }

   // Objects change in the middle of computations: while one is read, and between look-up and registration.
   void SetBusy(bool isBusy) {
      // When not busy, the hooks stay in place with chances of zero, so the quiet needs no other
      // code path.
      const double chance = isBusy ? _situation.busy : 0;
      const double failing = isBusy ? _situation.failing : 0;
      _doorkeeper->refuses = [this, failing](MoRef* object) {
         // Asked from two places, the validator and onRead, hence half the chance at each: .06
         // becomes .03.
         const bool fails = random.Chance(failing / 2);
         // Remembered because the filters may now hold a fault for a value that is there.
         // CheckPictures has these objects report themselves again.
         if (fails)
            _failed.insert(object->GetId());
         return fails;
      };
      network.onRead = [this, chance](NetworkObject* locked) {
         if (random.Chance(chance / 3))
            Change(random, locked);
         // A rare pause, at .2 once in 250 reads, which widens the gap in which other threads can
         // change something.
         if (random.Chance(chance / 50))
            std::this_thread::sleep_for(std::chrono::microseconds(200));
         if (_doorkeeper->refuses(locked->_GetRef()))
            ThrowAnything(random.Below(3));
      };
      _server->afterLookup = [this, chance](const std::string&) {
         if (random.Chance(chance / 3))
            Change(random);
      };
   }

   // Some client asks, or waits for a while.
   void LetAClientAsk() {
      Client& client = _clients[random.Below(_clients.size())];
      // Who holds a part goes on at once. Others wait in four of ten cases, and a waiting client
      // loses no answers.
      if (client.position.part || !random.Chance(.4)) {
         Ask(client, _situation.isCutShort ? 1 + random.Below(3) : -1, _situation.lost);
         return;
      }
      const Position known = client.position;
      bool isWaiting = Ask(client);
      // Ends with the first news, after six changes, or when the client has to begin anew. An
      // unchanged position means that nothing came. Repeated asks include only triggered filters,
      // so a missed trigger leaves the client behind.
      for (int i = 0; i < 6 && isWaiting && client.position == known; i++) {
         Change(random);
         isWaiting = Ask(client, -1, 0, true);
      }
   }

   // While nothing changes. The first answer may end a computation that began before. What couldn't be read
   // is missing until it changes.
   void CheckPictures() {
      // The set is emptied first, so failures from now on count for the next check. Objects that
      // were removed in the meantime aren't found and are passed over.
      for (const std::string& id : std::exchange(_failed, {}))
         if (const Ref<NetworkObject> object = network.Find(id))
            object->AssignAll();
      std::vector<Picture> truths;
      for (FilterSpec* spec : _specs) {
         truths.push_back(GetTruePicture(network, spec, _version));
         if (!random.changesTypes) {
            // A retrieval in pages has to agree with the truth as well, without any history of
            // updates.
            ASSERT_EQ(Retrieve(spec).objects, truths.back().objects) << Describe(spec);
         }
      }
      for (Client& client : _clients) {
         const bool wasCutShort = client.position.part != 0;
         // Goes on until an answer is complete. A client that is told to begin anew has been
         // emptied by Ask and starts from {0, 0} the next time round.
         while (!Ask(client)) {
         }
         // The loop may only have finished a computation from before the quiet, which can lack
         // later changes. One more request brings those.
         ASSERT_TRUE(!wasCutShort || Ask(client));
         for (int i = 0; i < 5 && random.changesTypes; i++)
            Ask(client);
         for (std::size_t i = 0; i < _specs.size(); i++) {
            const auto& [picture, cache] = GetKnown(client, i);
            ASSERT_EQ(picture.objects, truths[i].objects) << Describe(_specs[i]);
            if (_hasCaches) {
               ASSERT_EQ(cache.Show(truths[i]), truths[i].objects) << Describe(_specs[i]);
            }
         }
      }
   }

   void CheckThatNoListenerStays() {
      for (PlainFilter& filter : _numbering.filters) {
         // The registrations belong to the checker. Once it is gone, none may be left at the
         // providers.
         filter.checker = nullptr;
         EXPECT_EQ(filter.CountRegistrations(), 0);
      }
   }

   TestNetwork network;
   RandomNetwork random;

private:
   static std::string Describe(FilterSpec* spec) { return Tavor::FormatObject(spec, Tavor::F_NO_TYPE_NAMES); }

   // Whether the client got a complete answer.
   bool Ask(Client& client, int most = -1, double lost = 0, bool onlyTriggered = false) {
      const CallerScope caller(_version);
      const std::optional<Answer> answer = _numbering.Ask(client.position, most, onlyTriggered);
      // Forgets the position along with the pictures and caches, as updates that start from
      // nothing can't be applied to old ones.
      if (!answer)
         client = {};
      // A lost answer has already been computed, so the numbering has moved on while the client
      // stays where it was. Its next request must be answerable from the old position.
      if (!answer || random.Chance(lost))
         return false;
      for (std::size_t i = 0; i < _specs.size(); i++) {
         const auto update = answer->updates.find(&_numbering.filters[i]);
         if (update == answer->updates.end())
            continue;
         auto& [picture, cache] = GetKnown(client, i);
         picture.Apply(update->second);
         if (_hasCaches)
            cache.Apply(update->second);
      }
      // With no news and no open part the position is left alone, which LetAClientAsk takes as the
      // sign to wait on. After a part it must move in any case, or the client would ask for that
      // part again.
      if (!answer->updates.empty() || client.position.part)
         client.position = answer->position;
      return !answer->position.part;
   }

   Known& GetKnown(Client& client, std::size_t filter) {
      // Adds an empty picture and cache when the client first hears of this filter; later calls
      // find the ones that are there.
      return client.known.try_emplace(filter, Known{Picture(_specs[filter], _version), RemoteCache(_version)})
         .first->second;
   }

   Picture Retrieve(FilterSpec* spec) {
      const CallerScope caller(_version);
      const Ref<ContentsRetriever> retriever =
         new ContentsRetriever(_server, Compile(spec, _version), random.Below(4));
      Picture picture(spec, _version);
      Ref<Page> page;
      // The page is applied after each call, the last one included.
      for (bool isLast = false; !isLast; picture.Apply(page))
         isLast = retriever->GetContents(page);
      return picture;
   }

   const Situation& _situation;
   // Drawn from `random`, so it has to be declared after it, and before the constructor's body
   // passes it to MakeSpec.
   const bool _hasCaches = random.Chance(.3);
   Tavor::Version* _version;  // of the clients
   const Ref<Doorkeeper> _doorkeeper = new Doorkeeper;
   const Ref<HookedServer> _server = new HookedServer(network);
   Lumarin::RefVector<FilterSpec> _specs;
   Numbering _numbering;
   std::vector<Client> _clients;
   std::set<std::string> _failed;  // objects of which a read has failed
};

void RunTrial(const Situation& situation, unsigned seed) {
   const CapturedLog log;  // of what getters throw
   Trial trial(situation, seed);
   // An ASSERT in CheckPictures leaves only that function, so the loop itself has to stop at a
   // failure. Pictures are compared in rounds 8, 16, 24, 32 and 40.
   for (int round = 1; round <= 40 && !testing::Test::HasFailure(); round++) {
      trial.SetBusy(true);
      // Makes up to five changes before the request, and the hooks add more while it is computed.
      for (int i = trial.random.Below(6); i > 0; i--)
         trial.Change(trial.random);
      trial.LetAClientAsk();
      trial.SetBusy(false);
      if (round % 8 == 0)
         trial.CheckPictures();
   }
   trial.CheckThatNoListenerStays();
}

class RightPicture : public testing::TestWithParam<Situation> {};

TEST_P(RightPicture, Always) {
   RunWithSeeds(25, [](unsigned seed) { RunTrial(GetParam(), seed); });
}

INSTANTIATE_TEST_SUITE_P(, RightPicture, testing::ValuesIn(SITUATIONS),
                         [](const auto& info) { return std::string(info.param.name); });

// Four threads change objects as long as clients ask; then all is quiet.
void Stir(Trial& trial, unsigned seed) {
   // Counts the writers that still have changes to make; the asking loop runs until it is 0.
   std::atomic<int> writing(4);
   std::vector<std::thread> writers;
   for (unsigned i = 0; i < 4; i++) {
      // The seeds of the writers don't overlap: 4 * 7 + i gives 28 to 31, and the next stir begins
      // at 32. Each writer has its own generator and shares only the network.
      writers.emplace_back([&trial, &writing, seed = 4 * seed + i] {
         RandomNetwork random(trial.network, seed);
         random.changesTypes = trial.random.changesTypes;
         for (int change = 0; change < 100; change++) {
            trial.Change(random);
            std::this_thread::sleep_for(std::chrono::microseconds(random.Below(200)));
         }
         writing--;
      });
   }
   while (writing > 0)
      EXPECT_NO_THROW(trial.LetAClientAsk());
   // After the join no change can overlap with the comparison that follows.
   for (std::thread& writer : writers)
      writer.join();
}

TEST(RightPictureWithThreads, Always) {
   RunWithSeeds(std::size(SITUATIONS), [](unsigned seed) {
      // The seed picks the situation, so 10 takes the third of the eight. SetBusy isn't called
      // here: no hook is set, no read is made to fail, and the disturbance comes from the threads.
      Trial trial(SITUATIONS[seed % std::size(SITUATIONS)], seed);
      for (int round = 0; round < 3; round++) {
         // Three stirs per trial, numbered so that trials don't share seeds: trial 2 uses 6 to 8,
         // trial 3 uses 9 to 11.
         Stir(trial, 3 * seed + round);
         trial.CheckPictures();
      }
      trial.CheckThatNoListenerStays();
   });
}

}  // namespace
}  // namespace Test
