// The bytes choose calls to one session's collector, and changes of the objects between them. Every call must
// get one answer, and nothing may be left when the session is over.
//
// Cycles run on the pool, so an input can hold them in their next getter: what it calls meanwhile is queued.

#include <lumarin/log.h>

#include "support/collectorClient.h"
#include "support/randomNetwork.h"

namespace {

// Choices, made by the bytes of an input. An empty one always chooses the least.
class Input {
public:
   Input(const uint8_t* data, size_t size) : _bytes(reinterpret_cast<const char*>(data), size) {}

   bool IsEmpty() const { return _bytes.empty(); }
   // At the end of the input the text is empty and c_str() still gives its closing zero, so the
   // byte is 0 and TakeNumber returns its least. A step can thus be finished when the bytes run
   // out inside it.
   uint8_t TakeByte() { return TakeText(1).c_str()[0]; }
   // For -2 to 4 there are 7 choices: byte 9 gives 9 % 7 = 2, hence 0.
   int TakeNumber(int least, int most) { return least + TakeByte() % (most - least + 1); }
   std::string TakeText(std::size_t most) {
      const std::string text(_bytes.substr(0, most));
      _bytes.remove_prefix(text.size());
      return text;
   }

private:
   std::string_view _bytes;
};

using namespace Test;
typedef Tavor::Core::PropertyCollector Collector;

// Holds getters on other threads while it is shut.
class Gate {
public:
   void Pass() {
      std::unique_lock<std::mutex> lock(_lock);
      // The thread that made the gate is also the one that opens it. If it waited here, in a
      // getter that one of its own calls reads, nobody could let it go on.
      if (std::this_thread::get_id() == _owner)
         return;
      _waiting++;
      _opened.wait(lock, [this] { return !_isShut; });
      _waiting--;
   }
   void SetShut(bool isShut) {
      const std::lock_guard<std::mutex> lock(_lock);
      _isShut = isShut;
      _opened.notify_all();
   }
   bool HoldsOne() {
      const std::lock_guard<std::mutex> lock(_lock);
      // Once the gate opens, threads stay counted until they wake. The count alone would still
      // report a getter as held that is free to go.
      return _isShut && _waiting > 0;
   }

private:
   const std::thread::id _owner = std::this_thread::get_id();
   std::mutex _lock;
   std::condition_variable _opened;
   bool _isShut = false;
   int _waiting = 0;
};

class Run {
public:
   Run(TestNetwork& network, Input& input)
      : _input(input), _random(network, input.TakeByte()), _client(network.GetServer()) {
      _random.Populate();
      // The hook keeps a bare pointer to this Run, so no getter may run once the Run is gone.
      network.onRead = [this](NetworkObject*) { _gate.Pass(); };
   }

   void Step() {
      switch (_input.TakeNumber(0, 19)) {
         case 0:
         case 1: Note(_client.CreateFilter(ChooseSpec(), _input.TakeByte() % 2 == 1)); break;
         case 2: Note(_client.Call(Choose(_objects), "destroy")); break;
         case 3: Note(_client.Check(Choose(_versions))); break;
         case 4: Note(_client.Wait(Choose(_versions))); break;
         case 5:
         case 6: {
            const std::string version = Choose(_versions);
            // Taken before the call, since C++ leaves open in which order the arguments of a call
            // are evaluated, and both options use up bytes.
            const CollectorClient::Option seconds = ChooseOption();
            Note(_client.WaitEx(version, seconds, ChooseOption()));
            break;
         }
         case 7: Note(_client.CancelWait()); break;
         case 8: Note(_client.Retrieve(ChooseSpec())); break;
         case 9: {
            const CollectorClient::Option pageSize = ChooseOption();
            Note(_client.FirstPage(ChooseSpec(), pageSize));
            break;
         }
         case 10: Note(_client.NextPage(Choose(_tokens))); break;
         case 11: Note(_client.CancelPages(Choose(_tokens))); break;
         case 12:
            // Any text of up to 24 bytes joins the known versions and tokens, so later calls also
            // pass some that no answer has given.
            _versions.push_back(_input.TakeText(24));
            _tokens.push_back(_versions.back());
            break;
         case 13: Note(_client.Call(_client.collector, "filter")); break;
         case 14: ChangeCollector(); break;
         case 15: _gate.SetShut(true); break;
         case 16: _gate.SetShut(false); break;
         default: ChangeObjects();
      }
      // For 56 of the 256 bytes the next step follows at once, while earlier calls may still be
      // unanswered.
      if (_input.TakeByte() < 200)
         Settle();
   }

