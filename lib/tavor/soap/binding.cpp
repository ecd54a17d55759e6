#include "binding.h"

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <qadel/core/faults.h>
#include <tavor/array.h>
#include <tavor/simpleText.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "domReader.h"
#include "tavor/serialize/secrets.h"
#include "tavor/values/throwFault.h"
#include "text.h"
#include "xmlBuffer.h"

namespace Tavor {

const char FETCH_TAG[] = "Fetch";
const char RETURN_TAG[] = "returnval";
const char RESPONSE_SUFFIX[] = "Response";
const char MISSING_FIELD[] = "Missing non-optional field";

namespace {

using Lumarin::Service::Logger;
using Lumarin::Xml::ElementNode;

const char* const SOURCE = "lib/tavor/soapBinding";

const char THIS_TAG[] = "_this";
const char PROPERTY_TAG[] = "prop";
const std::string TASK_SUFFIX = "_Task";

std::string WithoutTaskSuffix(const std::string& name) {
   bool hasSuffix = Lumarin::StringUtil::EndsWith(name, TASK_SUFFIX);
   return hasSuffix ? name.substr(0, name.size() - TASK_SUFFIX.size()) : name;
}

std::string GetCallTag(ManagedMethod* method, bool taskForm) {
   if (method->GetManagedProperty() != nullptr)
      return FETCH_TAG;
   return method->IsTask() && !taskForm ? WithoutTaskSuffix(method->GetWsdlName()) : method->GetWsdlName();
}

std::string GetReplyTag(ManagedMethod* method, bool plainForm) {
   return GetCallTag(method, !plainForm) + RESPONSE_SUFFIX;
}

// The result of a method as a field, so that it is written like one.
class SoapReturnField : public virtual DataField, public Lumarin::ObjectImpl {
public:
   SoapReturnField(ManagedMethod* method, bool plainForm) : _result(method->GetResult()), _name(RETURN_TAG) {
      bool returnsTask = method->IsTask() && !plainForm;
      if (_result == nullptr && !returnsTask)
         return;
      if (method->GetManagedProperty() != nullptr)
         _type = Tavor::GetType<Any>();
      else
         _type = returnsTask ? method->GetTaskType() : _result->GetType();
      if (returnsTask && _type == nullptr)
         throw Lumarin::InvalidArgumentException(method->GetVersion()->GetName() + " has no type for tasks");
   }

   Type* GetType() override { return _type; }
   const std::string& GetName() override { return _name; }
   const std::string& GetWsdlName() override { return _name; }
   bool IsLink() override { return _result != nullptr && _result->IsLink(); }
   bool IsVisible(Version* version) override { return _result == nullptr || _result->IsVisible(version); }

   const std::string& GetPrivilegeId() override { return GetResult()->GetPrivilegeId(); }
   const std::string& GetMsgIdFormat() override { return GetResult()->GetMsgIdFormat(); }
   bool IsOptional() override { return GetResult()->IsOptional(); }
   bool IsPrimitive() override { return GetResult()->IsPrimitive(); }
   bool IsReadOnly() override { return GetResult()->IsReadOnly(); }
   bool IsLinkable() override { return GetResult()->IsLinkable(); }
   bool IsArray() override { return GetResult()->IsArray(); }
   bool IsList() override { return GetResult()->IsList(); }
   bool IsSet() override { return GetResult()->IsSet(); }
   bool IsMap() override { return GetResult()->IsMap(); }
   Version* GetVersion() override { return GetResult()->GetVersion(); }
   bool IsSecret() override { return GetResult()->IsSecret(); }

   // Results are no string links.
   bool IsStringLink() override { Lumarin::PanicNotReached(SOURCE, __LINE__); }
   Type* GetStringLinkType() override { Lumarin::PanicNotReached(SOURCE, __LINE__); }

private:
   DataField* GetResult() const {
      LUMARIN_ASSERT(_result != nullptr, "_result != __null", SOURCE);
      return _result;
   }

