/*
 * Tests which rights are asked for before a call may run, and what a refused caller is told. A
 * fake rights manager notes every question in one string and refuses those that a test lists,
 * while a fake resolver turns references into entities by the beginning of their ids. Tests then
 * compare the questions, their order, or the fault that went to the response. The rights manager
 * is shared by all tests of the process, so the fixture clears it each time; the resolver is made
 * anew.
 */
#include <set>

#include <qadel/core/faults.h>
#include <tavor/privChecker.h>

#include "calls.h"

using Lumarin::Ref;
using Lumarin::Authorize::AuthEntity;
using Tavor::Any;
using Tavor::MoRef;

namespace {

// Its text is the id of the object it was made for, so the notes of Rights can be read as ids.
class Entity : public virtual AuthEntity, public Lumarin::ObjectImpl {
public:
   explicit Entity(const std::string& name) : _name(name) {}
   std::string ToString() const override { return _name; }

private:
   const std::string _name;
};

// Notes what it is asked, as "entity:privilege" with blanks between, and refuses what the test says.
class Rights : public virtual Lumarin::Authorize::AuthorizeManager,
               public virtual Lumarin::Authorize::AppModelProvider,
               public Lumarin::ObjectImpl {
public:
   bool HasEntityPrivilege(Lumarin::Session*, AuthEntity* entity, const std::string& privilegeId) override {
      // The entity is null when a single object without one is checked; ChecksSingleObjects
      // refuses it by the name "nothing".
      const std::string check = (entity == nullptr ? "nothing" : entity->ToString()) + ":" + privilegeId;
      asked += (asked.empty() ? "" : " ") + check;
      return refused.count(check) == 0;
   }
   bool HasEntityPrivilegeList(Lumarin::Session* session, const CheckList& checks,
                               int& failedIndex) override {
      bool isGranted = true;
      // Goes on after a refusal, so that `asked` holds the whole list, but keeps the place of the
      // first one. With a, b and desk in the list and b refused, failedIndex becomes 1. When all
      // is granted it stays untouched.
      for (std::size_t i = 0; i < checks.size(); i++) {
         if (!HasEntityPrivilege(session, checks[i].first, checks[i].second) && isGranted) {
            isGranted = false;
            failedIndex = static_cast<int>(i);
         }
      }
      return isGranted;
   }
   bool HasRootAccess(Lumarin::Session*) override { return hasRootAccess; }
   void GetRootEntity(Ref<AuthEntity>& out) override { out = new Entity("root"); }
   void GetDefaultEntity(Ref<AuthEntity>& out) override { out = new Entity("default"); }

   std::string asked;
   std::set<std::string> refused;
   bool hasRootAccess = false;
};

// Objects whose ids begin with "lost" don't exist, those with "plain" have no entity of their own.
class Resolver : public virtual Tavor::AuthEntityResolver, public Lumarin::ObjectImpl {
public:
   bool GetAuthEntity(MoRef* object, Ref<AuthEntity>& out) override {
      // Noted before the outcome is known, so lookups that fail show up too.
      resolved += object->GetId() + " ";
      if (object->GetId().compare(0, 4, "lost") == 0)
         throw Lumarin::NotFoundException(object->GetId());
      if (object->GetId().compare(0, 5, "plain") == 0)
         return false;
      out = new Entity(object->GetId());
      return true;
   }
   Tavor::ManagedObjectType* GetRealType(MoRef* object) override { return object->GetMoType(); }
   void CreateAccessFault(MoRef* object, const std::string& privilegeId, bool hasRootAccess,
                          Ref<Tavor::MethodFault>& out) override {
      out = new Tavor::Fault::SecurityError();
      // Puts all that the checker passed in into the message, so that a test can compare it as one
      // text.
      out->SetMsg(object->GetId() + " needs " + privilegeId + (hasRootAccess ? " (root)" : ""));
   }

