#pragma once

// How calls end, as texts: a fault's type name, with the reason of a SystemError; else the result, if that is
// a text, or "done".

#include <gmock/gmock.h>

#include <future>

#include <qadel/core/faults.h>

#include "support/capturedLog.h"
#include "switch.h"

namespace Test {

inline const std::string UNREACHABLE = "qadel.fault.HostNotReachable";
inline const std::string CANCELED = "qadel.fault.RequestCanceled";

inline std::string Describe(Tavor::MethodFault* fault) {
   const auto* error = dynamic_cast<Tavor::Fault::SystemError*>(fault);
   return fault->_GetType()->GetName() + (error ? ": " + error->GetReason() : "");
}

template<class Call>
std::string GetOutcome(const Call& call) {
   try {
      if constexpr (std::is_void_v<decltype(call())>)
         return call(), "done";
      else
         return call();
   } catch (const Tavor::MethodFault::Exception& e) {
      return Describe(e.GetFault());
   }
}

// An asynchronous call. A second completion fails the test.
class Later {
public:
   Tavor::InvokeCompletion GetCompletion() {
      const auto promise = std::make_shared<std::promise<std::string>>();
      _outcome = promise->get_future();
      return [promise](Lumarin::System::ScheduledItem*, Lumarin::Exception* error, Tavor::Any* result) {
         const auto* text = dynamic_cast<Tavor::Primitive<std::string>*>(result);
         const std::string outcome = GetOutcome([&]() -> std::string {
            return error ? error->Throw(), "" : text ? text->GetValue() : "done";
         });
         EXPECT_NO_THROW(promise->set_value(outcome));
      };
   }
   std::string Get() { return _outcome.get(); }

   Ref<Lumarin::System::ScheduledItem> item;

private:
   std::future<std::string> _outcome;
};

inline Later StartHold(const SwitchClient& client) {
   Later call;
   client->Hold(call.GetCompletion(), call.item);
   return call;
}

inline std::future<std::string> BlockInHold(const SwitchClient& client) {
   return std::async(std::launch::async, [&client] { return GetOutcome([&] { return client->Hold(); }); });
}

inline void Answer(Tavor::Activation* activation, const std::string& text) {
   activation->_response->SetDone(new Tavor::Primitive<std::string>(text));
}

inline bool IsManaged(Lumarin::Session* session) {
   Ref<Lumarin::Session> found;
   return Lumarin::GetSessionManager()->GetSession(session->GetId(), found);
}

// A host, and a client in its process (false) or behind its socket (true).
class HostAndClient : public testing::TestWithParam<bool> {
public:
   static std::string GetName(const testing::TestParamInfo<bool>& info) {
      return info.param ? "Guest" : "Here";
   }

protected:
   Ref<Lumarin::Dorn::DornSvc> Connect() const {
      return GetParam() ? ConnectAsGuest(host.tree) : ConnectHere(host.tree, "operator");
   }

   SwitchHost host;
   SwitchClient client{Connect()};
};

}  // namespace Test
