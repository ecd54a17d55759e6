#pragma once

// The visitor that writes values as SOAP elements.
//
// The elements of a type's fields belong to the namespace of that type. The document's default namespace
// needs no prefix; any other is declared where it begins. An xsi:type stands where the declaration doesn't
// tell the type.
//
// Two readers take the elements apart: parse/ while a message arrives, and domReader.cpp from a document in
// memory. The test of random values (tests/serialize/soapValue_test.cpp) goes through all three.

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include <lumarin/stream.h>
#include <boost/unordered/unordered_flat_map.hpp>

#include <tavor/serialize.h>
#include <tavor/version.h>
#include "xmlBuffer.h"

namespace Tavor {

class SoapSerializationVisitor : public virtual SerializationVisitor, public Lumarin::ObjectImpl {
public:
   SoapSerializationVisitor(Lumarin::Writer* writer, Version* version, const char* serverGuid,
                            const char* rootTag, unsigned flags);

   Version* Begin(Field* field, Any* value) override;
   void End(Field* field) override;
   void BeginDataObject(Field* field, Any* object) override;
   void EndDataObject(Field* field) override;
   void BeginArray(Field* field, Any* array) override;
   void EndArray(Field* field) override;
   void BeginFault(Field* field, MethodFault* fault) override;
   void EndFault(Field* field) override;
   void BoolValue(Field* field, bool value) override;
   void ByteValue(Field* field, signed char value) override;
   void ShortValue(Field* field, short value) override;
   void IntValue(Field* field, int value) override;
   void LongValue(Field* field, long long value) override;
   void FloatValue(Field* field, float value) override;
   void DoubleValue(Field* field, double value) override;
   void StringValue(Field* field, const std::string& value) override;
   void DateTimeValue(Field* field, Lumarin::System::DateTime& value) override;
   void UriValue(Field* field, const Uri& value) override;
   void BinaryValue(Field* field, const Binary& value) override;
   void MoRefValue(Field* field, MoRef* value) override;
   void LinkValue(Field* field, const std::string& key) override;
   void EnumValue(Field* field, EnumType* type, const std::string& tag) override;
   void PropertyPathValue(Field* field, const PropertyPath& value) override;
   void TypeNameValue(Field* field, const TypeName& value) override;
   void MethodNameValue(Field* field, const MethodName& value) override;
   void UnsetValue(Field* field) override;

protected:
   // Opens the element of a data object. `qsId` is "" for none.
   void OpenDataObject(Field* field, Type* type, std::string_view qsId);
   std::string_view GetWireName(Type* type) { return GetNames(type).wireName; }
   // What goes before the names of the elements at this place.
   std::string_view GetPrefix() const { return _open.back().prefix; }
   const std::string& GetServerGuid() const { return _serverGuid; }

   XmlBuffer _out;  // flushed at the end of each walk

private:
   struct Namespace {
      std::string name;
      std::string prefix;       // name:
      std::string declaration;  // of that prefix
   };
   // What the version calls a type.
   struct TypeNames {
      Type* type;  // the type itself, or its nearest base that the version knows
      std::string_view wireName;
      const Namespace* ns;  // null when the version doesn't find the name
   };
   // An open element, and outermost the document.
   struct Element {
      std::string_view name;
      const Namespace* ns;       // of its children
      std::string_view prefix;   // of its children's names
      std::string_view itemTag;  // names the children of an array's own element; empty in any other
   };
   // The namespaces that an element declares: those of a document at its root, only the default one for a
   // fault within a reply, else none.
   enum Declarations { NO_NAMESPACES, DEFAULT_NAMESPACE, ALL_NAMESPACES };
   // How an element is written.
   struct Tag {
      std::string_view name;
      bool showsType;
      Declarations declarations;
   };

   const Namespace* Intern(const std::string& name);
   TypeNames GetNames(Type* type);
   TypeNames FindNames(Type* type);
   Tag GetTag(Field* field, Type* type) const;

   // All of a start tag but its ">", so that more attributes may follow.
   void BeginStartTag(const Tag& tag, std::string_view typePrefix, std::string_view typeName);
   void WriteDeclarations(Declarations declarations);
   void WriteVersionId();
   void WriteMoRefType(bool isRoot);
   void WriteEndTag(std::string_view name);

   // An element whose type may have a namespace of its own, and which may hold others.
   void OpenElement(const Tag& tag, const TypeNames& names, std::string_view qsId = {});
   void CloseElement();
   // An element that holds one text: all that most values need.
   template<class Text>
   void WriteElement(const Tag& tag, std::string_view xsdName, const Text& text);
   template<class T, class Text>
   void WriteValue(Field* field, std::string_view xsdName, const Text& text);

   void Indent();
   void EndLine();
   void WriteComment(const char* text);
   void WriteOptionalComment(Field* field);

   const Lumarin::Ref<Version> _version;
   const std::string _rootTag;
   const std::string _serverGuid;
   const bool _wrapsRootFault;
   const bool _isPretty;
   const bool _hasComments;
   const bool _usesWsdlNamespace;  // one namespace for everything
   const bool _writesServerGuid;
   int _depth = 0;  // of the indentation

   std::vector<std::unique_ptr<Namespace>> _namespaces;
   boost::unordered_flat_map<Type*, TypeNames> _names;
   const Namespace* const _defaultNamespace;
   std::vector<Element> _open;
   std::vector<std::string> _faultMessages;  // of the open faults, which end with them
};

}  // namespace Tavor
