/*
 * Turns short texts into readers, and whatever a callback writes into a string, so that tests can
 * compare SOAP as plain text.
 */
#pragma once

// Values and texts for the tests of SOAP.

#include <string>

#include <lumarin/stream.h>

#include <garden.h>
#include <tavor/moRef.h>
#include <tavor/version.h>

namespace Garden {

using Lumarin::Ref;
using namespace Tavor;

inline Version* GetVersion(const char* name) {
   return FindVersionByQadelName(std::string("garden.version.") + name);
}

inline Ref<Lumarin::Reader> Read(const std::string& text) {
   Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(text, reader);
   return reader;
}

template<class Write>
std::string Written(Write write) {
   Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   // The callback only borrows the writer, which is released when Written returns.
   write(writer.Get());
   return writer->ToString();
}

// The caller gets a raw pointer and must pass it to something that holds it, such as a Ref or an
// array.
inline Plant* NewPlant(const std::string& key, int height) {
   Plant* plant = new Plant();
   plant->SetKey(key);
   plant->SetHeight(height);
   return plant;
}

inline MoRef* NewKeeperRef(const std::string& id) {
   return new MoRef(GetMoType<Keeper>(), id);
}

}  // namespace Garden
