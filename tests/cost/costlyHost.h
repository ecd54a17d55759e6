#pragma once

// The host that a search for costly requests asks (costlyRun.h). It serves objects in every way there is:
// SOAP, the browser, the query service and the database.

#include <cctype>
#include <map>
#include <mutex>
#include <regex>

#include <lumarin/app.h>
#include <lumarin/authorize.h>
#include <qadel/core/faults.h>
#include <tavor/debugBrowseAdapter.h>
#include <tavor/dornAdapter.h>
#include <tavor/dynamicType.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/privChecker.h>
#include <tavor/propertyCollector.h>
#include <tavor/qsAdapter.h>
#include <tavor/soapAdapter.h>
#include <tavor/soapSerialize.h>

#include <device.h>
#include "support/dornTrees.h"
#include "support/signedRequest.h"
#include "support/unsetLinks.h"

namespace Test {

using Lumarin::Ref;
using Tavor::Any;
using Tavor::MoRef;

// Keeps what clients set, and records the parts that differ.
class ServedDevice : public Tavor::ManagedObjectImpl {
public:
   using ManagedObjectImpl::ManagedObjectImpl;

   Tavor::Type* _GetType() override { return type; }

   void _Invoke(Tavor::ManagedMethod* method, Lumarin::RefVector<Any>& arguments, Ref<Any>& result) override {
      if (Tavor::ManagedProperty* property = method->GetManagedProperty()) {
         result = Get(property->GetName());
         return;
      }
      Take(arguments);
      const std::string& name = method->GetName();
      if (name == "echo")
         result = arguments[0];
      else if (name == "fail")
         Fail(arguments[0]);
      else if (name == "greet")
         result = new Tavor::Primitive<std::string>(KnowsCaller() ? "known" : "unknown");
      else
         Set(GetPropertyOf(method), arguments[0]);
   }

   // The property that a method sets.
   static std::string GetPropertyOf(Tavor::ManagedMethod* setter) {
      std::string name = setter->GetName().substr(3);
      name[0] = static_cast<char>(std::tolower(name[0]));
      return name;
   }

   Ref<Any> Get(const std::string& property) {
      const Lumarin::System::ScopedReadLock lock(this);
      const auto found = _values.find(property);
      if (found == _values.end() && property == "name")
         return new Tavor::Primitive<std::string>("rack 1");
      return found == _values.end() ? nullptr : found->second;
   }

   void Set(const std::string& property, Any* value) {
      const Lumarin::System::ScopedWriteLock lock(this);
      const Ref<Any> old = std::exchange(_values[property], value);
      _RecordPropertyChange(property, old, value);
   }

   // The server may still show a value to a client that has gone. Then it holds the value, whose links stay
   // until the next time.
   void Clear() {
      const Lumarin::System::ScopedWriteLock lock(this);
      for (const auto& [property, value] : std::exchange(_values, {}))
         _RecordAssign(Tavor::CheckedPropertyPath(property));
      for (Any* value : std::exchange(_taken, {}))
         if (value != nullptr && value->GetRefCount() > 1)
            _taken.push_back(value);
         else
            Tavor::UnsetLinks(value);
   }

   Tavor::Type* type = Tavor::GetType<Cost::Device>();  // or one derived from it

private:
   void Take(const Lumarin::RefVector<Any>& arguments) {
      const Lumarin::System::ScopedWriteLock lock(this);
      _taken.insert(_taken.end(), arguments.begin(), arguments.end());
   }

   static void Fail(Any* value) {
      const Ref<Cost::Overheated> fault(new Cost::Overheated());
      fault->SetWhat("fan");
      fault->SetExtra(value);
      fault->Throw();
   }

   static bool KnowsCaller() {
      Lumarin::RefList<const Lumarin::Crypto::Certificate> trusted;
      Tavor::GetStsCertificates(trusted);
      boost::shared_ptr<const Quillet::SamlToken> token;
      return Tavor::GetCurrentActivation()->FindSamlToken(trusted, token);
   }

