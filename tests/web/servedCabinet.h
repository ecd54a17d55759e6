/*
 * Runs the object browser and the query service inside the test's own process, over switches whose
 * answers a test sets by hand. A request passes through one of the two adapters to a ServedSwitch,
 * which reads from `values` or calls `run`, while Guard decides who may ask. The feed makes its
 * entries up from generation numbers alone. The adapter server and the authorization are set
 * through global functions and cleared by the destructor, so two cabinets cannot live side by
 * side.
 */
#pragma once

// Switches behind the browser and the query service, for their tests, their benchmark and their fuzz program.

#include <atomic>
#include <functional>
#include <map>

#include <lumarin/app.h>
#include <lumarin/authorize.h>
#include <qadel/core/faults.h>
#include <tavor/debugBrowseAdapter.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/qsAdapter.h>

#include <cabinet.h>

namespace Cabinet {

using Lumarin::Ref;
using Tavor::Any;

inline Ref<Any> Text(const std::string& text) {
   return new Tavor::Primitive<std::string>(text);
}

// Its properties are what stands in `values`, and all its methods do what `run` does. A test sets both before
// it sends a request.
class ServedSwitch : public Tavor::ManagedObjectImpl {
public:
   explicit ServedSwitch(const std::string& id) : ManagedObjectImpl(id) {}

   Tavor::Type* _GetType() override { return Tavor::GetType<Switch>(); }
   // Reads and calls both end here, told apart by whether the method belongs to a property. A
   // property without an entry in `values` gives null, and a call leaves `result` alone when `run`
   // is empty.
   void _Invoke(Tavor::ManagedMethod* method, Lumarin::RefVector<Any>& args, Ref<Any>& result) override {
      ++uses;
      if (Tavor::ManagedProperty* property = method->GetManagedProperty()) {
         // Comes before the lookup, so it may still change what this read gives.
         if (whenRead)
            whenRead();
         const auto found = values.find(property->GetName());
         result = found == values.end() ? nullptr : found->second;
      } else if (run) {
         result = run(args);
      }
   }

   Lumarin::RefMap<std::string, Any> values;
   std::function<Ref<Any>(Lumarin::RefVector<Any>&)> run;
   std::function<void()> whenRead;
   // Atomic, because a test polls it while requests are being served. It goes up first thing, so
   // reads of absent properties count too.
   std::atomic<int> uses{0};  // reads and calls
};

// One object that was edited, with one property; the feed repeats it for each generation.
class Edits : public virtual Tavor::AtomFeedEntryIterator,
              public virtual Tavor::AtomFeedEntry,
              public virtual Tavor::EntryProperty,
              public Lumarin::ObjectImpl {
public:
   // `after` is the last generation that the reader knows, so entries begin with after + 1.
   Edits(Tavor::MoRef* object, long long after, long long current)
      : _object(object), _generation(after), _current(current) {}

   long long GetCurrentGeneration() override { return _current; }
   // Moves this same object on and hands it out again, so an entry holds its values only until the
   // next call. With after 1 and current 2, the first call moves to 2 and gives true, the second
   // gives false.
   bool GetNext(Ref<AtomFeedEntry>& out) override {
      out = this;
      return _generation < _current && ++_generation <= _current;
   }
   void GetMoRef(Ref<Tavor::MoRef>& out) override { out = _object; }
   // The kinds go round with the generation: 1 gives 0, 2 gives 1, 5 gives 0 again. The mask keeps
   // negative numbers in range where % would not: generation 0 gives -1 & 3 = 3.
   ChangeType GetChangeType() override { return static_cast<ChangeType>((_generation - 1) & 3); }
   // The entry is its own property, so both have the same time and generation.
   void GetProperties(Lumarin::RefList<EntryProperty>& out) override { out.push_back(this); }
   const std::string& GetName() override { return _name; }
   const Lumarin::System::DateTime& GetUpdateTime() override { return _time; }
   long long GetGeneration() override { return _generation; }

private:
   const Ref<Tavor::MoRef> _object;
   const std::string _name = "name";
   const Lumarin::System::DateTime _time{"2013-03-05T14:07:09Z"};
   long long _generation;
   const long long _current;
};

// Everybody has root access, unless `isOpen` is false. The password "right" admits one request. Objects whose
// ids begin with "private" refuse everybody.
class Guard : public virtual Lumarin::Authorize::AuthorizeManager,
              public virtual Lumarin::Authorize::AppModelProvider,
              public virtual Lumarin::Authorize::AuthEntity,
              public virtual Tavor::ActivationValidator,
              public Lumarin::ObjectImpl {
public:
   // Of the privilege checks this alone can say yes, and only for System.View on this very object,
   // which both entity getters below hand out.
   bool HasEntityPrivilege(Lumarin::Session*, AuthEntity* entity, const std::string& privilege) override {
      return isOpen && entity == this && privilege == "System.View";
   }
   bool HasEntityPrivilegeList(Lumarin::Session*, const CheckList&, int&) override { return false; }
   bool HasRootAccess(Lumarin::Session*) override { return false; }
   void GetRootEntity(Ref<AuthEntity>& out) override { out = this; }
   void GetDefaultEntity(Ref<AuthEntity>& out) override { out = this; }

   // A call needs a session and a target without the private prefix; rfind from position 0 looks
   // at the beginning alone. A refusal puts its fault into the response before it returns false.
   bool Validate(Tavor::Activation* activation) override {
      if (activation->_session != nullptr && activation->_target->GetId().rfind("private", 0) != 0)
         return true;
      activation->_response->SetError(new Tavor::Fault::SecurityError());
      return false;
   }

   std::atomic<bool> isOpen{true};
};

// The browser at /browse and the query service at /changes, each on a port of its own.
class ServedCabinet {
public:
   // The order matters: a switch needs the server to be registered with, and InitBrowser takes its
   // first root from `home`. Each service starts after its callbacks are in place.
   ServedCabinet() {
      Tavor::CreateDefaultAdapterServer(server);
      Tavor::SetAdapterServer(server);
      Lumarin::Authorize::AuthorizeManager::SetInstance(guard, guard);
      server->AddActivationValidator(guard);
      home = Add("switch-1");

      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      Tavor::Version* version = Tavor::FindVersionByQadelName("cabinet.version.version1");
      // Port 0 lets the system pick a free port; tests ask the socket which one it is.
      Lumarin::System::CreateServerSocket("127.0.0.1", 0, browserSocket);
      Tavor::CreateDebugBrowseAdapter(logger, server, browserSocket, version, "/browse", browser);
      InitBrowser();
      browser->Start();

      // Reads `generation` and the last switch when it is called, so a test can change both
      // between requests. -5 is still accepted, -6 throws.
      const auto getFeed = [this](long long after, Ref<Tavor::AtomFeedEntryIterator>& out) {
         if (after < -5)
            throw std::out_of_range("forgotten");
         out = new Edits(_switches.back()->_GetRef(), after, generation);
      };
      Lumarin::System::CreateServerSocket("127.0.0.1", 0, querySocket);
      Tavor::CreateQsAdapter(logger, querySocket, version, "G", "changes", LookUp, {}, getFeed, queryService);
      queryService->Start();
   }

