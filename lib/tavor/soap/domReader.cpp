#include "domReader.h"

#include <vector>

#include <lumarin/exception.h>
#include <lumarin/panic.h>

#include <qadel/core/faults.h>
#include <tavor/managedType.h>
#include <tavor/moRef.h>
#include <tavor/version.h>
#include "tavor/values/throwFault.h"
#include "text.h"

namespace Tavor {
namespace {

using Lumarin::Xml::ElementNode;
using Lumarin::Xml::GetFirstChildElement;
using Lumarin::Xml::GetNextSiblingElement;

// The version that an element's default namespace and versionId name.
Version* FindVersionOf(ElementNode* element) {
   std::string ns, versionId;
   if (!element->GetAttribute("xmlns", ns))
      throw Lumarin::InvalidArgumentException("Expected version attribute; not found");
   bool hasId = element->GetAttribute("versionId", versionId);
   Version* version = nullptr;
   if (ns.compare(0, 4, "urn:") == 0)
      version = hasId ? FindVersion(ns.substr(4), versionId) : FindVersionByWsdlNamespace(ns.substr(4));
   if (version == nullptr)
      throw Lumarin::InvalidArgumentException(hasId ? ns + "/" + versionId : ns);
   return version;
}

// The name in an xsi:type attribute, without its prefix.
bool GetXsiTypeName(ElementNode* element, std::string& name) {
   if (!element->GetAttribute("xsi:type", name))
      return false;
   name.erase(0, name.rfind(':') + 1);
   return true;
}

bool IsBlank(const std::string& text) {
   return text.find_first_not_of(" \t\r\n") == std::string::npos;
}

// The elements below a node, and the texts that are not blank.
int CountNodes(const Lumarin::Xml::Node* top) {
   int count = 0;
   for (const Lumarin::Xml::Node* node = top->GetFirstChild(); node; node = node->GetNextSibling()) {
      if (auto* text = dynamic_cast<const Lumarin::Xml::TextNode*>(node))
         count += !IsBlank(text->GetText());
      else if (dynamic_cast<const ElementNode*>(node))
         count += 1 + CountNodes(node);
   }
   return count;
}

class SoapDeserializationVistorImpl : public virtual SoapDeserializationVistor, public Lumarin::ObjectImpl {
public:
   SoapDeserializationVistorImpl(Version* version, Type* type, ElementNode* start, bool rootFaultWrapped)
      : _version(version), _isRootFaultWrapped(rootFaultWrapped) {
      LUMARIN_ASSERT(start != nullptr, "start != __null", "lib/tavor/soap/domReader");
      if (version == nullptr)
         _version = FindVersionOf(start);
      Reset(start, type);
   }

   void Reset(ElementNode* start, Type* type) override {
      _start = start;
      _rootType = type == nullptr ? GetType<Any>() : type;
      _open.clear();
   }

   Type* Begin(Lumarin::Ref<Version>& version) override {
      version = _version;
      return _rootType;
   }
   void End() override {}

   Type* BeginDataObject(Field* field) override {
      ElementNode* element = TakeElement(field);
      Type* type = GetDynamicType(element, field);
      _open.push_back({GetFirstChildElement(element), false});
      ArrayType* arrayType = dynamic_cast<ArrayType*>(type);
      return arrayType == nullptr ? type : arrayType->GetItemType();
   }
   void EndDataObject(Field*) override { _open.pop_back(); }

   int BeginArray(Field* field) override {
      bool isWrapped = IsWrapped(field);
      ElementNode* element = _open.empty() ? _start.Get() : _open.back().cursor;
      bool isItem = field != nullptr && field->_arrayIndex >= 0;
      if (!_open.empty() && element != nullptr && field != nullptr && field->_field != nullptr &&
          !(isWrapped && isItem) && element->GetName() != field->_field->GetName())
         element = nullptr;
      if (!isWrapped)
         return CountSiblings(element, true);
      if (_open.empty())
         _start = GetNextSiblingElement(element);
      else
         _open.back().cursor = GetNextSiblingElement(element);
      _takenNodes++;
      ElementNode* firstItem = GetFirstChildElement(element);
      _open.push_back({firstItem, false, true});
      return CountSiblings(firstItem, false);
   }
   void EndArray(Field* field) override {
      if (IsWrapped(field))
         _open.pop_back();
   }

