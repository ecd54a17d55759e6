// The page of a method: its form, and what a call brought. postedForm.cpp reads the form when it comes back;
// the test of samples goes through both.

#include <qadel/core/base.h>
#include <tavor/soapSerialize.h>
#include "pageTexts.h"
#include "postedForm.h"
#include "renderer.h"
#include "tavor/serialize/writeRaw.h"

namespace Tavor {

using Lumarin::MessageFormatter;
using Lumarin::Ref;
using Lumarin::Http::HTMLEscape;

// Empty where a person knows what to type, and where no sample can be written: for a type that requires
// itself.
std::string DebugBrowseRenderer::GetSampleArgumentValue(DataField* parameter) const {
   if (IsOneLine(parameter))
      return "";
   try {
      Ref<Any> sample;
      CreateSampleAny(parameter->GetType(), 0, sample);
      Ref<Lumarin::StringWriter> text;
      Lumarin::CreateStringWriter(text);
      Ref<SerializationVisitor> visitor;
      CreateSoapSerializationVisitor(text, _version, nullptr, parameter->GetName().c_str(),
                                     F_WRAP_ROOT_FAULT | F_PRETTY | F_COMMENTS, visitor);
      SerializeDataField(parameter, sample, visitor, 0);
      return text->ToString();
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Lumarin::Service::Logger::Verbose, "The parameter %1 has no sample: %2",
                  parameter->GetName(), e);
      return "";
   }
}

void DebugBrowseRenderer::RenderMethod(MoRef* target, ManagedMethod* method, const FormFields& posted,
                                       Lumarin::Writer* out) {
   if (method == nullptr)
      return;
   DataField* result = method->GetResult();
   MessageFormatter::Print(out, MobMethodHeader, GetMappedName(target->GetMoType()),
                           HTMLEscape(target->GetId()), _qadel ? method->GetName() : method->GetWsdlName(),
                           result ? GetMappedName(result->GetType()) : MobVoid);

   Lumarin::RefVector<DataField> parameters;
   method->GetParameters(parameters);
   std::string rows;
   for (DataField* parameter : parameters) {
      if (!IsShown(parameter))
         continue;
      const std::string& name = parameter->GetName();
      const auto field = posted.find(name);
      const std::string control = MessageFormatter::ASPrint(
         IsOneLine(parameter) ? MobParameterInput : MobParameterTextArea, name,
         HTMLEscape(field != posted.end() ? field->second : GetSampleArgumentValue(parameter)));
      rows +=
         MessageFormatter::ASPrint(MobParameterRow, name, parameter->IsOptional() ? "optional" : "required",
                                   GetMappedName(parameter->GetType()), control);
   }
   MessageFormatter::Print(out, MobMethodForm, GetMethodAddress(target->GetId(), method->GetName()), rows,
                           MobNonceField, _session->GetSessionNonce());
   WriteRaw(out, MobLineBreak);
}

void DebugBrowseRenderer::RenderMethodResult(MoRef* target, Any* value, const SecretScope& scope,
                                             Lumarin::Writer* out) {
   if (value == nullptr)
      return MessageFormatter::Print(out, MobResultTitle, MobVoid);
   MoRef* reference = dynamic_cast<MoRef*>(value);
   MessageFormatter::Print(out, MobResultTitle,
                           GetMappedName(reference ? reference->GetMoType() : value->_GetType()));
   Ref<DataObject> shown(dynamic_cast<DataObject*>(value));
   if (shown == nullptr)
      shown = new DynamicProperty(MobReturnValue, value);
   RenderEmbeddedDataObject(shown, {target, "", false, scope}, out);
}

}  // namespace Tavor
