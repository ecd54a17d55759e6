/*
 * Writes a value as text for people, with names, type names and indentation, as a visitor that
 * `SerializeObj` drives from `FormatObject`. An element goes out in three steps: `ElementBegin`
 * writes indentation and name, then comes the text, then `ElementEnd` writes separator and line
 * end. `_containers` is the state they share: its depth gives the indentation, and its last entry
 * gives the separator, the item type and the secret scope. So whatever is opened must be closed
 * before its own `ElementEnd`, which belongs to the container around it.
 */
#include "simpleText.h"
#include "writeRaw.h"

#include <algorithm>

#include <lumarin/format.h>
#include <lumarin/panic.h>

#include <tavor/array.h>
#include <tavor/fault.h>
#include <tavor/managedType.h>
#include <tavor/printValue.h>

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/stringSerialize";
const int BYTES_IN_A_LINE = 16;

// The item type of an array type; null for any other.
Type* GetItemType(Type* type) {
   ArrayType* arrayType = dynamic_cast<ArrayType*>(type);
   return arrayType == nullptr ? nullptr : arrayType->GetItemType();
}

// Items are told by their index, since they may come without a `_field`. They get indentation and
// a separator but no name.
bool IsItem(Field* field) {
   return field != nullptr && field->_arrayIndex >= 0;
}

}  // namespace

SimpleTextVisitor::SimpleTextVisitor(unsigned flags, Lumarin::Writer* writer)
   : _flags(flags), _writer(writer) {
   LUMARIN_ASSERT(writer != nullptr, "writer != __null", SOURCE);
   // The root entry stays for the visitor's whole life, so `back()` can be used at any depth. Its
   // default scope isn't secret.
   _containers.push_back({0, 0, nullptr, nullptr, SecretScope()});
}

Version* SimpleTextVisitor::Begin(Field*, Any*) {
   // What the last value opened must be closed by now, or indentation and separators would follow
   // a container that is left over.
   LUMARIN_ASSERT(_containers.size() == 1, "_objectLength.size() == 1", SOURCE);
   return nullptr;
}

void SimpleTextVisitor::End(Field*) {
   LUMARIN_ASSERT(_containers.size() == 1, "_objectLength.size() == 1", SOURCE);
}

void SimpleTextVisitor::Open(int length, Type* itemType, DataObject* object, const SecretScope& scope) {
   _containers.push_back({length, 0, itemType, object, scope});
}

int SimpleTextVisitor::Close() {
   int length = _containers.back().length;
   _containers.pop_back();
   return length;
}

// A value that is neither a field nor an item stands alone and gets no indentation, name,
// separator or line end. `ElementEnd` has to make the same test, or the two would not match.
void SimpleTextVisitor::ElementBegin(Field* field) {
   if (field == nullptr || (field->_field == nullptr && !IsItem(field)))
      return;
   EmitIndent();
   if (!IsItem(field))
      EmitFieldName(field->_field->GetName());
}

void SimpleTextVisitor::ElementEnd(Field* field) {
   if (field == nullptr || (field->_field == nullptr && !IsItem(field)))
      return;
   // Elements that are left out, such as unset arrays, never get here and so don't raise the
   // count.
   EmitSeparator(_containers.back().ended++);
   EmitNewline();
}

// This is about a field of the innermost container, so it must be asked before the field's own
// container is opened. Without F_HIDE_SECRETS no scope is ever entered, and the root's is handed
// down unchanged.
SecretScope SimpleTextVisitor::GetScope(Field* field) const {
   const Container& container = _containers.back();
   if (!HasFlag(F_HIDE_SECRETS) || field == nullptr || IsItem(field))
      return container.scope;
   return container.scope.Enter(container.object, field->_field);
}

// The text arrives already formatted, and whether it may be seen is decided here, for all kinds of
// values that come this way.
void SimpleTextVisitor::ValueText(Field* field, const std::string& text) {
   ElementBegin(field);
   Emit(GetScope(field).IsSecret() ? NOT_SHOWN : text);
   ElementEnd(field);
}

