/*
 * Checks what a stub hands to its adapter, above all the RequestContext that travels with each
 * call. Adapter records the latest call, and the tests read the record afterwards. The context is
 * put together from the stub's own and that of the calling thread, which InvokeContextOnStack
 * changes for the length of a scope. Because the thread's context outlives a test, StubTest clears
 * it before and after each one.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <set>
#include <string>

#include <unistd.h>

#include <lumarin/crypto.h>
#include <lumarin/exception.h>
#include <lumarin/thread.h>
#include <quillet/saml_token.h>

#include <tavor/Primitive.h>
#include <tavor/managedType.h>
#include <tavor/moRef.h>
#include <tavor/stub.h>
#include <tavor/version.h>

#include "support/scarceMemory.h"

// One flag per thread, so that allocations in other threads are not affected.
static thread_local bool hasNoMemory = false;

// Only reads the flag. It must not allocate, since it is asked while memory is being allocated.
static bool MustAllocationFail() {
   return hasNoMemory;
}

namespace Tavor {
namespace {

typedef std::map<std::string, std::string> Values;

// Needs a context that is not null and holds nothing but strings.
Values GetValues(RequestContext* context) {
   Values values;
   std::set<std::string> names;
   context->GetObjectKeys(names);
   for (const std::string& name : names) {
      Lumarin::Ref<Any> value;
      context->LookupObject(name, value);
      values[name] = Lumarin::NarrowToType<Primitive<std::string>>(value)->GetValue();
   }
   return values;
}

Lumarin::Ref<RequestContext> MakeContext(const Values& values) {
   Lumarin::Ref<RequestContext> context;
   CreateRequestContext(context);
   for (const auto& [name, value] : values)
      context->SetObject(name, new Primitive<std::string>(value));
   return context;
}

struct Token : Quillet::SamlToken {
   explicit Token(int confirmation) : confirmation(confirmation) {}
   std::string GetXml() const override { return ""; }
   int GetConfirmationType() const override { return confirmation; }
   int confirmation;
};

// With 0 the token is accepted by itself; with 1 it counts as Holder-of-Key and needs a signing
// key.
AuthnInfo MakeAuthnInfo(int confirmation) {
   AuthnInfo info;
   info.token = boost::shared_ptr<const Quillet::SamlToken>(new Token(confirmation));
   return info;
}

TEST(RequestContextTest, AValueIsRemovedBeforeItIsReplaced) {
   Lumarin::Ref<RequestContext> context = MakeContext({{"a", "old"}});
   const Lumarin::Ref<Any> value = new Primitive<std::string>("new");
   EXPECT_THROW(context->SetObject("a", value), Lumarin::AlreadyExistsException);
   // The refused call must leave the old value in place.
   EXPECT_EQ((Values{{"a", "old"}}), GetValues(context));
   // Setting null removes the value. The second call shows that removing a missing one is allowed.
   context->SetObject("a", nullptr);
   context->SetObject("a", nullptr);
   context->SetObject("a", value);
   Lumarin::Ref<Any> found;
   context->LookupObject("a", found);
   EXPECT_EQ(value, found);
   // "found" still holds the value from before, so the look-up has to reset it when the name is
   // unknown.
   context->LookupObject("b", found);
   EXPECT_EQ(nullptr, found);
}

TEST(RequestContextTest, MergeLaysItsOwnContentOverTheOthers) {
   Lumarin::Ref<RequestContext> own = MakeContext({{"b", "own"}, {"c", "own"}});
   Lumarin::Ref<RequestContext> other = MakeContext({{"a", "other"}, {"b", "other"}});
   other->SetUserAgent("agent");
   other->SetAuthnInfo(MakeAuthnInfo(0));

   Lumarin::Ref<RequestContext> merged;
   // Both have "b", and the context that Merge is called on wins. It has no user agent or token
   // yet, so those come from the other one.
   own->Merge(other, merged);
   EXPECT_EQ((Values{{"a", "other"}, {"b", "own"}, {"c", "own"}}), GetValues(merged));
   EXPECT_EQ("agent", merged->GetUserAgent());
   EXPECT_EQ(other->GetAuthnInfo().token, merged->GetAuthnInfo().token);

   own->SetUserAgent("own agent");
   own->SetAuthnInfo(MakeAuthnInfo(0));
   own->Merge(other, merged);
   EXPECT_EQ("own agent", merged->GetUserAgent());
   EXPECT_EQ(own->GetAuthnInfo().token, merged->GetAuthnInfo().token);
   // The result is a separate context: "b" still has its old value in the other one.
   EXPECT_EQ((Values{{"a", "other"}, {"b", "other"}}), GetValues(other));

   // Clear drops the named values only; the user agent stays.
   merged->Clear();
   EXPECT_EQ(Values(), GetValues(merged));
   EXPECT_EQ("own agent", merged->GetUserAgent());
}

TEST(RequestContextTest, AHolderOfKeyTokenNeedsItsKey) {
   struct Key : virtual Lumarin::Crypto::PrivateKey, Lumarin::ObjectImpl {};
   Lumarin::Ref<RequestContext> context = MakeContext({});
   AuthnInfo info = MakeAuthnInfo(1);
   try {
      context->SetAuthnInfo(info);
      ADD_FAILURE();
   } catch (const Lumarin::InvalidArgumentException& e) {
      EXPECT_EQ(
         "Invalid argument : Incomplete AuthnInfo: a Signing Key must be provided with Holder-of-Key tokens",
         e.GetMessage());
   }
   // The refused token must not have been stored.
   EXPECT_EQ(nullptr, context->GetAuthnInfo().token);
   info.signingKey = new Key;
   context->SetAuthnInfo(info);
   EXPECT_EQ(info.token, context->GetAuthnInfo().token);
}

// Keeps what each call brought along.
class Adapter : public virtual StubAdapter, public Lumarin::ObjectImpl {
public:
   void Invoke(MoRef* object, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext* context,
               Lumarin::Ref<Any>&) override {
      Record("Invoke", object, context);
   }
   void Invoke_Task(MoRef* object, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext* context,
                    Lumarin::Ref<Any>&) override {
      Record("Invoke_Task", object, context);
   }
   void StartInvoke(MoRef* object, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext* context,
                    const InvokeCompletion&, Lumarin::Ref<Lumarin::System::ScheduledItem>&) override {
      Record("StartInvoke", object, context);
   }
   void StartInvoke_Task(MoRef* object, ManagedMethod*, Lumarin::RefVector<Any>&, RequestContext* context,
                         const InvokeCompletion&, Lumarin::Ref<Lumarin::System::ScheduledItem>&) override {
      Record("StartInvoke_Task", object, context);
   }
   void Terminate(const Lumarin::Exception*) override {}
   void Close() override {}
   void GetBindingInfo(const std::type_info&, Lumarin::Ref<Lumarin::System::BindingInfo>&,
                       Lumarin::Ref<Lumarin::System::BindingInfo>&) override {}

   // Overwritten by each call, so a test has to look before it makes the next one.
   std::string form;
   // Counted references keep the object and the context alive after the call has returned.
   Lumarin::Ref<MoRef> object;
   Lumarin::Ref<RequestContext> context;

private:
   void Record(const std::string& calledForm, MoRef* calledObject, RequestContext* callContext) {
      form = calledForm;
      object = calledObject;
      context = callContext;
   }
};

struct TestStub : StubImpl {
   using StubImpl::StubImpl;
   // Gives the reference of the stub its type name, as in "qadel.ManagedObject:x-1".
   Type* _GetType() override { return GetMoType<ManagedObject>(); }
};

class StubTest : public testing::Test {
protected:
   void SetUp() override { ClearTlsRequestContext(); }
   void TearDown() override { ClearTlsRequestContext(); }

   // The adapter holds the returned context, so the pointer is good until the next call replaces
   // it.
   RequestContext* Call() {
      stub->_Invoke_Task(method, args, result);
      return adapter->context;
   }

   // Any method does: the adapter calls none.
   ManagedMethod* const method =
      GetVersionMap()->GetVersion("qadel.query.version.version1")->GetWsdlMethod("CreateFilter");
   // Has to stand before the stub, because members are initialized in the order of their
   // declaration and the stub takes the adapter.
   Lumarin::Ref<Adapter> adapter = new Adapter;
   Lumarin::Ref<Stub> stub = new TestStub("x-1", adapter, nullptr);
   Lumarin::RefVector<Any> args;
   Lumarin::Ref<Any> result;
};

TEST_F(StubTest, EachFormOfCallReachesTheAdapter) {
   Lumarin::Ref<Lumarin::System::ScheduledItem> item;
   stub->_Invoke(method, args, result);
   EXPECT_EQ("Invoke", adapter->form);
   stub->_Invoke_Task(method, args, result);
   EXPECT_EQ("Invoke_Task", adapter->form);
   stub->_StartInvoke(method, args, InvokeCompletion(), item);
   EXPECT_EQ("StartInvoke", adapter->form);
   stub->_StartInvoke_Task(method, args, InvokeCompletion(), item);
   EXPECT_EQ("StartInvoke_Task", adapter->form);
   EXPECT_EQ(stub->_GetRef(), adapter->object.Get());
   EXPECT_EQ("qadel.ManagedObject:x-1", adapter->object->ToString());
}

TEST_F(StubTest, CallsCarryTheStubsContextUnderTheThreads) {
   // Neither the stub nor the thread has a context, so none is sent.
   EXPECT_EQ(nullptr, Call());
   Lumarin::Ref<RequestContext> own = MakeContext({{"a", "stub"}, {"b", "stub"}});
   stub->_SetRequestContext(own);
   // While the thread has nothing to add, the stub's own context is passed on and not a copy.
   EXPECT_EQ(own, Call());
   {
      InvokeContextOnStack scope(nullptr, "b", "thread");
      // Both have "b" and the thread's value wins, while "a" still comes from the stub.
      EXPECT_EQ((Values{{"a", "stub"}, {"b", "thread"}}), GetValues(Call()));
   }
   EXPECT_EQ((Values{{"a", "stub"}, {"b", "stub"}}), GetValues(Call()));
   stub->_SetRequestContext(nullptr);
   // Unlike in the first call, a context does arrive, though an empty one: the thread keeps its
   // context after the scope has ended.
   EXPECT_EQ(Values(), GetValues(Call()));
}

TEST_F(StubTest, ScopesRestoreWhatTheyFound) {
   InvokeContextOnStack outer(nullptr, "a", "1");
   {
      InvokeContextOnStack inner(nullptr, "a", "2");
      EXPECT_EQ((Values{{"a", "2"}}), GetValues(Call()));
      inner.Reset("a", "3");
      EXPECT_EQ((Values{{"a", "3"}}), GetValues(Call()));
      // Moving to another name first restores the old one: "a" goes from 3 back to the outer 1,
      // and then "b" is set.
      inner.Reset("b", "4");
      EXPECT_EQ((Values{{"a", "1"}, {"b", "4"}}), GetValues(Call()));
      inner.Unset();
      EXPECT_EQ((Values{{"a", "1"}}), GetValues(Call()));
      // A scope can be used again after Unset.
      inner.Reset("c", "5");
      EXPECT_EQ((Values{{"a", "1"}, {"c", "5"}}), GetValues(Call()));
   }
   EXPECT_EQ((Values{{"a", "1"}}), GetValues(Call()));
}

TEST_F(StubTest, ScopesRestoreItWithoutMemoryToo) {
   InvokeContextOnStack outer(nullptr, "a", "1");
   {
      InvokeContextOnStack inner(nullptr, "a", "2");
      // From here on allocations fail, so the destructor of "inner" has to restore the value with
      // memory it already has.
      hasNoMemory = true;
   }
   // Has to come before the check, which allocates itself.
   hasNoMemory = false;
   EXPECT_EQ((Values{{"a", "1"}}), GetValues(Call()));
}

TEST(ThreadContextTest, ExitHandlersStillHaveIt) {
   // Captures nothing, as std::atexit takes a plain function pointer, and so it makes its own stub
   // and adapter.
   const auto callAtExit = [] {
      Lumarin::Ref<Adapter> adapter = new Adapter;
      Lumarin::Ref<Stub> stub = new TestStub("x-1", adapter, nullptr);
      ManagedMethod* method =
         GetVersionMap()->GetVersion("qadel.query.version.version1")->GetWsdlMethod("CreateFilter");
      Lumarin::RefVector<Any> args;
      Lumarin::Ref<Any> result;
      stub->_Invoke_Task(method, args, result);
      // Ends the process at once from within the handler. Success is 7 because 0 is what std::exit
      // would have given had the handler not run.
      _exit(GetValues(adapter->context) == Values{{"a", "1"}} ? 7 : 1);
   };
   const auto exitWithinScope = [&] {
      // std::exit does not unwind the stack, so this scope is still open when the handler runs.
      // Thread-local objects of the thread are destroyed before that, yet the handler has to find
      // "a".
      InvokeContextOnStack scope(nullptr, "a", "1");
      std::atexit(callAtExit);
      std::exit(0);
   };
   // Runs in a child process, so the exit does not end the other tests.
   EXPECT_EXIT(exitWithinScope(), testing::ExitedWithCode(7), "");
}

}  // namespace
}  // namespace Tavor
