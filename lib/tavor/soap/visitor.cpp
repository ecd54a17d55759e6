/*
 * Writes a value as SOAP elements while a walk calls back for each part of it. Begin pushes an
 * entry for the document onto `_open`, OpenElement pushes one for each element that may hold
 * others, and CloseElement pops it, so the top entry tells the prefix, namespace and item name for
 * the next child. GetTag picks an element's name and decides on xsi:type, while GetNames finds a
 * type's wire name and namespace and caches them. Elements with a single text mostly go through
 * WriteElement, which pushes nothing. Output gathers in `_out` until End flushes it, so Begin and
 * End must enclose all other callbacks.
 */
#include "visitor.h"

#include <charconv>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <tavor/fault.h>
#include <tavor/knownCast.h>
#include <tavor/managedType.h>
#include <tavor/soapSerialize.h>
#include "names.h"

namespace Tavor {
namespace {

using Lumarin::PrintFormatter;

const char* const SOURCE = "lib/tavor/soapVisitor";

const char SCHEMAS[] =
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\" xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"";

// Whether the references of a version may say which server holds the object.
bool HasServerGuids(Version* version) {
   static Version* const sInternalVersion = FindInternalVersionByQadelName("qadel.version.version1");
   return version->IsCompatible(sInternalVersion);
}

// Null for a null field as well as for a field without a data field, so callers can treat both as
// having no declaration.
DataField* GetDataField(Field* field) {
   return field == nullptr ? nullptr : field->_field;
}

bool IsItem(Field* field) {
   return field->_arrayIndex >= 0;
}

// Whether a value in a data field is declared to be of this very type.
bool IsDeclaredAs(Field* field, Type* type) {
   // Needs a field with a data field. For an item of a declared array the declaration names the
   // array, so the array type of `type` is compared: an int in a field declared as an array of int
   // matches. A null type never matches.
   Type* declared = field->_field->GetType();
   if (!IsItem(field) || declared->GetKind() != Type::KIND_ARRAY)
      return type == declared;
   return type != nullptr && type->GetArrayType() == declared;
}

// Whether readers must be told the value's type.
bool IsUntyped(Field* field) {
   // The null test must come first, because IsDeclaredAs dereferences the data field.
   return GetDataField(field) == nullptr || IsDeclaredAs(field, GetType<Any>());
}

[[noreturn]] void FailAsTooDeep() {
   throw Lumarin::InvalidArgumentException("value nested deeper than " +
                                           std::to_string(SoapParse::MAX_ELEMENT_DEPTH));
}

// The text of an integer.
class Digits {
public:
   // std::to_chars writes a signed char as a number, so 65 gives "65" and not "A". The view handed
   // out below points into this object and must not outlive it.
   template<class T>
   explicit Digits(T value) : _length(std::to_chars(_text, _text + sizeof _text, value).ptr - _text) {}

