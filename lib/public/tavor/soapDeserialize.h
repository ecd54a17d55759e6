#pragma once

// Readers of whole SOAP messages, and of single values in SOAP form.
//
// Texts that make no sense end in an exception; nothing that a text holds stops the process. What was stored
// in the results before an exception is not to be used.

#include <string>

#include <lumarin/log.h>
#include <lumarin/stream.h>
#include <lumarin/xml.h>

#include <tavor/fault.h>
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

// Hands `DeserializeObj` the values of a document that is parsed already, and that outlives it. One pass
// forward: each field takes the next element if it has the field's name; else it is absent.
class SoapDeserializationVistor : public virtual DeserializationVistor {
public:
   // Starts again at another element. A null type is "any".
   virtual void Reset(Lumarin::Xml::ElementNode* start, Type* type) = 0;
};

// Reads from `start`, which is not null, and the elements beside it. Without a version, the start element
// names it. A fault at the root stands in a wrapper, with its message, or is the start element itself.
void CreateSoapDeserializationVisitor(Version* version, Lumarin::Xml::ElementNode* start,
                                      Lumarin::Ref<SoapDeserializationVistor>& result, Type* type,
                                      bool rootFaultWrapped);

// The fault that the element "Fault" of a reply holds, with its message. Throws `SystemError` when it holds
// none, and `NotFoundException` when the version doesn't know its type.
void ParseFaultNode(Lumarin::Xml::ElementNode* fault, Version* version, Lumarin::Ref<MethodFault>& out);

// The process's pool of parsers; it lives until exit.
Lumarin::Xml::XMLParserPool* GetXmlParserPool();

}  // namespace Tavor
