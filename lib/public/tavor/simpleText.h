#pragma once

// Any value as text for people: what log lines, error messages and traces show.
//
//    (qadel.query.PropertyCollector.SelectionSpec) {
//       dynamicType = <unset>,
//       name = "abc",
//    }

#include <string>

#include <lumarin/stream.h>

#include <tavor/serialize.h>

namespace TAVOR_PUBLIC Tavor {

enum SimpleTextFlag {
   F_ONE_LINE = 1,
   F_NO_TYPE_NAMES = 2,
   F_HEX_INTEGERS = 4,
   // For everything that others may read: without it, secrets are shown.
   F_HIDE_SECRETS = 8
};

// A required property without a value throws `NotInitializedException`, and so does an empty required array.
// Code that only wants to log a value uses `PrintValue`, which never throws.
void FormatObject(Lumarin::Writer* writer, Any* value, unsigned flags);
std::string FormatObject(Any* value, unsigned flags);

Lumarin::Ref<SerializationVisitor> CreateSimpleTextVisitor(unsigned flags, Lumarin::Writer* writer);

}  // namespace Tavor
