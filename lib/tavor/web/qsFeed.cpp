// The changes after a generation, as an Atom feed. Each entry is written when it comes, so a feed of any
// length takes the same memory.

#include <stdexcept>

#include <lumarin/string_util.h>

#include "qsAdapterImpl.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Http::Response;
using Lumarin::Http::ResponseCode;
using Lumarin::Service::Logger;

const char* GetOpName(AtomFeedEntry::ChangeType type) {
   return type == AtomFeedEntry::CREATE ? "create" : type == AtomFeedEntry::DELETE ? "delete" : "edit";
}

// What the feed and each entry begin with.
void WriteHeading(XmlBuffer& out, const std::string& name, const Lumarin::System::DateTime& updated) {
   out << "   <title>" << Escaped{name} << "</title>   <id>" << Escaped{name} << "</id>   <updated>"
       << updated.ToString() << "</updated>";
}

void EndWith(ResponseCode::Value status, Response* response) {
   response->SetStatus(status);
   response->Finish();
}

}  // namespace

void QsAdapterImpl::WriteEntry(AtomFeedEntry* entry, XmlBuffer& out) const {
   Ref<MoRef> object;
   entry->GetMoRef(object);
   const std::string uri = CreateQsURI(object, _serverGuid);
   const Escaped ns{_version->GetWsdlNamespace()};
   out << "<entry>";
   WriteHeading(out, uri, entry->GetUpdateTime());
   out << "   <link href=\"" << Escaped{_basePath} << Escaped{uri} << "\"/>   <qs:changekind>"
       << GetOpName(entry->GetChangeType()) << "</qs:changekind>   <qs:generation>"
       << std::to_string(entry->GetGeneration()) << "</qs:generation>   <qs:type>{urn:" << ns << '}'
       << object->GetMoType()->GetWsdlName() << "</qs:type>";
   Lumarin::RefList<EntryProperty> properties;
   entry->GetProperties(properties);
   for (EntryProperty* property : properties)
      out << "<qs:property qs:updated=\"" << property->GetUpdateTime().ToString() << "\" qs:generation=\""
          << std::to_string(property->GetGeneration()) << "\">{urn:" << ns << '}'
          << Escaped{property->GetName()} << "</qs:property>";
   out << "</entry>";
}

void QsAdapterImpl::WriteFeed(AtomFeedEntryIterator* changes, long long knownGeneration,
                              Response* response) const {
   const long long current = changes->GetCurrentGeneration();
   Ref<AtomFeedEntry> entry;
   bool hasEntry = changes->GetNext(entry);
   if (!hasEntry && current <= knownGeneration) {
      response->SetHeader("X-Tavor-Current-Generation", std::to_string(current));
      return EndWith(ResponseCode::NotModified, response);
   }

   response->SetContentType("application/atom+xml", "utf-8");
   XmlBuffer out(response);
   out << XML_DECLARATION << "<feed xmlns=\"http://www.w3.org/2005/Atom\"" << QS_NAMESPACE << '>';
   WriteHeading(out, _serverGuid, changes->GetUpdateTime());
   out << "   <qs:generation>" << std::to_string(current) << "</qs:generation>";
   for (; hasEntry; hasEntry = changes->GetNext(entry))
      WriteEntry(Ref<AtomFeedEntry>(std::move(entry)), out);
   out << "</feed>";
   out.Flush();
   response->Finish();
}

void QsAdapterImpl::HandleGetFeed(Lumarin::Http::Request* request, Response* response) {
   std::string header = "0";
   request->GetHeader("X-Tavor-If-Modified-Since-Generation", header);
   const long long generation = Lumarin::StringUtil::ParseLong(header);
   try {
      Ref<AtomFeedEntryIterator> changes;
      try {
         _getFeed(generation, changes);
      } catch (const std::out_of_range&) {
         LUMARIN_LOG(_logger, Logger::Info,
                     "QsAdapterImpl::HandleGetFeed: Generation no longer available: %1", generation);
         return EndWith(ResponseCode::BadRequest, response);
      }
      WriteFeed(changes, generation, response);
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Logger::Warning, "Error getting feed; returning internal server error due to %1",
                  e);
      EndWith(ResponseCode::InternalServerError, response);
   }
}

}  // namespace Tavor
