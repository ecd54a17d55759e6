/*
 * Sends calls to managed objects through an adapter server and checks what the caller is told. A
 * prepared activation passes the validators, the object and the response filters, and _answers
 * receives the outcome. Call gives that outcome as text, either "done " with the result or the
 * fault's type and message. Tests that act between start and answer use Prepare, Invoke_Task and
 * Take one by one.
 */
#include <future>
#include <stdexcept>
#include <thread>

#include <gmock/gmock.h>
#include <lumarin/app.h>
#include <qadel/core/faults.h>
#include <tavor/propertyProvider.h>

#include "calls.h"
#include "support/capturedLog.h"
#include "tavor/server/directServer.h"

using Lumarin::Ref;
using Tavor::Activation;
using Tavor::Any;

namespace {

// Lets a test decide about a call with a function. To refuse, the function sets an error on the
// activation's response and returns false, which ends the call.
class Validator : public virtual Tavor::ActivationValidator, public Lumarin::ObjectImpl {
public:
   explicit Validator(const std::function<bool(Activation*)>& validate) : _validate(validate) {}
   bool Validate(Activation* activation) override { return _validate(activation); }

private:
   const std::function<bool(Activation*)> _validate;
};

class ResponseFilter : public virtual Tavor::ActivationResponseFilter, public Lumarin::ObjectImpl {
public:
   // in is the outcome so far, a result or a fault. Setting out replaces it; if out is left alone,
   // in goes on, along with changes made to the object itself.
   typedef std::function<void(Any*, Ref<Any>&)> Function;
   explicit ResponseFilter(const Function& filter) : _filter(filter) {}
   void Filter(Activation*, Any* in, Ref<Any>& out) override { _filter(in, out); }

private:
   const Function _filter;
};

// Notes which method's outcome passed.
class MethodNoter : public virtual Tavor::ActivationResponseFilter, public Lumarin::ObjectImpl {
public:
   // Keeps a reference, so the string must outlive every call that the filter may see.
   explicit MethodNoter(std::string& name) : _name(name) {}
   void Filter(Activation* activation, Any*, Ref<Any>&) override { _name = activation->_method->GetName(); }

private:
   std::string& _name;
};

// Appends a letter to texts, and to the messages of faults.
Ref<ResponseFilter> AppendLetter(const std::string& letter) {
   // letter is captured by value because the filter outlives this function. A text is replaced
   // through out, a fault changed in place. A null in matches neither cast and passes unchanged.
   return new ResponseFilter([letter](Any* in, Ref<Any>& out) {
      if (auto* text = dynamic_cast<Tavor::Primitive<std::string>*>(in))
         out = Tavor::Box(text->GetValue() + letter);
      else if (auto* fault = dynamic_cast<Tavor::MethodFault*>(in))
         fault->SetMsg(fault->GetMsg() + letter);
   });
}

template<class F>
Ref<F> WithMessage(const Ref<F>& fault, const std::string& message) {
   fault->SetMsg(message);
   return fault;
}

TEST_F(ServerTest, AnswersWithTheMethodsResult) {
   EXPECT_EQ(Call("echo", {Tavor::Box(std::string("hello"))}), "done hello");
   EXPECT_EQ(Call("run"), "done ");
   EXPECT_EQ(Tavor::GetCurrentActivation(), nullptr);
}

TEST_F(ServerTest, TellsWhichObjectIsMissing) {
   EXPECT_EQ(Call("run", {}, "shelf"), "qadel.fault.ManagedObjectNotFound: ");
   EXPECT_EQ(
      Lumarin::NarrowToType<Tavor::Fault::ManagedObjectNotFound>(_answers->lastFault)->GetObj()->GetId(),
      "shelf");
}

// A fault passes as it is, and the library's exceptions become faults that carry their message as
// reason or argument. The text of others is withheld: the caller gets "unknown internal error" and
// not "secret".
TEST_F(ServerTest, AnswersEachKindOfException) {
   struct {
      std::function<void()> run;
      const char* answer;
      const char* detail;  // reason or argument
   } const cases[] = {
      {[] { WithMessage(Ref<Depot::Flooded>(new Depot::Flooded()), "wet")->Throw(); }, "depot.Flooded: wet",
       ""},
      {[] { throw Lumarin::TypeMismatchException("no number"); }, "qadel.fault.InvalidType: ", "no number"},
      {[] { throw Lumarin::Exception("disk full"); }, "qadel.fault.SystemError: ", "disk full"},
      {[] { throw std::runtime_error("secret"); }, "qadel.fault.SystemError: ", "unknown internal error"},
      {[] { throw 7; }, "qadel.fault.SystemError: ", "unknown internal error"},
   };
   for (const auto& c : cases) {
      _desk->run = c.run;
      EXPECT_EQ(Call("run"), c.answer);
      std::string detail;
      if (auto* error = dynamic_cast<Tavor::Fault::SystemError*>(_answers->lastFault.Get()))
         detail = error->GetReason();
      else if (auto* wrongType = dynamic_cast<Tavor::Fault::InvalidType*>(_answers->lastFault.Get()))
         detail = wrongType->GetArgument().Get();
      EXPECT_EQ(detail, c.detail);
   }
}

// Transports free the arguments that no host has seen.
TEST_F(ServerTest, KnowsWhetherAFailedCallCameToItsObject) {
   // InvokeHere tells whether the object was reached, not whether it succeeded: the first call
   // fails inside wire and still gives true. In the others an argument is refused before that, so
   // false goes with a fault whose name begins with Inv.
   const Ref<Any> device = new Depot::Device(), parcel = new Depot::Parcel(), text = Tavor::Box("a");
   struct {
      const char* method;
      Lumarin::RefVector<Any> arguments;
      bool came;
   } const cases[] = {
      {"wire", {device, nullptr, nullptr}, true}, {"wire", {parcel, nullptr, nullptr}, false},
      {"wire", {device, parcel, nullptr}, false}, {"wire", {device, nullptr, text}, false},
      {"sign", {text, text, nullptr}, false},
   };
   _desk->wire = [](Depot::Device*, Depot::Device*) -> Ref<Any> { throw Lumarin::Exception("no wire"); };
   for (const auto& c : cases) {
      auto* server = Lumarin::NarrowToType<Tavor::DirectAdapterServer>(_server);
      EXPECT_EQ(server->InvokeHere(Prepare(c.method, c.arguments)), c.came);
      EXPECT_THAT(_answers->Take(),
                  testing::StartsWith(c.came ? "qadel.fault.SystemError" : "qadel.fault.Inv"));
   }
}

TEST_F(ServerTest, AnObjectMayTakeItsArgumentsAlongAndFail) {
   struct Taker : Desk {
      using Desk::Desk;
      void _Invoke(Tavor::ManagedMethod*, Lumarin::RefVector<Any>& args, Ref<Any>&) override {
         // This empties the server's own vector before the throw, so the server can't count on the
         // arguments after a failure. The call came to its object all the same, and InvokeHere
         // must say so.
         taken = std::move(args);
         throw Lumarin::Exception("no room");
      }
      Lumarin::RefVector<Any> taken;
   };
   const Ref<Taker> taker = new Taker("taker");
   _server->RegisterManagedObject(taker);
   auto* server = Lumarin::NarrowToType<Tavor::DirectAdapterServer>(_server);
   EXPECT_TRUE(server->InvokeHere(Prepare("echo", {Tavor::Box("a")}, "taker")));
   _server->UnregisterManagedObject(taker);
}

TEST_F(ServerTest, LogsWhichMethodFailedAndWhy) {
   const std::string unknown = "4 : Unknown exception while invoking TAVOR method run";
   const std::string failed = "4 : Method depot.Desk.run failed: ";
   // A standard exception gives two lines, the second with its text, while 7 has no text and gives
   // just the first. A fault thrown directly is logged as unknown too, with a hint in place of a
   // text.
   const struct {
      std::function<void()> run;
      std::vector<std::string> lines;
   } cases[] = {
      {[] { throw Lumarin::Exception("disk full"); }, {failed + "disk full"}},
      {[] { throw std::runtime_error("no port 7"); }, {unknown, failed + "no port 7"}},
      {[] { throw Depot::Flooded(); },
       {unknown, failed + "it threw the fault depot.Flooded itself, in place of calling its Throw()"}},
      {[] { throw 7; }, {unknown}},
   };
   for (const auto& c : cases) {
      CapturedLog log;
      _desk->run = c.run;
      Call("run");
      EXPECT_EQ(log.GetLines(), c.lines);
   }
}

TEST_F(ServerTest, MethodsSeeTheirActivation) {
   Activation* seen = nullptr;
   _desk->run = [&] { seen = Tavor::GetCurrentActivation(); };
   const Ref<Activation> activation = Prepare("run", {});
   _server->Invoke_Task(activation);
   // The answer is taken before the comparison because seen is not set until the method has run.
   _answers->Take();
   EXPECT_EQ(seen, activation);
}

TEST_F(ServerTest, FirstRefusalEndsTheCall) {
   bool wasRun = false, wasAsked = false;
   _desk->run = [&] { wasRun = true; };
   _server->AddActivationResponseFilter(AppendLetter("!"));
   _server->AddActivationValidator(new Validator([](Activation*) { return true; }));
   // The second validator refuses, so the third must not be asked and the method not run. The
   // refusal still goes through the response filter, hence the "!".
   _server->AddActivationValidator(new Validator([](Activation* activation) {
      activation->_response->SetError(new Tavor::Fault::SecurityError());
      return false;
   }));
   _server->AddActivationValidator(new Validator([&](Activation*) { return wasAsked = true; }));
   EXPECT_EQ(Call("run"), "qadel.fault.SecurityError: !");
   EXPECT_FALSE(wasRun || wasAsked);
}

TEST_F(ServerTest, FiltersSeeTheOutputOfTheOneBefore) {
   // The order of adding counts: x becomes xa and then xab. For the exception, "x" is the fault's
   // reason and not its message, so the letters start from an empty message.
   _server->AddActivationResponseFilter(AppendLetter("a"));
   _server->AddActivationResponseFilter(AppendLetter("b"));
   EXPECT_EQ(Call("echo", {Tavor::Box(std::string("x"))}), "done xab");
   _desk->run = [] { throw Lumarin::Exception("x"); };
   EXPECT_EQ(Call("run"), "qadel.fault.SystemError: ab");
}

// Whatever fails around the method, the caller is told.
TEST_F(ServerTest, AnswersWhenValidatorsFail) {
   bool wasRun = false;
   _desk->run = [&] { wasRun = true; };
   _server->AddActivationValidator(
      new Validator([](Activation*) -> bool { throw std::runtime_error("no database"); }));
   EXPECT_EQ(Call("run"), "qadel.fault.SystemError: ");
   EXPECT_FALSE(wasRun);
}

TEST_F(ServerTest, AnswersWhenFiltersFail) {
   _server->AddActivationResponseFilter(
      new ResponseFilter([](Any*, Ref<Any>&) { throw Lumarin::Exception("filter"); }));
   EXPECT_EQ(Call("run"), "qadel.fault.SystemError: ");
   // The fault about the missing object goes through the same filter, and the filter's own failure
   // takes its place.
   EXPECT_EQ(Call("run", {}, "shelf"), "qadel.fault.SystemError: ");
}

TEST_F(ServerTest, AnswersForAnObjectThatIsNotManaged) {
   // The session is registered with the application but is no managed object, so the answer is a
   // SystemError and not ManagedObjectNotFound.
   Lumarin::Service::GetApp()->RegisterObject("plain", _session);
   EXPECT_EQ(Call("run", {}, "plain"), "qadel.fault.SystemError: ");
   Lumarin::Service::GetApp()->UnregisterObject("plain");
}

TEST_F(ServerTest, FaultOfTheResponseIsTheAnswer) {
   _server->AddActivationResponseFilter(AppendLetter("!"));
   // The failure comes from the response, after the method has succeeded. Its fault becomes the
   // answer and passes the filter, which adds the "!".
   _answers->failure = [] { WithMessage(Ref<Depot::Flooded>(new Depot::Flooded()), "late")->Throw(); };
   EXPECT_EQ(Call("run"), "depot.Flooded: late!");
}

TEST_F(ServerTest, OperationMayAnswerLater) {
   _server->AddActivationResponseFilter(AppendLetter("!"));
   std::promise<Ref<Activation>> kept;
   _desk->run = [&] {
      Activation* activation = Tavor::GetCurrentActivation();
      // Tells the server not to answer when the method returns; whoever holds the activation does
      // so through its response.
      activation->_completedLater = true;
      kept.set_value(activation);
   };
   _server->Invoke_Task(Prepare("run", {}));
   const Ref<Activation> held = kept.get_future().get();
   while (held->GetRefCount() > 2)  // until only the test and the call's response hold it
      std::this_thread::yield();
   // The test gives up its server while the call is open. The answer must still arrive, filter
   // included, and then a new server is made in its place.
   _server = nullptr;
   held->_response->SetDone(Tavor::Box(std::string("now")));
   EXPECT_EQ(_answers->Take(), "done now!");
   Tavor::CreateDefaultAdapterServer(_server);
}

TEST_F(ServerTest, TheResponseAloneKeepsTheCall) {
   std::string filtered;
   _server->AddActivationResponseFilter(new MethodNoter(filtered));
   std::promise<Ref<Tavor::ActivationResponse>> kept;
   _desk->run = [&] {
      Tavor::GetCurrentActivation()->_completedLater = true;
      kept.set_value(Tavor::GetCurrentActivation()->_response);
   };
   _server->Invoke_Task(Prepare("run", {}));
   const Ref<Tavor::ActivationResponse> response = kept.get_future().get();
   while (response->GetRefCount() > 1)  // until the server has let go of the call
      std::this_thread::yield();
   // Two references: the fixture's and the one that the open call keeps through its response.
   // SetDone releases the latter, so one is left.
   EXPECT_EQ(_session->GetRefCount(), 2);
   response->SetDone(nullptr);
   EXPECT_EQ(_answers->Take(), "done ");
   EXPECT_EQ(filtered, "run");
   EXPECT_EQ(_session->GetRefCount(), 1) << "an answered response holds nothing";
}

TEST_F(ServerTest, ACallThatNobodyKeepsGetsAFaultAndIsReleased) {
   _server->AddActivationResponseFilter(AppendLetter("!"));
   _desk->run = [] { Tavor::GetCurrentActivation()->_completedLater = true; };
   EXPECT_EQ(Call("run"), "qadel.fault.SystemError: !");
   // Nobody kept the response, and the caller got a fault in place of silence. The loop ends once
   // the call has let go of both objects; if it held on to one, the test would hang.
   while (_answers->GetRefCount() > 1 || _session->GetRefCount() > 1)
      std::this_thread::yield();
}

TEST_F(ServerTest, TheFirstAnswerTakesTheCall) {
   for (int round = 0; round < 100; ++round) {
      std::promise<std::thread> rival;
      _desk->run = [&] {
         Activation* activation = Tavor::GetCurrentActivation();
         activation->_completedLater = true;
         // The thread owns a reference to the response and answers while the method throws, so
         // either outcome may win. After SetDone the call is answered in any case, hence
         // AddHeldBytes must return false.
         rival.set_value(std::thread([response = activation->_response] {
            response->WhenGone([] {});
            response->AddHeldBytes(1);
            response->SetDone(nullptr);
            EXPECT_FALSE(response->AddHeldBytes(1));
         }));
         throw Tavor::Fault::SecurityError::Exception(new Tavor::Fault::SecurityError());
      };
      const std::string answer = Call("run");
      rival.get_future().get().join();
      ASSERT_TRUE(answer == "done " || answer == "qadel.fault.SecurityError: ") << answer;
   }
}

TEST_F(ServerTest, FindsPropertyProviders) {
   Ref<Tavor::PropertyProvider> provider;
   const auto makeRef = [](Tavor::ManagedObjectType* type, const std::string& id) {
      return Ref<Tavor::MoRef>(new Tavor::MoRef(type, id));
   };
   _server->GetPropertyProvider(_desk->_GetRef(), provider);
   EXPECT_EQ(provider, _desk);

   // A stub can be registered like other managed objects but provides no properties:
   // GetPropertyProvider throws for it, while FindPropertyProvider gives null.
   Ref<Tavor::Stub> withoutProperties;
   Tavor::GetMoType<Depot::Desk>()->CreateStub("remote", nullptr, withoutProperties);
   _server->RegisterManagedObject(withoutProperties);
   EXPECT_THROW(_server->GetPropertyProvider(withoutProperties->_GetRef(), provider),
                Lumarin::TypeMismatchException);
   auto* direct = Lumarin::NarrowToType<Tavor::DirectAdapterServer>(_server);
   EXPECT_EQ(direct->FindPropertyProvider(withoutProperties->_GetRef()), nullptr);  // throws nothing
   _server->UnregisterManagedObject(withoutProperties);
   EXPECT_THROW(_server->GetPropertyProvider(makeRef(Tavor::GetMoType<Depot::Desk>(), "shelf"), provider),
                Lumarin::NotFoundException);
   try {
      // The id is that of the desk, but the type is another, which counts as not found. FAIL()
      // covers the case that nothing is thrown.
      _server->GetPropertyProvider(makeRef(Tavor::GetMoType<Depot::Job>(), "desk"), provider);
      FAIL();
   } catch (const Lumarin::NotFoundException& e) {
      EXPECT_EQ(e.GetMessage(), "Object not found");
   }
}

TEST_F(ServerTest, UnregisteredObjectsAreTold) {
   const Ref<Desk> desk(new Desk("second"));
   _server->RegisterManagedObject(desk);
   EXPECT_EQ(Call("run", {}, "second"), "done ");
   _server->UnregisterManagedObject(desk);
   EXPECT_TRUE(desk->wasUnregistered);
   EXPECT_EQ(Call("run", {}, "second"), "qadel.fault.ManagedObjectNotFound: ");
}

TEST_F(ServerTest, DoesNotRunPlainTaskMethods) {
   EXPECT_THROW(_server->Invoke(Prepare("sort", {})), Tavor::Fault::NotSupported::Exception);
}

TEST_F(ServerTest, OneServerIsInstalledAtATime) {
   Tavor::SetAdapterServer(nullptr);
   Tavor::SetAdapterServer(_server);
   EXPECT_EQ(Tavor::GetAdapterServer(), _server);
   // Installing over a server aborts, even if it is the same one; null has to be set in between.
   // The death test runs in a child process, so the server stays installed here. The bars are
   // escaped because the text is a regular expression.
   EXPECT_DEATH(Tavor::SetAdapterServer(_server), "prev == __null \\|\\| adapterServer == __null");
   Tavor::SetAdapterServer(nullptr);
   EXPECT_EQ(Tavor::GetAdapterServer(), nullptr);
}

}  // namespace