   Type* BeginAny(Field* field) override {
      return GetDynamicType(_open.empty() ? _start.Get() : _open.back().cursor, field);
   }
   void EndAny(Field*) override {}

   Type* BeginFault(Field* field, std::string& message) override {
      if (!_isRootFaultWrapped && _open.empty())
         return BeginDataObject(field);
      ElementNode* element = TakeElement(field);
      ElementNode* fault = element == nullptr ? nullptr : element->FindChild("fault");
      _open.push_back({GetFirstChildElement(fault), element != nullptr && fault == nullptr});
      if (fault == nullptr)
         return nullptr;
      _takenNodes++;
      if (ElementNode* text = element->FindChild("localizedMessage")) {
         _takenNodes++;
         message = TakeText(text);
      }
      std::string typeName;
      return GetXsiTypeName(fault, typeName) ? _version->GetWsdlType(typeName) : nullptr;
   }
   void EndFault(Field*) override {
      bool isBroken = _open.back().isBrokenFault;
      _open.pop_back();
      if (isBroken)
         ThrowInvalidRequest("Message contained invalid fault field");
   }

   bool BoolValue(Field* field, bool& value) override { return ReadText(field, value); }
   bool ByteValue(Field* field, signed char& value) override { return ReadText(field, value); }
   bool ShortValue(Field* field, short& value) override { return ReadText(field, value); }
   bool IntValue(Field* field, int& value) override { return ReadText(field, value); }
   bool LongValue(Field* field, long long& value) override { return ReadText(field, value); }
   bool FloatValue(Field* field, float& value) override { return ReadText(field, value); }
   bool DoubleValue(Field* field, double& value) override { return ReadText(field, value); }
   bool StringValue(Field* field, std::string& value) override { return ReadText(field, value); }
   bool DateTimeValue(Field* field, Lumarin::System::DateTime& value) override {
      return ReadText(field, value);
   }
   bool UriValue(Field* field, Uri& value) override { return ReadText(field, value); }
   bool BinaryValue(Field* field, Binary& value) override { return ReadText(field, value); }
   bool LinkValue(Field* field, std::string& key) override { return ReadText(field, key); }
   bool EnumValue(Field* field, std::string& tag) override { return ReadText(field, tag); }
   bool PropertyPathValue(Field* field, PropertyPath& value) override {
      return ReadText(field, static_cast<std::string&>(value));
   }
   bool TypeNameValue(Field* field, TypeName& value) override {
      std::string wireName;
      bool isPresent = ReadText(field, wireName);
      if (isPresent)
         value = ToTypeName(_version, wireName);
      return isPresent;
   }
   bool MethodNameValue(Field* field, MethodName& value) override {
      std::string wireName;
      bool isPresent = ReadText(field, wireName);
      if (isPresent)
         value = ToMethodName(_version, wireName);
      return isPresent;
   }

   bool MoRefValue(Field* field, Lumarin::Ref<MoRef>& value) override {
      ElementNode* element = TakeElement(field);
      if (element == nullptr)
         return false;
      std::string typeName, serverGuid;
      if (!element->GetAttribute("type", typeName))
         ThrowInvalidRequest("type");
      ManagedObjectType* type = nullptr;
      try {
         type = dynamic_cast<ManagedObjectType*>(_version->GetWsdlType(typeName));
      } catch (const Lumarin::Exception&) {
      }
      if (type == nullptr)
         ThrowInvalidRequest("type");
      Lumarin::Optional<std::string> guid;
      if (element->GetAttribute("serverGuid", serverGuid) && !serverGuid.empty())
         guid.Set(serverGuid);
      value = new MoRef(type, TakeText(element), guid);
      return true;
   }

   int GetTakenNodes() const { return _takenNodes; }

private:
   // An open data object, fault or array with an element of its own.
   struct Container {
      ElementNode* cursor;  // the next child to take; null when none is left
      bool isBrokenFault;
      bool isArray = false;
   };