// A text that is declared secret has quotes where it is hidden, and none where it is shown.
void SimpleTextVisitor::SecretValue(Field* field, const std::string& text) {
   ElementBegin(field);
   // The field can't be null here, as `StringValue` has checked it. When hidden, a field named
   // `adminPassword` gives (not shown) and one named `token` gives "(not shown)" with quotes, if
   // both are declared secret.
   if (!HasFlag(F_HIDE_SECRETS))
      Emit(text);
   else
      Emit(NamesSecret(field->_field->GetName()) ? NOT_SHOWN : FormatString(NOT_SHOWN));
   ElementEnd(field);
}

void SimpleTextVisitor::OpenObject(Field* field, Any* value) {
   DataObject* object = Lumarin::NarrowToType<DataObject>(value);
   DataObjectType* type = object->_GetDataType();
   ElementBegin(field);
   EmitTypeName(type->GetName());
   EmitBeginDataObject();
   EmitNewline();
   // Opened last, because the name and the brace belong to the container around it, and so does
   // the scope that `GetScope` works out. The length counts all properties of the type, set or
   // not.
   Open(static_cast<int>(type->GetProperties().size()), nullptr, object, GetScope(field));
}

void SimpleTextVisitor::BeginDataObject(Field* field, Any* object) {
   OpenObject(field, object);
}

void SimpleTextVisitor::EndDataObject(Field* field) {
   // Closing first puts the brace at the depth of the line that opened the object, and lets
   // `ElementEnd` count the object in its parent.
   Close();
   EmitIndent();
   EmitEndDataObject();
   ElementEnd(field);
}

void SimpleTextVisitor::BeginFault(Field* field, MethodFault* fault) {
   OpenObject(field, fault);
}

void SimpleTextVisitor::EndFault(Field* field) {
   EndDataObject(field);
}

void SimpleTextVisitor::BeginArray(Field* field, Any* array) {
   ElementBegin(field);
   Type* itemType = GetItemType(array->_GetType());
   if (field != nullptr && field->_field != nullptr) {
      // References and string links don't tell what they refer to; the field does.
      bool isLink = field->_field->IsStringLink();
      // If the declared type isn't an array, `GetItemType` gives null and the item type of the
      // value itself stays.
      if (isLink || itemType->GetKind() == Type::KIND_MANAGED_OBJECT)
         if (Type* declared =
                GetItemType(isLink ? field->_field->GetStringLinkType() : field->_field->GetType()))
            itemType = declared;
   }
   EmitTypeName(itemType->GetName());
   EmitBeginArray();
   int length = Lumarin::NarrowToType<Collection>(array)->GetLength();
   if (length > 0)
      EmitNewline();
   // The item type is kept for `UnsetValue`, which has to name the type of items that are null.
   Open(length, itemType, nullptr, GetScope(field));
}

void SimpleTextVisitor::EndArray(Field* field) {
   // An empty array had no line end after its bracket, so it gets no indentation either and reads
   // "[]".
   if (Close() > 0)
      EmitIndent();
   EmitEndArray();
   ElementEnd(field);
}

void SimpleTextVisitor::BoolValue(Field* field, bool value) {
   ValueText(field, FormatBoolean(value));
}
void SimpleTextVisitor::ByteValue(Field* field, signed char value) {
   ValueText(field, FormatInteger(value));
}
void SimpleTextVisitor::ShortValue(Field* field, short value) {
   ValueText(field, FormatInteger(value));
}
void SimpleTextVisitor::IntValue(Field* field, int value) {
   ValueText(field, FormatInteger(value));
}
void SimpleTextVisitor::LongValue(Field* field, long long value) {
   ValueText(field, FormatInteger(value));
}
void SimpleTextVisitor::FloatValue(Field* field, float value) {
   ValueText(field, FormatFloatingPoint(value));
}
void SimpleTextVisitor::DoubleValue(Field* field, double value) {
   ValueText(field, FormatFloatingPoint(value));
}
void SimpleTextVisitor::DateTimeValue(Field* field, Lumarin::System::DateTime& value) {
   ValueText(field, FormatDateTime(value));
}
void SimpleTextVisitor::UriValue(Field* field, const Uri& value) {
   ValueText(field, FormatString(value));
}
void SimpleTextVisitor::MoRefValue(Field* field, MoRef* value) {
   ValueText(field, FormatMoRef(value));
}

