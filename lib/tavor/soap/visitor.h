#pragma once

// The visitor that writes values as SOAP elements.
//
// The elements of a type's fields belong to the namespace of that type. The document's default namespace
// needs no prefix; any other is declared where it begins. An xsi:type stands where the declaration doesn't
// tell the type.

#include <memory>
#include <string>
#include <vector>

#include <lumarin/stream.h>
#include <boost/unordered_map.hpp>

#include <tavor/serialize.h>
#include <tavor/version.h>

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
   void OpenDataObject(Field* field, Type* type, const std::string& qsId);
   const std::string& GetWireName(Type* type) { return *GetNames(type).wireName; }
   // What goes before the names of the elements at this place.
   const std::string& GetPrefix() const { return *_open.back().prefix; }
   const std::string& GetServerGuid() const { return _serverGuid; }

   // Text goes through this buffer, and from there to the writer in larger pieces: whoever ends an element
   // calls `FlushIfFull`.
   std::string _text;
   void FlushIfFull();

private:
   struct Namespace {
      std::string name;
      std::string prefix;       // name:
      std::string declaration;  // of that prefix
   };
   // What the version calls a type.
   struct TypeNames {
      Type* type;  // the type itself, or its nearest base that the version knows
      const std::string* wireName;
      const Namespace* ns;  // null when the version doesn't find the name
   };
   // An open element, and outermost the document.
   struct Element {
      const std::string* tag;
      const std::string* ownPrefix;  // of its own name
      const Namespace* ns;           // of its children
      const std::string* prefix;     // of its children's names
      const std::string* itemTag;    // names the items of an array that has no field to name them
      std::string faultMessage;
   };
   // The namespaces that an element declares: those of a document at its root, only the default one for a
   // fault within a reply, else none.
   enum Declarations { NO_NAMESPACES, DEFAULT_NAMESPACE, ALL_NAMESPACES };
   // How an element is written.
   struct Tag {
      const std::string* name;
      bool showsType;
      Declarations declarations;
   };

   const Namespace* Intern(const std::string& name);
   const TypeNames& GetNames(Type* type);
   Tag GetTag(Field* field, Type* type) const;

   void OpenElement(const Tag& tag, const TypeNames* names, const std::string& qsId = std::string());
   // The element around a fault and its message.
   void OpenFaultWrapper(const Tag& tag);
   void WriteDeclarations(Declarations declarations);
   void CloseElement();
   void WriteMoRefType(bool isRoot);

   // An element that holds one text: all that most values need.
   void BeginValue(const Tag& tag, const char* xsdName);
   void EndValue(const Tag& tag);
   template<class T, class WriteText>
   void Value(Field* field, const char* xsdName, WriteText writeText);

   void Indent();
   void WriteComment(const char* text);
   void WriteOptionalComment(Field* field);
   void Flush();

   const Lumarin::Ref<Lumarin::Writer> _writer;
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
   boost::unordered_map<Type*, TypeNames> _names;
   const Namespace* _defaultNamespace;
   const Namespace* _moRefNamespace;  // null when the version has no references
   std::vector<Element> _open;
};

// Appends `text` with the characters escaped that XML gives a meaning. Control characters, which XML forbids,
// become "%" and two hexadecimal digits.
void AppendEscaped(std::string& out, const std::string& text);

}  // namespace Tavor
