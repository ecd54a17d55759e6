// Paths against types: the check of a given path, and the building of one from a schema.

#include <tavor/propertyPath.h>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/panic.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/managedType.h>
#include "pathParts.h"

namespace Tavor {
namespace {

// Why a path doesn't fit: the key of a message that clients can translate, and its English form.
struct Mismatch {
   const char* key;
   // %1 is the name at fault, %2 the type reached, %3 the whole path, in the order in which Fail
   // passes them.
   const char* format;
};

#define PATH_ERROR(name) "com.halden.kuv.propertyPath.error." name
const Mismatch NOT_FOUND = {PATH_ERROR("notFound"), "Property '%1' not found in path '%2#%3'"};
const Mismatch MANAGED_OBJECT_IN_PATH = {PATH_ERROR("managedObjectInPath"),
                                         "Property name '%1' cannot traverse managed object for '%2#%3'"};
const Mismatch NOT_AN_OBJECT = {PATH_ERROR("notAnObject"),
                                "Property name '%1' must refer to data or managed object for '%2#%3'"};
const Mismatch UNEXPECTED_ARRAY = {PATH_ERROR("unexpectedArray"),
                                   "Path component '%1' not expecting an array in path '%2#%3'"};
const Mismatch LENGTH_ALREADY_SEEN = {PATH_ERROR("lenghAlreadySeen"),  // spelt so in the catalogues
                                      "A property name cannot follow '%1' for '%2#%3'"};
const Mismatch NOT_AN_ARRAY = {PATH_ERROR("notAnArray"), "Path component '%1' not an array in path '%2#%3'"};
const Mismatch INT_KEY = {PATH_ERROR("intKeyTypeMismatch"),
                          "Path component '%1' is not a data object with a key for '%2#%3'"};
const Mismatch INT_KEY_DATA = {PATH_ERROR("intKeyTypeMismatch.data"),
                               "Path component '%1' is not a data object with an INT key for '%2#%3'"};
const Mismatch STRING_KEY = {PATH_ERROR("stringKeyTypeMismatch"),
                             "Path component '%1' is not a data object or MOREF for '%2#%3'"};
const Mismatch STRING_KEY_DATA = {
   PATH_ERROR("stringKeyTypeMismatch.data"),
   "Path component '%1' is not a data object with a STRING or MOREF key for '%2#%3'"};
#undef PATH_ERROR

KeyAnyValue* NewArgument(const char* key, const std::string& value) {
   return new KeyAnyValue(key, new Primitive<std::string>(value));
}

// Follows a path through types as WalkPropertyPath reports its parts. PropName moves _type to the
// property's type, a key moves it from an array to its items, and what doesn't fit ends in Fail.
// For "config.device[4000].name" it goes from the root's type to those of config, of device, of
// one item and of name.
class PathValidatingVisitor : public PropertyPathVisitor {
public:
   PathValidatingVisitor(const PropertyPath& path, Type* type, bool allowLength)
      : _path(path), _type(type), _allowLength(allowLength) {}

   void PropName(const std::string& name) override {
      CheckLengthSeen();
      // An array has no properties except "length", which must be allowed and can only come last.
      // A data object's own property "length" takes the ordinary way below.
      if (dynamic_cast<ArrayType*>(_type) != nullptr) {
         if (!_allowLength || name != "length")
            Fail(UNEXPECTED_ARRAY, _lastName);
         _lengthSeen = true;
         return;
      }
      bool isManaged = dynamic_cast<ManagedObjectType*>(_type) != nullptr;
      // A managed object's properties can be named only at the start: a reference met on the way
      // ends the path.
      if (isManaged && !_atRoot)
         Fail(MANAGED_OBJECT_IN_PATH, name);
      // The property before this one is to blame, as its type has no properties, so the fault
      // names that one.
      if (!isManaged && dynamic_cast<DataObjectType*>(_type) == nullptr)
         Fail(NOT_AN_OBJECT, _lastName);
      DataField* property = FindProperty(_type, name);
      if (property == nullptr)
         Fail(NOT_FOUND, name);
      // Changed only once the property is found, so a fault names the type in which the search
      // failed.
      _type = property->GetType();
      _lastName = name;
      _atRoot = false;
   }

   void IntKey(int) override {
      EnterArray();
      // An array of plain ints is refused here, though GetKeyForm gives Int for its items.
      if (_type->GetKind() != Type::KIND_DATA_OBJECT)
         Fail(INT_KEY, _lastName);
      if (GetKeyForm(_type) != KeyForm::Int)
         Fail(INT_KEY_DATA, _lastName);
   }

   void StringKey(const std::string&) override {
      EnterArray();
      // A reference is named by its id and needs no "key" property. _type is now a managed type,
      // so PropName refuses a property after this key.
      if (_type->GetKind() == Type::KIND_MANAGED_OBJECT)
         return;
      if (_type->GetKind() != Type::KIND_DATA_OBJECT)
         Fail(STRING_KEY, _lastName);
      if (GetKeyForm(_type) != KeyForm::Text)
         Fail(STRING_KEY_DATA, _lastName);
   }

private:
   void CheckLengthSeen() {
      if (_lengthSeen)
         Fail(LENGTH_ALREADY_SEEN, "length");
   }

   // Moves _type from the array to its items. A second key straight after the first finds no array
   // there and is refused.
   void EnterArray() {
      CheckLengthSeen();
      ArrayType* arrayType = dynamic_cast<ArrayType*>(_type);
      if (arrayType == nullptr)
         Fail(NOT_AN_ARRAY, _lastName);
      _type = arrayType->GetItemType();
   }

