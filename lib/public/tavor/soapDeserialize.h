#pragma once

// Readers of whole SOAP messages, and of single values in SOAP form.
//
// Texts that make no sense end in an exception; nothing that a text holds stops the process. What was stored
// in the results before an exception is not to be used.

#include <string>

#include <lumarin/log.h>
#include <lumarin/stream.h>
#include <lumarin/xml.h>

#include <tavor/serialize.h>
#include <tavor/serializeVisitor.h>

namespace TAVOR_PUBLIC Tavor {

class ManagedMethod;

// Reads a request. The version is the one with the namespace of the call; null when there is none.
// `plainForm` tells that a task method was called without its "_Task". `peerName` shows in traces.
void DeserializeSoapRequest(Lumarin::Reader* source, const std::string& peerName,
                            Lumarin::Service::Logger* logger, bool& plainForm, Lumarin::Ref<Version>& version,
                            Lumarin::Ref<MoRef>& target, Lumarin::Ref<ManagedMethod>& method,
                            Lumarin::RefVector<Any>& args);

// Reads the response to a call of `method`: its result, or the fault.
void DeserializeSoapResponse(Lumarin::Reader* source, ManagedMethod* method, Version* version,
                             const std::string& peerName, Lumarin::Service::Logger* logger, bool& isFault,
                             Lumarin::Ref<Any>& result);

// Reads one value of `type`; null stands for any type. Without a version, the text names it. Malformed XML
// throws `XMLParseException`, anything else that is wrong the `InvalidRequest` fault, with the reason in the
// log. `filter`, which may be null, may complete what the version doesn't know.
void DeserializeSoapToObject(Lumarin::Reader* reader, Lumarin::Ref<Any>& result, Version* version, Type* type,
                             ResultFilter* filter);
void DeserializeSoapToObject(const std::string& text, Lumarin::Ref<Any>& result, Version* version, Type* type,
                             ResultFilter* filter);

// Reads one value of a field, in the form of the query service. Throws a `Lumarin::Exception` that says what
// is wrong.
void DeserializeDataFieldQs(Lumarin::Reader* reader, DataField* field, Version* version,
                            Lumarin::Ref<Any>& result, ResultFilter* filter);

// The process's pool of parsers; it lives until exit.
Lumarin::Xml::XMLParserPool* GetXmlParserPool();

}  // namespace Tavor