// A declared secret comes before a link, so the key of a secret link is hidden too. Enums, paths,
// type names and method names also pass through here, and a derived class that replaces this
// method changes them as well.
void SimpleTextVisitor::StringValue(Field* field, const std::string& value) {
   DataField* dataField = field == nullptr ? nullptr : field->_field;
   if (dataField != nullptr && dataField->IsSecret())
      SecretValue(field, value);
   else if (dataField != nullptr && dataField->IsStringLink())
      LinkValue(field, value);
   else
      ValueText(field, FormatString(value));
}
void SimpleTextVisitor::EnumValue(Field* field, EnumType*, const std::string& tag) {
   StringValue(field, tag);
}
void SimpleTextVisitor::PropertyPathValue(Field* field, const PropertyPath& value) {
   StringValue(field, value);
}
void SimpleTextVisitor::TypeNameValue(Field* field, const TypeName& value) {
   StringValue(field, value);
}
void SimpleTextVisitor::MethodNameValue(Field* field, const MethodName& value) {
   StringValue(field, value);
}

// An empty key leaves out the whole element, name included. For an array of links the name of the
// item type is written: key `k` to type `X` gives <X:k>.
void SimpleTextVisitor::LinkValue(Field* field, const std::string& key) {
   if (field == nullptr || field->_field == nullptr || key.empty())
      return;
   Type* type = field->_field->IsStringLink() ? field->_field->GetStringLinkType() : field->_field->GetType();
   Type* itemType = GetItemType(type);
   ValueText(field, FormatLink((itemType == nullptr ? type : itemType)->GetName(), key));
}

void SimpleTextVisitor::BinaryValue(Field* field, const Binary& value) {
   // Asked before a byte is formatted, as the lines below write straight to the output and don't
   // pass through `ValueText`.
   if (GetScope(field).IsSecret()) {
      ValueText(field, NOT_SHOWN);
      return;
   }
   ElementBegin(field);
   int count = static_cast<int>(value.size());
   bool isBlock = field != nullptr && field->_field != nullptr && count > BYTES_IN_A_LINE;
   // This entry holds no elements and serves just to indent the bytes one step deeper than the
   // field's name. A field of 40 bytes gets three lines below its name, of 16, 16 and 8 bytes.
   if (isBlock)
      Open(1, nullptr, nullptr, SecretScope());
   for (int begin = 0; begin < count; begin += BYTES_IN_A_LINE) {
      // Without a block the first bytes stay where the text stands, and just the later lines are
      // broken off.
      if (isBlock || begin > 0) {
         EmitNewline();
         EmitIndent();
      }
      int length = std::min(BYTES_IN_A_LINE, count - begin);
      Emit(Lumarin::PrintFormatter::PrintToString(PrintBytes(value.data() + begin, length)));
   }
   if (isBlock)
      Close();
   ElementEnd(field);
}

void SimpleTextVisitor::UnsetValue(Field* field) {
   Type* objectType = nullptr;  // of a data object or fault that isn't there
   if (IsItem(field)) {
      objectType = _containers.back().itemType;
      LUMARIN_ASSERT(objectType != nullptr, "itemType != __null", SOURCE);
   } else if (field != nullptr && field->_field != nullptr) {
      objectType = field->_field->GetType();
      // Unset arrays and links are left out altogether. As items of an array they would still be
      // written, so that the items keep their places.
      if (objectType->GetKind() == Type::KIND_ARRAY || field->_field->IsStringLink())
         return;
   }
   ElementBegin(field);
   // A missing data object reads "(X) null" for a type `X`, and anything else "<unset>". For a
   // value that stands alone the type is null, and so is the cast.
   if (dynamic_cast<DataObjectType*>(objectType) != nullptr) {
      EmitTypeName(objectType->GetName());
      EmitNull();
   } else {
      EmitUnset();
   }
   ElementEnd(field);
}

