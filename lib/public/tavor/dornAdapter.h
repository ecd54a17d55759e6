#pragma once

// Calls between the programs of one machine, through Dorn, the platform's database. They need no port and no
// login: the server learns from the kernel who calls.
//
// The host keeps a tree in its memory, serves a path in it, and shares it through a socket:
//
//    Lumarin::Dorn::CreateDornSvc("inventory", "", svc);
//    CreateDornServerAdapter(logger, server, svc, "/inventory/", adapter);
//    adapter->Start();
//    Lumarin::Dorn::ShareDornTree("inventory", "/run/inventory.socket", sharing);  // keep `sharing`
//
// A client connects, and uses the stubs that it has:
//
//    Lumarin::Dorn::ConnectDornSvc("/run/inventory.socket", svc);
//    CreateDornStubAdapter(logger, svc, "/inventory/", adapter);
//    devices = new Inventory::DeviceListStub("devices", adapter, nullptr);
//    devices->GetAll(all);
//    adapter->Close();
//
// At first only the host's own user may open the socket; `chmod` lets others in. Each connection has a
// session, whose user is the one that the kernel names. A host with a `PrivilegeChecker` (privChecker.h)
// gives that user rights in its `AuthorizeManager`, like one who has logged in:
//
//    bool HasEntityPrivilege(Session* session, AuthEntity*, const std::string& privilegeId) override {
//       return privilegeId == "System.Read" || session->GetUserBinding() == "operator";
//    }
//
// A call is an entry below the path: only its caller and the serving process can read it. Request contexts
// don't travel, and there are no versions: both sides see all that their types have. So a program names
// the properties that it follows: if it asks for all, it fails once a newer host has one more. A value whose
// links lead in a circle can't be sent.
//
// Large answers are for SOAP, also on one machine: thousands of objects arrive several times as fast there.
// Here an answer that takes more than 64 MB ends with a `SystemError`.
//
// Objects that are linkable or linked to may stand in several places of an argument or a result, and are one
// object for the receiver again. So are two that are equal, with equal keys. But each argument has objects of
// its own, and so has what an `any` holds, such as a property in a collector's answer. There, equal ones stay
// two, and links lead where they lead over SOAP if each object in the `any` has a key of its own.
//
// What property collectors make for the answers under way has a ceiling of 1 GB together, on 32 bits 512 MB.
// Beyond it a call of theirs ends with `RequestCanceled`, unless it takes more than half of all. The results
// of other methods don't count there. For them only the database's own limit holds, which is each user's
// (`ShareDornTree`): a call whose result finds no room ends with a `SystemError`.

#include <string>

#include <lumarin/dorn_svc.h>
#include <lumarin/log.h>

#include <tavor/server.h>
#include <tavor/stub.h>

namespace TAVOR_PUBLIC Tavor {

// Hands the calls that appear below one path to an adapter server. It lives in the process that holds the
// tree.
class DornServerAdapter : public virtual Lumarin::Object {
public:
   // Once; from then on the adapter lives until it is stopped. Throws `InvalidArgumentException` when the
   // tree is another process's, or when the path leaves no room for the nodes of a call.
   virtual void Start() = 0;

   // From any thread, also from a served method. Calls that have no answer yet get `HostNotReachable`, as do
   // all later ones; methods that are running go on unheard. The sessions end.
   virtual void Stop() = 0;
};

// For both factories `path` is an absolute path in the tree that ends in "/". Any other, and one of 254 or
// more characters, throws `InvalidArgumentException`.
void CreateDornServerAdapter(Lumarin::Service::Logger* logger, AdapterServer* server,
                             Lumarin::Dorn::DornSvc* svc, const std::string& path,
                             Lumarin::Ref<DornServerAdapter>& out);

// A transport for stubs, which any number of threads may share. It has only the `_Task` forms, which are the
// ones that stubs use.
//
// A call ends with `HostNotReachable` when nobody serves the path, when the server or the connection goes
// away, and, if it is a blocking one, after 30 minutes. The next call tries anew. In the host's own process
// an asynchronous call to a path that nobody serves throws `HostNotReachable` at once. While calls wait, the
// adapter writes "cmd/keepalive" every 30 seconds (setting "tavor/dornStubAdapter/keepAliveMS").
//
// The adapter lives until `Close` or `Terminate`. They end outstanding asynchronous calls with
// `RequestCanceled`; blocking ones run to their end, and later ones get `HostNotReachable`.
void CreateDornStubAdapter(Lumarin::Service::Logger* logger, Lumarin::Dorn::DornSvc* svc,
                           const std::string& path, Lumarin::Ref<StubAdapter>& out);

}  // namespace Tavor
