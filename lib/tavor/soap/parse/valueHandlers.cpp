/*
 * Turns the text of an element into a value: a primitive, an enumeration value, a reference to a
 * managed object or the key of a link. HandleCharacters gathers the text, EndContext converts it,
 * and GetAny or SetProperty then hands over the result. For an array one handler serves all items:
 * EndContext runs once for each, appends it and clears the text for the next.
 * CreateValueContextHandler picks the handler by the kind of the type, except for links, whose
 * handler also needs a LinkTable.
 */
#include "valueHandlers.h"

#include <cstring>

#include <lumarin/exception.h>

#include <tavor/knownCast.h>
#include <tavor/version.h>
#include "tavor/soap/names.h"
#include "tavor/soap/text.h"
#include "tavor/types/kinds.h"

namespace Tavor {
namespace SoapParse {
namespace {

// Far beyond any real one. The faults for missing and forbidden objects repeat a reference whole, to anybody.
const std::size_t MAX_REFERENCE_LENGTH = 65536;

// What messages call a value of each type.
template<class T>
constexpr const char* VALUE_NAME = nullptr;
template<>
constexpr const char* VALUE_NAME<bool> = "a bool";
template<>
constexpr const char* VALUE_NAME<signed char> = "a byte";
template<>
constexpr const char* VALUE_NAME<short> = "a short";
template<>
constexpr const char* VALUE_NAME<int> = "an int";
template<>
constexpr const char* VALUE_NAME<long long> = "a long";
template<>
constexpr const char* VALUE_NAME<float> = "a float";
template<>
constexpr const char* VALUE_NAME<double> = "a double";
template<>
constexpr const char* VALUE_NAME<std::string> = "a string";
template<>
constexpr const char* VALUE_NAME<Lumarin::System::DateTime> = "a DateTime";
template<>
constexpr const char* VALUE_NAME<Uri> = "a Uri";
template<>
constexpr const char* VALUE_NAME<Binary> = "a Binary";

// A value of a primitive kind; Row is its row in the list of kinds.
template<class Row>
class PrimitiveContextHandler : public TextContextHandler {
public:
   typedef typename Row::Value T;

   using TextContextHandler::TextContextHandler;

   // The text is converted only here, when it is complete. It is cleared after use, or the next
   // item of an array would begin with the text of this one.
   bool EndContext(std::string& error) override {
      try {
         Convert(_value);
      } catch (...) {
         return Refuse(error, "\nCannot parse \"%1\" as %2 value", Quote(_text.c_str()), VALUE_NAME<T>);
      }
      // Where there is no array, the value waits in `_value` for GetAny or SetProperty.
      if (_isArray)
         _array.Get().Append(_value);
      _text.clear();
      return true;
   }

   void GetAny(Lumarin::Ref<Any>& out) override {
      if (_isArray)
         out = _array.Take();
      else
         out = new Primitive<T>(_value);
   }

   // A single value goes through the setter of its row, without the Primitive object that GetAny
   // has to make.
   void SetProperty(DataObject* object, DataProperty* property) override {
      if (_isArray)
         property->SetObject(object, _array.Take());
      else
         Row::Set(property, object, _value);
   }

private:
   // Takes the types that have no overload below; for those that do, the plain function wins over
   // the template. Type and method names need the version to be looked up.
   template<class U>
   void Convert(U& value) {
      ParseSoapText(_text, value);
   }
   void Convert(TypeName& value) { value = ToTypeName(_version, _text); }
   void Convert(MethodName& value) { value = ToMethodName(_version, _text); }
   void Convert(PropertyPath& value) { value = _text; }

   T _value = {};
   ArrayInProgress<Array<T>> _array;
};

class EnumContextHandler : public TextContextHandler {
public:
   EnumContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields)
      : TextContextHandler(version, type, isArray, missingFields), _enumType(KnownNarrow<EnumType>(type)) {}

   bool EndContext(std::string& error) override {
      try {
         // Done for array items too, though just their text is kept: an unknown tag is thus
         // refused at its own element, and not when the whole array is converted.
         _enumType->StringToEnum(_text, _value);
      } catch (...) {
         return Refuse(error, "\nError parsing string %1 as enum type %2", Quote(_text.c_str()),
                       _enumType->GetWsdlName());
      }
      if (_isArray)
         _tags.Get().Append(_text);
      _text.clear();
      return true;
   }

