#pragma once

// Calls managed objects through a program that is started for each call, as a web server starts a CGI
// program. `CreateCgiSoapAdapter` makes the other end.
//
//    SoapCmdStubAdapterSpec spec;
//    spec.command = "/usr/libexec/firmware-agent";
//    spec.timeout = 30000000;
//    spec.version = FindVersionByQadelName("inventory.version.version1");
//    CreateSoapCmdStubAdapter(spec, adapter);
//
// The program finds the request on standard input, and REQUEST_METHOD, CONTENT_TYPE, CONTENT_LENGTH and
// HTTP_SOAPACTION in its environment. It answers on standard output, in lines that end in CR LF:
// "Content-Type: text/xml", before a fault also "Status: 500 ...", an empty line, and then the envelope. Its
// exit status doesn't count. When the answer is of no use, the log shows the end of both outputs.
//
// Only the ordinary blocking calls work, on any number of threads at once; the other forms, `Terminate` and
// `Close` throw `NotSupportedException`. Requests are not signed.

#include <lumarin/log.h>
#include <lumarin/system.h>

#include <tavor/stub.h>
#include <tavor/version.h>

namespace TAVOR_PUBLIC Tavor {

struct SoapCmdStubAdapterSpec : Lumarin::System::SysCommandSpec {
   // Microseconds until a call throws `TimeoutException` and its program is killed; -1: never.
   long long timeout = -1;
   Version* version = nullptr;                  // required
   Lumarin::Service::Logger* logger = nullptr;  // null: the application's
};

// Throws `InvalidArgumentException` without a version.
void CreateSoapCmdStubAdapter(const SoapCmdStubAdapterSpec& spec, Lumarin::Ref<StubAdapter>& result);

}  // namespace Tavor
