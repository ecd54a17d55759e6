#pragma once

// The query service: programs follow served objects as an Atom feed of changes, and read each as an XML
// document.
//
//    GET /PATH/atom                            what changed after the generation that the header
//                                              "X-Tavor-If-Modified-Since-Generation" names; 304 for nothing
//    GET /PATH/N2R?urn:tavor:TYPE:ID:GUID      an object; "#name" behind it or the header "X-Tavor-Prop: a,b"
//                                              chooses properties, at most 300
//
// What a generation is, and which changes are told, is the host's business. It gives each request an
// iterator:
//
//    CreateQsAdapter(logger, socket, version, serverGuid, "changes", LookUp, {},
//                    [](long long generation, Lumarin::Ref<AtomFeedEntryIterator>& out) {
//                       if (generation < history.GetOldest())
//                          throw std::out_of_range("forgotten");    // the client gets 400 and begins anew
//                       out = new ChangesAfter(history, generation);
//                    },
//                    adapter);
//    adapter->Start();
//
// The service needs a port of its own. Callers need a session, the one of their SOAP calls, with
// "System.View" on the root entity. Properties are read past the validators and filters of the process-wide
// adapter server, and one that is refused is left out. In hosts that impersonate, all that follows runs as
// the caller's user. But the feed names every object to whoever may read it.
//
// Documents are data for programs, like SOAP answers, and hold secrets too. Addresses are not decoded: an
// object whose id has ":" or a character that an address can't hold is not found.

#include <string>

#include <lumarin/authorize.h>
#include <lumarin/date_time.h>
#include <lumarin/http_server.h>
#include <lumarin/log.h>
#include <boost/function.hpp>

#include <tavor/managedObject.h>
#include <tavor/moRef.h>
#include <tavor/version.h>

namespace TAVOR_PUBLIC Tavor {

// One changed property of an entry.
class EntryProperty : public virtual Lumarin::Object {
public:
   virtual const std::string& GetName() = 0;
   virtual const Lumarin::System::DateTime& GetUpdateTime() = 0;
   virtual long long GetGeneration() = 0;
};

// One changed object.
class AtomFeedEntry : public virtual Lumarin::Object {
public:
   enum ChangeType { CREATE = 0, DELETE = 1, EDIT = 2 };

   virtual void GetMoRef(Lumarin::Ref<MoRef>& out) = 0;  // never null
   virtual ChangeType GetChangeType() = 0;
   virtual void GetProperties(Lumarin::RefList<EntryProperty>& out) = 0;  // appends
   virtual const Lumarin::System::DateTime& GetUpdateTime() = 0;
   virtual long long GetGeneration() = 0;
};

// The changes after one generation. One request uses it, on one thread, and writes each entry as it comes.
class AtomFeedEntryIterator : public virtual Lumarin::Object {
public:
   virtual long long GetCurrentGeneration() = 0;
   virtual const Lumarin::System::DateTime& GetUpdateTime() = 0;
   virtual bool GetNext(Lumarin::Ref<AtomFeedEntry>& out) = 0;  // false at the end
};

// `Stop` comes before the last reference goes. The host's functions run on several threads at once; the
// caller's session is that of the current activation.
class QsAdapter : public virtual Lumarin::Object {
public:
   // False, or a `Lumarin::Exception`, for an unknown id.
   typedef boost::function<bool(const std::string& moId, Lumarin::Ref<ManagedObject>& out)> LookupObject;
   // Is kept, but not asked; it may be empty.
   typedef boost::function<bool(MoRef*, Lumarin::Ref<Lumarin::Authorize::AuthEntity>& out)> LookupAuthEntity;
   // Throws `std::out_of_range` when the changes after that generation can't be listed any more.
   typedef boost::function<void(long long generation, Lumarin::Ref<AtomFeedEntryIterator>& out)> GetFeed;

   virtual void Start() = 0;
   virtual void Stop() = 0;
};

// `path` has no "/" at either end. `serverGuid` names the feed, and stands in the URIs of objects.
void CreateQsAdapter(Lumarin::Service::Logger* logger, Lumarin::System::ServerSocket* socket,
                     Version* version, const std::string& serverGuid, const std::string& path,
                     const QsAdapter::LookupObject& lookupObject,
                     const QsAdapter::LookupAuthEntity& lookupAuthEntity, const QsAdapter::GetFeed& getFeed,
                     Lumarin::Ref<QsAdapter>& out);

// "urn:tavor:TYPE:ID:GUID", with the reference's own server if it names one. Nothing is escaped.
std::string CreateQsURI(MoRef* reference, std::string serverGuid);

}  // namespace Tavor
