#pragma once

// The query service. qsAdapterImpl.cpp lets requests in, qsDocument.cpp and qsFeed.cpp answer them.

#include <tavor/propertyProvider.h>
#include <tavor/qsAdapter.h>
#include "tavor/soap/xmlBuffer.h"
#include "webService.h"

namespace Tavor {

// Nothing changes after the constructor.
class QsAdapterImpl : public virtual QsAdapter, public WebService, public Lumarin::ObjectImpl {
public:
   QsAdapterImpl(Lumarin::Service::Logger* logger, Version* version, Lumarin::System::ServerSocket* socket,
                 const std::string& path, const std::string& serverGuid, const LookupObject& lookupObject,
                 const LookupAuthEntity& lookupAuthEntity, const GetFeed& getFeed);

   void Start() override { Serve(); }
   void Stop() override { StopServing(); }
   void HandleGet(Lumarin::Http::Request* request, Lumarin::Http::Response* response) override;
   void HandlePost(Lumarin::Http::Request* request, Lumarin::Http::Response* response) override;

private:
   static constexpr char XML_DECLARATION[] = "<?xml version=\"1.0\" encoding=\"utf-8\"?>";
   static constexpr char QS_NAMESPACE[] = " xmlns:qs=\"urn:halden:queryservice\"";

   void HandleGetInt(Lumarin::Http::Request* request, Lumarin::Http::Response* response);

   void HandleGetObject(Lumarin::Http::Request* request, Lumarin::Http::Response* response);
   bool ParseRequest(Lumarin::Http::Request* request, std::string& id, std::vector<std::string>& names) const;
   Lumarin::Ref<ManagedObject> FindProvider(const std::string& id) const;
   Lumarin::Ref<Any> Fetch(ManagedObject* object, ManagedProperty* property, bool isRequested) const;
   bool WriteProperty(ManagedProperty* property, Any* value, Lumarin::Writer* writer) const;

   void HandleGetFeed(Lumarin::Http::Request* request, Lumarin::Http::Response* response);
   void WriteFeed(AtomFeedEntryIterator* changes, long long knownGeneration,
                  Lumarin::Http::Response* response) const;
   void WriteEntry(AtomFeedEntry* entry, XmlBuffer& out) const;

   const Lumarin::Ref<Version> _version;
   const RootAccessCheck _hasRootAccess;
   const std::string _serverGuid;
   const std::string _basePath;
   const std::string _objectPrefix;
   const std::string _feedPath;
   const LookupObject _lookupObject;
   const LookupAuthEntity _lookupAuthEntity;
   const GetFeed _getFeed;
};

}  // namespace Tavor