   // Whether the value stands in an array's own element, where it may have any name.
   bool IsUntypedItem(Field* field) const {
      return field->_field == nullptr || (!_open.empty() && _open.back().isArray);
   }

   // Whether an array has an element of its own. Else its items stand side by side.
   bool IsWrapped(Field* field) const {
      if (field != nullptr && field->_arrayIndex >= 0)
         return true;
      Type* declared = field == nullptr || field->_field == nullptr ? _rootType : field->_field->GetType();
      return declared->GetKind() == Type::KIND_ANY;
   }

   static int CountSiblings(ElementNode* first, bool onlySameName) {
      int count = 0;
      const std::string name = first == nullptr ? std::string() : first->GetName();
      for (ElementNode* element = first; element != nullptr; element = GetNextSiblingElement(element)) {
         if (onlySameName && element->GetName() != name)
            break;
         count++;
      }
      return count;
   }

   // The next element, if it is the field's; null leaves it for another field.
   ElementNode* TakeElement(Field* field) {
      if (_open.empty()) {
         Lumarin::Ref<ElementNode> element = _start;
         _start = GetNextSiblingElement(element);
         _takenNodes += element != nullptr;
         return element;
      }
      ElementNode*& cursor = _open.back().cursor;
      ElementNode* element = cursor;
      if (element == nullptr)
         return nullptr;
      if (field != nullptr && !IsUntypedItem(field) && element->GetName() != field->_field->GetName())
         return nullptr;
      cursor = GetNextSiblingElement(element);
      _takenNodes++;
      return element;
   }

   std::string TakeText(ElementNode* element) {
      const std::string text = GetElementText(element);
      _takenNodes += !IsBlank(text);
      return text;
   }

   Type* GetDynamicType(ElementNode* element, Field* field) {
      if (element == nullptr)
         return nullptr;
      DataField* dataField = field == nullptr ? nullptr : field->_field;
      if (dataField != nullptr && !IsUntypedItem(field) && element->GetName() != dataField->GetName())
         return nullptr;
      std::string typeName;
      if (GetXsiTypeName(element, typeName))
         return typeName == "LocalizedMethodFault" ? GetType<MethodFault>() : _version->GetWsdlType(typeName);
      Type* type = _rootType;
      if (dataField != nullptr && IsUntypedItem(field))
         type = _version->GetWsdlType(element->GetName());
      else if (dataField != nullptr)
         type = dataField->IsArray() ? Lumarin::NarrowToType<ArrayType>(dataField->GetType())->GetItemType()
                                     : dataField->GetType();
      if (type == nullptr)
         ThrowInvalidRequest("type");
      return type;
   }

   template<class T>
   bool ReadText(Field* field, T& value) {
      ElementNode* element = TakeElement(field);
      if (element != nullptr)
         ParseSoapText(TakeText(element), value);
      return element != nullptr;
   }

   Lumarin::Ref<Version> _version;
   const bool _isRootFaultWrapped;
   Type* _rootType;
   Lumarin::Ref<ElementNode> _start;  // the next element at the root
   std::vector<Container> _open;
   int _takenNodes = 0;  // elements, and texts that are not blank
};

}  // namespace

std::string GetElementText(const ElementNode* element) {
   for (Lumarin::Xml::Node* node = element->GetFirstChild(); node != nullptr; node = node->GetNextSibling())
      if (auto text = dynamic_cast<Lumarin::Xml::TextNode*>(node))
         return text->GetText();
   return std::string();
}

bool HasReadAll(SoapDeserializationVistor* reader, const Lumarin::Xml::Node* top) {
   return Lumarin::NarrowToType<SoapDeserializationVistorImpl>(reader)->GetTakenNodes() == CountNodes(top);
}

void CreateSoapDeserializationVisitor(Version* version, ElementNode* start,
                                      Lumarin::Ref<SoapDeserializationVistor>& result, Type* type,
                                      bool rootFaultWrapped) {
   result = new SoapDeserializationVistorImpl(version, type, start, rootFaultWrapped);
}

}  // namespace Tavor
