#pragma once

// Readers of whole documents that answer a client or hold one value. Each object reads one document, while it
// arrives and without keeping it.

#include <string>

#include <lumarin/stream.h>

#include <tavor/serialize.h>

#include "saxLiteParser.h"

namespace Tavor {

class ManagedMethod;

// All return false, with the reason appended to `error`, when the document is not as it should be.
class DocumentReader {
public:
   // Required properties that the version doesn't know.
   MissingFields _missingFields;

protected:
   explicit DocumentReader(int bufferSize);

   // `what` completes messages like "Unexpected exception reading ...".
   bool Parse(Lumarin::Reader* reader, SoapParse::ContextHandler& root, const char* what, std::string& error);

   SoapParse::SAXLiteParser _parser;
   SoapParse::DocumentNotes _notes;
};

// Reads a successful response to a call.
class ResponseDeserializer : public DocumentReader {
public:
   ResponseDeserializer();
   // The result is null when the method returns nothing, or an optional result is absent.
   bool DeserializeResponseBody(Lumarin::Reader* response, ManagedMethod* method, Version* version,
                                Lumarin::Ref<Any>& result, std::string& error);
};

// Reads one value, in an element of any name.
class ObjectDeserializer : public DocumentReader {
public:
   ObjectDeserializer();
   // A null type stands for any type. Without a version, the document names it. Throws `XMLParseException`
   // for malformed XML.
   bool DeserializeObject(Lumarin::Reader* reader, Type* type, Version* version, Lumarin::Ref<Any>& result,
                          std::string& error);
};

// Reads one value of a field, in the form of the query service: its elements may stand at any depth.
class QsFieldDeserializer : public DocumentReader {
public:
   QsFieldDeserializer();
   bool DeserializeField(Lumarin::Reader* reader, DataField* field, Version* version,
                         Lumarin::Ref<Any>& result, std::string& error);
};

}  // namespace Tavor
