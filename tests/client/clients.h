#pragma once

// What the tests and benchmarks of stub adapters share.

#include <memory>

#include <tavor/serializeVisitor.h>
#include <tavor/soapStubAdapter.h>

#include "device.h"
#include "support/capturedLog.h"
#include "support/event.h"
#include "support/scriptedServer.h"

const long long NEVER = -1;

inline Lumarin::Ref<Rack::DeviceStub> MakeStub(Tavor::StubAdapter* adapter,
                                               const std::string& id = "device-7") {
   return new Rack::DeviceStub(id, adapter, nullptr);
}

// The choices of a SOAP stub adapter.
struct Client {
   Lumarin::Ref<Tavor::StubAdapter> Connect(int port) const {
      namespace Http = Lumarin::Http;
      Lumarin::Ref<Http::ConnectionSpec> spec;
      Http::CreateTcpConnectionSpec("127.0.0.1", port, spec);
      Lumarin::Ref<Http::CookieStore> cookies;
      Http::CreateCookieStore(cookies);
      Lumarin::Ref<Http::UserAgent> agent;
      Http::CreateHttpUserAgent(spec, cookies, nullptr, agent);
      return Connect(agent);
   }

   Lumarin::Ref<Tavor::StubAdapter> Connect(Lumarin::Http::UserAgent* agent) const {
      Lumarin::Ref<Lumarin::Service::Logger> logger;
      Lumarin::Service::GetDefaultLogger()->CreateChildLogger("client", logger);
      logger->SetLevelMask(logMask);
      Lumarin::Ref<Tavor::StubAdapter> adapter;
      Tavor::CreateSoapStubAdapter(agent, path, GetRackVersion(version), logger, filter, blockingTimeout,
                                   pingInterval, pingTimeout, adapter);
      return adapter;
   }

   std::string path = "/soap";
   int version = 1;
   unsigned logMask = 0;
   Tavor::ResultFilter* filter = nullptr;
   Lumarin::Optional<long long> blockingTimeout = 60000000, pingInterval = NEVER, pingTimeout = NEVER;
};

inline std::string InEnvelope(const std::string& content) {
   return "<s:Envelope xmlns:s=\"http://schemas.xmlsoap.org/soap/envelope/\""
          " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"><s:Body>" +
          content + "</s:Body></s:Envelope>";
}

inline std::string GetEchoReply(const std::string& text) {
   return InEnvelope("<EchoResponse xmlns=\"urn:rack\"><returnval>" + text + "</returnval></EchoResponse>");
}

inline std::string GetFaultReply(const std::string& type, const std::string& fields) {
   return InEnvelope("<s:Fault><faultstring>Try later</faultstring><detail><" + type +
                     "Fault xmlns=\"urn:rack\" xsi:type=\"" + type + "\">" + fields + "</" + type +
                     "Fault></detail></s:Fault>");
}

// How an asynchronous call has ended.
class Outcome {
public:
   Tavor::InvokeCompletion GetCompletion() const {
      return
         [state = _state](Lumarin::System::ScheduledItem*, Lumarin::Exception* error, Tavor::Any* result) {
            state->error.reset(error ? error->Clone() : nullptr);
            state->result = result;
            state->ended.Report();
         };
   }

   bool HasEnded() const { return !_state->ended.StaysAway(); }
   bool EndsAgain() const { return _state->ended.Wait(2, std::chrono::milliseconds(20)); }

   // Waits; gives the result or throws the exception.
   Tavor::Any* Get() const {
      if (!_state->ended.Wait())
         throw std::runtime_error("the call doesn't end");
      if (_state->error)
         _state->error->Throw();
      return _state->result;
   }

   Lumarin::Ref<Lumarin::System::ScheduledItem> item;

private:
   struct State {
      Event ended;
      std::unique_ptr<Lumarin::Exception> error;
      Lumarin::Ref<Tavor::Any> result;
   };
   const std::shared_ptr<State> _state = std::make_shared<State>();
};

inline Outcome StartEcho(Tavor::StubAdapter* adapter, const std::string& text = "eth0") {
   Outcome outcome;
   MakeStub(adapter)->Echo(text, outcome.GetCompletion(), outcome.item);
   return outcome;
}

// The message of the exception of class E that the call throws.
template<class E, class F>
std::string GetThrown(const F& call) {
   try {
      call();
   } catch (const E& e) {
      return e.GetMessage();
   }
   return "(nothing was thrown)";
}