   std::string resolved;
};

Rights* GetRights() {
   // Installed at the first use and held to the end of the process, so that each fixture clears
   // the same object that the checker asks.
   static const Ref<Rights> rights = [] {
      Ref<Rights> installed(new Rights());
      Lumarin::Authorize::AuthorizeManager::SetInstance(installed, installed);
      return installed;
   }();
   return rights;
}

Ref<MoRef> To(const std::string& id) {
   return new MoRef(Tavor::GetMoType<Depot::Desk>(), id);
}

Ref<Tavor::DataArray<MoRef>> ToAll(const std::vector<std::string>& ids) {
   Ref<Tavor::DataArray<MoRef>> all(new Tavor::DataArray<MoRef>());
   for (const std::string& id : ids)
      all->Append(To(id));
   return all;
}

Ref<Depot::Parcel> MakeParcel(const std::string& owner, const std::string& ownerOfPart) {
   Ref<Depot::Parcel> part(new Depot::Parcel());
   part->SetOwner(To(ownerOfPart));
   Ref<Depot::Parcel> parcel(new Depot::Parcel());
   parcel->SetOwner(To(owner));
   // Here so that a question about "watcher" would show up in `asked`; the expected texts have
   // none.
   parcel->SetWatchers(ToAll({"watcher"}));
   parcel->SetParts(new Tavor::DataArray<Depot::Parcel>());
   parcel->GetParts()->Append(part);
   return parcel;
}

class PrivilegeCheckerTest : public ServerTest {
protected:
   PrivilegeCheckerTest() {
      _rights->asked.clear();
      _rights->refused.clear();
      _rights->hasRootAccess = false;
   }

   // "" when the call may go on.
   std::string Check(const std::string& method, const Lumarin::RefVector<Any>& arguments,
                     const std::string& id, bool isEnabled = true) {
      const Ref<Tavor::PrivilegeChecker> checker(new Tavor::PrivilegeChecker(_resolver, isEnabled));
      // A refusal has already been sent to the response when Validate returns false, so Take finds
      // it at once. After true nothing was answered, and Take would wait in vain for its 20
      // seconds.
      return checker->Validate(Prepare(method, arguments, id)) ? "" : _answers->Take();
   }

