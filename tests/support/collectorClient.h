#pragma once

// A session that calls a property collector within the process.
//
// Its calls take the server's whole way, but on the calling thread: when one returns, the collector has it,
// and only the answer may still be due.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include <lumarin/session.h>

#include <tavor/propertyCollector.h>

#include "tavor/server/directServer.h"

namespace Test {

// The outcome of one call.
class Reply : public virtual Tavor::ActivationResponse, public Lumarin::ObjectImpl {
public:
   explicit Reply(long long mostHeldBytes = 1LL << 40) : _mostHeldBytes(mostHeldBytes) {}

   void SetDone(Tavor::Any* result) override { Note(result, nullptr); }
   void SetError(Tavor::MethodFault* fault) override { Note(nullptr, fault); }
   bool AddHeldBytes(long long bytes) override { return (_heldBytes += bytes) <= _mostHeldBytes; }

   bool Await(std::chrono::microseconds most) {
      std::unique_lock<std::mutex> lock(_lock);
      return _answered.wait_for(lock, most, [this] { return _isAnswered; });
   }
   bool IsAnswered() { return Await({}); }
   long long GetHeldBytes() const { return _heldBytes; }

   // These wait for the answer. A call that never gets one stops the process.
   template<class T = Tavor::Any>
   Lumarin::Ref<T> GetResult() {
      AwaitOrStop();
      return Lumarin::NarrowToType<T>(_result);
   }
   Lumarin::Ref<Tavor::MethodFault> GetFault() {
      AwaitOrStop();
      return _fault;
   }
   template<class T>
   bool IsFault() {
      return dynamic_cast<T*>(GetFault().Get()) != nullptr;
   }

private:
   void Note(Tavor::Any* result, Tavor::MethodFault* fault) {
      const std::lock_guard<std::mutex> lock(_lock);
      if (std::exchange(_isAnswered, true))
         Lumarin::PanicExit("A call got a second answer");
      _result = result;
      _fault = fault;
      _answered.notify_all();
   }
   void AwaitOrStop() {
      if (!Await(std::chrono::seconds(90)))
         Lumarin::PanicExit("A call got no answer");
   }

   const long long _mostHeldBytes;
   std::atomic<long long> _heldBytes{0};
   std::mutex _lock;
   std::condition_variable _answered;
   bool _isAnswered = false;
   Lumarin::Ref<Tavor::Any> _result;
   Lumarin::Ref<Tavor::MethodFault> _fault;
};

// The statistics of a session's collectors, added up.
struct CollectorStats : Lumarin::PerfCounter::LwStatsBuilder, std::map<std::string, long long> {
   void BeginGroup(const std::string&) override {}
   void Add(const std::string& name, long long value) override { (*this)[name] += value; }
   void EndGroup() override {}
};

class CollectorClient {
public:
   typedef Tavor::Core::PropertyCollector Collector;
   typedef Lumarin::Ref<Reply> ReplyRef;
   typedef Lumarin::Optional<int> Option;

   class Session : public virtual Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

   static constexpr const char* WELL_KNOWN_ID = "propertyCollector";

   explicit CollectorClient(Tavor::AdapterServer* server)
      : _server(&dynamic_cast<Tavor::DirectAdapterServer&>(*server)) {}
   CollectorClient(const CollectorClient&) = delete;
   ~CollectorClient() { session->CloseSession(); }

   // Calls a method of any object, or the getter of one of its properties.
   ReplyRef Call(Tavor::MoRef* target, const std::string& name,
                 const Lumarin::RefVector<Tavor::Any>& arguments = {}) {
      Tavor::ManagedProperty* property = target->GetMoType()->GetProperty(name);
      Tavor::ManagedMethod* method =
         property ? property->GetAccessor() : target->GetMoType()->GetMethod(name);
      const ReplyRef reply(new Reply(mostHeldBytes));
      const Lumarin::Ref<Tavor::Activation> activation(
         new Tavor::Activation(target, method, arguments, session, nullptr, reply, version));
      _server->InvokeHere(activation);
      return reply;
   }

   ReplyRef CreateFilter(Collector::FilterSpec* spec, bool partialUpdates = false) {
      return Call(collector, "createFilter", {spec, new Tavor::Primitive<bool>(partialUpdates)});
   }
   ReplyRef Check(const std::string& from) { return Call(collector, "checkForUpdates", {Text(from)}); }
   ReplyRef Wait(const std::string& from) { return Call(collector, "waitForUpdates", {Text(from)}); }
   ReplyRef WaitEx(const std::string& from, const Option& maxSeconds, const Option& maxUpdates) {
      return Call(collector, "waitForUpdatesEx",
                  {Text(from), new Collector::WaitOptions(maxSeconds, maxUpdates)});
   }
   ReplyRef CancelWait() { return Call(collector, "cancelWaitForUpdates"); }

   ReplyRef Retrieve(Collector::FilterSpec* spec) {
      return Call(collector, "retrieveContents", {Tavor::NewDataArray(spec)});
   }
   ReplyRef FirstPage(Collector::FilterSpec* spec, const Option& maxObjects) {
      return Call(collector, "retrievePropertiesEx",
                  {Tavor::NewDataArray(spec), new Collector::RetrieveOptions(maxObjects)});
   }
   ReplyRef NextPage(const std::string& token) {
      return Call(collector, "continueRetrievePropertiesEx", {Text(token)});
   }
   ReplyRef CancelPages(const std::string& token) {
      return Call(collector, "cancelRetrievePropertiesEx", {Text(token)});
   }

   // From now on the calls go to a further collector of the session.
   void UseNewCollector() {
      collector = Call(WellKnown(), "createPropertyCollector")->GetResult<Tavor::MoRef>();
   }

   CollectorStats GetStats() {
      CollectorStats stats;
      session->GetStats(stats);
      return stats;
   }
   // No cycle computes, and none is to come. The last may still be answering.
   bool IsAtRest() {
      CollectorStats stats = GetStats();
      return stats["ReadLocked"] + stats["TriggeredProcessGUReqs"] == 0;
   }
   void AwaitRest() {
      while (!IsAtRest())
         std::this_thread::sleep_for(std::chrono::microseconds(50));
   }

   static Lumarin::Ref<Tavor::MoRef> WellKnown() {
      return new Tavor::MoRef(Tavor::GetMoType<Collector>(), WELL_KNOWN_ID);
   }

   const Lumarin::Ref<Session> session{new Session()};
   Lumarin::Ref<Tavor::MoRef> collector = WellKnown();
   Tavor::Version* version = nullptr;
   long long mostHeldBytes = 1LL << 40;  // an answer that takes more finds it gone

private:
   static Tavor::Any* Text(const std::string& text) { return new Tavor::Primitive<std::string>(text); }

   Tavor::DirectAdapterServer* const _server;
};

// Serves a well-known collector while it lives.
class ServedCollector {
public:
   explicit ServedCollector(Tavor::AdapterServer* server,
                            const std::string& id = CollectorClient::WELL_KNOWN_ID) {
      Tavor::CreatePropertyCollector(id, server, _collector);
      _installed->RegisterManagedObject(_collector);
   }
   ServedCollector(const ServedCollector&) = delete;
   ~ServedCollector() { _installed->UnregisterManagedObject(_collector); }

   Tavor::MoRef* GetRef() const { return _collector->_GetRef(); }

private:
   Tavor::AdapterServer* const _installed = Tavor::GetAdapterServer();
   Lumarin::Ref<Tavor::Core::PropertyCollector> _collector;
};

}  // namespace Test
