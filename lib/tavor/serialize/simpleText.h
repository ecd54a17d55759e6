#pragma once

// The visitor behind the simple text form. A derived class may replace any piece of the text.

#include <string>
#include <vector>

#include <tavor/simpleText.h>
#include "secrets.h"

namespace Tavor {

class SimpleTextVisitor : public virtual SerializationVisitor, public Lumarin::ObjectImpl {
public:
   SimpleTextVisitor(unsigned flags, Lumarin::Writer* writer);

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
   // All output goes through this one.
   virtual void Emit(const std::string& text);
   virtual void EmitIndent();
   virtual void EmitNewline();
   virtual void EmitSeparator(int index);  // behind the element of this index
   virtual void EmitBeginDataObject();
   virtual void EmitEndDataObject();
   virtual void EmitBeginArray();
   virtual void EmitEndArray();
   virtual void EmitFieldName(const std::string& name);
   virtual void EmitTypeName(const std::string& name);
   virtual void EmitMethodName(const std::string& name);
   virtual void EmitNull();
   virtual void EmitUnset();
   virtual std::string FormatBoolean(bool value);
   virtual std::string FormatInteger(long long value);
   virtual std::string FormatFloatingPoint(double value);
   virtual std::string FormatString(const std::string& value);
   virtual std::string FormatDateTime(const Lumarin::System::DateTime& value);
   virtual std::string FormatMoRef(MoRef* value);
   virtual std::string FormatLink(const std::string& typeName, const std::string& key);

   bool HasFlag(SimpleTextFlag flag) const { return _flags & flag; }

private:
   // An open data object, array or block of bytes, and outermost the root.
   struct Container {
      int length;          // how many elements it could have
      int ended;           // how many were written
      Type* itemType;      // of an array
      DataObject* object;  // null for the others
      SecretScope scope;   // never secret while secrets are shown
   };

   void Open(int length, Type* itemType, DataObject* object, const SecretScope& scope);
   int Close();  // returns the length
   void ElementBegin(Field* field);
   void ElementEnd(Field* field);
   void ValueText(Field* field, const std::string& text);
   void SecretValue(Field* field, const std::string& text);
   void OpenObject(Field* field, Any* value);
   SecretScope GetScope(Field* field) const;

   const unsigned _flags;
   const Lumarin::Ref<Lumarin::Writer> _writer;
   std::vector<Container> _containers;
};

}  // namespace Tavor
