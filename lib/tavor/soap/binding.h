#pragma once

// What stands in the body of a SOAP message: a call, or its result. One binding serves one of them.
//
//    <Rename xmlns="urn:inventory"><_this type="Device">device-7</_this><name>north</name></Rename>
//    <RenameResponse xmlns="urn:inventory"><returnval>...</returnval></RenameResponse>
//
// A managed property is fetched by the call "Fetch", whose element "prop" names it. A task method returns its
// task; called by its plain name, without "_Task", it returns its own result.

#include <string>

#include <lumarin/log.h>
#include <lumarin/stream.h>
#include <lumarin/xml.h>

#include <tavor/managedType.h>
#include <tavor/serialize.h>

namespace Tavor {

class SoapDeserializationVistor;

extern const char FETCH_TAG[];        // "Fetch"
extern const char RETURN_TAG[];       // "returnval"
extern const char RESPONSE_SUFFIX[];  // "Response"
extern const char MISSING_FIELD[];    // the reason of the `SystemError` for a required value that isn't there

class SoapBinding {
public:
   // `peerName` shows in traces; `serverGuid` stands on references that carry none of their own. The
   // logger is borrowed.
   SoapBinding(Version* version, Lumarin::Service::Logger* logger, const std::string& peerName,
               const std::string& serverGuid);

   // With `taskForm`, a task method goes by its full name.
   void SerializeRequest(ManagedMethod* method, MoRef* target, const Lumarin::RefVector<Any>& args,
                         bool taskForm, Lumarin::Writer* writer);
   // Throws `SystemError`, before anything is written, when a result is missing.
   void SerializeResponse(Lumarin::Writer* writer, ManagedMethod* method, Any* result, bool plainForm);

   // Gives one argument for each parameter. `plainForm` is left alone when a property is fetched.
   void DeserializeRequest(Lumarin::Xml::ElementNode* call, Lumarin::Ref<ManagedMethod>& method,
                           Lumarin::Ref<MoRef>& target, Lumarin::RefVector<Any>& args, bool& plainForm);
   void DeserializeResponse(ManagedMethod* method, Lumarin::Xml::ElementNode* reply,
                            Lumarin::Ref<Any>& result);

   // Of all results read so far.
   MissingFields& GetMissingFields() { return _missingFields; }

private:
   bool IsVisible(DataField* field) const;
   [[noreturn]] void FailWithoutResult(ManagedMethod* method) const;
   void ExtractParamData(ManagedMethod* method, Lumarin::Xml::ElementNode* element,
                         SoapDeserializationVistor* reader, Lumarin::RefVector<Any>& args);

   Version* const _version;  // null when a request's namespace is unknown
   Lumarin::Service::Logger* const _logger;
   const std::string _peerName;
   const std::string _serverGuid;
   MissingFields _missingFields;
};

}  // namespace Tavor