   void End() {
      _client.session->CloseSession();
      // Opened after the session is closed, so that this can happen while a getter is held, but
      // before the replies are asked and the rest awaited: a held getter can't return by itself.
      _gate.SetShut(false);
      for (const Ref<Reply>& reply : _due)
         reply->GetFault();
      _client.AwaitRest();
   }

private:
   // Mostly the latest.
   template<class T>
   T Choose(const std::vector<T>& known) {
      // Bytes up to 150 choose the latest. Byte 153 goes back 3, which with two known items is 3 %
      // 2 = 1, the first. The list must not be empty, so each one starts with an entry.
      const std::size_t back = std::max(0, _input.TakeByte() - 150);
      return known[known.size() - 1 - back % known.size()];
   }

   CollectorClient::Option ChooseOption() {
      const int value = _input.TakeNumber(-2, 4);
      // -2 leaves the option out, 4 becomes the largest int, and -1 to 3 go as they are.
      return value == -2 ? CollectorClient::Option() : value == 4 ? 2147483647 : value;
   }

   // Of devices, or of the session's own filters and collectors.
   Ref<FilterSpec> ChooseSpec() {
      // One byte decides two things: 7 gives a spec of an own object with missing ones reported,
      // 135 the same without.
      const uint8_t choice = _input.TakeByte();
      const Ref<MoRef> own = Choose(_objects);
      const Ref<FilterSpec> spec =
         choice % 8 == 7 ? Spec({ReportAll(own->GetMoType()->GetName())}, {From(own)}) : _random.MakeSpec();
      spec->SetReportMissingObjectsInResults(choice < 128);
      return spec;
   }

   void ChangeCollector() {
      const uint8_t choice = _input.TakeByte();
      if (choice >= 240) {
         _client.session->CloseSession();
      } else if (choice >= 160) {
         _client.collector = CollectorClient::WellKnown();
      } else {
         _client.UseNewCollector();
         _objects.push_back(_client.collector);
      }
   }

   void ChangeObjects() {
      _gate.SetShut(false);  // a getter that stands there holds its object's lock
      const uint8_t choice = _input.TakeByte();
      if (choice >= 250)
         _random.Remove();
      else if (choice >= 230)
         _random.Replace();
      else
         for (int i = 0; i <= choice % 8; i++)
            _random.Change();
   }

   void Note(const Ref<Reply>& reply) { _due.push_back(reply); }

   // Lets the cycles get as far as they can, and learns from the answers.
   void Settle() {
      while (!_gate.HoldsOne() && !_client.IsAtRest())
         std::this_thread::yield();
      // The list is emptied first, so that unanswered replies can be put back while the loop runs
      // over the old ones.
      for (const Ref<Reply>& reply : std::exchange(_due, {}))
         if (reply->IsAnswered())
            Learn(reply->GetResult());
         else
            _due.push_back(reply);
   }

   void Learn(Any* result) {
      if (auto* filter = dynamic_cast<MoRef*>(result))
         _objects.push_back(filter);
      else if (auto* set = dynamic_cast<Collector::UpdateSet*>(result))
         _versions.push_back(set->GetVersion());
      else if (auto* page = dynamic_cast<Collector::RetrieveResult*>(result);
               page && page->GetToken().IsSet())
         _tokens.push_back(page->GetToken().Get());
   }

   Input& _input;
   Gate _gate;
   RandomNetwork _random;
   CollectorClient _client;
   Lumarin::RefVector<Reply> _due;
   Lumarin::RefVector<MoRef> _objects{CollectorClient::WellKnown()};
   std::vector<std::string> _versions{""};
   std::vector<std::string> _tokens{"0"};
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
   Tavor::SetPropertyCollectorMaxWaitUnits(100);
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
   TestNetwork network;
   const ServedCollector served(network.GetServer());
   // Counted when the collector is served but before there is a Run, so whatever comes on top
   // later was left by the Run.
   const int holders = network.GetServer()->GetRefCount();
   {
      Input input(data, size);
      Run run(network, input);
      while (!input.IsEmpty())
         run.Step();
      run.End();
   }
   // Every collector, filter, graph and unanswered call holds the server.
   const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
   // The Run has ended with its block, but other threads may still be dropping their last
   // references. So the count is polled, for up to 20 seconds.
   while (network.GetServer()->GetRefCount() != holders) {
      if (std::chrono::steady_clock::now() > end)
         Lumarin::PanicExit("Something is left");
      std::this_thread::yield();
   }
   return 0;
}