   DataField* const _result;  // null when the method returns nothing, or only a task
   const std::string _name;
   Type* _type = nullptr;
};

ManagedMethod* GetAccessorMethod(ManagedObjectType* type, ElementNode* element) {
   if (element == nullptr || Lumarin::Xml::GetNextSiblingElement(element) != nullptr)
      ThrowInvalidRequest("");
   ManagedProperty* property = type->GetProperty(GetElementText(element));
   if (property == nullptr)
      ThrowInvalidRequest("");
   return property->GetAccessor();
}

// Whether the parameter's value stands here. A required one must.
bool MatchFieldWithNodeTag(DataField* parameter, ElementNode* element) {
   if (element != nullptr && !Lumarin::Xml::IsNil(element) && element->GetName() == parameter->GetWsdlName())
      return true;
   if (!parameter->IsOptional())
      ThrowInvalidRequest(parameter->GetWsdlName());
   return false;
}

// Why the value of a field can't be read, as far as that may be told.
std::string Explain(const Lumarin::Exception& e, DataField* field) {
   return IsSecretField(field) ? field->GetName() + " " + NOT_SHOWN : Excerpt(e.what());
}

// The next element with another name.
ElementNode* GetNextArg(ElementNode* element) {
   const std::string name = element->GetName();
   while (element != nullptr && element->GetName() == name)
      element = Lumarin::Xml::GetNextSiblingElement(element);
   return element;
}

}  // namespace

SoapBinding::SoapBinding(Version* version, Logger* logger, const std::string& peerName,
                         const std::string& serverGuid)
   : _version(version), _logger(logger), _peerName(peerName), _serverGuid(serverGuid) {}

bool SoapBinding::IsVisible(DataField* field) const {
   return _version == nullptr || field->IsVisible(_version);
}

void SoapBinding::SerializeRequest(ManagedMethod* method, MoRef* target, const Lumarin::RefVector<Any>& args,
                                   bool taskForm, Lumarin::Writer* writer) {
   if (!method->IsVisible(_version))
      ThrowInvalidRequest(method->GetName());
   const std::string tag = GetCallTag(method, taskForm);
   XmlBuffer out(writer);
   out << '<' << tag << " xmlns=\"urn:" << GetEffectiveNamespace(_version) << "\">";
   out << '<' << THIS_TAG << " type=\"" << Escaped{target->GetMoType()->GetWsdlName()} << "\">"
       << Escaped{target->GetId()} << "</" << THIS_TAG << '>';
   if (ManagedProperty* property = method->GetManagedProperty()) {
      out << '<' << PROPERTY_TAG << '>' << property->GetName() << "</" << PROPERTY_TAG << '>';
   } else {
      out.Flush();
      Lumarin::RefVector<DataField> parameters;
      method->GetParameters(parameters);
      if (parameters.size() != args.size())
         ThrowInvalidRequest("");
      Lumarin::Ref<SerializationVisitor> visitor;
      CreateSoapSerializationVisitor(writer, _version, _serverGuid.c_str(), nullptr, F_WRAP_ROOT_FAULT,
                                     visitor);
      for (std::size_t i = 0; i < args.size(); i++) {
         if (args[i] == nullptr && !parameters[i]->IsOptional())
            ThrowInvalidRequest("");
         if (args[i] != nullptr && parameters[i]->IsVisible(_version))
            SerializeDataField(parameters[i], args[i], visitor, 0);
      }
   }
   out << "</" << tag << '>';
   out.Flush();
   LUMARIN_LOG(_logger, Logger::Trace, "Sending soap request to [%1]: %2 {%3}", _peerName, method->GetName(),
               "");
}

// The host is to blame, so its log says it too.
void SoapBinding::FailWithoutResult(ManagedMethod* method) const {
   const Lumarin::Ref<Fault::SystemError> fault(new Fault::SystemError(MISSING_FIELD));
   if (ManagedProperty* property = method->GetManagedProperty())
      fault->SetMsg("Required property " + property->GetName() + " of " + method->GetMoType()->GetName() +
                    " is not set");
   else
      fault->SetMsg("Method " + method->GetFullyQualifiedName() + " gave no result");
   LUMARIN_LOG(_logger, Logger::Error, "%1", fault->GetMsg());
   throw Fault::SystemError::Exception(fault);
}

void SoapBinding::SerializeResponse(Lumarin::Writer* writer, ManagedMethod* method, Any* result,
                                    bool plainForm) {
   DataField* field = method->GetResult();
   if (result == nullptr && ((field != nullptr && !field->IsOptional()) || (method->IsTask() && !plainForm)))
      FailWithoutResult(method);
   const std::string tag = GetReplyTag(method, plainForm);
   XmlBuffer out(writer);
   out << '<' << tag << " xmlns=\"urn:" << _version->GetWsdlNamespace() << "\">";
   if (result != nullptr) {
      out.Flush();
      Lumarin::Ref<SerializationVisitor> visitor;
      CreateSoapSerializationVisitor(writer, _version, _serverGuid.c_str(), nullptr, F_WRAP_ROOT_FAULT,
                                     visitor);
      Lumarin::Ref<SoapReturnField> returnField(new SoapReturnField(method, plainForm));
      SerializeDataField(returnField, result, visitor, 0);
   }
   out << "</" << tag << '>';
   out.Flush();
   LUMARIN_LOG(_logger, Logger::Trace, "Sending response to [%1]: %2", _peerName, method->GetName());
}

void SoapBinding::DeserializeRequest(ElementNode* call, Lumarin::Ref<ManagedMethod>& method,
                                     Lumarin::Ref<MoRef>& target, Lumarin::RefVector<Any>& args,
                                     bool& plainForm) {
   const std::string name = call->GetName();
   ElementNode* element = Lumarin::Xml::GetFirstChildElement(call);
   if (element == nullptr || element->GetName() != THIS_TAG)
      ThrowInvalidRequest("");
   Lumarin::Ref<SoapDeserializationVistor> reader;
   CreateSoapDeserializationVisitor(_version, element, reader, GetType<MoRef>(), true);
   Lumarin::Ref<Any> value;
   DeserializeObj(reader, value);
   if (value == nullptr)
      ThrowInvalidRequest("");
   target = Lumarin::NarrowToType<MoRef>(value);

   element = Lumarin::Xml::GetNextSiblingElement(element);
   bool isFetch = name == FETCH_TAG;
   method =
      isFetch ? GetAccessorMethod(target->GetMoType(), element) : target->GetMoType()->GetWsdlMethod(name);
   if (method == nullptr || (_version != nullptr && !method->IsVisible(_version)))
      throw Fault::MethodNotFound::Exception(new Fault::MethodNotFound(target, Excerpt(name)));
   if (!isFetch) {
      ExtractParamData(method, element, reader, args);
      plainForm = !Lumarin::StringUtil::EndsWith(name, TASK_SUFFIX);
   }
   LUMARIN_LOG(_logger, Logger::Trace, "Received soap request from [%1]: %2", _peerName, method->GetName());
}

void SoapBinding::ExtractParamData(ManagedMethod* method, ElementNode* element,
                                   SoapDeserializationVistor* reader, Lumarin::RefVector<Any>& args) {
   Lumarin::RefVector<DataField> parameters;
   method->GetParameters(parameters);
   for (const Lumarin::Ref<DataField>& parameter : parameters) {
      Lumarin::Ref<Any> value;
      if (IsVisible(parameter) && MatchFieldWithNodeTag(parameter, element)) {
         try {
            reader->Reset(element, parameter->GetType());
            DeserializeObj(reader, value);
         } catch (const Lumarin::Exception& e) {
            ThrowInvalidRequest(Explain(e, parameter));
         }
         element = GetNextArg(element);
      } else if (parameter->GetType()->GetKind() == Type::KIND_ARRAY) {
         Lumarin::NarrowToType<ArrayType>(parameter->GetType())->CreateInstance(value);
      }
      args.push_back(value);
   }
   if (element != nullptr)
      ThrowInvalidRequest("");
}

void SoapBinding::DeserializeResponse(ManagedMethod* method, ElementNode* reply, Lumarin::Ref<Any>& result) {
   if (reply == nullptr || reply->GetName() != GetReplyTag(method, false)) {
      LUMARIN_LOG(_logger, Logger::Error, "SoapBinding::DeserializeResponse - invalid response");
      ThrowSystemError("Invalid response");
   }
   DataField* field = method->GetResult();
   Type* declaredType = field == nullptr ? nullptr : field->GetType();
   Type* type = method->IsTask() ? method->GetTaskType() : declaredType;
   if (type == nullptr)
      return;

   ElementNode* element = Lumarin::Xml::GetFirstChildElement(reply);
   if (element == nullptr) {
      if (method->IsTask() || !field->IsOptional())
         ThrowSystemError("Invalid response");
      if (type->GetKind() == Type::KIND_ARRAY)
         Lumarin::NarrowToType<ArrayType>(type)->CreateInstance(result);
      return;
   }
   std::string xsiType;
   bool isTyped = method->GetManagedProperty() != nullptr && element->GetAttribute("xsi:type", xsiType);
   LUMARIN_LOG(_logger, Logger::Trace, "Received soap response from [%1]: %2", _peerName, method->GetName());
   try {
      Lumarin::Ref<SoapDeserializationVistor> reader;
      CreateSoapDeserializationVisitor(_version, element, reader, isTyped ? GetType<Any>() : type, true);
      DeserializeObj(reader, _missingFields, result);
   } catch (const Lumarin::Exception& e) {
      const std::string reason = Explain(e, field);
      LUMARIN_LOG(_logger, Logger::Error, "Exception in DeserializeObj: %1", reason);
      ThrowSystemError(reason);
   }
   if (isTyped)
      ConvertToDeclaredKind(declaredType, _version, result);
}

std::string ParamToString(DataField* field, Any* value) {
   if (IsSecretField(field))
      return '"' + std::string(NOT_SHOWN) + '"';
   return FormatObject(value, F_ONE_LINE | F_NO_TYPE_NAMES | F_HEX_INTEGERS | F_HIDE_SECRETS);
}

}  // namespace Tavor
