// Messages whose placeholders name properties of a data object.

#include <cctype>

#include <tavor/array.h>
#include <tavor/fault.h>
#include <tavor/field.h>
#include <tavor/type.h>

#include "localeImpl.h"
#include "placeholders.h"

using Lumarin::Service::Logger;
using Tavor::DataObject;
using Tavor::DataProperty;
using Tavor::Type;

namespace {

// What follows the first dot; all when there is none. Labels of types and methods go without the first part
// of their names.
std::string WithoutFirstPart(const std::string& name) {
   // With no dot, find() gives npos and npos + 1 wraps to 0, so the whole name comes back. "a.B.c"
   // gives "B.c".
   return name.substr(name.find('.') + 1);
}

// Gives -1 for anything but a hex digit. Capitals are turned into lower case first: 'C' - 'A' +
// 'a' is 'c', found at position 12.
int HexDigit(char c) {
   const size_t digit = std::string_view("0123456789abcdef").find(c >= 'A' && c <= 'F' ? c - 'A' + 'a' : c);
   return digit == std::string_view::npos ? -1 : digit;
}

// Decodes "%41" to "A". What would not be a printable character stays as it is.
std::string DecodePercents(const std::string& text) {
   std::string decoded;
   for (size_t i = 0; i < text.size(); i++) {
      // Added before it is known whether a code starts here. Only a good code replaces it below,
      // so a bad one stays in the text unchanged.
      decoded += text[i];
      // Two characters must follow the '%': "%41" passes, as 0 + 2 < 3, while a trailing "%4" is
      // copied as it is.
      if (text[i] != '%' || i + 2 >= text.size())
         continue;
      const int high = HexDigit(text[i + 1]);
      const int low = HexDigit(text[i + 2]);
      // "%41" gives 4 * 16 + 1 = 65, which is 'A'. "%0a" gives 10, a control character, and stays
      // encoded.
      if (high >= 0 && low >= 0 && std::isprint(high * 16 + low)) {
         decoded.back() = high * 16 + low;
         // Steps over both digits, so decoded text is not decoded again: "%2541" becomes "%41",
         // not "A".
         i += 2;
      }
   }
   return decoded;
}

// The value that a label is looked up for; "" for kinds that have no labels.
std::string GetLabelValue(DataProperty* property, DataObject* object) {
   // The result becomes part of a message key, so booleans give the words used in keys, not text
   // for readers. On "" FormatField falls back to formatting the value itself.
   switch (property->GetType()->GetKind()) {
      case Type::KIND_BOOLEAN: return property->GetBool(object) ? "true" : "false";
      case Type::KIND_STRING:
      case Type::KIND_METHOD_NAME: return property->GetString(object);
      case Type::KIND_ENUM: return property->GetEnum(object);
      default: return "";
   }
}

Lumarin::Ref<Tavor::Any> GetObject(DataProperty* property, DataObject* object) {
   Lumarin::Ref<Tavor::Any> value;
   property->GetObject(object, value);
   return value;
}

// "" for arrays of anything else.
std::string JoinStrings(const Lumarin::Ref<Tavor::Any>& value) {
   // The cast gives null for another element type or a null value; the loop then doesn't run.
   const auto* strings = dynamic_cast<Tavor::Array<std::string>*>(value.Get());
   std::string joined;
   for (int i = 0; strings && i < strings->GetLength(); i++)
      joined += (i > 0 ? ", " : "") + strings->GetAt(i);
   return joined;
}

}  // namespace

// An empty `format` selects the message stored under the object's type name. Each placeholder is a
// property path, with an optional size after a comma, as in "{a.b,x}", and FormatField turns it
// into text.
std::string LocaleImpl::FormatMsg(DataObject* object, const std::string& format) {
   const std::string& type = object->_GetType()->GetName();
   const std::string message = format.empty() ? GetMsgImpl(type, Tavor::sNoDefaultMsg) : format;
   if (message.empty()) {
      LUMARIN_LOG(_log, Logger::Warning, "No message string to format object %1.\n", type);
      return "";
   }
   const auto render = [this, object](const std::string& placeholder) -> std::string {
      const size_t comma = placeholder.find(',');
      HdFormat size = 'l';
      if (comma != std::string::npos) {
         // c_str() ends in a null character, so "a," reads 0 here instead of running past the end.
         // That 0 is passed on as the size; an unknown letter becomes 'l', as if no size were
         // given.
         size = placeholder.c_str()[comma + 1];
         if (size && !Tavor::IsValueSize(size))
            size = 'l';
      }
      // Caught per placeholder, so that one unreadable property doesn't cost the rest of the
      // message.
      try {
         return FormatField(object, placeholder.substr(0, comma), size);
      } catch (const Lumarin::Exception&) {
         return "<property access error>";
      }
   };
   std::string result;
   // On failure the unfilled message is returned, not the part of `result` built so far.
   if (!Tavor::FillPlaceholders(message, result, render)) {
      LUMARIN_LOG(_log, Logger::Warning, "Unbalanced '{' in format specification in %1", message);
      return message;
   }
   return result;
}