   Rights* const _rights = GetRights();
   const Ref<Resolver> _resolver{new Resolver()};
};

TEST_F(PrivilegeCheckerTest, AsksForTargetAndArguments) {
   const Ref<Any> text = Tavor::Box(std::string("x"));
   // An object private to the calling session needs no right, so no question is expected for it.
   const std::string own = Tavor::MakeSessionPrivateMoId(_session);
   // "a" is asked for twice where it stands in two arguments with different privileges,
   // Desk.Receive and System.Read. Arguments that are lost or have no entity bring no question.
   // For `look` on "plain" the question about "a" replaces the one about the default entity, but
   // for `hand`, whose target needs Desk.Hand, the default entity is asked for as well.
   const struct {
      const char* method;
      Lumarin::RefVector<Any> arguments;
      std::string target;
      const char* asked;
   } cases[] = {
      {"run", {}, "desk", "desk:System.Read"},
      {"run", {}, "plain", "default:System.Read"},
      {"run", {}, own, ""},
      // The target comes last.
      {"hand", {To("a"), nullptr, nullptr}, "desk", "a:Desk.Receive desk:Desk.Hand"},
      {"hand",
       {To("a"), nullptr, ToAll({"b", "a"})},
       "desk",
       "a:Desk.Receive b:System.Read a:System.Read desk:Desk.Hand"},
      // Arrays of references within data objects are left to the method.
      {"hand",
       {To("a"), MakeParcel("b", "c"), nullptr},
       "desk",
       "a:Desk.Receive b:Parcel.Own c:Parcel.Own desk:Desk.Hand"},
      {"hand", {To("lost"), nullptr, ToAll({"plain"})}, "desk", "desk:Desk.Hand"},
      // Arguments stand for a target without rights of its own, but only those that were really asked for.
      {"look", {To("a")}, "plain", "a:System.Read"},
      {"look", {To("lost")}, "plain", "default:System.Read"},
      {"look", {To("plain-2")}, "plain", "default:System.Read"},
      {"hand", {To("a"), nullptr, nullptr}, "plain", "a:Desk.Receive default:Desk.Hand"},
      // An older client knows nothing of the newer, required reference.
      {"move", {text, nullptr}, "desk", "desk:System.Read"},
   };
   for (const auto& c : cases) {
      _rights->asked.clear();
      EXPECT_EQ(Check(c.method, c.arguments, c.target), "");
      EXPECT_EQ(_rights->asked, c.asked) << c.method << " on " << c.target;
   }
}

TEST_F(PrivilegeCheckerTest, FollowsLinksOnceWhereverTheyLead) {
   // No linkable property holds these ports: they stand only in links, which lead round in a circle.
   Ref<Depot::Port> port(new Depot::Port()), peer(new Depot::Port());
   port->SetPeer(peer);
   peer->SetPeer(port);
   peer->SetWall(To("a"));
   Ref<Depot::Device> device(new Depot::Device()), spare(new Depot::Device());
   device->SetUplink(port);
   // Reaches `peer` a second time, after the way from `uplink` over `port`. Its wall must still be
   // asked for once.
   spare->SetTrunks(Tavor::NewDataArray(peer.Get(), port.Get()));
   EXPECT_EQ(Check("wire", {device, spare, nullptr}, "desk"), "");
   EXPECT_EQ(_rights->asked, "a:Wall.Drill desk:System.Read");
   // Opens the circle, as two ports that hold each other by counted references would not be freed.
   peer->SetPeer(nullptr);
}

TEST_F(PrivilegeCheckerTest, RefusalNamesTheObjectAndThePrivilege) {
   // The missing object is not asked for, so places in the list of checks and of references differ.
   const Lumarin::RefVector<Any> arguments = {To("lost"), nullptr, ToAll({"a", "b"})};
   // "b" is the second check but the third reference among the arguments, after "lost" and "a". A
   // mix-up of the two lists would name another object.
   _rights->refused = {"b:System.Read"};
   EXPECT_EQ(Check("hand", arguments, "desk"), "qadel.fault.SecurityError: b needs System.Read");
   _rights->refused = {"desk:Desk.Hand"};
   _rights->hasRootAccess = true;
   EXPECT_EQ(Check("hand", arguments, "desk"), "qadel.fault.SecurityError: desk needs Desk.Hand (root)");
}

TEST_F(PrivilegeCheckerTest, OnlyRootLearnsThatAnObjectIsMissing) {
   // The fault looks like any refused right, and it names System.View although `run` asks for
   // System.Read on objects that exist.
   EXPECT_EQ(Check("run", {}, "lost"), "qadel.fault.SecurityError: lost needs System.View");
   _rights->hasRootAccess = true;
   EXPECT_EQ(Check("run", {}, "lost"), "qadel.fault.ManagedObjectNotFound: ");
}

TEST_F(PrivilegeCheckerTest, OtherSessionsObjectsSeemMissing) {
   const Ref<Lumarin::Session> other(new TestSession());
   EXPECT_EQ(Check("run", {}, Tavor::MakeSessionPrivateMoId(other)), "qadel.fault.ManagedObjectNotFound: ");
   // The id alone settles it, before the resolver or the rights are asked.
   EXPECT_EQ(_resolver->resolved, "");
}

TEST_F(PrivilegeCheckerTest, ResolvesEachArgumentOnce) {
   // The target is resolved first, although the question about it comes last. The three mentions
   // of "a" lead to one lookup.
   Check("hand", {To("a"), nullptr, ToAll({"a", "a", "b"})}, "desk");
   EXPECT_EQ(_resolver->resolved, "desk a b ");
}

TEST_F(PrivilegeCheckerTest, AcceptsAllWhenNotEnabled) {
   // Even a target that doesn't exist passes, since nothing is looked up.
   EXPECT_EQ(Check("run", {}, "lost", false), "");
   EXPECT_EQ(_resolver->resolved, "");
}

TEST_F(PrivilegeCheckerTest, ChecksSingleObjects) {
   const Ref<Tavor::AccessChecker> checker(new Tavor::PrivilegeChecker(_resolver, true));
   _rights->refused = {"a:Desk.Use", "nothing:Desk.Use"};
   EXPECT_TRUE(checker->CheckEntityPrivilege(To("b"), _session, "Desk.Use"));
   EXPECT_FALSE(checker->CheckEntityPrivilege(To("a"), _session, "Desk.Use"));
   // No default entity steps in here, unlike in Validate: the manager is asked about null, which
   // the test refuses as "nothing".
   EXPECT_FALSE(checker->CheckEntityPrivilege(To("plain"), _session, "Desk.Use"));
   // The resolver's exception goes through to the caller here, where Validate makes a fault of it.
   EXPECT_THROW(checker->CheckEntityPrivilege(To("lost"), _session, "Desk.Use"), Lumarin::NotFoundException);
}

}  // namespace
