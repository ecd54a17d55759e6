// Who may do what, and the language in which callers hear that they may not.

#include <lumarin/app.h>
#include <lumarin/string_util.h>
#include <qadel/core/faults.h>
#include <tavor/locale.h>
#include <tavor/privChecker.h>

#include "host.h"

using Lumarin::Ref;
using Lumarin::Session;
using Lumarin::Authorize::AuthEntity;
using Tavor::MoRef;

namespace {

// What a login leaves in its session.
class User : public virtual Lumarin::SessionAuthData, public Lumarin::ObjectImpl {
public:
   explicit User(const std::string& language) : language(language) {}

   std::string GetUser() override { return USER; }
   void SessionClosed() override {}
   void GetStats(Lumarin::PerfCounter::LwStatsBuilder&) override {}

   const std::string language;
};

// Rights are granted on entities. Here they are the same for all objects, so there is one: this.
class Rights : public virtual Lumarin::Authorize::AuthorizeManager,
               public virtual Lumarin::Authorize::AppModelProvider,
               public virtual AuthEntity,
               public virtual Tavor::AuthEntityResolver,
               public Lumarin::ObjectImpl {
public:
   // A session has a user after a login. In the database it has one at once: there the kernel says who calls.
   bool HasRootAccess(Session* session) override { return !session->GetUserBinding().empty(); }

   bool HasEntityPrivilege(Session* session, AuthEntity*, const std::string& privilege) override {
      return privilege == "System.Anonymous" || privilege == "System.Read" || HasRootAccess(session);
   }

   bool HasEntityPrivilegeList(Session* session, const CheckList& checks, int& failed) override {
      for (failed = 0; failed < static_cast<int>(checks.size()); failed++)
         if (!HasEntityPrivilege(session, checks[failed].first, checks[failed].second))
            return false;
      return true;
   }

   void GetRootEntity(Ref<AuthEntity>& out) override { out = this; }
   void GetDefaultEntity(Ref<AuthEntity>& out) override { out = this; }
   bool GetAuthEntity(MoRef*, Ref<AuthEntity>&) override { return false; }  // so the default one counts

   Tavor::ManagedObjectType* GetRealType(MoRef* reference) override {
      Ref<Tavor::ManagedObject> object;
      Lumarin::Service::LookupObject(reference->GetId(), object);
      return object->_GetRef()->GetMoType();
   }

   void CreateAccessFault(MoRef*, const std::string&, bool, Ref<Tavor::MethodFault>& out) override {
      out = new Tavor::Fault::SecurityError();
   }
};

// Gives each fault on its way out the text that the catalogues have for its type.
class Translator : public virtual Tavor::ActivationResponseFilter, public Lumarin::ObjectImpl {
public:
   void Filter(Tavor::Activation* call, Tavor::Any* answer, Ref<Tavor::Any>& out) override {
      if (dynamic_cast<Tavor::MethodFault*>(answer) == nullptr)
         return;
      Ref<Lumarin::SessionAuthData> login;
      call->_session->GetAuthData(login);
      Ref<Tavor::Locale> locale;
      Tavor::CreateLocale(locale);
      if (auto* user = dynamic_cast<User*>(login.Get()))
         locale->SetLocale(user->language);

      std::string format;
      if (!locale->FindMsg(answer->_GetType()->GetName(), format))
         return;
      out = answer->_Clone();
      auto* fault = Lumarin::NarrowToType<Tavor::MethodFault>(out);
      fault->SetMsg(locale->FormatMsg(fault, format));
   }
};

// Takes the same time wherever the two differ.
bool AreSameSecrets(const std::string& given, const std::string& right) {
   unsigned difference = given.size() != right.size();
   for (std::size_t i = 0; i < given.size(); i++)
      difference |= given[i] ^ right[i % right.size()];
   return difference == 0;
}

}  // namespace

const std::string& GetPassword() {
   static const std::string password = Lumarin::StringUtil::GenerateUuid().substr(24);  // its random end
   return password;
}

bool LogIn(const std::string& user, const std::string& password, const std::string& language) {
   if (user != USER || !AreSameSecrets(password, GetPassword()))
      return false;
   Tavor::GetCurrentActivation()->_session->SetAuthData(new User(language));
   return true;
}

void GuardServer(Tavor::AdapterServer* server) {
   Ref<Rights> rights(new Rights());
   Lumarin::Authorize::AuthorizeManager::SetInstance(rights, rights);
   server->AddActivationValidator(new Tavor::PrivilegeChecker(rights, true));

   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   settings->SetString("locale/InstallPath", STANDARD_MESSAGES);
   settings->SetString("locale/DefaultLocale", "en");
   Tavor::InitLocale("");
   Tavor::AddLocaleData(OWN_MESSAGES, false);
   server->AddActivationResponseFilter(new Translator());
}
