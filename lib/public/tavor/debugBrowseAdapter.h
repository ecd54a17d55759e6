#pragma once

// The object browser: pages on which a person looks at served objects, and calls their methods through forms.
//
//    Lumarin::System::CreateServerSocket("127.0.0.1", 8081, socket);
//    CreateDebugBrowseAdapter(logger, server, socket, version, "/browse", browser);
//    browser->Init({devices}, LogIn, LogOut, LookUp);
//    browser->Start();
//
// It needs a port of its own, and the process-wide adapter server (`SetAdapterServer`). Properties are read
// and methods called in the name of the person's session, past the server's validators and filters; a
// property that is refused shows as "Unset". In hosts that impersonate (lumarin/impersonate.h), pages are
// made as the person's user, look-ups included; but the object of a posted form is looked up as the host.
// What is secret shows as "(not shown)". With "?qadel=1" in the address, pages use the names of the
// descriptions and show what the version hides.
//
// What a host should know:
//
// - Whoever may use the browser can call internal and hidden methods by address. Only the validators decide.
// - The text of a form's field is XML on purpose: to say R&D, type R&amp;D.
// - Name and password travel in the clear. Between machines, put a tunnel in between.
// - Sessions are found by a cookie, and cookies don't know ports. Whatever else answers under the same host
//   name gets the cookie, and with it the login. A person who looks at two hosts on one machine gets
//   "403: Forbidden" for the next form; the link on that page helps.
//
// Settings, read by `Init`:
//
//    tavor/mob/displayObjectName      true   references show the property "name" of their objects
//    tavor/mob/maxPostRequestSizeKB   1024   the largest form

#include <string>

#include <lumarin/http_server.h>
#include <lumarin/log.h>
#include <boost/function.hpp>

#include <tavor/server.h>
#include <tavor/version.h>

namespace TAVOR_PUBLIC Tavor {

// `Init` comes before `Start`, and `Stop` before the last reference goes. The callbacks run on several
// threads at once; the person's session is that of the current activation.
class DebugBrowseAdapter : public virtual Lumarin::Object {
public:
   // Is asked with name and password when the session has no root access. If they are right, it must give the
   // session its `SessionAuthData`: else the session has no user, and validators refuse its reads.
   typedef boost::function<bool(const std::string& user, const std::string& password)> Authenticate;
   typedef boost::function<void(Lumarin::Session*)> Logout;
   // False, or a `Lumarin::Exception`, for an unknown id.
   typedef boost::function<bool(const std::string& moId, Lumarin::Ref<ManagedObject>& out)> LookupObject;
   // Whether the session may use the browser without logging in.
   typedef boost::function<bool(Lumarin::Session*)> HasRootAccess;

   // The home page shows the `roots`. Throws `NotInitializedException` when there are none.
   virtual void Init(const Lumarin::RefList<MoRef>& roots, const Authenticate& authenticate,
                     const Logout& logout, const LookupObject& lookupObject,
                     const HasRootAccess& hasRootAccess) = 0;
   // Root access is the privilege "System.View" on the root entity (lumarin/authorize.h).
   virtual void Init(const Lumarin::RefList<MoRef>& roots, const Authenticate& authenticate,
                     const Logout& logout, const LookupObject& lookupObject) = 0;
   virtual void Start() = 0;
   virtual void Stop() = 0;
};

// Pages show objects as `version` knows them. `path` begins every link, and has no "/" at its end.
void CreateDebugBrowseAdapter(Lumarin::Service::Logger* logger, AdapterServer* adapterServer,
                              Lumarin::System::ServerSocket* socket, Version* version,
                              const std::string& path, Lumarin::Ref<DebugBrowseAdapter>& out);

// A made-up value of the type, as forms begin with: arrays have one item, and data objects their optional
// fields down to depth 3. `depth` is 0 for a value that stands alone. Null for arrays of arrays, and beyond
// depth 10.
void CreateSampleAny(Type* type, int depth, Lumarin::Ref<Any>& result);

}  // namespace Tavor
