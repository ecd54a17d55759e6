#include <lumarin/insist.h>
#include <lumarin/lock.h>
#include <lumarin/panic.h>

#include <qadel/core/faults.h>
#include <tavor/dornAdapter.h>
#include "commands.h"
#include "connectionSessions.h"
#include "dornResponse.h"
#include "tavor/server/argumentCheck.h"
#include "tavor/server/directServer.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

using Lumarin::Insist;
using Lumarin::Ref;
using Lumarin::Dorn::DornCallbackRegistry;
using Lumarin::Dorn::DornSvc;
using Lumarin::PerfCounter::MeterAccumulator;
using Lumarin::Service::Logger;

const char* const SOURCE = "lib/tavor/database/serverAdapter";

Ref<MeterAccumulator> RegisterSetDoneMeter() {
   for (int n = 0;; ++n) {
      const Ref<MeterAccumulator> meter(
         new MeterAccumulator("/Tavor/DornAdapter" + (n == 0 ? "" : std::to_string(n)) + "/SetDoneTime"));
      try {
         meter->Register();
         return meter;
      } catch (const Lumarin::AlreadyExistsException&) {
      }
   }
}

void GetParameters(DornWire& wire, ManagedMethod* method, Lumarin::RefVector<Any>& args) {
   const DornCurrentPath in(wire, "in/args/");
   Lumarin::RefVector<DataField> parameters;
   method->GetParameters(parameters);
   args.reserve(parameters.size());
   for (const Ref<DataField>& parameter : parameters)
      wire.GetArgument(parameter, args.emplace_back());
}

// Notices hold the command lock for reading, so they run side by side. Stop holds it for writing. A thread
// that takes both locks takes the adapter's own lock second.
class DornServerAdapterImpl : public virtual DornServerAdapter,
                              public virtual DornOutlet,
                              public Lumarin::System::LockableObjectImpl {
public:
   DornServerAdapterImpl(Logger* logger, AdapterServer* server, DornSvc* svc, const std::string& path)
      : _logger(logger), _path(path), _server(server), _svc(svc) {
      _svc->GetCallbackRegistry(_registry);
   }

   void Start() override;
   void Stop() override;

   Ref<DornSvc> GetSvc() override {
      const Lumarin::System::ScopedLock lock(this);
      return _svc;
   }
   MeterAccumulator* GetSetDoneMeter() override { return _setDoneMeter; }

private:
   std::string GetCommandPattern() const { return _path + "cmd/##/op/"; }

   void DornCmdCb(DornUpdateInfo* records);
   void DornConnectionCb(DornUpdateInfo* records);

   // These expect the command lock held.
   Ref<Activation> TakeUp(const std::string& opPath, bool handsOver);
   Ref<Activation> InvokeCmd(const std::string& opPath, bool handsOver);
   Ref<Activation> ReadCmd(const std::string& invocationPath, Lumarin::Session* session);
   void ReadArguments(DornWire& wire, ManagedMethod* method, Lumarin::RefVector<Any>& args);

   const Ref<Logger> _logger;
   const std::string _path;
   const Ref<Lumarin::System::RWLockableObject> _commandLock = new Lumarin::System::RWLockableObjectImpl();
   // These three are null after Stop, and guarded by the command lock. The adapter's is enough to read _svc.
   Ref<AdapterServer> _server;
   Ref<DornSvc> _svc;
   Ref<DornCallbackRegistry> _registry;
   Ref<MeterAccumulator> _setDoneMeter;  // from Start on
   ConnectionSessions _sessions;
};

void DornServerAdapterImpl::Start() {
   if (_svc == nullptr)
      throw Lumarin::InvalidStateException();
   DeclSchema(_svc, _path);
   if (_setDoneMeter == nullptr)
      _setDoneMeter = RegisterSetDoneMeter();
   // Losses are watched first, or a session could be made whose end nobody notices.
   _registry->RegisterCallback(CONNECTION_ERRORS, DornCallbackRegistry::PATTERN,
                               Lumarin::MakeFunctor(this, &DornServerAdapterImpl::DornConnectionCb));
   _registry->RegisterCallback(GetCommandPattern(), DornCallbackRegistry::NEW_ONLY,
                               Lumarin::MakeFunctor(this, &DornServerAdapterImpl::DornCmdCb));
}

void DornServerAdapterImpl::Stop() {
   const Ref<DornServerAdapterImpl> self(this);  // the callbacks may be all that holds it
   Ref<AdapterServer> server;                    // these two are released after the lock
   Ref<DornSvc> svc;
   const Lumarin::System::ScopedWriteLock commandLock(_commandLock);
   std::swap(server, _server);
   {
      const Lumarin::System::ScopedLock lock(this);
      std::swap(svc, _svc);
   }
   const Ref<DornCallbackRegistry> registry = std::exchange(_registry, nullptr);
   if (svc == nullptr || _setDoneMeter == nullptr)
      return;  // stopped before, or never started
   _setDoneMeter->Unregister();
   Insist([&] {
      registry->UnregisterCallback(GetCommandPattern());
      registry->UnregisterCallback(CONNECTION_ERRORS);
      _sessions.UnregisterAll();
      // The tree takes no further command now, so these are all.
      FailOpenCommands(svc, ListCommands(svc, _path));
   });
}