   // Tells the reason twice: as a key with named arguments, and as a finished English text.
   [[noreturn]] void Fail(const Mismatch& mismatch, const std::string& name) {
      // A null type passes none of the casts above, so it can get here.
      const std::string typeName = _type == nullptr ? "" : _type->GetName();
      Lumarin::Ref<LocalizableMessage> message = new LocalizableMessage();
      message->SetKey(mismatch.key);
      message->SetArg(NewDataArray(NewArgument("propName", name), NewArgument("typeName", typeName),
                                   NewArgument("propPath", _path)));
      message->SetMessage(Lumarin::MessageFormatter::ASPrint(mismatch.format, name, typeName, _path));
      Lumarin::Ref<Core::InvalidProperty> fault = new Core::InvalidProperty(_path);
      fault->SetFaultMessage(NewDataArray(message.Get()));
      throw Core::InvalidProperty::Exception(fault);
   }

   const PropertyPath _path;
   std::string _lastName;  // the last property that fitted
   Type* _type;            // the type reached so far
   bool _atRoot = true;    // no property yet
   bool _lengthSeen = false;
   const bool _allowLength;
};

const char* const SOURCE = "lib/tavor/values/propertyPathCheck";

}  // namespace

// Returns quietly if the path fits; throws InvalidProperty for malformed text as well as for a
// mismatch.
void CheckPropertyPath(Type* type, const PropertyPath& path, bool allowLength) {
   PathValidatingVisitor visitor(path, type, allowLength);
   WalkPropertyPath(path, &visitor);
}

// _path starts as the schema's text before the first bracket: for "config.device[].name" that is
// "config.device", and _pos is 13. Without brackets the path is complete at once, and _pos is
// NO_POS.
CheckedPropertyPath::CheckedPropertyPath(const std::string& schema)
   : _schema(schema), _pos(static_cast<unsigned>(schema.find('['))), _path(schema, 0, schema.find('[')) {}

// Walks the schema and the types side by side. Brackets must be empty here, and a mistake fails an
// assertion instead of raising InvalidProperty.
void CheckedPropertyPath::Validate(Type* type, const std::string& schema) {
   for (std::size_t start = 0; start != std::string::npos;) {
      // Catches an empty schema and one that ends in a dot.
      LUMARIN_ASSERT(schema.size() > start, "schema.size() > start", SOURCE);
      std::size_t end = std::min(schema.find_first_of(".[", start), schema.size());
      const std::string name = schema.substr(start, end - start);
      bool isArray = end < schema.size() && schema[end] == '[';
      if (isArray) {
         LUMARIN_ASSERT(schema.size() != end + 1 && schema[end + 1] == ']',
                        "schema.size() != end+1 && schema[end+1] == ']'", SOURCE);
         end += 2;
         LUMARIN_ASSERT(end == schema.size() || schema[end] == '.', "schema[end] == '.'", SOURCE);
      }
      // Here end is at a dot or at the end of the schema: "config.device[].name" gives the starts
      // 0, 7 and 16.
      start = end == schema.size() ? std::string::npos : end + 1;

      bool hasProperties =
         dynamic_cast<DataObjectType*>(type) != nullptr || dynamic_cast<ManagedObjectType*>(type) != nullptr;
      LUMARIN_ASSERT(hasProperties, "moType != __null", SOURCE);
      DataField* property = FindProperty(type, name);
      LUMARIN_ASSERT(property != nullptr, "prop != __null", SOURCE);
      type = property->GetType();
      if (isArray) {
         ArrayType* arrayType = dynamic_cast<ArrayType*>(type);
         LUMARIN_ASSERT(arrayType != nullptr, "arType != __null", SOURCE);
         type = arrayType->GetItemType();
      }
   }
}

CheckedPropertyPath& CheckedPropertyPath::operator[](int key) {
   return Fill(std::to_string(key));
}

// Escapes what GetStringKey unescapes: a quote or a backslash within the key gets a backslash
// before it.
CheckedPropertyPath& CheckedPropertyPath::operator[](const std::string& key) {
   std::string quoted = "\"";
   for (char c : key) {
      if (c == '"' || c == '\\')
         quoted += '\\';
      quoted += c;
   }
   return Fill(quoted + '"');
}

// The reference must not be null. Only its id goes into the path, not its type.
CheckedPropertyPath& CheckedPropertyPath::operator[](MoRef* reference) {
   return (*this)[reference->GetId()];
}

// Fills the next empty brackets and adds the fixed text up to the following ones. With
// "config.device[].name" and the key 4000, rest is 15, "[4000].name" is added, and _pos becomes
// NO_POS. One key too many throws.
CheckedPropertyPath& CheckedPropertyPath::Fill(const std::string& key) {
   if (_pos == PropertyPath::NO_POS)
      throw Lumarin::InvalidArgumentException();
   // Skips two characters without looking at them; that they are "[]" is checked only in Validate.
   std::size_t rest = _pos + 2;
   std::size_t next = _schema.find('[', rest);
   _path += '[' + key + ']' + _schema.substr(rest, next - rest);
   _pos = static_cast<unsigned>(next);
   return *this;
}

// Brackets left unfilled fail the assertion, so the schema needs one key for each pair.
CheckedPropertyPath::operator PropertyPath() const {
   LUMARIN_ASSERT(_pos == PropertyPath::NO_POS, "_pos == std::string::npos", SOURCE);
   return _path;
}

}  // namespace Tavor