void SimpleTextVisitor::Emit(const std::string& text) {
   WriteRaw(_writer, text);
}
void SimpleTextVisitor::EmitIndent() {
   // Three spaces for each open container but the root: a field of an object within an object gets
   // 6.
   if (!HasFlag(F_ONE_LINE))
      Emit(std::string(3 * (_containers.size() - 1), ' '));
}
void SimpleTextVisitor::EmitNewline() {
   if (!HasFlag(F_ONE_LINE))
      Emit("\n");
}
void SimpleTextVisitor::EmitSeparator(int index) {
   // With a length of 3, the elements 0 and 1 get a comma and element 2 gets none. The root's
   // length of 0 never gives one.
   if (index < _containers.back().length - 1)
      Emit(", ");
}
void SimpleTextVisitor::EmitBeginDataObject() {
   Emit("{");
}
void SimpleTextVisitor::EmitEndDataObject() {
   Emit("}");
}
void SimpleTextVisitor::EmitBeginArray() {
   Emit("[");
}
void SimpleTextVisitor::EmitEndArray() {
   Emit("]");
}
void SimpleTextVisitor::EmitFieldName(const std::string& name) {
   if (!name.empty())
      Emit(name + " = ");
}
void SimpleTextVisitor::EmitTypeName(const std::string& name) {
   if (!HasFlag(F_NO_TYPE_NAMES))
      Emit("(" + name + ") ");
}
void SimpleTextVisitor::EmitMethodName(const std::string& name) {
   Emit(name);
}
void SimpleTextVisitor::EmitNull() {
   Emit("null");
}
void SimpleTextVisitor::EmitUnset() {
   Emit("<unset>");
}

std::string SimpleTextVisitor::FormatBoolean(bool value) {
   return value ? "true" : "false";
}
std::string SimpleTextVisitor::FormatInteger(long long value) {
   using Lumarin::PrintFormatter;
   // Smaller integers arrive here widened with their sign, so a negative byte is formatted in hex
   // as a negative long long.
   return HasFlag(F_HEX_INTEGERS)
             ? "0x" + PrintFormatter::PrintToString(PrintFormatter::FormatLong(value, "%Lx"))
             : PrintFormatter::PrintToString(value);
}
std::string SimpleTextVisitor::FormatFloatingPoint(double value) {
   using Lumarin::PrintFormatter;
   return PrintFormatter::PrintToString(PrintFormatter::FormatDouble(value, "%lf"));
}
std::string SimpleTextVisitor::FormatString(const std::string& value) {
   return '"' + value + '"';
}
std::string SimpleTextVisitor::FormatDateTime(const Lumarin::System::DateTime& value) {
   return '"' + value.ToString() + '"';
}
std::string SimpleTextVisitor::FormatMoRef(MoRef* value) {
   return value == nullptr ? "null" : "'" + value->ToString() + "'";
}
std::string SimpleTextVisitor::FormatLink(const std::string& typeName, const std::string& key) {
   return typeName.empty() && key.empty() ? "null" : "<" + typeName + ":" + key + ">";
}

Lumarin::Ref<SerializationVisitor> CreateSimpleTextVisitor(unsigned flags, Lumarin::Writer* writer) {
   // The reference that is returned takes over the new visitor.
   return new SimpleTextVisitor(flags, writer);
}

void FormatObject(Lumarin::Writer* writer, Any* value, unsigned flags) {
   // `flags` shapes the text and goes to the visitor alone; the walk through the value has its own
   // fixed flags.
   Lumarin::Ref<SerializationVisitor> visitor = CreateSimpleTextVisitor(flags, writer);
   SerializeObj(value, visitor, F_FAULT_MSG | F_REQUIRE_ARRAYS);
}

std::string FormatObject(Any* value, unsigned flags) {
   Lumarin::Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   FormatObject(writer, value, flags);
   return writer->ToString();
}

}  // namespace Tavor
