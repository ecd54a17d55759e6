/*
 * Serves a small fake network through a property collector and turns each answer into one line of
 * text that a test can compare with a literal. Told waits for a reply, picks a branch by the
 * dynamic type of its result and hands the parts to the Describe overloads, which put their lists
 * together with Join. The fixture holds the network and one client, and its one-shot hook on
 * getters lets a test act while a computation is under way. TearDown drops the client and waits
 * until the server's reference count is back at the value noted during construction, so leftovers
 * of a test are found.
 */
#pragma once

// Three devices behind a collector, and answers as short texts:
//
//    "2: modify d1 name=b, leave d2 | enter d3 name=c"   version, then the updates of each filter
//    "d1 name=a, d2 name=b; token 0"                     a page
//    "InvalidArgument token"                             a fault
//    "nothing"                                           no result

#include <functional>
#include <future>

#include <gmock/gmock.h>
#include <lumarin/app.h>

#include "support/capturedLog.h"
#include "support/collectorClient.h"
#include "support/event.h"
#include "support/forwardingServer.h"
#include "support/picture.h"

namespace Test {

typedef Tavor::Core::PropertyCollector Collector;
typedef Ref<Reply> ReplyRef;

const char DEVICE[] = "network.Device";

// The separator goes before every item but the first, so an empty array gives "". `show` has to
// return a std::string, because the separator alone is a plain char pointer.
template<class T, class Show>
std::string Join(Tavor::DataArray<T>* items, const char* separator, const Show& show) {
   std::string text;
   for (int i = 0; i < items->GetLength(); i++)
      text += (i == 0 ? "" : separator) + show(items->GetAt(i));
   return text;
}

// Faults with a telling detail get it after their type name, as in "ManagedObjectNotFound lost1";
// others give the bare name, as in "RequestCanceled".
inline std::string Describe(Tavor::MethodFault* fault) {
   const std::string name = fault->_GetType()->GetWsdlName();
   if (auto* invalid = dynamic_cast<Tavor::Fault::InvalidArgument*>(fault))
      return name + " " + invalid->GetInvalidProperty().Get();
   if (auto* error = dynamic_cast<Tavor::Fault::SystemError*>(fault))
      return name + " " + error->GetReason();
   if (auto* missing = dynamic_cast<Tavor::Fault::ManagedObjectNotFound*>(fault))
      return name + " " + missing->GetObj()->GetId();
   return name;
}

// Gives the id, then " path=value" for each leaf, then " path!Fault" for each property that could
// not be read. Each piece brings its own leading space, hence the empty separators.
template<class Property>
std::string Describe(MoRef* object, Tavor::DataArray<Property>* properties,
                     Tavor::DataArray<Collector::MissingProperty>* missing) {
   const auto showValue = [](Property* property) {
      Leaves leaves;
      leaves.Add(property->GetName(), property->GetVal());
      std::string text;
      for (const auto& [path, value] : leaves)
         text += " " + path + "=" + value;
      return text;
   };
   const auto showFault = [](Collector::MissingProperty* property) {
      return " " + property->GetPath() + "!" + property->GetFault()->_GetType()->GetWsdlName();
   };
   return object->GetId() + Join(properties, "", showValue) + Join(missing, "", showFault);
}

inline std::string Describe(Collector::FilterUpdate* filter) {
   const auto showUpdate = [](Collector::ObjectUpdate* update) {
      // The kind is the index here, so the order has to match the values of the enum, and a new
      // kind needs its text.
      static const char* const KINDS[] = {"modify ", "enter ", "leave "};
      return KINDS[static_cast<int>(update->GetKind())] +
             Describe(update->GetObj(), update->GetChangeSet(), update->GetMissingSet());
   };
   const auto showMissing = [](Collector::MissingObject* missing) {
      return "(no " + missing->GetObj()->GetId() + ")";
   };
   // Missing objects follow the updates without a separator, so an update and a missing d2 read
   // "enter d1 name=a(no d2)".
   return Join(filter->GetObjectSet(), ", ", showUpdate) + Join(filter->GetMissingSet(), "", showMissing);
}

inline std::string Describe(Tavor::DataArray<Collector::ObjectContent>* contents) {
   return Join(contents, ", ", [](Collector::ObjectContent* content) {
      return Describe(content->GetObj(), content->GetPropSet(), content->GetMissingSet());
   });
}

// Waits for the answer.
inline std::string Told(const ReplyRef& reply) {
   if (reply->GetFault() != nullptr)
      return Describe(reply->GetFault());
   const Ref<Any> result = reply->GetResult();
   if (auto* set = dynamic_cast<Collector::UpdateSet*>(result.Get())) {
      // A version has a '_' in it exactly when its set is truncated. Every test that reads an
      // update set through Told checks this along the way.
      EXPECT_EQ(set->GetTruncated() == true, set->GetVersion().find('_') != std::string::npos);
      return set->GetVersion() + ": " +
             Join(set->GetFilterSet(), " | ", [](Collector::FilterUpdate* each) { return Describe(each); });
   }
   if (auto* page = dynamic_cast<Collector::RetrieveResult*>(result.Get()))
      return Describe(page->GetObjects()) +
             (page->GetToken().IsSet() ? "; token " + page->GetToken().Get() : "");
   if (auto* contents = dynamic_cast<Tavor::DataArray<Collector::ObjectContent>*>(result.Get()))
      return Describe(contents);
   // An empty array ends here as "", which is not the same as the "nothing" of a null result.
   if (auto* references = dynamic_cast<Tavor::DataArray<MoRef>*>(result.Get()))
      return Join(references, " ", [](MoRef* each) { return each->GetId(); });
   return result == nullptr ? "nothing" : "something";
}

class CollectorTest : public testing::Test {
protected:
   CollectorTest() {
      for (const auto& [id, name] : {std::pair("d1", "a"), {"d2", "b"}, {"d3", "c"}})
         _network.Add(id)->Set("name", Text(name));
      _network.onRead = [this](NetworkObject*) {
         // The hook is taken out under the lock, so it runs once even if getters run on several
         // threads. It runs after the unlock, so it may install the next hook or block without
         // holding up other getters.
         std::unique_lock<std::mutex> lock(_hookLock);
         const std::function<void()> hook = std::exchange(_onNextRead, nullptr);
         lock.unlock();
         if (hook)
            hook();
      };
   }

