// A collector tells no client what the client's own calls would not.

#include <tavor/privChecker.h>

#include "fixture.h"
#include "support/users.h"

using namespace Test;
using Lumarin::Authorize::AuthEntity;
using Tavor::Fault::ManagedObjectNotFound;
using testing::StartsWith;

namespace {

// Every object is an entity of its own. All is allowed but what the test forbids a session.
class Rights : public virtual Lumarin::Authorize::AuthorizeManager,
               public virtual Lumarin::Authorize::AppModelProvider,
               public virtual Tavor::AuthEntityResolver,
               public Lumarin::ObjectImpl {
public:
   // Adds one ban, which holds from the next check on, also for filters and retrievals that exist
   // already. A ban cannot be lifted.
   void Forbid(const CollectorClient& client, const std::string& id, const std::string& privilege) {
      const std::lock_guard<std::mutex> lock(_lock);
      _forbidden.insert({client.session->GetId(), id, privilege});
   }

   // Looks for the exact triple of session, object and privilege and allows what it does not find.
   // The cast must be dynamic, since Entity derives virtually from AuthEntity; an entity of
   // another class would throw std::bad_cast.
   bool HasEntityPrivilege(Lumarin::Session* session, AuthEntity* entity,
                           const std::string& privilege) override {
      const std::lock_guard<std::mutex> lock(_lock);
      return _forbidden.count({session->GetId(), dynamic_cast<Entity&>(*entity).id, privilege}) == 0;
   }
   // Leaves in failed the index of the first refused check, or the size of the list when none is
   // refused. _lock must not be held here, because HasEntityPrivilege takes it for each check and
   // std::mutex is not recursive.
   bool HasEntityPrivilegeList(Lumarin::Session* session, const CheckList& checks, int& failed) override {
      for (failed = 0; failed < static_cast<int>(checks.size()); failed++)
         if (!HasEntityPrivilege(session, checks[failed].first, checks[failed].second))
            return false;
      return true;
   }
   bool HasRootAccess(Lumarin::Session*) override { return false; }
   void GetRootEntity(Ref<AuthEntity>& out) override { out = new Entity(""); }
   void GetDefaultEntity(Ref<AuthEntity>& out) override { GetRootEntity(out); }

   // The entity takes the id of the object, so a ban is found by object id, although each call
   // makes a new entity.
   bool GetAuthEntity(MoRef* object, Ref<AuthEntity>& out) override {
      out = new Entity(object->GetId());
      return true;
   }
   Tavor::ManagedObjectType* GetRealType(MoRef* object) override { return object->GetMoType(); }
   void CreateAccessFault(MoRef*, const std::string&, bool, Ref<Tavor::MethodFault>& out) override {
      out = new Tavor::Fault::SecurityError();
   }

private:
   struct Entity : virtual AuthEntity, Lumarin::ObjectImpl {
      explicit Entity(const std::string& id) : id(id) {}
      const std::string id;
   };

   std::mutex _lock;
   // Each entry is session id, object id and privilege, in this order; Forbid and
   // HasEntityPrivilege must build it alike.
   std::set<std::vector<std::string>> _forbidden;
};

class RightsTest : public CollectorTest {
protected:
   // One Rights object fills both roles of SetInstance and also backs the validator. The instance
   // is static, so the destructor takes it back before _rights is released.
   RightsTest() {
      Lumarin::Authorize::AuthorizeManager::SetInstance(_rights, _rights);
      _server->AddActivationValidator(new Tavor::PrivilegeChecker(_rights, true));
      _network.Add("rack")->Set("members", _network.ToList({"d1", "d2"}));
   }
   ~RightsTest() override { Lumarin::Authorize::AuthorizeManager::SetInstance(nullptr, nullptr); }