   Lumarin::RefMap<std::string, Any> _values;
   Lumarin::RefVector<Any> _taken;  // all that clients sent, until its links are unset
};

// Everybody may do everything, once it was looked up.
class AllRights : public virtual Lumarin::Authorize::AuthorizeManager,
                  public virtual Lumarin::Authorize::AppModelProvider,
                  public virtual Lumarin::Authorize::AuthEntity,
                  public virtual Tavor::AuthEntityResolver,
                  public Lumarin::ObjectImpl {
public:
   bool HasRootAccess(Lumarin::Session*) override { return true; }
   bool HasEntityPrivilege(Lumarin::Session*, AuthEntity*, const std::string&) override { return true; }
   bool HasEntityPrivilegeList(Lumarin::Session*, const CheckList&, int&) override { return true; }
   void GetRootEntity(Ref<AuthEntity>& out) override { out = this; }
   void GetDefaultEntity(Ref<AuthEntity>& out) override { out = this; }
   bool GetAuthEntity(MoRef*, Ref<AuthEntity>& out) override { return out = this, true; }
   Tavor::ManagedObjectType* GetRealType(MoRef* object) override { return object->GetMoType(); }
   void CreateAccessFault(MoRef*, const std::string&, bool, Ref<Tavor::MethodFault>& out) override {
      out = new Tavor::Fault::SecurityError();
   }
};

// It serves until the process ends.
class CostlyHost {
public:
   CostlyHost() {
      static const Ref<Lumarin::Object> sharing = Share(_tree);  // its socket goes when the process ends
      Lumarin::Service::SetLogSink([](auto&&...) {});
      Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
      Tavor::CreateDefaultAdapterServer(_server);
      Tavor::SetAdapterServer(_server);
      Lumarin::Authorize::AuthorizeManager::SetInstance(_rights, _rights);
      _server->AddActivationValidator(new Tavor::PrivilegeChecker(_rights, true));
      AddObjects();
      Tavor::SetStsCertificates({_service.GetCertificate()});
      Lumarin::Http::SetSessionResolver([this](Lumarin::Http::Request* request, auto&, auto*, auto& out) {
         return ResolveSession(request, out);
      });

      Ref<Lumarin::Service::Config::View> settings;
      Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
      settings->SetString("lumarin/http/maxUnfinishedMegabytes", "100");
      for (Ref<Lumarin::System::ServerSocket>* socket : {&soapSocket, &browserSocket, &querySocket})
         Lumarin::System::CreateServerSocket("127.0.0.1", 0, *socket);
      Tavor::CreateSoapAdapter(logger, _server, soapSocket, "/soap", _soap);
      _soap->AddVersion(older, Tavor::SoapAdapter::ENABLED, logger);
      _soap->AddVersion(newer, Tavor::SoapAdapter::DEFAULT_VERSION_URI, logger);
      _soap->Start();
      const auto lookUp = [](const std::string& id, Ref<Tavor::ManagedObject>& out) {
         Lumarin::Service::LookupObject(id, out);
         return true;
      };
      Tavor::CreateDebugBrowseAdapter(logger, _server, browserSocket, newer, "/browse", _browser);
      _browser->Init(
         {device->_GetRef()}, [](auto&, auto&) { return true; }, [](auto*) {}, lookUp);
      _browser->Start();
      Tavor::CreateQsAdapter(logger, querySocket, newer, "G", "changes", lookUp, {}, {}, _query);
      _query->Start();
      Tavor::CreateDornServerAdapter(logger, _server, _database, "/cost/", _dorn);
      _dorn->Start();
      Tavor::CreateDornStubAdapter(logger, ConnectAsGuest(_tree), "/cost/", database);
   }

   // The client that a request names has one session until the next call of `Reset`.
   Ref<Lumarin::Session> GetSession(const std::string& client) {
      const std::lock_guard<std::mutex> lock(_lock);
      Ref<Lumarin::Session>& session = _sessions[client];
      if (session == nullptr)
         session = new Session();
      return session;
   }

   // As it was at first.
   void Reset() {
      for (ServedDevice* object : {device, lazy})
         object->Clear();
      std::unique_lock<std::mutex> lock(_lock);
      const auto sessions = std::exchange(_sessions, {});
      lock.unlock();
      for (const auto& [client, session] : sessions)
         session->CloseSession();
   }

   std::string MakeSignedCall(const std::string& argument = "") {
      const Ref<Tavor::RequestContext> context = TestSupport::MakeSigningContext(_service, _holder);
      Ref<Lumarin::StringWriter> writer;
      Lumarin::CreateStringWriter(writer);
      Lumarin::RefVector<Any> arguments(1);
      Tavor::SerializeSoapRequest(writer, "test", Lumarin::Service::GetDefaultLogger(), true, newer,
                                  device->_GetRef(), Tavor::GetMoType<Cost::Device>()->GetMethod("greet"),
                                  arguments, context, "");
      return TestSupport::SignRequest(
         TestSupport::Replace(writer->ToString(), "</Greet>", argument + "</Greet>"), _holder);
   }