   ~ServedCabinet() {
      // Both services stop before anything is taken away, since their callbacks use this object
      // and its switches.
      browser->Stop();
      queryService->Stop();
      for (ServedSwitch* object : _switches)
         server->UnregisterManagedObject(object);
      Tavor::SetAdapterServer(nullptr);
      Lumarin::Authorize::AuthorizeManager::SetInstance(nullptr, nullptr);
   }

   // Reads the settings anew. The second root is gone.
   void InitBrowser() {
      // The login looks at the password alone; any user name will do.
      browser->Init(
         {home->_GetRef(), new Tavor::MoRef(Tavor::GetMoType<Switch>(), "gone")},
         [](const std::string&, const std::string& password) { return password == "right"; },
         [](Lumarin::Session* session) { session->CloseSession(); }, LookUp);
   }

   // The cabinet keeps the object, so the pointer is good for as long as the cabinet lives. The
   // new switch also becomes the one in the feed.
   ServedSwitch* Add(const std::string& id) {
      server->RegisterManagedObject(_switches.emplace_back(new ServedSwitch(id)));
      return _switches.back();
   }

   // A switch whose id, name, keys and texts all are `text`.
   ServedSwitch* AddFilledWith(const std::string& text) {
      ServedSwitch* object = Add(text);
      Ref<Config> config(new Config());
      config->SetAlpha(text);
      config->SetLabels(Tavor::NewDataArray(new Label(text, nullptr)));
      // The labels have to be set first, as the favourite is taken from them.
      config->SetFavourite(config->GetLabels()->GetAt(0));
      config->SetNotes(Tavor::NewDataArray(new Note(text)));
      // Refers back to the switch itself, so that its pages link in a circle.
      config->SetUplink(object->_GetRef());
      object->values = {
         {"name", Text(text)}, {"config", config}, {"tags", new Tavor::Array<std::string>{text}}};
      object->run = [](Lumarin::RefVector<Any>& args) { return args.empty() ? nullptr : args[0]; };
      return object;
   }

   Ref<Tavor::AdapterServer> server;
   const Ref<Guard> guard{new Guard()};
   // Does not own the switch; `_switches` keeps it alive.
   ServedSwitch* home;
   std::atomic<long long> generation{2};
   Ref<Lumarin::System::ServerSocket> browserSocket, querySocket;
   Ref<Tavor::DebugBrowseAdapter> browser;
   Ref<Tavor::QsAdapter> queryService;

private:
   // Never answers false: whether there is an object shows only in `out`.
   static bool LookUp(const std::string& id, Ref<Tavor::ManagedObject>& out) {
      if (id != "nothing")  // for which it answers true, without an object
         Lumarin::Service::LookupObject(id, out);
      return true;
   }

   Lumarin::RefVector<ServedSwitch> _switches;
};

}  // namespace Cabinet
