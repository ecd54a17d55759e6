/*
 * Carries a value through SOAP text and back so that tests can compare what arrives with what was
 * sent. PassByDocument writes it as the response to a call of echo and has ReadDocument parse that
 * response, while PassByStream writes a lone element for ReadStream. The reading halves also stand
 * alone, for text written by hand. Both ways write and read under the one version from GetVersion.
 */
#pragma once

// Values as SOAP text, and back by either of the two readers.

#include <string>

#include <lumarin/log.h>
#include <lumarin/stream.h>

#include <store.h>
#include <tavor/managedType.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>

namespace Test {

using Lumarin::Ref;
using Tavor::Any;

inline Tavor::Version* GetVersion() {
   return Tavor::FindVersionByQadelName("store.version.version1");
}

// Writing a response and reading it both go by this method, so the two must agree on it.
inline Tavor::ManagedMethod* GetEcho() {
   return Tavor::GetMoType<Store::Shelf>()->GetMethod("echo");
}

// As the result of a call: its reader works on a parsed document.
inline Ref<Any> ReadDocument(const std::string& response) {
   Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(response, reader);
   bool isFault;
   Ref<Any> result;
   Tavor::DeserializeSoapResponse(reader, GetEcho(), GetVersion(), "", Lumarin::Service::GetDefaultLogger(),
                                  isFault, result);
   return result;
}

inline Ref<Any> PassByDocument(Any* value) {
   Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   Tavor::SerializeSoapResponse(writer, GetEcho(), GetVersion(), "", Lumarin::Service::GetDefaultLogger(),
                                value, "");
   return ReadDocument(writer->ToString());
}

inline Ref<Any> ReadStream(const std::string& text) {
   Ref<Any> result;
   Tavor::DeserializeSoapToObject(text, result, GetVersion(), nullptr, nullptr);
   return result;
}

inline Ref<Any> PassByStream(Any* value) {
   return ReadStream(Tavor::SerializeObjectToSoap(value, GetVersion()));
}

}  // namespace Test
