// Answers of servers, by both readers. The input's first byte chooses the method that was called.

#include <cstdint>
#include <cstdlib>
#include <string>

#include <lumarin/exception.h>
#include <lumarin/log.h>

#include <qadel/core/propertyCollector.h>
#include <store.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "support/unsetLinks.h"
#include "tavor/soap/parse/documentReader.h"

namespace {

using Lumarin::Ref;
using namespace Tavor;

// The last is no method of the collector: its result is of any type, those with links among them.
const char* const METHODS[] = {"retrievePropertiesEx",
                               "retrieveContents",
                               "checkForUpdates",
                               "createFilter",
                               "destroy",
                               "GetFilter",
                               "echo"};

Ref<Lumarin::Reader> Read(const std::string& text) {
   Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(text, reader);
   return reader;
}

// What was read can be written, unless it lacks something.
void Write(Any* value, Version* version) {
   try {
      SerializeObjectToSoap(value, version);
   } catch (const Lumarin::NotInitializedException&) {
   }
   UnsetLinks(value);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   static Lumarin::Service::Logger* const logger = [] {
      Lumarin::Service::GetDefaultLogger()->SetLevelMask(0);
      return Lumarin::Service::GetDefaultLogger();
   }();
   if (size == 0)
      return 0;
   const std::string name = METHODS[data[0] % std::size(METHODS)];
   const bool isEcho = name == "echo";
   Version* version =
      FindVersionByQadelName(isEcho ? "store.version.version1" : "qadel.query.version.version4");
   ManagedMethod* method =
      (isEcho ? GetMoType<Store::Shelf>() : GetMoType<Core::PropertyCollector>())->GetMethod(name);
   if (method == nullptr)
      std::abort();
   const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);

   Ref<Any> result;
   std::string error;
   ResponseDeserializer reader;
   if (reader.DeserializeResponseBody(Read(text), method, version, result, error))
      Write(result, version);
   else if (error.empty())
      std::abort();

   try {
      bool isFault;
      DeserializeSoapResponse(Read(text), method, version, "", logger, isFault, result);
      Write(result, version);
   } catch (const Lumarin::Exception&) {
   }
   return 0;
}