   operator std::string_view() const { return {_text, _length}; }

private:
   // The longest text is that of the smallest long long, 20 characters with its sign, so the
   // conversion can't run out of room.
   char _text[24];
   const std::size_t _length;
};

// Peers know types and methods by their names on the wire. What we don't know keeps its name.
const std::string& ToWireName(const TypeName& name) {
   // The result may refer to the argument itself, so it is good only as long as `name` lives.
   try {
      return GetTypeMap()->GetType(name)->GetWsdlName();
   } catch (const Lumarin::Exception&) {
      return name;
   }
}

const std::string& ToWireName(const MethodName& name) {
   // The last dot parts the type from the method: "a.b.C.Run" gives "a.b.C" and "Run".
   const std::size_t dot = name.rfind('.');
   if (dot == std::string::npos)
      return name;
   try {
      auto type = dynamic_cast<ManagedObjectType*>(GetTypeMap()->GetType(name.substr(0, dot)));
      if (ManagedMethod* method = type == nullptr ? nullptr : type->GetMethod(name.substr(dot + 1)))
         return method->GetWsdlName();
   } catch (const Lumarin::Exception&) {
   }
   // Reached when the type is unknown, is no managed object type, or has no such method.
   return name;
}

}  // namespace

// Members are initialized in the order of their declaration. `_defaultNamespace` has to stay
// declared after `_namespaces`, because Intern already searches that list and adds to it here.
SoapSerializationVisitor::SoapSerializationVisitor(Lumarin::Writer* writer, Version* version,
                                                   const char* serverGuid, const char* rootTag,
                                                   unsigned flags)
   : _out(writer),
     _version(version),
     _rootTag(rootTag == nullptr ? "obj" : rootTag),
     _serverGuid(serverGuid == nullptr ? "" : serverGuid),
     _wrapsRootFault(flags & F_WRAP_ROOT_FAULT),
     _isPretty(flags & F_PRETTY),
     _hasComments(flags & F_COMMENTS),
     _usesWsdlNamespace(!version->GetWsdlNamespace().empty() &&
                        version->GetWsdlNamespace() != version->GetServiceNamespace()),
     _writesServerGuid(HasServerGuids(version)),
     _defaultNamespace(Intern(GetEffectiveNamespace(version))) {}

// Gives one object for each name, so that namespaces can be compared by pointer. They are held by
// unique_ptr because the vector may move its elements as it grows, while `_open` and `_names` keep
// the addresses. For "b" the prefix is "b:" and the declaration is ` xmlns:b="urn:b"`.
const SoapSerializationVisitor::Namespace* SoapSerializationVisitor::Intern(const std::string& name) {
   for (const std::unique_ptr<Namespace>& ns : _namespaces)
      if (ns->name == name)
         return ns.get();
   _namespaces.push_back(
      std::make_unique<Namespace>(Namespace{name, name + ':', " xmlns:" + name + "=\"urn:" + name + '"'}));
   return _namespaces.back().get();
}

// Returns a copy, as a later insertion may move the entries of the flat map.
SoapSerializationVisitor::TypeNames SoapSerializationVisitor::GetNames(Type* type) {
   const auto found = _names.find(type);
   return found != _names.end() ? found->second : _names.emplace(type, FindNames(type)).first->second;
}

SoapSerializationVisitor::TypeNames SoapSerializationVisitor::FindNames(Type* type) {
   if (Type* compatible = GetCompatibleType(type, _version))
      type = compatible;
   const std::string& wireName = type->GetWsdlName();
   // With one namespace for everything there is no need to ask which version a type comes from.
   if (_usesWsdlNamespace)
      return {type, wireName, _defaultNamespace};
   try {
      // The namespace is that of the version the found type belongs to, which may differ from the
      // one being written. So elements of one document can need several namespaces.
      const std::string& ns = _version->GetWsdlType(wireName)->GetVersion()->GetServiceNamespace();
      return {type, wireName, Intern(_version->IsInternal() ? sInternalPrefix + ns : ns)};
   } catch (const Lumarin::NotFoundException&) {
      // A null namespace makes OpenElement keep the one around the element. Other exceptions pass
      // through to the caller.
      return {type, wireName, nullptr};
   }
}

Version* SoapSerializationVisitor::Begin(Field*, Any*) {
   _open.reserve(8);
   // The document's entry has no tag of its own. It keeps `_open.back()` valid at the root and
   // makes the size 1 there, which BeginFault relies on to recognize an outermost fault.
   _open.push_back(
      {{}, _usesWsdlNamespace ? _defaultNamespace : Intern(_version->GetServiceNamespace()), {}, {}});
   return _version;
}

void SoapSerializationVisitor::End(Field*) {
   _open.pop_back();
   _out.Flush();
}

SoapSerializationVisitor::Tag SoapSerializationVisitor::GetTag(Field* field, Type* type) const {
   // An array with an element of its own has used up the field's name, so its items take the name
   // of their type. An object among them pushes an entry with an empty item tag, and its fields go
   // by their own names again.
   if (!_open.back().itemTag.empty())
      return {_open.back().itemTag, true, NO_NAMESPACES};
   if (GetDataField(field) == nullptr)
      return {_rootTag, true, ALL_NAMESPACES};
   // A value of a derived type in a field declared as the base shows its type; a value of exactly
   // the declared type doesn't.
   return {field->_field->GetName(), !IsDeclaredAs(field, type), NO_NAMESPACES};
}

void SoapSerializationVisitor::BeginStartTag(const Tag& tag, std::string_view typePrefix,
                                             std::string_view typeName) {
   // The document's entry counts too, so with MAX_ELEMENT_DEPTH entries open the element started
   // here is at the deepest level allowed. The test precedes all output for the element.
   if (_open.size() > SoapParse::MAX_ELEMENT_DEPTH)
      FailAsTooDeep();
   Indent();
   _out.Append("<", GetPrefix(), tag.name);
   if (tag.declarations != NO_NAMESPACES)
      WriteDeclarations(tag.declarations);
   // For the built-in types the prefix is empty, as their names already begin with "xsd:".
   if (tag.showsType)
      _out.Append(" xsi:type=\"", typePrefix, typeName, "\"");
}

void SoapSerializationVisitor::WriteDeclarations(Declarations declarations) {
   if (declarations == ALL_NAMESPACES)
      _out << SCHEMAS;
   // With DEFAULT_NAMESPACE this attribute is the only one written, so the xsi prefix has to be
   // declared by what encloses the element.
   _out << " xmlns=\"urn:" << _defaultNamespace->name << '"';
   if (declarations == ALL_NAMESPACES)
      WriteVersionId();
}

void SoapSerializationVisitor::WriteVersionId() {
   if (!_version->GetVersionId().empty())
      _out << " versionId=\"" << _version->GetVersionId() << '"';
}

void SoapSerializationVisitor::WriteEndTag(std::string_view name) {
   _out.Append("</", GetPrefix(), name, ">");
   EndLine();
}

// Three cases set the names of the children. A type in the default namespace needs no prefix; one
// in a namespace other than the current declares it here; an unknown or unchanged namespace is
// inherited. In a default namespace "a", a shown type T of "b" gives `<x xsi:type="b:T"
// xmlns:b="urn:b">`, and a child y becomes `<b:y>`.
void SoapSerializationVisitor::OpenElement(const Tag& tag, const TypeNames& names, std::string_view qsId) {
   const Namespace* ns = _open.back().ns;
   std::string_view prefix = GetPrefix();
   std::string_view declaration;
   if (names.ns == _defaultNamespace) {
      ns = names.ns;
      prefix = {};
   } else if (names.ns != nullptr && names.ns != ns) {
      ns = names.ns;
      prefix = ns->prefix;
      declaration = ns->declaration;
   }
   BeginStartTag(tag, prefix, names.wireName);
   _out << declaration;
   if (!qsId.empty())
      _out << " qs:id=\"" << qsId << '"';
   _out << '>';
   // Pushed after the start tag, which still needs the prefix of the parent. The entry keeps just
   // a view of the name, whose text must last until CloseElement.
   _open.push_back({tag.name, ns, prefix, {}});
}

void SoapSerializationVisitor::CloseElement() {
   const std::string_view name = _open.back().name;
   // Popped before the end tag is written, so that GetPrefix gives the parent's prefix again, the
   // same as in the start tag.
   _open.pop_back();
   WriteEndTag(name);
}

void SoapSerializationVisitor::OpenDataObject(Field* field, Type* type, std::string_view qsId) {
   WriteOptionalComment(field);
   const TypeNames names = GetNames(type);
   // Compares `names.type` with the declaration, not `type`. An object that the version knows only
   // by its base counts as that base, and shows no xsi:type in a field declared as the base.
   OpenElement(GetTag(field, names.type), names, qsId);
   EndLine();
   _depth++;
}

void SoapSerializationVisitor::BeginDataObject(Field* field, Any* object) {
   OpenDataObject(field, object->_GetType(), {});
}

void SoapSerializationVisitor::EndDataObject(Field*) {
   _depth--;
   Indent();
   CloseElement();
}

// The items of a declared array stand side by side, each named by the field. Any other array is an element
// that holds them, each named by its type.
void SoapSerializationVisitor::BeginArray(Field* field, Any* array) {
   WriteOptionalComment(field);
   WriteComment("array start");
   // A declared array writes no element and pushes no entry. EndArray makes the same test, and the
   // two must agree or `_open` gets out of step.
   if (!IsUntyped(field))
      return;
   DataField* dataField = GetDataField(field);
   Type* type = array->_GetType();
   OpenElement(dataField == nullptr ? Tag{_rootTag, true, ALL_NAMESPACES}
                                    : Tag{dataField->GetName(), true, NO_NAMESPACES},
               GetNames(type));
   // Set after OpenElement, since it belongs to the entry pushed there. The array's own tag is
   // still named by the field or the root.
   _open.back().itemTag = KnownNarrow<ArrayType>(type)->GetItemType()->GetWsdlName();
}

void SoapSerializationVisitor::EndArray(Field* field) {
   if (IsUntyped(field))
      CloseElement();
   WriteComment("array end");
}

void SoapSerializationVisitor::BeginFault(Field* field, MethodFault* fault) {
   const TypeNames names = GetNames(fault->_GetType());
   // Only an outermost fault can go without the wrapper, and then it is written much like a data
   // object. Any other takes the form
   // `<x><fault>...</fault><localizedMessage>...</localizedMessage></x>`.
   if (!_wrapsRootFault && _open.size() == 1) {
      LUMARIN_ASSERT(field == nullptr, "field == __null", SOURCE);
      OpenElement({_rootTag, true, DEFAULT_NAMESPACE}, names);
      EndLine();
      _depth++;
      return;
   }
   // The wrapper stays in the namespace around it, and goes by its field's name even among items.
   DataField* dataField = GetDataField(field);
   OpenElement(dataField == nullptr ? GetTag(field, nullptr)
                                    : Tag{dataField->GetName(), IsUntyped(field), NO_NAMESPACES},
               {nullptr, "LocalizedMethodFault", nullptr});
   OpenElement({"fault", true, NO_NAMESPACES}, names);
   // EndFault isn't given the fault, so its message is kept here. It takes a stack, because a
   // fault may hold further faults in its fields.
   _faultMessages.push_back(fault->GetMsg());
}

void SoapSerializationVisitor::EndFault(Field* field) {
   // The size is 2 here, not 1, as the fault's own element is still open. A wrapped fault has at
   // least 3 entries: document, wrapper and fault. EndDataObject also takes back the indentation
   // that BeginFault added.
   if (!_wrapsRootFault && _open.size() == 2) {
      EndDataObject(field);
      return;
   }
   // Closes the inner "fault" first, so that the message becomes its sibling within the wrapper
   // and takes the prefix of the wrapper's children.
   CloseElement();
   _out << '<' << GetPrefix() << "localizedMessage>" << Escaped{_faultMessages.back()} << "</" << GetPrefix()
        << "localizedMessage>";
   _faultMessages.pop_back();
   CloseElement();
}

// Pushes no entry, since nothing can nest in it, and both tags see the same prefix. A text goes
// out as markup unless it is wrapped in Escaped, so only forms without special characters, such as
// digits or Base64, may come bare.
template<class Text>
void SoapSerializationVisitor::WriteElement(const Tag& tag, std::string_view xsdName, const Text& text) {
   BeginStartTag(tag, {}, xsdName);
   _out << '>' << text;
   WriteEndTag(tag.name);
}

// T is the type to compare with the field's declaration, while `xsdName` is what the reader sees
// if they differ.
template<class T, class Text>
void SoapSerializationVisitor::WriteValue(Field* field, std::string_view xsdName, const Text& text) {
   WriteOptionalComment(field);
   WriteElement(GetTag(field, GetType<T>()), xsdName, text);
}

void SoapSerializationVisitor::BoolValue(Field* field, bool value) {
   WriteValue<bool>(field, "xsd:boolean", std::string_view(value ? "true" : "false"));
}
void SoapSerializationVisitor::ByteValue(Field* field, signed char value) {
   WriteValue<signed char>(field, "xsd:byte", Digits(value));
}
void SoapSerializationVisitor::ShortValue(Field* field, short value) {
   WriteValue<short>(field, "xsd:short", Digits(value));
}
void SoapSerializationVisitor::IntValue(Field* field, int value) {
   WriteValue<int>(field, "xsd:int", Digits(value));
}
void SoapSerializationVisitor::LongValue(Field* field, long long value) {
   WriteValue<long long>(field, "xsd:long", Digits(value));
}
void SoapSerializationVisitor::FloatValue(Field* field, float value) {
   WriteValue<float>(field, "xsd:float", PrintFormatter::PrintToString(value));
}
void SoapSerializationVisitor::DoubleValue(Field* field, double value) {
   WriteValue<double>(field, "xsd:double",
                      PrintFormatter::PrintToString(PrintFormatter::FormatDouble(value, "%lf")));
}
void SoapSerializationVisitor::StringValue(Field* field, const std::string& value) {
   WriteValue<std::string>(field, "xsd:string", Escaped{value});
}
void SoapSerializationVisitor::DateTimeValue(Field* field, Lumarin::System::DateTime& value) {
   WriteValue<Lumarin::System::DateTime>(field, "xsd:dateTime", value.ToString());
}
void SoapSerializationVisitor::UriValue(Field* field, const Uri& value) {
   WriteValue<Uri>(field, "xsd:anyURI", Escaped{value});
}
void SoapSerializationVisitor::BinaryValue(Field* field, const Binary& value) {
   WriteValue<Binary>(field, "xsd:base64Binary", Lumarin::StringUtil::Base64Encode(value));
}
void SoapSerializationVisitor::TypeNameValue(Field* field, const TypeName& value) {
   // A shown type says just xsd:string, so the element doesn't tell a type name from any other
   // text.
   WriteValue<TypeName>(field, "xsd:string", Escaped{ToWireName(value)});
}
void SoapSerializationVisitor::MethodNameValue(Field* field, const MethodName& value) {
   WriteValue<MethodName>(field, "xsd:string", Escaped{ToWireName(value)});
}
void SoapSerializationVisitor::PropertyPathValue(Field* field, const PropertyPath& value) {
   WriteElement(GetTag(field, GetType<PropertyPath>()), "xsd:string", Escaped{value});
}

void SoapSerializationVisitor::EnumValue(Field* field, EnumType* type, const std::string& tag) {
   WriteOptionalComment(field);
   const TypeNames names = GetNames(type);
   // An enum holds one text, but its type may be in another namespace, which only OpenElement can
   // declare.
   OpenElement(GetTag(field, names.type), names);
   _out << tag;
   CloseElement();
}

void SoapSerializationVisitor::LinkValue(Field* field, const std::string& key) {
   DataField* dataField = GetDataField(field);
   WriteOptionalComment(field);
   // Goes by the field's name even within an array's own element, as GetTag isn't asked.
   WriteElement({dataField == nullptr ? _rootTag : dataField->GetName(), IsUntyped(field), NO_NAMESPACES},
                "xsd:string", Escaped{key});
}

// An unset field leaves no trace in the document.
void SoapSerializationVisitor::UnsetValue(Field*) {}

// Its attributes have an order of their own.
void SoapSerializationVisitor::MoRefValue(Field* field, MoRef* value) {
   const std::string_view name = GetTag(field, nullptr).name;
   const bool isRoot = field == nullptr;
   WriteOptionalComment(field);
   // Asks for no xsi:type here, because it has to follow the type and serverGuid attributes.
   BeginStartTag({name, false, NO_NAMESPACES}, {}, {});
   if (isRoot)
      WriteVersionId();
   _out << " type=\"" << GetWireName(value->GetMoType()) << '"';
   const Lumarin::Optional<std::string>& ownGuid = value->GetServerGuid();
   // The reference's own GUID wins over the visitor's, even when it is set to an empty text.
   if (_writesServerGuid && (ownGuid.IsSet() || !_serverGuid.empty()))
      _out << " serverGuid=\"" << Escaped{ownGuid.IsSet() ? ownGuid.Get() : _serverGuid} << '"';
   DataField* dataField = GetDataField(field);
   // Only a field declared as a managed object makes the type plain. Items of a declared array do
   // get an xsi:type, since the field's type is then the array.
   if (dataField == nullptr || dataField->GetType()->GetKind() != Type::KIND_MANAGED_OBJECT)
      WriteMoRefType(isRoot);
   _out << '>' << Escaped{value->GetId()};
   WriteEndTag(name);
}

void SoapSerializationVisitor::WriteMoRefType(bool isRoot) {
   const Namespace* current = _open.back().ns;
   const Namespace* own = GetNames(GetType<MoRef>()).ns;  // null when the version has no references
   // A type name without a prefix belongs to the default namespace, so a root reference has to
   // declare one before naming its type.
   if (isRoot)
      _out << " xmlns=\"urn:" << current->name << '"';
   // A root reference may share the namespace that it stands in; elsewhere only the wire namespace needs no
   // prefix.
   if (own != nullptr && own->name != _version->GetWsdlNamespace() && !(isRoot && current == own))
      _out << own->declaration << " xsi:type=\"" << own->prefix << "ManagedObjectReference\"";
   else
      _out << " xsi:type=\"ManagedObjectReference\"";
}

void SoapSerializationVisitor::Indent() {
   for (int level = 0; _isPretty && level < _depth; level++)
      _out << "   ";
}

// Called after end tags and after the start tags of elements with fields, so that pretty printing
// adds no blanks to the text of a value.
void SoapSerializationVisitor::EndLine() {
   if (_isPretty)
      _out << '\n';
}

void SoapSerializationVisitor::WriteComment(const char* text) {
   // Comments need both flags, as each takes a line of its own. The text must not contain "--",
   // which XML forbids within a comment.
   if (!_isPretty || !_hasComments)
      return;
   Indent();
   _out << "<!-- " << text << " -->\n";
}

void SoapSerializationVisitor::WriteOptionalComment(Field* field) {
   // The data field is tested before it is used, because roots have none.
   if (_isPretty && GetDataField(field) != nullptr && field->_field->IsOptional())
      WriteComment("optional");
}

void CreateSoapSerializationVisitor(Lumarin::Writer* writer, Version* version, const char* serverGuid,
                                    const char* rootTag, unsigned flags,
                                    Lumarin::Ref<SerializationVisitor>& out) {
   out = new SoapSerializationVisitor(writer, version, serverGuid, rootTag, flags);
}

}  // namespace Tavor