   // Whoever has a token may repeat the last reference of its signature many times, with prefixes for each.
   std::string RepeatReference(std::string signedCall, int times, const std::string& prefixes) {
      static const std::string START = "<ds:SignedInfo", END = "</ds:SignedInfo>",
                               VALUE = "<ds:SignatureValue>";
      static const std::regex EMPTY("<([^ >]+)([^>]*)/>");
      const std::size_t start = signedCall.rfind(START), end = signedCall.rfind(END);
      std::string info = std::regex_replace(signedCall.substr(start, end - start), EMPTY, "<$1$2></$1>");
      info.insert(START.size(), " xmlns:ds=\"http://www.w3.org/2000/09/xmldsig#\"");
      const std::string reference = TestSupport::Replace(
         info.substr(info.rfind("<ds:Reference")), "></ds:Transform>",
         "><ec:InclusiveNamespaces xmlns:ec=\"http://www.w3.org/2001/10/xml-exc-c14n#\" PrefixList=\"" +
            prefixes + "\"></ec:InclusiveNamespaces></ds:Transform>");
      while (times-- > 0)
         info += reference;
      info += END;
      const std::size_t valueEnd = signedCall.find("</", signedCall.find(VALUE, end));
      return signedCall.replace(start, valueEnd - start, info + VALUE + _holder.Sign(info));
   }

   // Its objects take all that a server may hold for its clients together, and then its text.
   static constexpr std::size_t LONGEST_ANSWER = 50000000;
   // It takes as long to find out that links lead to too much as to write this much.
   static constexpr std::size_t REFUSED_STORE = 10000000;

   Tavor::Version* const older = Tavor::FindVersionByQadelName("cost.version.version1");
   Tavor::Version* const newer = Tavor::FindVersionByQadelName("cost.version.version2");
   const Ref<ServedDevice> device{new ServedDevice("device")}, lazy{new ServedDevice("lazy", true)};
   Ref<Lumarin::System::ServerSocket> soapSocket, browserSocket, querySocket;
   Ref<Tavor::StubAdapter> database;

private:
   class Session : public virtual Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

   int ResolveSession(Lumarin::Http::Request* request, Ref<Lumarin::Session>& out) {
      std::string client;
      request->GetHeader("X-Client", client);
      out = GetSession(client);
      return Lumarin::Http::SessionOutcome::Found;
   }

   // The device, ten that each know all others, and one of each further type.
   void AddObjects() {
      const Ref<Tavor::DataArray<MoRef>> peers(new Tavor::DataArray<MoRef>());
      for (int i = 0; i < 60; i++) {
         const Ref<ServedDevice> object(new ServedDevice("m" + std::to_string(i)));
         object->type = AddType("Device" + std::to_string(i));
         peers->Append(object->_GetRef());
         _server->RegisterManagedObject(object);
      }
      for (const char* id : {"list", "n1", "n2", "n3", "n4", "n5", "n6", "n7", "n8", "n9"}) {
         const Ref<ServedDevice> object(new ServedDevice(id));
         peers->Append(object->_GetRef());
         object->Set("peers", peers);
         _server->RegisterManagedObject(object);
      }
      _server->RegisterManagedObject(device);
      _server->RegisterManagedObject(lazy);
      Ref<Tavor::Core::PropertyCollector> collector;
      Tavor::CreatePropertyCollector("collector", _server, collector);
      _server->RegisterManagedObject(collector);
   }

   static Tavor::Type* AddType(const std::string& name) {
      Ref<Tavor::TypeInfoWrapper> own, base;
      Ref<Tavor::ManagedTypeInfoWrapper> info;
      Ref<Tavor::DynamicManagedObjectType> type;
      Tavor::CreateTypeInfoWrapper(Tavor::Type::KIND_MANAGED_OBJECT, "cost." + name, name,
                                   "cost.version.version1", own);
      Tavor::CreateTypeInfoWrapper(Tavor::GetType<Cost::Device>(), base);
      Tavor::CreateManagedTypeInfoWrapper(own, base, {}, {}, nullptr, nullptr, info);
      Tavor::CreateDynamicManagedObjectType(info, type);
      return type;
   }

   const TestSupport::Identity _service{"service"}, _holder{"holder"};
   const Ref<AllRights> _rights{new AllRights()};
   const std::string _tree = MakeTreeName();
   const Ref<Lumarin::Dorn::DornSvc> _database = ConnectHere(_tree, "host");
   Ref<Tavor::AdapterServer> _server;
   Ref<Tavor::SoapAdapter> _soap;
   Ref<Tavor::DebugBrowseAdapter> _browser;
   Ref<Tavor::QsAdapter> _query;
   Ref<Tavor::DornServerAdapter> _dorn;
   std::mutex _lock;
   std::map<std::string, Ref<Lumarin::Session>> _sessions;  // guarded by _lock
};

}  // namespace Test
