#pragma once

// Calls managed objects of another host, by SOAP over HTTP.
//
//    Lumarin::Ref<StubAdapter> adapter;
//    CreateSoapStubAdapter("127.0.0.1", 8080, "/soap", FindVersionByQadelName("inventory.version.version1"),
//                          adapter);
//    Lumarin::Ref<Inventory::Device> device = new Inventory::DeviceStub("device-7", adapter, nullptr);
//    std::cout << device->GetFirmware();
//    adapter->Close();
//
// One adapter is one session at the server. Any number of threads and stubs may share it; their calls run
// side by side. After a restart of the server, or half an hour without a call, the adapter goes on in a new
// session, where nobody has logged in: what needs a login is refused until the program logs in again.
//
// A call is sent once and ends once:
//
// - with its result, or with the server's fault as the fault's own exception class. A fault of a type that
//   the adapter's version doesn't know ends in `NotFoundException`;
// - with `Http::ConnectionException`, `Http::MalformedHeaderException` or `Soap::InvalidResponseException`
//   when there is no answer, or none that makes sense. (An asynchronous call whose result can't be read gets
//   the `SystemError` fault.)
// - with `TimeoutException`, if it blocks and its time is over. Asynchronous calls have no time limit;
// - with `CanceledException` when it is cancelled, the adapter is closed, or the server is found dead.
//
// After any of the last three, the method may have run or not. Calls on a closed adapter throw
// `InvalidStateException`. Completions run on pool threads, without a lock held, perhaps before the operation
// that started the call has returned.
//
// While calls are under way, the adapter asks the server now and then whether it lives: a ping. When a ping
// fails or stays unanswered, all calls under way end; later ones try again. A server that refuses the first
// ping gets no more. One that answers with something else, as servers of other makes may, needs pings off.
//
// Calls travel in the clear: whoever can read the way sees the session's cookie, the token and all arguments.
// Between machines, put a tunnel in between that checks the server's certificate.

#include <string>

#include <lumarin/http_client.h>
#include <lumarin/log.h>
#include <lumarin/soap.h>

#include <tavor/stub.h>
#include <tavor/version.h>

namespace TAVOR_PUBLIC Tavor {

class ResultFilter;

class SoapStubAdapter : public virtual StubAdapter {
public:
   virtual void GetUserAgent(Lumarin::Ref<Lumarin::Http::UserAgent>& out) = 0;  // null once closed
};

// An adapter with a session and connections of its own, the default logger and the configured times. Nothing
// is sent before the first call.
void CreateSoapStubAdapter(const std::string& host, int port, const std::string& path, Version* version,
                           Lumarin::Ref<StubAdapter>& out);

// The same, with every choice. The session lives in the agent's cookie store. `resultFilter`, which may be
// null, sees every result.
//
// The times are microseconds. One that is not set comes from the settings below "tavor/soapStubAdapter/",
// which count seconds:
//
//    blockingTimeout   "blockingTimeoutSeconds"   1800   how long a blocking call waits; -1: for ever
//    pingInterval      "pingIntervalSeconds"        30   from one ping to the next; -1: no pings
//    pingTimeout       "pingTimeoutSeconds"        120   how long a ping may take; -1: for ever
//
// Throws `InvalidArgumentException` for a time below -1, and without an agent, a version or a logger.
void CreateSoapStubAdapter(Lumarin::Http::UserAgent* userAgent, const std::string& path, Version* version,
                           Lumarin::Service::Logger* logger, ResultFilter* resultFilter,
                           Lumarin::Optional<long long> blockingTimeout,
                           Lumarin::Optional<long long> pingInterval,
                           Lumarin::Optional<long long> pingTimeout, Lumarin::Ref<StubAdapter>& out);

}  // namespace Tavor
