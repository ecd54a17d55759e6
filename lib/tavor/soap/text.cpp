/*
 * Turns the texts of SOAP values into typed values and shortens texts for messages. The type of
 * the output argument picks the ParseSoapText overload. ConvertToDeclaredKind takes a value that
 * already holds strings, looks at the declared type, and has ConvertTexts replace them by names or
 * paths, with ToTypeName and ToMethodName doing the lookup in the version. No state is kept
 * between calls.
 */
#include "text.h"

#include <lumarin/exception.h>
#include <lumarin/string_util.h>

#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/version.h>

namespace Tavor {

using namespace Lumarin::StringUtil;
using namespace std::string_view_literals;

namespace {

// A null value, or one that holds neither a string nor an array of strings, fails both casts and
// stays as it is.
template<class T, class Convert>
void ConvertTexts(Lumarin::Ref<Any>& value, Convert convert) {
   if (const auto* text = dynamic_cast<Primitive<std::string>*>(value.Get())) {
      value = new Primitive<T>(convert(text->GetValue()));
   } else if (const auto* texts = dynamic_cast<Array<std::string>*>(value.Get())) {
      const Lumarin::Ref<Array<T>> converted(new Array<T>());
      for (const std::string& item : texts->GetItems())
         converted->Append(convert(item));
      // Assigned only after the loop, since `texts` points into the array that `value` holds until
      // then.
      value = converted;
   }
}

}  // namespace

void ParseSoapText(const std::string& text, bool& value) {
   // Lower case first, so "True" and "TRUE" pass too. The exception carries the lowered text.
   const std::string lower = ToLower(text);
   if (lower == "true"sv || lower == "1"sv)
      value = true;
   else if (lower == "false"sv || lower == "0"sv)
      value = false;
   else
      throw Lumarin::TypeMismatchException(lower);
}

void ParseSoapText(const std::string& text, signed char& value) {
   value = ParseByte(text);
}
void ParseSoapText(const std::string& text, short& value) {
   value = ParseShort(text);
}
void ParseSoapText(const std::string& text, int& value) {
   value = ParseInt(text);
}
void ParseSoapText(const std::string& text, long long& value) {
   value = ParseLong(text);
}
void ParseSoapText(const std::string& text, float& value) {
   value = ParseFloat(text);
}
void ParseSoapText(const std::string& text, double& value) {
   value = ParseDouble(text);
}
void ParseSoapText(const std::string& text, std::string& value) {
   value = text;
}
void ParseSoapText(const std::string& text, Lumarin::System::DateTime& value) {
   value = Lumarin::System::DateTime(text);
}
void ParseSoapText(const std::string& text, Uri& value) {
   value = Uri(text);
}
void ParseSoapText(const std::string& text, Binary& value) {
   Base64Decode(text, value);
}

TypeName ToTypeName(Version* version, const std::string& wireName) {
   try {
      return version->GetWsdlType(wireName)->GetName();
   } catch (const Lumarin::Exception&) {
      return wireName;
   }
}

MethodName ToMethodName(Version* version, const std::string& wireName) {
   try {
      return version->GetWsdlMethod(wireName)->GetFullyQualifiedName();
   } catch (const Lumarin::Exception&) {
      return wireName;
   }
}

void ConvertToDeclaredKind(Type* type, Version* version, Lumarin::Ref<Any>& value) {
   // The item type decides for arrays. ConvertTexts finds out from the value itself whether there
   // is one text or many.
   if (ArrayType* arrayType = dynamic_cast<ArrayType*>(type))
      type = arrayType->GetItemType();
   switch (type->GetKind()) {
      case Type::KIND_TYPE_NAME:
         return ConvertTexts<TypeName>(value, [&](auto& text) { return ToTypeName(version, text); });
      case Type::KIND_METHOD_NAME:
         return ConvertTexts<MethodName>(value, [&](auto& text) { return ToMethodName(version, text); });
      case Type::KIND_PROPERTY_PATH:
         return ConvertTexts<PropertyPath>(value, [](auto& text) { return PropertyPath(text); });
      default: break;
   }
}

std::string Excerpt(std::string_view text) {
   const std::size_t MAX_LENGTH = 256;
   if (text.size() <= MAX_LENGTH)
      return std::string(text);
   // Steps back at most three bytes, so as not to split a UTF-8 character. If a three-byte
   // character begins at byte 255, text[256] is a continuation byte and text[255] is not, so 255
   // bytes are kept.
   std::size_t length = MAX_LENGTH;
   while (length > MAX_LENGTH - 3 && (text[length] & 0xC0) == 0x80)  // within a character
      length--;
   return std::string(text.substr(0, length)) + "...";
}

}  // namespace Tavor
