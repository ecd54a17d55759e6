#pragma once

// A method's form as it comes back from the browser, and the page that answers it.

#include <lumarin/http_server.h>

#include "renderer.h"
#include "tavor/serialize/linkTable.h"

namespace Tavor {

// Whether the parameter's field holds a bare text. All others hold SOAP elements.
inline bool IsOneLine(DataField* parameter) {
   return parameter->IsPrimitive() && !parameter->IsArray();
}

// Carries one call that is made from a form. Any thread may answer it, once: the page shows the form again
// with what was posted, secrets aside, and then the result or the fault.
class DebugActivationResponse : public virtual ActivationResponse, public Lumarin::ObjectImpl {
public:
   DebugActivationResponse(MoRef* moRef, ManagedMethod* method, Lumarin::Http::Response* response,
                           DebugBrowseRenderer* renderer, const FormFields& params);

   // One for each parameter. Throws the `InvalidArgument` fault for a field that is missing, is no XML or
   // holds more than a value, and what the SOAP reader throws. The links within stand as `links` has it.
   Lumarin::RefVector<Any> ReadArguments(LinkTable& links);

   void SetDone(Any* result) override;
   void SetError(MethodFault* fault) override;
   bool AddHeldBytes(long long bytes) override { return _response->AddHeldBytes(bytes); }

private:
   Lumarin::Ref<Any> ReadArgument(DataField* parameter, LinkTable& links);
   void Answer(Any* value, const SecretScope& scope);
   void SendPage(const Lumarin::Ref<Any>& value, const SecretScope& scope, const std::string& operationId);

   const Lumarin::Ref<MoRef> _moRef;
   const Lumarin::Ref<ManagedMethod> _method;
   const Lumarin::Ref<Lumarin::Http::Response> _response;
   const Lumarin::Ref<DebugBrowseRenderer> _renderer;
   FormFields _params;  // once they are read, those that hold a secret are empty
};

}  // namespace Tavor