   // Every collector, filter, graph and unanswered call holds the server.
   void TearDown() override {
      _client.reset();
      // The count may still be falling when the client is gone, so it is awaited and not compared
      // just once.
      EXPECT_TRUE(Eventually([this] { return _server->GetRefCount() == _serverHolders; }))
         << "something is left";
      // These limits and settings belong to the process, not to the fixture, and would otherwise
      // reach the next test.
      Tavor::SetPropertyCollectorConfig({});
      Tavor::SetPropertyCollectorMaxWaitUnits(1000000);
      GetSettings()->Remove("propertyCollector");
   }

   static Ref<Lumarin::Service::Config::View> GetSettings() {
      Ref<Lumarin::Service::Config::View> view;
      Lumarin::Service::GetApp()->GetConfig()->GetView(view);
      return view;
   }

   // More devices: "port0" and so on.
   std::vector<std::string> AddPorts(int count) {
      // Numbering starts at 0 in every call, so a second call in the same test would repeat the
      // ids.
      std::vector<std::string> ids;
      for (int i = 0; i < count; i++)
         _network.Add(ids.emplace_back("port" + std::to_string(i)))->Set("name", Text("x"));
      return ids;
   }

   // The names of these devices; missing ones are refused.
   Ref<FilterSpec> Names(const std::vector<std::string>& ids) {
      Lumarin::RefVector<ObjectSpec> roots;
      for (const std::string& id : ids)
         roots.push_back(From(_network.To(id)));
      const Ref<FilterSpec> spec = Spec({Report(DEVICE, {"name"})}, roots);
      // A test that wants missing objects reported as "(no id)" has to set this to true on the
      // spec it gets.
      spec->SetReportMissingObjectsInResults({});
      return spec;
   }
   // The names of the members of a device.
   Ref<FilterSpec> NamesIn(const std::string& id) {
      return Spec({Report(DEVICE, {"name"})}, {From(_network.To(id), {Follow("", DEVICE, "members")}, SKIP)});
   }
   Ref<MoRef> Watch(const std::vector<std::string>& ids) {
      return _client->CreateFilter(Names(ids))->GetResult<MoRef>();
   }
   void Rename(const std::string& id, const std::string& name) { _network.Find(id)->Set("name", Text(name)); }

   // A false is certain, but a true only means that no answer came within two milliseconds after
   // the client came to rest.
   bool IsPending(const ReplyRef& reply) {
      _client->AwaitRest();
      return !reply->Await(std::chrono::milliseconds(2));
   }

   // The next getter runs this first.
   void OnNextRead(const std::function<void()>& hook) {
      // A new hook replaces one that has not run yet, and nullptr takes it back.
      const std::lock_guard<std::mutex> lock(_hookLock);
      _onNextRead = hook;
   }
   // Makes a call, and runs `meanwhile` while its computation stands in the first getter.
   ReplyRef WhileComputing(const std::function<ReplyRef()>& call, const std::function<void()>& meanwhile) {
      // The call has to reach a getter, or the wait below never ends. `meanwhile` must not wait
      // for this computation, which goes on only afterwards. The promise is shared because
      // std::function needs a copyable hook, and so that it outlives set_value on the other
      // thread.
      const auto hasArrived = std::make_shared<std::promise<void>>();
      std::promise<void> mayGoOn;
      OnNextRead([hasArrived, goOn = mayGoOn.get_future().share()] {
         hasArrived->set_value();
         goOn.wait();
      });
      const ReplyRef reply = call();
      hasArrived->get_future().wait();
      meanwhile();
      mayGoOn.set_value();
      return reply;
   }

   TestNetwork _network;
   Tavor::AdapterServer* const _server = _network.GetServer();
   const ServedCollector _served{_server};
   // Taken after _served and before _client, so the count includes what the served collector holds
   // but nothing of the client. The order of these members matters.
   const int _serverHolders = _server->GetRefCount();
   std::unique_ptr<CollectorClient> _client = std::make_unique<CollectorClient>(_server);

private:
   std::mutex _hookLock;
   std::function<void()> _onNextRead;
};

}  // namespace Test
