// The fault in a reply.

#include <qadel/core/faults.h>
#include <tavor/soapDeserialize.h>
#include <tavor/version.h>
#include "tavor/values/throwFault.h"

namespace Tavor {

void ParseFaultNode(Lumarin::Xml::ElementNode* fault, Version* version, Lumarin::Ref<MethodFault>& out) {
   static const std::string SUFFIX = "Fault";
   std::string message;
   if (Lumarin::Xml::ElementNode* text = fault->FindChild("faultstring"))
      if (auto node = dynamic_cast<Lumarin::Xml::TextNode*>(text->GetFirstChild()))
         message = node->GetText();
   Lumarin::Xml::ElementNode* entry = Lumarin::Xml::GetFirstChildElement(fault->FindChild("detail"));
   if (entry == nullptr || entry->GetName().size() <= SUFFIX.size()) {
      const Lumarin::Ref<Fault::SystemError> unnamed(new Fault::SystemError("invalid response"));
      unnamed->SetMsg(message);
      throw Fault::SystemError::Exception(unnamed);
   }

   const std::string name = entry->GetName();
   Type* type = version->GetWsdlType(name.substr(0, name.size() - SUFFIX.size()));
   Lumarin::Ref<SoapDeserializationVistor> reader;
   CreateSoapDeserializationVisitor(version, entry, reader, type, false);
   Lumarin::Ref<Any> value;
   DeserializeObj(reader, value);
   if (value == nullptr)
      ThrowSystemError("invalid response");
   Lumarin::Ref<MethodFault> parsed = Lumarin::NarrowToType<MethodFault>(value);
   parsed->SetMsg(message);
   out = parsed;
}

}  // namespace Tavor