   void GetAny(Lumarin::Ref<Any>& out) override {
      // The tags are turned into an array of the actual enumeration type in one step, which also
      // starts a fresh list.
      if (_isArray)
         _enumType->StringArrayToEnumArray(_tags.Take(), out);
      else
         out = _value;
   }

private:
   EnumType* const _enumType;
   Lumarin::Ref<Any> _value;
   ArrayInProgress<Array<std::string>> _tags;
};

}  // namespace

bool TextContextHandler::HandleCharacters(const char* data, int length, std::string&) {
   // Text may come in pieces: "12" and then "34" make "1234".
   _text.append(data, length);
   return true;
}

bool LinkContextHandler::EndContext(std::string&) {
   // The exchange leaves `_text` empty for the next key. A single link makes a list of one.
   _keys.push_back(std::exchange(_text, {}));
   return true;
}

void LinkContextHandler::GetAny(Lumarin::Ref<Any>&) {
   throw Lumarin::InvalidArgumentException("a link outside a data object leads nowhere");
}

void LinkContextHandler::SetProperty(DataObject* object, DataProperty* property) {
   // The property is not set here. The table gets the object, the property and the keys, and
   // `_keys` is empty again afterwards.
   _links.AddLink(object, property, std::exchange(_keys, {}), GetScope().IsSecret());
}

MoRefContextHandler::MoRefContextHandler(Version* version, Type* type, bool isArray,
                                         MissingFields& missingFields)
   : TextContextHandler(version, type, isArray, missingFields),
     _declaredType(
        KnownNarrow<ManagedObjectType>(type == GetType<MoRef>() ? GetType<ManagedObject>() : type)),
     _currentType(_declaredType) {}

// Goes by the local name alone, whatever the namespace. Attributes other than these two are
// accepted and ignored.
bool MoRefContextHandler::SetAttribute(const char* name, const char*, const char* localName,
                                       const char* value, std::string& error) {
   if (std::strcmp(localName, "serverGuid") == 0) {
      _serverGuid.Set(value);
      return true;
   }
   if (std::strcmp(localName, "type") != 0)
      return true;
   // The whole value is compared, prefix included, so `a:Folder` after `b:Folder` is looked up
   // again.
   if (_lastType != nullptr && _lastTypeName == value) {
      _currentType = _lastType;
      return true;
   }
   Type* type;
   try {
      type = _version->GetWsdlType(GetLocalPart(value));
   } catch (const Lumarin::Exception&) {
      return Refuse(error, "\nError processing attribute \"%1\" with value \"%2\"", name, value);
   }
   if (type->GetKind() != Type::KIND_MANAGED_OBJECT)
      return Refuse(error, "\nAttribute \"%1\" with value \"%2\" does not refer to a ManagedObjectType", name,
                    value);
   // Remembered only once the type has proved to be a managed object type, so a name that was
   // refused cannot be found here later.
   _currentType = _lastType = KnownNarrow<ManagedObjectType>(type);
   _lastTypeName = value;
   return true;
}

bool MoRefContextHandler::EndContext(std::string& error) {
   // The id and the server's guid count together: 65000 and 536 bytes are just allowed, 65000 and
   // 537 are not.
   if (_text.size() + (_serverGuid.IsSet() ? _serverGuid.Get().size() : 0) > MAX_REFERENCE_LENGTH)
      return Refuse(error, "\nReference to \"%1\" is longer than %2 bytes", Quote(_text.c_str()),
                    MAX_REFERENCE_LENGTH);
   _value = new MoRef(_currentType, _text, _serverGuid);
   if (_isArray)
      _array.Get().Append(_value);
   // The attributes hold for one element. Without this, an array item that names no type or server
   // would take those of the item before it.
   _currentType = _declaredType;
   _serverGuid.Unset();
   _text.clear();
   return true;
}

void MoRefContextHandler::AbortContext(std::string& error) {
   // Names the type from the attribute if that was already read, else the declared one.
   Describe(error, "\nwhile parsing MoRef for ManagedObject of type %1", _currentType->GetName());
}

void MoRefContextHandler::GetAny(Lumarin::Ref<Any>& out) {
   if (_isArray)
      out = _array.Take();
   else
      out = std::move(_value);
}

TypedContextHandler* CreateValueContextHandler(Version* version, Type* type, bool isArray,
                                               MissingFields& missingFields) {
   Type::Kind kind = type->GetKind();
   if (kind == Type::KIND_ENUM)
      return new EnumContextHandler(version, type, isArray, missingFields);
   if (kind == Type::KIND_MANAGED_OBJECT)
      return new MoRefContextHandler(version, type, isArray, missingFields);
   if (!IsPrimitiveKind(kind))
      return nullptr;
   // Only the type of `row` matters: it selects the handler class to instantiate. The return type
   // is spelled out because each row would otherwise give a pointer to a different class.
   return VisitPrimitiveKind(kind, [&](auto row) -> TypedContextHandler* {
      return new PrimitiveContextHandler<decltype(row)>(version, type, isArray, missingFields);
   });
}

}  // namespace SoapParse
}  // namespace Tavor
