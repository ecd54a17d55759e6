#pragma once

// Values in a configuration tree: one key for each primitive, below a root path.
//
// This is how a value gets into a file and back, with lumarin/config.h and tavor/version.h:
//
//    std::string text;  // what the file holds
//    Lumarin::Ref<Lumarin::Service::XmlStringConfig> config;
//    Lumarin::Service::CreateXmlStringConfig(text, config);
//    Lumarin::Ref<Lumarin::Service::Config::View> view;
//    config->GetView(view);
//
//    SerializeObjectToConfig(value, *view, "settings", FindVersionByQadelName("acme.version.version2"));
//    config->Save();  // into `text`
//
//    config->Load();  // from `text`
//    DeserializeObjectFromConfig(value, nullptr, *view, "settings", nullptr, nullptr);
//
// The store keeps secrets as plain text: whoever can read it can read them.
//
// A store stays readable when its description gains optional fields, arrays, tags or types, loses fields,
// orders them anew, or makes a required field optional. A new required field needs `since` a newer version
// than the store was written for; the filter then fills it in. Stores go by names: they don't survive a new
// name for a type, its namespace or a tag, and a field with a new name is a new field.
//
// A program that doesn't know the stored version can't read the store, and gets a `NotFoundException`. Before
// you go back to an older program, let the newer one write the store again, for the older one's version. What
// that version doesn't see is lost then.

#include <string>

#include <lumarin/config.h>

#include <tavor/serializeVisitor.h>

namespace TAVOR_PUBLIC Tavor {

// Writes `value` below `root`, for callers of `version`. What that version doesn't see is not stored, so name
// the newest. The version goes into the store too, in one place for the whole view: keep one view for each
// value. With `clear`, what stood below `root` goes first; without, keys that the new value doesn't set stay
// in force.
//
// A value that can't be written (see `SerializeObject`) throws, and leaves the view as it was. So does one
// with too much at a great depth, since each key repeats the path to it: what links lead to, and paths beyond
// 200 characters, may add 200 MB and four times the memory of the value. When the view itself fails halfway,
// nothing is left below `root`.
//
// Of threads that store much by such links and paths at once, some wait until others are done.
void SerializeObjectToConfig(Any* value, Lumarin::Service::Config::View& view, const std::string& root,
                             bool clear, Version* version);
void SerializeObjectToConfig(Any* value, Lumarin::Service::Config::View& view, const std::string& root,
                             Version* version);

// Reads it back. The stored version counts before the given one; `type` is not used, the store names it.
// When nothing is stored, that is no error: `result` stays as it is, null if it was. A required value that is
// missing, and a tag that is unknown, throw `NotInitializedException` with the path.
void DeserializeObjectFromConfig(Lumarin::Ref<Any>& result, Type* type, Lumarin::Service::Config::View& view,
                                 const std::string& root, ResultFilter* filter, Version* version);

// The last components of keys.
extern const char* const TypeTag;         // "_type": the name of the value's type
extern const char* const ArrayLengthTag;  // "_length"
extern const char* const ArrayElemTag;    // "e": element 3 is "e[3]"
extern const char* const MoIdTag;         // "moid"
extern const char* const LinkKeyTag;      // "_key"
extern const char* const ValueTag;        // "_value": a primitive that is neither field nor element

}  // namespace Tavor
