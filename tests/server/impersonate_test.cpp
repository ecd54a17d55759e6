/*
 * Tests that an operation runs as its caller, and what happens when the change of user is refused
 * or can't be undone. A fake manager keeps the current identity in a flag of the thread, so an
 * operation can read there as whom it runs. The manager is installed for the whole process, and
 * the fixture takes it out again after each test.
 */
#include <lumarin/impersonate.h>
#include <qadel/core/faults.h>
#include <tavor/impersonate.h>

#include "calls.h"

using Lumarin::Ref;

namespace {

// Knows one user. Each thread runs as that user or as the process.
class Users : public virtual Lumarin::Impersonate::ImpersonateManager, public Lumarin::ObjectImpl {
public:
   bool IsImpersonatingSession(Lumarin::Session*) override { return isUser; }
   // The assignment within the condition sets the flag when the change is granted; a refusal
   // leaves the thread as it was.
   bool Impersonate(Lumarin::Session*) override { return !refuses && (isUser = true); }
   bool RevertToSelf(Lumarin::Session*) override {
      isUser = false;
      return !keepsUser;
   }

   bool refuses = false;
   bool keepsUser = false;
   static thread_local bool isUser;
};
thread_local bool Users::isUser = false;

class ImpersonateTest : public ServerTest {
protected:
   ImpersonateTest() { Lumarin::Impersonate::SetImpersonateManager(_users); }
   ~ImpersonateTest() override { Lumarin::Impersonate::SetImpersonateManager(nullptr); }

   const Ref<Users> _users{new Users()};
};

TEST_F(ImpersonateTest, CallsRunAsTheirUser) {
   std::string seen;
   _desk->run = [&] {
      const auto note = [&] { seen += Users::isUser ? "user " : "process "; };
      note();
      {
         // Lasts as long as the block. The notes before, within and after it give "user process
         // user ".
         Tavor::ForceRootOnStack root;
         note();
         EXPECT_TRUE(Tavor::GetCurrentActivation()->_rootForced);
      }
      note();
      EXPECT_FALSE(Tavor::GetCurrentActivation()->_rootForced);
   };
   EXPECT_EQ(Call("run"), "done ");
   EXPECT_EQ(seen, "user process user ");
}

TEST_F(ImpersonateTest, RefusedUsersRunNothing) {
   bool wasRun = false;
   _desk->run = [&] { wasRun = true; };
   _users->refuses = true;
   EXPECT_EQ(Call("run"), "qadel.fault.SecurityError: ");
   EXPECT_FALSE(wasRun);
}

TEST_F(ImpersonateTest, OperationEndsWhenItsUserIsRefusedMeanwhile) {
   bool wentOn = false;
   _desk->run = [&] {
      Tavor::ForceRootOnStack root;
      _users->refuses = true;
      // The user was accepted when the call began and is refused at this return to him. The call
      // must end here, so the next line must not be reached.
      root.UnforceRoot();
      wentOn = true;
   };
   EXPECT_EQ(Call("run"), "qadel.fault.SecurityError: ");
   EXPECT_FALSE(wentOn);
}

// The thread would serve the next caller as this one.
TEST_F(ImpersonateTest, ProcessEndsWhenAThreadCannotRevert) {
   _users->keepsUser = true;
   // The statement runs in a child process, so its end doesn't take the other tests along.
   EXPECT_DEATH(Tavor::ImpersonateOnStack(_session, false), "revert to self");
   // With true the process lives on, although the manager would still report a failed return.
   Tavor::ImpersonateOnStack(_session, true);
   EXPECT_FALSE(Users::isUser);
}

TEST(SessionPrivateIdTest, TellsWhoseAnIdIs) {
   const Ref<Lumarin::Session> session(new TestSession()), other(new TestSession());
   const std::string id = session->GetId();
   // The form of the id makes it private: "session[", a text and a closing bracket, also behind a
   // prefix. The empty text in "session[]7" belongs to neither session, so both are turned away,
   // while "session[" without its bracket is an ordinary id, open to both.
   const struct {
      std::string id;
      bool isPrivate, isAllowed, isAllowedForOther;
   } cases[] = {
      {Tavor::MakeSessionPrivateMoId(session), true, true, false},
      {"x-session[" + id + "]7", true, true, false},
      {"session[" + id, false, true, true},
      {"session[]7", true, false, false},
      {"desk", false, true, true},
   };
   for (const auto& c : cases) {
      bool isPrivate;
      EXPECT_EQ(Tavor::IsMoIdAllowedForSession(c.id, session, isPrivate), c.isAllowed) << c.id;
      EXPECT_EQ(isPrivate, c.isPrivate) << c.id;
      EXPECT_EQ(Tavor::IsMoIdAllowedForSession(c.id, other, isPrivate), c.isAllowedForOther) << c.id;
   }
}

}  // namespace
