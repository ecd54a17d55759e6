#include <gmock/gmock.h>

#include <qadel/core/faults.h>
#include <tavor/box.h>
#include <tavor/impersonate.h>
#include <tavor/localMoAdapter.h>

#include "clients.h"
#include "support/forwardingServer.h"
#include "support/users.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

class CountingSession : public Lumarin::SessionMixin, public Lumarin::ObjectImpl {
public:
   void CloseSession() override { closings++; }
   int closings = 0;
};

class LocalCalls : public testing::Test {
protected:
   LocalCalls() { _host.server->RegisterManagedObject(_inner); }
   ~LocalCalls() override { _host.server->UnregisterManagedObject(_inner); }

   Ref<StubAdapter> Connect(Lumarin::Session* session = nullptr, bool closeSession = false) {
      Ref<StubAdapter> adapter;
      CreateLocalMoAdapter(nullptr, _host.server, session, closeSession, adapter);
      return adapter;
   }

   Host _host;
   const Ref<Device> _inner{new Device("inner")};
   const Ref<StubAdapter> _adapter = Connect();
};

TEST_F(LocalCalls, GiveResultsAndFaults) {
   const Ref<Rack::DeviceStub> device = MakeStub(_adapter);
   EXPECT_EQ(device->Echo("eth0"), "eth0");
   EXPECT_EQ(Unbox<std::string>(StartEcho(_adapter).Get()), "eth0");
   _host.device->run = [] { throw Rack::Busy::Exception(new Rack::Busy("an update")); };
   EXPECT_THROW(device->Run(), Rack::Busy::Exception);
   Outcome run;
   device->Run(run.GetCompletion(), run.item);
   EXPECT_THROW(run.Get(), Rack::Busy::Exception);
   EXPECT_FALSE(run.item->Cancel());

   CapturedLog log;
   Lumarin::RefVector<Any> args;
   Ref<Any> result;
   EXPECT_THROW(device->_Invoke(GetMoType<Rack::Device>()->GetMethod("update"), args, result),
                Fault::NotSupported::Exception);
}

TEST_F(LocalCalls, TakeOnlyArgumentsThatSoapCouldDeliver) {
   const auto getMessage = [&](Rack::Config* config) -> std::string {
      try {
         MakeStub(_adapter)->Configure(config);
         return "";
      } catch (const Fault::InvalidArgument::Exception& e) {
         const auto* fault = Lumarin::NarrowToType<Fault::InvalidArgument>(e.GetFault());
         EXPECT_EQ(fault->GetInvalidProperty().Get(), "config");
         return fault->GetMsg();
      }
   };
   const std::string invalid = "Invalid argument config: ";
   EXPECT_EQ(getMessage(nullptr), invalid + "config is required and has no value");

   const Ref<Rack::Config> config(new Rack::Config());
   config->SetPorts(new DataArray<Rack::Port>());
   config->SetExtra(new DataArray<Rack::Port>());
   EXPECT_EQ(getMessage(config), "");
   config->SetStandby(new Rack::Config());
   config->GetStandby()->SetNotes(new DataArray<Rack::Note>(1));
   EXPECT_EQ(getMessage(config), invalid + "an item of an array has no value");

   config->SetStandby(nullptr);
   config->SetExtra(new DynamicArray());
   EXPECT_EQ(getMessage(config), invalid + "val is required and has no value");

   // A host knows how to open a circle of its own fields.
   config->SetExtra(config);
   EXPECT_EQ(getMessage(config), "");
   config->SetExtra(nullptr);
   config->SetDynamicProperty(NewDataArray(new DynamicProperty(PropertyPath("spare"), config)));
   EXPECT_EQ(getMessage(config), invalid + "links lead round in a circle through a dynamicProperty");
   config->SetDynamicProperty(nullptr);
}

TEST_F(LocalCalls, WaitForAnAnswerThatComesLater) {
   std::thread later;
   _host.device->run = [&] {
      GetCurrentActivation()->_completedLater = true;
      later = std::thread([activation = Ref<Activation>(GetCurrentActivation())] {
         std::this_thread::sleep_for(std::chrono::milliseconds(5));
         activation->_response->SetError(new Rack::Busy("later"));
      });
   };
   EXPECT_THROW(MakeStub(_adapter)->Run(), Rack::Busy::Exception);
   later.join();
}

TEST_F(LocalCalls, RunOnTheCallersThreadWithoutItsActivationAndContext) {
   const std::thread::id thread = std::this_thread::get_id();
   const auto hasJob = [] {
      Ref<Any> value;
      if (RequestContext* context = GetCurrentActivation()->_requestContext)
         context->LookupObject("job", value);
      return value != nullptr;
   };
   _inner->run = [&] {
      EXPECT_EQ(std::this_thread::get_id(), thread);
      EXPECT_FALSE(hasJob()) << "the value is for one call, not for the calls that this one makes";
      throw Rack::Busy::Exception(new Rack::Busy("an update"));
   };
   int runs = 0;
   _host.device->run = [&] {
      Activation* own = GetCurrentActivation();
      EXPECT_THROW(MakeStub(_adapter, "inner")->Run(), Rack::Busy::Exception);
      EXPECT_EQ(GetCurrentActivation(), own);
      runs += hasJob();
   };
   const InvokeContextOnStack scope(GetRackVersion(), "job", "7");
   MakeStub(_adapter)->Run();
   MakeStub(_adapter)->Run();
   EXPECT_EQ(runs, 2);
   EXPECT_EQ(GetCurrentActivation(), nullptr);
}

