#include "visitor.h"
#include "tavor/serialize/writeRaw.h"

#include <charconv>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <tavor/fault.h>
#include <tavor/managedType.h>
#include <tavor/soapSerialize.h>

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/soapVisitor";
const std::size_t FLUSH_SIZE = 16384;

const std::string NO_PREFIX;
const std::string FAULT_TAG = "fault";

const char SCHEMAS[] =
   " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\" xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\"";

// Whether the references of a version may say which server holds the object.
bool HasServerGuids(Version* version) {
   static Version* const sInternalVersion = FindInternalVersionByQadelName("qadel.version.version1");
   return version->IsCompatible(sInternalVersion);
}

DataField* GetDataField(Field* field) {
   return field == nullptr ? nullptr : field->_field;
}

bool IsItem(Field* field) {
   return field->_arrayIndex >= 0;
}

// Whether a value in a data field is declared to be of this very type.
bool IsDeclaredAs(Field* field, Type* type) {
   Type* declared = field->_field->GetType();
   if (!IsItem(field) || declared->GetKind() != Type::KIND_ARRAY)
      return type == declared;
   return type != nullptr && type->GetArrayType() == declared;
}

// Whether readers must be told the value's type.
bool IsUntyped(Field* field) {
   return GetDataField(field) == nullptr || IsDeclaredAs(field, GetType<Any>());
}

template<class T>
void AppendNumber(std::string& out, T value) {
   char digits[24];
   out.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
}

}  // namespace

void AppendEscaped(std::string& out, const std::string& text) {
   std::size_t begin = 0;  // of what is still to be copied
   for (std::size_t i = 0; i < text.size(); i++) {
      const char c = text[i];
      const char* entity = nullptr;
      char code[4] = "%";
      switch (c) {
         case '<': entity = "&lt;"; break;
         case '>': entity = "&gt;"; break;
         case '&': entity = "&amp;"; break;
         case '\'': entity = "&apos;"; break;
         case '"': entity = "&quot;"; break;
         case '\r': entity = "&#13;"; break;  // parsers would make it a line feed
         case '\t':
         case '\n': continue;
         default:
            if (static_cast<unsigned char>(c) >= 32)
               continue;
            code[1] = "01"[c >> 4];
            code[2] = "0123456789abcdef"[c & 15];
            entity = code;
      }
      out.append(text, begin, i - begin);
      out += entity;
      begin = i + 1;
   }
   out.append(text, begin, std::string::npos);
}

SoapSerializationVisitor::SoapSerializationVisitor(Lumarin::Writer* writer, Version* version,
                                                   const char* serverGuid, const char* rootTag,
                                                   unsigned flags)
   : _writer(writer),
     _version(version),
     _rootTag(rootTag == nullptr ? "obj" : rootTag),
     _serverGuid(serverGuid == nullptr ? "" : serverGuid),
     _wrapsRootFault(flags & F_WRAP_ROOT_FAULT),
     _isPretty(flags & F_PRETTY),
     _hasComments(flags & F_COMMENTS),
     _usesWsdlNamespace(!version->GetWsdlNamespace().empty() &&
                        version->GetWsdlNamespace() != version->GetServiceNamespace()),
     _writesServerGuid(HasServerGuids(version)),
     _defaultNamespace(Intern(GetEffectiveNamespace(version))),
     _moRefNamespace(GetNames(GetType<MoRef>()).ns) {}

const SoapSerializationVisitor::Namespace* SoapSerializationVisitor::Intern(const std::string& name) {
   for (const std::unique_ptr<Namespace>& ns : _namespaces)
      if (ns->name == name)
         return ns.get();
   _namespaces.push_back(
      std::make_unique<Namespace>(Namespace{name, name + ':', " xmlns:" + name + "=\"urn:" + name + '"'}));
   return _namespaces.back().get();
}

const SoapSerializationVisitor::TypeNames& SoapSerializationVisitor::GetNames(Type* type) {
   auto found = _names.find(type);
   if (found != _names.end())
      return found->second;
   Type* compatible = GetCompatibleType(type, _version);
   if (compatible == nullptr)
      compatible = type;
   TypeNames names = {compatible, &compatible->GetWsdlName(), nullptr};
   try {
      if (_usesWsdlNamespace) {
         names.ns = Intern(_version->GetWsdlNamespace());
      } else {
         const std::string& ns = _version->GetWsdlType(*names.wireName)->GetVersion()->GetServiceNamespace();
         names.ns = Intern(_version->IsInternal() ? sInternalPrefix + ns : ns);
      }
   } catch (const Lumarin::NotFoundException&) {
   }
   return _names.emplace(type, names).first->second;
}

