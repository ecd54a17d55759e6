#pragma once

// The texts that stand for primitive values in SOAP documents. The writer's forms all read back.

#include <string>
#include <string_view>

#include <lumarin/date_time.h>

#include <tavor/Primitive.h>

namespace Tavor {

// Each throws a `Lumarin::Exception` when the text stands for no value of the type. Blanks are not skipped.
void ParseSoapText(const std::string& text, bool& value);
void ParseSoapText(const std::string& text, signed char& value);
void ParseSoapText(const std::string& text, short& value);
void ParseSoapText(const std::string& text, int& value);
void ParseSoapText(const std::string& text, long long& value);
void ParseSoapText(const std::string& text, float& value);
void ParseSoapText(const std::string& text, double& value);
void ParseSoapText(const std::string& text, std::string& value);
void ParseSoapText(const std::string& text, Lumarin::System::DateTime& value);
void ParseSoapText(const std::string& text, Uri& value);
void ParseSoapText(const std::string& text, Binary& value);

// Type names and method names go by their names on the wire. A name that the version doesn't know stays as it
// is.
TypeName ToTypeName(Version* version, const std::string& wireName);
MethodName ToMethodName(Version* version, const std::string& wireName);
// In a value of any type, names and paths travel as texts. This gives them, and arrays of them, the declared
// type, and leaves all other values alone.
void ConvertToDeclaredKind(Type* type, Version* version, Lumarin::Ref<Any>& value);

// What a message shows of a text that came from outside: its first few hundred bytes, then "...".
std::string Excerpt(std::string_view text);

}  // namespace Tavor