// Resolves one part of the path per call. For "a.b.c" it looks up "a" here, and FormatProperty
// calls back with the value of "a" and the path "b.c".
std::string LocaleImpl::FormatField(DataObject* object, const std::string& path, HdFormat size) {
   Tavor::DataObjectType* type = object->_GetDataType();
   if (!type) {
      LUMARIN_LOG(_log, Logger::Warning, "FormatField: Invalid DataObject supplied for formatting field.");
      return "<invalid data object>";
   }
   const size_t dot = path.find('.');
   const std::string name = path.substr(0, dot);
   std::string rest = dot == std::string::npos ? "" : path.substr(dot + 1);
   const std::string fullName = type->GetName() + "." + name;

   DataProperty* property = type->GetProperty(name);
   if (!property) {
      LUMARIN_LOG(_log, Logger::Warning, "FormatField: Invalid (%1)", fullName);
      return "";
   }
   // Must come before any getter, since FormatProperty expects a property that is set. Only a
   // missing required property is worth a warning.
   if (!property->IsSet(object)) {
      if (property->IsOptional())
         LUMARIN_LOG(_log, Logger::Verbose, "FormatField: Optional unset (%1)", fullName);
      else
         LUMARIN_LOG(_log, Logger::Warning, "FormatField: Unset (%1)", fullName);
      return "";
   }
   if (!rest.empty() && rest[0] == '@') {
      const std::string value = GetLabelValue(property, object);
      if (!value.empty())
         return GetMsgImpl(rest.substr(1) + "." + value + ".label", value);
      // Without a label value the '@' part must go, or a nested object would take it for a
      // property name.
      rest.clear();
   }
   return FormatProperty(object, property, fullName, rest, size);
}

// A property that is set. `rest` is the path into its value.
std::string LocaleImpl::FormatProperty(DataObject* object, DataProperty* property,
                                       const std::string& fullName, const std::string& rest, HdFormat size) {
   // The kind decides which getter may be called, and `rest` matters only for faults and data
   // objects. Byte, short and int share FormatNumber.
   switch (property->GetType()->GetKind()) {
      case Type::KIND_BOOLEAN: return GetBoolLabel(fullName, property->GetBool(object));
      case Type::KIND_BYTE: return FormatNumber(property->GetByte(object), size);
      case Type::KIND_SHORT: return FormatNumber(property->GetShort(object), size);
      case Type::KIND_INT: return FormatNumber(property->GetInt(object), size);
      case Type::KIND_LONG: return FormatFieldValue(property->GetLong(object), size);
      case Type::KIND_FLOAT: return FormatDecimal(property->GetFloat(object), size);
      case Type::KIND_DOUBLE: return FormatDecimal(property->GetDouble(object), size);
      case Type::KIND_STRING:
      case Type::KIND_TYPE_NAME:
      case Type::KIND_PROPERTY_PATH: {
         const std::string text = property->GetString(object);
         // Size 'x' asks for the stored text, with percent codes left in.
         return size == 'x' ? text : DecodePercents(text);
      }
      case Type::KIND_DATE_TIME: {
         const Lumarin::System::DateTime value = property->GetDateTime(object);
         return FormatDate(value, size) + " " + FormatTime(value, size);
      }
      case Type::KIND_URI: return property->GetUri(object);
      case Type::KIND_METHOD_NAME: {
         const std::string method = property->GetString(object);
         // A method "a.B.c" is looked up as "task.B.c.label"; without such a label its full name
         // is shown.
         return GetMsgImpl("task." + WithoutFirstPart(method) + ".label", method);
      }
      case Type::KIND_ENUM: {
         const std::string tag = property->GetEnum(object);
         const std::string& type = property->GetType()->GetName();
         // For a type "a.B" and the tag "on" the key is "enum.B.on.label", with the tag as
         // fallback.
         return GetMsgImpl("enum." + WithoutFirstPart(type) + "." + tag + ".label", tag);
      }
      case Type::KIND_ARRAY: return JoinStrings(GetObject(property, object));
      case Type::KIND_FAULT:
         // "msg" is answered by the fault object and not looked up as a property. Any other path
         // treats the fault like a data object.
         if (rest == "msg")
            return Lumarin::NarrowToType<Tavor::MethodFault>(GetObject(property, object))->GetMsg();
         [[fallthrough]];
      case Type::KIND_DATA_OBJECT:
         // The temporary reference from GetObject lasts until the return value is built, so the
         // object is held through the nested call.
         return FormatField(Lumarin::NarrowToType<DataObject>(GetObject(property, object)), rest, size);
      default: return "";  // any, binary and managed objects have no text for readers
   }
}

// The label of this property, or the one for all booleans.
std::string LocaleImpl::GetBoolLabel(const std::string& fullName, bool value) {
   // For the property "a.B.c" and true, the order is "enum.B.c.true.label", then
   // "enum.true.label", then "1". The general label is fetched first because it serves as the
   // fallback of the second lookup.
   const std::string ending = value ? "true.label" : "false.label";
   const std::string general = GetMsgImpl("enum." + ending, value ? "1" : "0");
   return GetMsgImpl("enum." + WithoutFirstPart(fullName) + "." + ending, general);
}