   const Ref<Rights> _rights{new Rights()};
};

TEST_F(RightsTest, WhatAClientMayNotReadIsMissing) {
   CollectorClient other(_server);
   _rights->Forbid(*_client, "d2", "System.Read");
   EXPECT_EQ(Told(other.Retrieve(Names({"d2"}))), "d2 name=b");
   EXPECT_EQ(Told(_client->Retrieve(Names({"d2"}))), "d2 name!SecurityError");
   EXPECT_EQ(Told(_client->FirstPage(Names({"d1", "d2", "d3"}), 1)), "d1 name=a; token 0");
   // Rights are checked when a page is made: d3 is forbidden after the first page was given out
   // and still comes without its name.
   _rights->Forbid(*_client, "d3", "System.Read");
   EXPECT_EQ(Told(_client->NextPage("0")), "d2 name!SecurityError; token 1");
   EXPECT_EQ(Told(_client->NextPage("1")), "d3 name!SecurityError");

   _client->CreateFilter(NamesIn("rack"));
   EXPECT_THAT(Told(_client->Check("")), testing::AnyOf("1: enter d1 name=a, enter d2 name!SecurityError",
                                                        "1: enter d2 name!SecurityError, enter d1 name=a"));
   const ReplyRef wait = _client->Wait("1");
   _rights->Forbid(*_client, "d1", "System.Read");
   // The wait is told that d1 has changed, but the new name does not get out.
   Rename("d1", "secret");
   EXPECT_EQ(Told(wait), "2: modify d1 name!SecurityError");
}

TEST_F(RightsTest, WhatIsMissingTakesRoomToo) {
   const std::vector<std::string> ids = AddPorts(2000);
   const ReplyRef whole = _client->Retrieve(Names(ids));
   for (const std::string& id : ids)
      _rights->Forbid(*_client, id, "System.Read");
   const ReplyRef faults = _client->Retrieve(Names(ids));
   EXPECT_THAT(Told(faults), StartsWith("port0 name!SecurityError"));
   // The reply with 2000 faults must count at least as many held bytes as the one with 2000 names.
   EXPECT_GE(faults->GetHeldBytes(), whole->GetHeldBytes());
}

TEST_F(RightsTest, NoWayLeadsThroughWhatAClientMayNotRead) {
   _rights->Forbid(*_client, "rack", "System.Read");
   EXPECT_EQ(Told(_client->Retrieve(NamesIn("rack"))), "");
   _client->CreateFilter(NamesIn("rack"));
   EXPECT_EQ(Told(_client->Check("")), "nothing");
   // The filter could not look into rack, so a change to its members brings no news.
   _network.Find("rack")->Set("members", _network.ToList({"d1", "d2", "d3"}));
   EXPECT_EQ(Told(_client->Check("")), "nothing");

   // Without System.Read, a property or a path is missing from the answer; without System.View on
   // the root, the whole call is refused.
   _rights->Forbid(*_client, "d1", "System.View");
   EXPECT_EQ(Told(_client->CreateFilter(Names({"d1"}))), "SecurityError");
   EXPECT_EQ(Told(_client->Retrieve(Names({"d1"}))), "SecurityError");
   EXPECT_EQ(Told(_client->FirstPage(Names({"d1"}), 1)), "SecurityError");
}

TEST_F(RightsTest, NoSessionReachesWhatBelongsToAnother) {
   const Ref<MoRef> filter = Watch({"d1"});
   ASSERT_THAT(Told(_client->FirstPage(Names({"d1", "d2"}), 1)), testing::EndsWith("token 0"));
   ASSERT_THAT(Told(_client->Check("")), StartsWith("1: "));
   const ReplyRef wait = _client->Wait("1");
   const Ref<MoRef> further =
      _client->Call(_client->collector, "createPropertyCollector")->GetResult<MoRef>();

   CollectorClient other(_server);
   EXPECT_EQ(Told(other.Call(other.collector, "filter")), "");
   EXPECT_EQ(Told(other.NextPage("0")), "InvalidArgument token");
   EXPECT_EQ(Told(other.CancelPages("0")), "InvalidArgument token");
   EXPECT_EQ(Told(other.Check("1")), "InvalidCollectorVersion");
   other.CancelWait();
   // To the other session, the owner's filter and further collector look as if they did not exist,
   // rather than forbidden.
   for (const auto& [object, name] : {std::pair(filter, "spec"),
                                      {filter, "destroy"},
                                      {further, "filter"},
                                      {further, "cancelWaitForUpdates"},
                                      {further, "destroy"}})
      EXPECT_TRUE(other.Call(object, name)->IsFault<ManagedObjectNotFound>()) << name;
   // Reads a property through the collector instead of calling the object, so the refusal comes
   // inside the answer, as a missing property.
   const auto spy = [](MoRef* object, const char* property) {
      return Spec({Report(object->GetMoType()->GetName(), {property})}, {From(object)});
   };
   EXPECT_EQ(Told(other.Retrieve(spy(filter, "spec"))), filter->GetId() + " spec!ManagedObjectNotFound");
   EXPECT_EQ(Told(other.Retrieve(spy(other.collector, "filter"))), "propertyCollector");
   other.CreateFilter(spy(further, "filter"));
   EXPECT_EQ(Told(other.Check("")), "1: enter " + further->GetId() + " filter!ManagedObjectNotFound");

   Rename("d1", "x");
   // The owner's wait and token outlast the other session's CancelWait, CancelPages and destroy.
   EXPECT_EQ(Told(wait), "2: modify d1 name=x");
   EXPECT_EQ(Told(_client->NextPage("0")), "d2 name=b");
}

TEST_F(RightsTest, GettersRunAsTheClient) {
   Users users;
   std::atomic<int> reads{0};
   _network.onRead = [&](NetworkObject*) {
      reads++;
      EXPECT_EQ(Users::GetCurrent(), _client->session.Get());
      EXPECT_EQ(Tavor::GetCurrentActivation()->_session, _client->session);
   };
   Watch({"d1", "d2", "d3"});
   EXPECT_EQ(Told(_client->WaitEx("", {}, 1)), "0_1: enter d1 name=a");
   // A wrong version ends the sequence, which has read d1 alone. d2 and d3 are read afterwards and
   // d1 is not read again, hence 3 reads.
   EXPECT_EQ(Told(_client->Check("0_9")), "InvalidCollectorVersion");
   const ReplyRef wait = _client->Wait("1");
   _client->AwaitRest();
   EXPECT_EQ(reads, 3) << "the next scan reads what the sequence left";

   users.Refuse(_client->session);
   Rename("d1", "x");
   EXPECT_EQ(Told(wait), "SecurityError");
   users.Refuse(nullptr);
   // A refused user fails the wait but costs no version and no change: 1 is still accepted and
   // brings the new name.
   EXPECT_EQ(Told(_client->Check("1")), "2: modify d1 name=x");
}

}  // namespace
