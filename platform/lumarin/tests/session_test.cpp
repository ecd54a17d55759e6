#include <lumarin/session.h>

#include <future>
#include <set>

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <lumarin/app.h>

namespace Lumarin {
namespace {

class TestSession : public SessionMixin, public ObjectImpl {};

// Notes its name when it hears that its session is closed.
template<class Kind>
class Listener : public Kind, public ObjectImpl {
public:
   Listener(const std::string& name, std::vector<std::string>& told, bool fails = false)
      : _name(name), _told(told), _fails(fails) {}
   void SessionClosed() override {
      _told.push_back(_name);
      if (_fails)
         throw 42;
   }
   void GetStats(PerfCounter::LwStatsBuilder& builder) override { builder.Add(_name, 1); }

protected:
   const std::string _name;

private:
   std::vector<std::string>& _told;
   const bool _fails;
};

class Login : public Listener<SessionAuthData> {
public:
   using Listener::Listener;
   std::string GetUser() override { return _name; }
};

TEST(SessionTest, TellsAllThatItKeepsOfItsEndOnce) {
   std::vector<std::string> told;
   Ref<Session> session(new TestSession);
   Ref<SessionObject> first(new Listener<SessionObject>("first", told, true));
   Ref<SessionObject> second(new Listener<SessionObject>("second", told));
   session->SetAuthData(Ref<Login>(new Login("eve", told)));
   session->SetObject("a", first);
   session->SetObject("b", second);
   EXPECT_THROW(session->SetObject("a", second), AlreadyExistsException);
   EXPECT_EQ("eve", session->GetUserBinding());
   GetSessionManager()->AddSession(session);

   session->CloseSession();
   session->CloseSession();

   EXPECT_THAT(told, testing::ElementsAre("first", "second", "eve"));
   EXPECT_THROW(session->SetObject("c", second), InvalidStateException);
   Ref<Object> kept;
   session->LookupObject("a", kept);
   EXPECT_TRUE(kept == first);
   session->LookupObject("c", kept);
   EXPECT_TRUE(kept == nullptr);
   EXPECT_FALSE(GetSessionManager()->RemoveSession(session->GetId()));
}

// One that holds its session would keep it for ever.
TEST(SessionTest, LetsGoOfWhatIsRemovedAtItsEnd) {
   class Leaving : public SessionObject, public ObjectImpl {
   public:
      explicit Leaving(Session* session) : _session(session) {}
      void SessionClosed() override { _session->RemoveObject("a"); }
      void GetStats(PerfCounter::LwStatsBuilder&) override {}

   private:
      const Ref<Session> _session;
   };
   class Counted : public TestSession {
   public:
      explicit Counted(bool& isGone) : _isGone(isGone) {}
      ~Counted() override { _isGone = true; }

   private:
      bool& _isGone;
   };
   bool isGone = false;
   Ref<Session> session(new Counted(isGone));
   session->SetObject("a", Ref<Leaving>(new Leaving(session)));
   session->CloseSession();
   session = nullptr;
   EXPECT_TRUE(isGone);
}

TEST(SessionTest, IdsAreUniqueAndTellNoSecret) {
   std::set<std::string> texts;
   for (int i = 0; i < 100; ++i) {
      Ref<Session> session(new TestSession);
      EXPECT_THAT(session->GetId(), testing::MatchesRegex("[-0-9a-f]{36}"));
      EXPECT_THAT(session->GetSessionNonce(), testing::MatchesRegex("[0-9a-f]{32}"));
      EXPECT_EQ(session->GetSessionNonce(), session->GetSessionNonce());
      texts.insert(session->GetId());
      texts.insert(session->GetSessionNonce());
   }
   EXPECT_EQ(200u, texts.size());
}

TEST(SessionTest, KnowsBothEndsOfEachKindOfConnection) {
   using namespace System;
   Ref<Session> session(new TestSession);
   Ref<BindingInfo> first(new TCPBindingInfo("10.0.0.1", 1)), second;
   session->GetBindingInfo(typeid(TCPBindingInfo), first, second);
   EXPECT_TRUE(first == nullptr);

   Ref<BindingInfo> pipe(new NamedPipeBindingInfo("/run/pipe")), own(new TCPBindingInfo("10.0.0.2", 443));
   session->AddBindingInfo(pipe, pipe);
   session->AddBindingInfo(own, own);
   session->AddBindingInfo(Ref<BindingInfo>(new TCPBindingInfo("10.0.0.3", 5000)), own);
   session->GetBindingInfo(typeid(TCPBindingInfo), first, second);
   EXPECT_EQ("10.0.0.3:5000", first->ToString());
   EXPECT_EQ("10.0.0.2:443", second->ToString());
   session->GetBindingInfo(typeid(NamedPipeBindingInfo), first, second);
   EXPECT_EQ("/run/pipe", first->ToString());
}

// Whoever removes a session may hold the very lock that the session's objects take at its end.
TEST(SessionTest, TheManagerClosesSessionsOnAnotherThread) {
   class Waiting : public SessionObject, public ObjectImpl {
   public:
      void SessionClosed() override {
         std::lock_guard<std::mutex> lock(mutex);
         closed.set_value();
      }
      void GetStats(PerfCounter::LwStatsBuilder&) override {}

      std::mutex mutex;
      std::promise<void> closed;
   };
   Ref<Session> session(new TestSession), found;
   Ref<Waiting> object(new Waiting);
   session->SetObject("a", object);
   SessionManager* manager = Service::GetApp()->GetSessionManager();
   manager->AddSession(session);
   EXPECT_TRUE(GetSessionManager()->GetSession(session->GetId(), found));
   EXPECT_TRUE(found == session);
   {
      std::lock_guard<std::mutex> lock(object->mutex);
      EXPECT_TRUE(manager->RemoveSession(session->GetId()));
      EXPECT_FALSE(manager->RemoveSession(session->GetId()));
   }
   EXPECT_EQ(std::future_status::ready, object->closed.get_future().wait_for(std::chrono::seconds(10)));
   EXPECT_FALSE(manager->GetSession(session->GetId(), found));
   EXPECT_TRUE(found == session) << "untouched when there is none";
}

}  // namespace
}  // namespace Lumarin
