#pragma once

// Values as SOAP text. `soapDeserialize.h` reads them back.
//
// A value that no reader would take is not written to its end: one that lacks a required property throws
// `NotInitializedException`, one that holds itself or nests deeper than 200 `InvalidArgumentException`.

#include <string>

#include <lumarin/log.h>
#include <lumarin/stream.h>

#include <tavor/serialize.h>
#include <tavor/serializeVisitor.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedMethod;
class RequestContext;

enum SoapWriterFlag {
   F_WRAP_ROOT_FAULT = 1,  // a fault at the top stands in a wrapper, with its message
   F_PRETTY = 2,           // lines and indentation
   F_COMMENTS = 4          // with F_PRETTY: remarks for people who read the text
};

// Writes one value as an element. `rootTag` names the element of a value without a field ("obj" for null);
// `serverGuid`, which may be null, stands on references that carry none of their own.
void CreateSoapSerializationVisitor(Lumarin::Writer* writer, Version* version, const char* serverGuid,
                                    const char* rootTag, unsigned flags,
                                    Lumarin::Ref<SerializationVisitor>& out);

// The same, with references written as links that a client can follow: the form of the query service.
void CreateQsAdapterSerializationVisitor(Lumarin::Writer* writer, Version* version, DataField* field,
                                         const std::string& serverGuid,
                                         Lumarin::Ref<SerializationVisitor>& out);

// One value as an element of its own. Null writes nothing.
void SerializeObjectToSoap(Any* value, Lumarin::Writer* writer, Version* version);
std::string SerializeObjectToSoap(Any* value, Version* version);

// One value of a field, in the form of the query service.
void SerializeDataFieldQs(Lumarin::Writer* writer, DataField* field, Any* value, Version* version,
                          const std::string& serverGuid);

// A whole request: the envelope, the context as its header, the call. `peerName` shows in traces. With
// `taskForm`, a task method goes by its full name.
void SerializeSoapRequest(Lumarin::Writer* target, const std::string& peerName,
                          Lumarin::Service::Logger* logger, bool taskForm, Version* version, MoRef* moRef,
                          ManagedMethod* method, Lumarin::RefVector<Any>& args, RequestContext* context,
                          const std::string& serverGuid);

// A whole response.
void SerializeSoapResponse(Lumarin::Writer* target, ManagedMethod* method, Version* version,
                           const std::string& peerName, Lumarin::Service::Logger* logger, Any* result,
                           const std::string& serverGuid);

// The header of a request: the context's values, and the caller's token. An empty context writes nothing.
// Takes the context's lock.
void SerializeRequestContextToSoap(RequestContext* context, Version* version, Lumarin::Writer* writer);

// An argument as text for log lines; secrets are hidden.
std::string ParamToString(DataField* field, Any* value);

}  // namespace Tavor
