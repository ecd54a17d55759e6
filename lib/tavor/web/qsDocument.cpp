// One object as an XML document. soap/queryVisitor.cpp writes its values.

#include <lumarin/stopwatch.h>

#include <tavor/soapSerialize.h>
#include "qsAdapterImpl.h"
#include "tavor/server/ownText.h"

namespace Tavor {
namespace {

using Lumarin::NarrowToType;
using Lumarin::Ref;
using Lumarin::Http::ResponseCode;
using Lumarin::Service::Logger;

const long long SLOW_FETCH = 5000000;  // microseconds

// Each name costs a line in the log or a value in the document, however often it comes.
const std::size_t MAX_NAMES = 300;

// A separator at the very end begins no further field.
std::vector<std::string> Split(const std::string& text, char separator) {
   std::vector<std::string> fields;
   for (std::size_t start = 0; start < text.size();) {
      const std::size_t end = std::min(text.find(separator, start), text.size());
      fields.push_back(text.substr(start, end - start));
      start = end + 1;
   }
   return fields;
}

// The feed writes names as "{urn:namespace}name".
std::string GetLocalPart(const std::string& name) {
   const std::size_t end = name[0] == '{' ? name.find('}') : std::string::npos;
   return end == std::string::npos ? name : name.substr(end + 1);
}

// The provider gives the keys of a link's targets, and those are what SOAP has of a link.
void WriteLinkKeys(ManagedProperty* property, Any* keys, Lumarin::Writer* writer) {
   XmlBuffer out(writer);
   const auto write = [&](const std::string& key) {
      out << '<' << property->GetName() << '>' << Escaped{key} << "</" << property->GetName() << '>';
   };
   if (auto* array = dynamic_cast<Array<std::string>*>(keys))
      for (int i = 0; i < array->GetLength(); i++)
         write(array->GetAt(i));
   else
      write(NarrowToType<Primitive<std::string>>(keys)->GetValue());
   out.Flush();
}

}  // namespace

// Behind the prefix stand type, id and server; only the id counts.
bool QsAdapterImpl::ParseRequest(Lumarin::Http::Request* request, std::string& id,
                                 std::vector<std::string>& names) const {
   const std::vector<std::string> fields = Split(request->GetUri().substr(_objectPrefix.size()), ':');
   if (fields.size() != 3) {
      LUMARIN_LOG(_logger, Logger::Verbose, "QsAdapterImpl invalid path: %1", request->GetUri());
      return false;
   }
   id = fields[1];
   if (const std::size_t mark = fields[2].find('#'); mark != std::string::npos)
      names.push_back(GetLocalPart(fields[2].substr(mark + 1)));
   if (std::string header; request->GetHeader("X-Tavor-Prop", header))
      for (const std::string& name : Split(header, ','))
         names.push_back(GetLocalPart(name));
   return true;
}

// Null unless there is an object that provides its properties.
Ref<ManagedObject> QsAdapterImpl::FindProvider(const std::string& id) const {
   try {
      Ref<ManagedObject> object;
      return _lookupObject(id, object) && NarrowToType<PropertyProvider>(object) ? object : nullptr;
   } catch (const Lumarin::Exception&) {
      LUMARIN_LOG(_logger, Logger::Verbose, "QsAdapterImpl::HandleGet: object lookup/cast failed for %1", id);
      return nullptr;
   }
}

// Null for a property that is unset, is refused, or fails.
Ref<Any> QsAdapterImpl::Fetch(ManagedObject* object, ManagedProperty* property, bool isRequested) const {
   const std::string& name = property->GetName();
   Ref<Any> value;
   try {
      Lumarin::System::Stopwatch duration(SLOW_FETCH);
      NarrowToType<PropertyProvider>(object)->_FetchPropertyPath(name, value);
      if (duration.Stop())
         LUMARIN_LOG(_logger, Logger::Warning, "[%4] QsAdapterImpl fetch property %1: %2 took %3 ms",
                     object->_GetRef()->GetId(), name, duration.GetElapsed() / 1000,
                     isRequested ? "Edit" : "Create");
   } catch (const Lumarin::Exception& e) {
      value = nullptr;
      if (isRequested)
         LUMARIN_LOG(_logger, Logger::Warning, "QsAdapterImpl failed to fetch property %1: %2", name, e);
      else
         LUMARIN_LOG(_logger, Logger::Error, "QsAdapter::HandleGetObject encountered unsupported error: %1",
                     e);
   }
   if (value == nullptr && isRequested && !property->IsOptional())
      LUMARIN_LOG(_logger, Logger::Warning, "QsAdapterImpl property %1 returned null", name);
   return value;
}

bool QsAdapterImpl::WriteProperty(ManagedProperty* property, Any* value, Lumarin::Writer* writer) const {
   try {
      if (value != nullptr && property->IsLink())
         WriteLinkKeys(property, value, writer);
      else
         SerializeDataFieldQs(writer, property, value, _version, _serverGuid);
      return true;
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Logger::Warning, "QsAdapterImpl failed to serialize property %1: %2",
                  property->GetName(), e);
      return false;
   }
}

void QsAdapterImpl::HandleGetObject(Lumarin::Http::Request* request, Lumarin::Http::Response* response) {
   std::string id;
   std::vector<std::string> names;
   if (!ParseRequest(request, id, names) || names.size() > MAX_NAMES)
      return response->SendStatus(ResponseCode::BadRequest);
   const Ref<ManagedObject> object = FindProvider(id);
   if (object == nullptr)
      return response->SendStatus(ResponseCode::NotFound);

   ManagedObjectType* type = NarrowToType<ManagedObjectType>(object->_GetType());
   Lumarin::RefVector<ManagedProperty> properties;
   if (names.empty())
      type->GetProperties(properties);
   for (const std::string& name : names) {
      if (ManagedProperty* property = type->GetProperty(name))
         properties.push_back(property);
      else
         LUMARIN_LOG(_logger, Logger::Warning, "QsAdapterImpl invalid property %1", name);
   }

   response->SetContentType("text/xml", "utf-8");
   XmlBuffer out(response);
   out << XML_DECLARATION << '<' << type->GetWsdlName()
       << " xmlns=\"urn:" << Escaped{_version->GetWsdlNamespace()} << "\" qs:id=\""
       << Escaped{CreateQsURI(object->_GetRef(), _serverGuid)} << '"' << QS_NAMESPACE
       << " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" "
          "xmlns:xlink=\"http://www.w3.org/1999/xlink\""
          " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\">";
   out.Flush();
   long long held = 0;  // of the text that the client reads, perhaps slowly
   for (ManagedProperty* property : properties) {
      if (!property->IsVisible(_version))
         continue;
      const Ref<Any> value = Fetch(object, property, !names.empty());
      if (const long long size = GetOwnTextSize(value); size != held)
         response->AddHeldBytes(size - std::exchange(held, size));
      if (!WriteProperty(property, value, response))
         return response->SendStatus(ResponseCode::InternalServerError);
   }
   out << "</" << type->GetWsdlName() << '>';
   out.Flush();
   response->Finish();
}

}  // namespace Tavor
