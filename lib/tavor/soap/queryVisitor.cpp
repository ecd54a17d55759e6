// Values in the form of the query service: SOAP, but references are links.

#include <lumarin/format.h>
#include <lumarin/http.h>

#include <tavor/managedType.h>
#include <tavor/moRef.h>
#include <tavor/soapSerialize.h>
#include "visitor.h"

namespace Tavor {
namespace {

// A link and its target have to agree: StringValue writes '#', a type name, ':' and the encoded
// key, and GetLinkId builds the same text without the '#' for the object's id. A change to one
// must be made to the other.
class QsAdapterSerializationVisitor : public SoapSerializationVisitor {
public:
   QsAdapterSerializationVisitor(Version* version, Lumarin::Writer* writer, DataField* field,
                                 const std::string& serverGuid)
      : SoapSerializationVisitor(writer, version, serverGuid.c_str(), field->GetWsdlName().c_str(),
                                 F_WRAP_ROOT_FAULT) {}

   // An object that links may lead to carries what they name.
   void BeginDataObject(Field* field, Any* object) override {
      OpenDataObject(field, object->_GetType(),
                     GetLinkId(field->_field, Lumarin::NarrowToType<DataObject>(object)));
   }

   void UriValue(Field* field, const Uri& value) override {
      WriteLink(field, value, field->_field->GetType(), "qs:Link");
   }

   void MoRefValue(Field* field, MoRef* value) override {
      const Lumarin::Optional<std::string>& ownGuid = value->GetServerGuid();
      // With type Folder, id f1 and guid g this gives "urn:tavor:Folder:f1:g". A reference without
      // a guid of its own takes the one this visitor was made with.
      const std::string address = Lumarin::MessageFormatter::ASPrint(
         "urn:tavor:%1:%2:%3", std::string(GetWireName(value->GetMoType())), value->GetId(),
         ownGuid.IsSet() ? ownGuid.Get() : GetServerGuid());
      WriteLink(field, address, field->_field->GetType(), "qs:ManagedObjectLink");
   }

   void StringValue(Field* field, const std::string& value) override {
      // Strings that are not declared as links are written as usual.
      if (!field->_field->IsStringLink()) {
         SoapSerializationVisitor::StringValue(field, value);
         return;
      }
      Type* type = field->_field->GetStringLinkType();
      WriteLink(field, '#' + GetItemType(type)->GetWsdlName() + ':' + Lumarin::Http::URLEncode(value), type,
                "qs:DataObjectLink");
   }

private:
   // The item type of an array type; any other type itself.
   static Type* GetItemType(Type* type) {
      ArrayType* arrayType = dynamic_cast<ArrayType*>(type);
      return arrayType == nullptr ? type : arrayType->GetItemType();
   }

   // Empty if the field is not linkable, or if the object has no usable key: no property of that
   // name, an optional one left unset, or one that is neither string nor int.
   static std::string GetLinkId(DataField* field, DataObject* object) {
      DataProperty* key = object->_GetDataType()->GetProperty("key");
      if (!field->IsLinkable() || key == nullptr || (key->IsOptional() && !key->IsSet(object)))
         return std::string();
      // The type comes from the field's declaration, not from the object, which may be of a
      // derived type.
      const std::string type = GetItemType(field->GetType())->GetWsdlName() + ':';
      switch (key->GetType()->GetKind()) {
         case Type::KIND_STRING: return type + Lumarin::Http::URLEncode(key->GetString(object));
         // An int key of 42 gives the same id as the string "42", so a string link can lead to
         // either.
         case Type::KIND_INT: return type + std::to_string(key->GetInt(object));
         default: return std::string();
      }
   }

   void WriteLink(Field* field, const std::string& address, Type* declaredType, const char* xsiType) {
      _out << '<' << GetPrefix() << field->_field->GetName();
      // A field declared as Any does not tell the reader what it holds, so the kind of link is
      // named. Arrays go by their item type.
      if (GetItemType(declaredType)->GetKind() == Type::KIND_ANY)
         _out << " xsi:type=\"" << xsiType << '"';
      // The address stands in an attribute and may hold quotes or ampersands, hence the escaping.
      _out << " xlink:type=\"simple\" xlink:href=\"" << Escaped{address} << "\"/>";
   }
};

}  // namespace

void CreateQsAdapterSerializationVisitor(Lumarin::Writer* writer, Version* version, DataField* field,
                                         const std::string& serverGuid,
                                         Lumarin::Ref<SerializationVisitor>& out) {
   out = new QsAdapterSerializationVisitor(version, writer, field, serverGuid);
}

}  // namespace Tavor