Version* SoapSerializationVisitor::Begin(Field*, Any*) {
   const Namespace* ns =
      Intern(_usesWsdlNamespace ? _version->GetWsdlNamespace() : _version->GetServiceNamespace());
   _open.push_back({nullptr, nullptr, ns, &NO_PREFIX, nullptr, {}});
   return _version;
}

void SoapSerializationVisitor::End(Field*) {
   _open.pop_back();
   Flush();
}

void SoapSerializationVisitor::Flush() {
   if (!_text.empty())
      WriteRaw(_writer, _text);
   _text.clear();
}

void SoapSerializationVisitor::FlushIfFull() {
   if (_text.size() >= FLUSH_SIZE)
      Flush();
}

SoapSerializationVisitor::Tag SoapSerializationVisitor::GetTag(Field* field, Type* type) const {
   if (field == nullptr)
      return {&_rootTag, true, ALL_NAMESPACES};
   DataField* dataField = field->_field;
   if (dataField == nullptr || (IsItem(field) && dataField->GetType()->GetKind() == Type::KIND_ANY))
      return {_open.back().itemTag, true, NO_NAMESPACES};
   return {&dataField->GetName(), !IsDeclaredAs(field, type), NO_NAMESPACES};
}

void SoapSerializationVisitor::WriteDeclarations(Declarations declarations) {
   if (declarations == NO_NAMESPACES)
      return;
   if (declarations == ALL_NAMESPACES)
      _text += SCHEMAS;
   _text += " xmlns=\"urn:";
   _text += _defaultNamespace->name;
   _text += '"';
   const std::string& versionId = _version->GetVersionId();
   if (declarations == ALL_NAMESPACES && !versionId.empty())
      _text += " versionId=\"" + versionId + '"';
}

void SoapSerializationVisitor::OpenElement(const Tag& tag, const TypeNames* names, const std::string& qsId) {
   Indent();
   const Element& parent = _open.back();
   Element element = {tag.name, parent.prefix, parent.ns, parent.prefix, nullptr, {}};
   const std::string* declaration = &NO_PREFIX;
   if (!_usesWsdlNamespace && names->ns != nullptr) {
      element.ns = names->ns;
      if (names->ns == _defaultNamespace) {
         element.prefix = &NO_PREFIX;
      } else if (names->ns != parent.ns) {
         element.prefix = &names->ns->prefix;
         declaration = &names->ns->declaration;
      }
   }
   _text += '<';
   _text += *element.ownPrefix;
   _text += *tag.name;
   WriteDeclarations(tag.declarations);
   if (tag.showsType) {
      _text += " xsi:type=\"";
      _text += *element.prefix;
      _text += *names->wireName;
      _text += '"';
   }
   _text += *declaration;
   if (!qsId.empty())
      _text += " qs:id=\"" + qsId + '"';
   _text += '>';
   _open.push_back(std::move(element));
}

void SoapSerializationVisitor::OpenFaultWrapper(const Tag& tag) {
   Indent();
   const Element& parent = _open.back();
   Element element = {tag.name, parent.prefix, parent.ns, parent.prefix, nullptr, {}};
   _text += '<' + *element.ownPrefix + *tag.name;
   WriteDeclarations(tag.declarations);
   if (tag.showsType)
      _text += " xsi:type=\"" + *element.prefix + "LocalizedMethodFault\"";
   _text += '>';
   _open.push_back(std::move(element));
}

void SoapSerializationVisitor::CloseElement() {
   const Element& element = _open.back();
   _text += "</";
   _text += *element.ownPrefix;
   _text += *element.tag;
   _text += '>';
   if (_isPretty)
      _text += '\n';
   _open.pop_back();
   FlushIfFull();
}

void SoapSerializationVisitor::OpenDataObject(Field* field, Type* type, const std::string& qsId) {
   WriteOptionalComment(field);
   const TypeNames& names = GetNames(type);
   OpenElement(GetTag(field, names.type), &names, qsId);
   if (_isPretty)
      _text += '\n';
   _depth++;
}

void SoapSerializationVisitor::BeginDataObject(Field* field, Any* object) {
   OpenDataObject(field, object->_GetType(), std::string());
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
   if (!IsUntyped(field))
      return;
   DataField* dataField = GetDataField(field);
   Type* type = array->_GetType();
   Tag tag = {dataField == nullptr ? &_rootTag : &dataField->GetName(), true,
              dataField == nullptr ? ALL_NAMESPACES : NO_NAMESPACES};
   OpenElement(tag, &GetNames(type));
   _open.back().itemTag = &Lumarin::NarrowToType<ArrayType>(type)->GetItemType()->GetWsdlName();
}

void SoapSerializationVisitor::EndArray(Field* field) {
   if (IsUntyped(field))
      CloseElement();
   WriteComment("array end");
}