// This is a thread of the pool with nothing else to do. So it runs the last command itself, if the server
// lets it.
void DornServerAdapterImpl::DornCmdCb(DornUpdateInfo* records) {
   Ref<DirectAdapterServer> directServer;
   Ref<Activation> last;
   {
      const Lumarin::System::ScopedReadLock lock(_commandLock);
      if (_svc == nullptr)
         return;
      directServer = dynamic_cast<DirectAdapterServer*>(_server.Get());
      for (; records != nullptr; records = records->next)
         last = TakeUp(records->path, directServer == nullptr || records->next != nullptr);
   }
   if (last != nullptr)
      directServer->InvokeHere(last);
}

// A command is taken up only once. So the failure of one must not keep the adapter from those after it.
Ref<Activation> DornServerAdapterImpl::TakeUp(const std::string& opPath, bool handsOver) {
   Ref<MethodFault> fault;
   try {
      return InvokeCmd(opPath, handsOver);
   } catch (const MethodFault::Exception& e) {
      fault = e.GetFault();
   } catch (const std::exception& e) {
      LUMARIN_LOG(_logger, Logger::Error, "Unexpected exception: %1", e.what());
      fault = Insist(MakeInternalError);
   } catch (const DornError&) {
   }
   if (fault == nullptr || !Insist([&] { return SendSomeFault(_svc, opPath + "invoke/", fault, _logger); }))
      LUMARIN_LOG(_logger, Logger::Verbose, "Aborting command %1 due to failed connection", opPath);
   return nullptr;
}

// Gives the activation. With `handsOver` it hands that to the server instead, and gives null.
Ref<Activation> DornServerAdapterImpl::InvokeCmd(const std::string& opPath, bool handsOver) {
   char connection[DORN_PATH_SIZE];
   if (DornError::Check(Dorn_GetPubConnection(_svc->GetDb(), opPath.c_str(), connection)) != 0)
      throw DornError(DORN_NOT_SERVED);  // withdrawn
   // The database knows a connection's user only as long as one of its entries is there. A connection that
   // wrote here without having made the entry may be gone, and then the call would run without a user.
   if (_registry->GetUpdateConnection(opPath) != connection)
      ThrowInvalidRequest("");
   _svc->NoteConnection(connection);
   const Ref<Activation> activation = ReadCmd(opPath + "invoke/", _sessions.GetDornSession(_svc, connection));
   if (!handsOver)
      return activation;
   try {
      _server->Invoke_Task(activation);
   } catch (const MethodFault::Exception& e) {
      activation->_response->SetError(e.GetFault());  // or its release would give another answer first
   }
   return nullptr;
}

Ref<Activation> DornServerAdapterImpl::ReadCmd(const std::string& invocationPath, Lumarin::Session* session) {
   DornWire wire(_svc);
   const DornCurrentPath current(wire, invocationPath);
   const std::string methodName = wire["in/method"];
   Ref<MoRef> target;
   wire.GetMoRef("in/moRef", target);
   if (target == nullptr)
      ThrowInvalidRequest("");
   ManagedMethod* method = target->GetMoType()->GetMethod(methodName);
   if (method == nullptr)
      throw Fault::MethodNotFound::Exception(new Fault::MethodNotFound(target, methodName));
   Lumarin::RefVector<Any> args;
   ReadArguments(wire, method, args);
   CheckArguments(method, args, nullptr);

   Ref<RequestContext> context;
   CreateRequestContext(nullptr, nullptr, context);
   context->SetUserAgent("Halden Dorn Connection");
   return new Activation(target, method, args, session, context,
                         new DornActivationResponse(this, invocationPath, method));
}

// Throws only faults.
void DornServerAdapterImpl::ReadArguments(DornWire& wire, ManagedMethod* method,
                                          Lumarin::RefVector<Any>& args) {
   const char* const failed = "GetParameters failed for method %1: %2";
   try {
      GetParameters(wire, method, args);
   } catch (const DornError& error) {
      LUMARIN_LOG(_logger, Logger::Error, "[dornadapter] Invalid argument for method %1 : %2",
                  method->GetName(), error.GetFullDescription());
      ThrowInvalidRequest("");
   } catch (const Fault::InvalidArgument::Exception&) {
      throw;
   } catch (const Lumarin::NotInitializedException& e) {
      LUMARIN_LOG(_logger, Logger::Error, failed, method->GetName(), e);
      throw Fault::InvalidArgument::Exception(new Fault::InvalidArgument());
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Logger::Error, failed, method->GetName(), e);
      MakeInternalError()->Throw();
   }
}

void DornServerAdapterImpl::DornConnectionCb(DornUpdateInfo* records) {
   const Ref<DornSvc> svc = GetSvc();
   if (svc == nullptr)
      return;
   ForEachLostConnection(svc, records, [this](const std::string& connection) {
      if (_sessions.UnregisterDornSession(connection))
         LUMARIN_LOG(_logger, Logger::Verbose, "Removed dorn connection %1", connection);
   });
}

}  // namespace

void CreateDornServerAdapter(Logger* logger, AdapterServer* server, DornSvc* svc, const std::string& path,
                             Ref<DornServerAdapter>& out) {
   LUMARIN_ASSERT(logger != nullptr, "logger != __null", SOURCE);
   LUMARIN_ASSERT(server != nullptr, "server != __null", SOURCE);
   LUMARIN_ASSERT(svc != nullptr, "svc != __null", SOURCE);
   CheckAdapterPath(path);
   out = new DornServerAdapterImpl(logger, server, svc, path);
}

}  // namespace Tavor