TEST_F(LocalCalls, KeepWhatIsNotedInTheirContextToThemselves) {
   int strangeNotes = 0;
   _host.device->run = [&] {
      RequestContext* context = GetCurrentActivation()->_requestContext;
      Ref<Any> note;
      context->LookupObject("user", note);
      strangeNotes += note != nullptr;
      if (note == nullptr)
         context->SetObject("user", Box("ada"));
   };
   const Ref<Rack::DeviceStub> device = MakeStub(_adapter);
   {
      const InvokeContextOnStack scope(GetRackVersion(), "job", "7");
      device->Run();
   }
   device->Run();
   ClearTlsRequestContext();
   Ref<RequestContext> own;
   CreateRequestContext(nullptr, GetRackVersion(), own);
   device->_SetRequestContext(own);
   device->Run();
   device->Run();
   EXPECT_EQ(strangeNotes, 0);
}

TEST_F(LocalCalls, KeepTheThreadsContextWhenItsScopeEndsFirst) {
   Event scopeEnded;
   Ref<Any> job;
   _host.device->run = [&] {
      scopeEnded.Wait();
      GetCurrentActivation()->_requestContext->LookupObject("job", job);
   };
   Outcome run;
   {
      const InvokeContextOnStack scope(GetRackVersion(), "job", "7");
      MakeStub(_adapter)->Run(run.GetCompletion(), run.item);
   }
   scopeEnded.Report();
   run.Get();
   EXPECT_EQ(Unbox<std::string>(job), "7");
}

TEST_F(LocalCalls, RunAsTheirOwnUserAndGiveTheCallerHisBack) {
   Users users;
   const Ref<Lumarin::Session> ada(new CountingSession()), bob(new CountingSession());
   std::string seen;
   const auto note = [&] {
      seen += !Users::GetCurrent() ? "process " : Users::GetCurrent() == ada ? "ada " : "bob ";
   };
   _inner->run = note;
   const Ref<Rack::DeviceStub> inner = MakeStub(Connect(bob), "inner");
   _host.device->run = [&] {
      inner->Run();
      note();
      {
         const ForceRootOnStack root;
         inner->Run();
         note();
      }
      note();
   };
   MakeStub(Connect(ada))->Run();
   note();
   EXPECT_EQ(seen, "bob ada process process ada process ");

   _inner->run = [&] { users.Refuse(ada); };
   EXPECT_THROW(MakeStub(Connect(ada))->Run(), Fault::SecurityError::Exception);
   EXPECT_EQ(Users::GetCurrent(), nullptr);
}

TEST_F(LocalCalls, ThatAreCancelledDropTheirResult) {
   Event cancelled, returned;
   _host.device->run = [&] {
      cancelled.Wait();
      returned.Report();
   };
   Outcome run;
   MakeStub(_adapter)->Run(run.GetCompletion(), run.item);
   EXPECT_TRUE(run.item->Cancel());
   EXPECT_FALSE(run.item->Cancel());
   EXPECT_THROW(run.Get(), Fault::RequestCanceled::Exception);
   cancelled.Report();
   returned.Wait();
   EXPECT_TRUE(Eventually([&] { return run.item->GetRefCount() == 1; }));
   EXPECT_FALSE(run.EndsAgain());
}

TEST_F(LocalCalls, GoOnWhenTheAdapterIsClosedAndLaterOnesAreRefused) {
   const Ref<CountingSession> session(new CountingSession());
   Connect(session, false)->Close();
   Connect(session, true);
   EXPECT_EQ(session->closings, 0);

   const Ref<StubAdapter> adapter = Connect(session, true);
   _host.device->run = [&] {
      adapter->Close();
      adapter->Close();
   };
   MakeStub(adapter)->Run();
   EXPECT_EQ(session->closings, 1);
   EXPECT_THROW(MakeStub(adapter)->Run(), Lumarin::InvalidStateException);
   EXPECT_THROW(StartEcho(adapter), Lumarin::InvalidStateException);
}

// Answers every call with "own".
class OwnServer : public Test::ForwardingServer {
public:
   using ForwardingServer::ForwardingServer;
   void Invoke_Task(Activation* activation) override {
      EXPECT_EQ(GetCurrentActivation(), nullptr);
      activation->_response->SetDone(Box("own"));
   }
};

TEST_F(LocalCalls, ReachAServerOfTheHostsOwn) {
   Ref<StubAdapter> own;
   CreateLocalMoAdapter(nullptr, Ref<OwnServer>(new OwnServer(_host.server)), nullptr, false, own);
   std::string answer;
   _host.device->run = [&] { answer = MakeStub(own)->Echo("eth0"); };
   MakeStub(_adapter)->Run();
   EXPECT_EQ(answer, "own");
}

// Refuses every call, the second after it has answered.
class RefusingServer : public Test::ForwardingServer {
public:
   using ForwardingServer::ForwardingServer;
   void Invoke_Task(Activation* activation) override {
      if (++_calls == 2)
         activation->_response->SetDone(Box("own"));
      throw Rack::Busy::Exception(new Rack::Busy());
   }

private:
   int _calls = 0;
};

TEST_F(LocalCalls, ThatAreRefusedGiveNoHandle) {
   Ref<StubAdapter> refusing;
   CreateLocalMoAdapter(nullptr, Ref<RefusingServer>(new RefusingServer(_host.server)), nullptr, false,
                        refusing);
   Outcome refused, answered;
   EXPECT_THROW(MakeStub(refusing)->Run(refused.GetCompletion(), refused.item), Rack::Busy::Exception);
   EXPECT_EQ(refused.item, nullptr);
   MakeStub(refusing)->Run(answered.GetCompletion(), answered.item);
   EXPECT_EQ(Unbox<std::string>(answered.Get()), "own");
   EXPECT_NE(answered.item, nullptr);
}

}  // namespace