void SoapSerializationVisitor::BeginFault(Field* field, MethodFault* fault) {
   const TypeNames& names = GetNames(fault->_GetType());
   if (!_wrapsRootFault && _open.size() == 1) {
      LUMARIN_ASSERT(field == nullptr, "field == __null", SOURCE);
      OpenElement({&_rootTag, true, DEFAULT_NAMESPACE}, &names);
      if (_isPretty)
         _text += '\n';
      _depth++;
      return;
   }
   DataField* dataField = GetDataField(field);
   const std::string* tag = dataField != nullptr ? &dataField->GetName()
                            : field != nullptr   ? _open.back().itemTag
                                                 : &_rootTag;
   OpenFaultWrapper({tag, IsUntyped(field), field == nullptr ? ALL_NAMESPACES : NO_NAMESPACES});
   OpenElement({&FAULT_TAG, true, NO_NAMESPACES}, &names);
   _open.back().faultMessage = fault->GetMsg();
}

void SoapSerializationVisitor::EndFault(Field* field) {
   if (!_wrapsRootFault && _open.size() == 2) {
      EndDataObject(field);
      return;
   }
   const std::string message = std::move(_open.back().faultMessage);
   CloseElement();
   _text += '<' + GetPrefix() + "localizedMessage>";
   AppendEscaped(_text, message);
   _text += "</" + GetPrefix() + "localizedMessage>";
   CloseElement();
}

void SoapSerializationVisitor::BeginValue(const Tag& tag, const char* xsdName) {
   Indent();
   _text += '<';
   _text += GetPrefix();
   _text += *tag.name;
   WriteDeclarations(tag.declarations);
   if (tag.showsType) {
      _text += " xsi:type=\"";
      _text += xsdName;
      _text += '"';
   }
   _text += '>';
}

void SoapSerializationVisitor::EndValue(const Tag& tag) {
   _text += "</";
   _text += GetPrefix();
   _text += *tag.name;
   _text += '>';
   if (_isPretty)
      _text += '\n';
   FlushIfFull();
}

template<class T, class WriteText>
void SoapSerializationVisitor::Value(Field* field, const char* xsdName, WriteText writeText) {
   WriteOptionalComment(field);
   const Tag tag = GetTag(field, GetType<T>());
   BeginValue(tag, xsdName);
   writeText();
   EndValue(tag);
}

void SoapSerializationVisitor::BoolValue(Field* field, bool value) {
   Value<bool>(field, "xsd:boolean", [&] { _text += value ? "true" : "false"; });
}
void SoapSerializationVisitor::ByteValue(Field* field, signed char value) {
   Value<signed char>(field, "xsd:byte", [&] { AppendNumber(_text, static_cast<int>(value)); });
}
void SoapSerializationVisitor::ShortValue(Field* field, short value) {
   Value<short>(field, "xsd:short", [&] { AppendNumber(_text, value); });
}
void SoapSerializationVisitor::IntValue(Field* field, int value) {
   Value<int>(field, "xsd:int", [&] { AppendNumber(_text, value); });
}
void SoapSerializationVisitor::LongValue(Field* field, long long value) {
   Value<long long>(field, "xsd:long", [&] { AppendNumber(_text, value); });
}
void SoapSerializationVisitor::FloatValue(Field* field, float value) {
   Value<float>(field, "xsd:float", [&] { _text += Lumarin::PrintFormatter::PrintToString(value); });
}
void SoapSerializationVisitor::DoubleValue(Field* field, double value) {
   using Lumarin::PrintFormatter;
   Value<double>(field, "xsd:double",
                 [&] { _text += PrintFormatter::PrintToString(PrintFormatter::FormatDouble(value, "%lf")); });
}
void SoapSerializationVisitor::StringValue(Field* field, const std::string& value) {
   Value<std::string>(field, "xsd:string", [&] { AppendEscaped(_text, value); });
}
void SoapSerializationVisitor::DateTimeValue(Field* field, Lumarin::System::DateTime& value) {
   Value<Lumarin::System::DateTime>(field, "xsd:dateTime", [&] { _text += value.ToString(); });
}
void SoapSerializationVisitor::UriValue(Field* field, const Uri& value) {
   Value<Uri>(field, "xsd:anyURI", [&] { AppendEscaped(_text, value); });
}
void SoapSerializationVisitor::BinaryValue(Field* field, const Binary& value) {
   Value<Binary>(field, "xsd:base64Binary", [&] { _text += Lumarin::StringUtil::Base64Encode(value); });
}

void SoapSerializationVisitor::PropertyPathValue(Field* field, const PropertyPath& value) {
   const Tag tag = GetTag(field, GetType<PropertyPath>());
   BeginValue(tag, "xsd:string");
   AppendEscaped(_text, value);
   EndValue(tag);
}

// Peers know types and methods by their names on the wire.
void SoapSerializationVisitor::TypeNameValue(Field* field, const TypeName& value) {
   Value<TypeName>(field, "xsd:string", [&] {
      try {
         AppendEscaped(_text, GetTypeMap()->GetType(value)->GetWsdlName());
      } catch (const Lumarin::Exception&) {
         AppendEscaped(_text, value);
      }
   });
}

void SoapSerializationVisitor::MethodNameValue(Field* field, const MethodName& value) {
   ManagedMethod* method = nullptr;
   std::size_t dot = value.rfind('.');
   if (dot != std::string::npos) {
      try {
         auto type = dynamic_cast<ManagedObjectType*>(GetTypeMap()->GetType(value.substr(0, dot)));
         method = type == nullptr ? nullptr : type->GetMethod(value.substr(dot + 1));
      } catch (const Lumarin::Exception&) {
      }
   }
   Value<MethodName>(field, "xsd:string",
                     [&] { AppendEscaped(_text, method == nullptr ? value : method->GetWsdlName()); });
}

void SoapSerializationVisitor::EnumValue(Field* field, EnumType* type, const std::string& tag) {
   WriteOptionalComment(field);
   const TypeNames& names = GetNames(type);
   OpenElement(GetTag(field, names.type), &names);
   _text += tag;
   CloseElement();
}

void SoapSerializationVisitor::LinkValue(Field* field, const std::string& key) {
   DataField* dataField = GetDataField(field);
   const Tag tag = {dataField == nullptr ? &_rootTag : &dataField->GetName(), IsUntyped(field),
                    NO_NAMESPACES};
   WriteOptionalComment(field);
   BeginValue(tag, "xsd:string");
   AppendEscaped(_text, key);
   EndValue(tag);
}

void SoapSerializationVisitor::UnsetValue(Field*) {}

void SoapSerializationVisitor::MoRefValue(Field* field, MoRef* value) {
   DataField* dataField = GetDataField(field);
   Tag tag = GetTag(field, nullptr);
   if (dataField != nullptr && dataField->GetType()->GetKind() == Type::KIND_MANAGED_OBJECT)
      tag.showsType = false;

   WriteOptionalComment(field);
   Indent();
   _text += '<';
   _text += GetPrefix();
   _text += *tag.name;
   const std::string& versionId = _version->GetVersionId();
   bool isRoot = field == nullptr;
   if (isRoot && !versionId.empty())
      _text += " versionId=\"" + versionId + '"';
   _text += " type=\"";
   _text += GetWireName(value->GetMoType());
   _text += '"';
   const Lumarin::Optional<std::string>& ownGuid = value->GetServerGuid();
   if (_writesServerGuid && (ownGuid.IsSet() || !_serverGuid.empty())) {
      _text += " serverGuid=\"";
      AppendEscaped(_text, ownGuid.IsSet() ? ownGuid.Get() : _serverGuid);
      _text += '"';
   }
   if (tag.showsType)
      WriteMoRefType(isRoot);
   _text += '>';
   AppendEscaped(_text, value->GetId());
   EndValue(tag);
}

void SoapSerializationVisitor::WriteMoRefType(bool isRoot) {
   const Namespace* current = _open.back().ns;
   if (isRoot)
      _text += " xmlns=\"urn:" + current->name + '"';
   // A root reference may share the namespace that it stands in; elsewhere only the wire namespace needs no
   // prefix.
   bool needsPrefix = _moRefNamespace != nullptr && _moRefNamespace->name != _version->GetWsdlNamespace() &&
                      !(isRoot && current == _moRefNamespace);
   if (needsPrefix)
      _text += _moRefNamespace->declaration;
   _text += " xsi:type=\"";
   if (needsPrefix)
      _text += _moRefNamespace->prefix;
   _text += "ManagedObjectReference\"";
}

void SoapSerializationVisitor::Indent() {
   if (_isPretty)
      _text.append(3 * _depth, ' ');
}

void SoapSerializationVisitor::WriteComment(const char* text) {
   if (!_isPretty || !_hasComments)
      return;
   Indent();
   _text += "<!-- ";
   _text += text;
   _text += " -->\n";
}

void SoapSerializationVisitor::WriteOptionalComment(Field* field) {
   if (_isPretty && GetDataField(field) != nullptr && field->_field->IsOptional())
      WriteComment("optional");
}

void CreateSoapSerializationVisitor(Lumarin::Writer* writer, Version* version, const char* serverGuid,
                                    const char* rootTag, unsigned flags,
                                    Lumarin::Ref<SerializationVisitor>& out) {
   out = new SoapSerializationVisitor(writer, version, serverGuid, rootTag, flags);
}

}  // namespace Tavor
