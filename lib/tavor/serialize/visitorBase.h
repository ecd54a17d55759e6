#pragma once

#include <tavor/moRef.h>
#include <tavor/serialize.h>

namespace Tavor {

// A visitor that does nothing: for those that want to hear of a few things only, or of all values alike.
class SerializationVisitorBase : public virtual SerializationVisitor, public Lumarin::ObjectImpl {
public:
   Version* Begin(Field*, Any*) override { return nullptr; }
   void End(Field*) override {}
   void BeginDataObject(Field*, Any*) override {}
   void EndDataObject(Field*) override {}
   void BeginArray(Field*, Any*) override {}
   void EndArray(Field*) override {}
   void BeginFault(Field*, MethodFault*) override {}
   void EndFault(Field*) override {}
   void BoolValue(Field* field, bool) override { SimpleValue(field, 1); }
   void ByteValue(Field* field, signed char) override { SimpleValue(field, 1); }
   void ShortValue(Field* field, short) override { SimpleValue(field, 1); }
   void IntValue(Field* field, int) override { SimpleValue(field, 1); }
   void LongValue(Field* field, long long) override { SimpleValue(field, 1); }
   void FloatValue(Field* field, float) override { SimpleValue(field, 1); }
   void DoubleValue(Field* field, double) override { SimpleValue(field, 1); }
   void StringValue(Field* field, const std::string& value) override { SimpleValue(field, value.size()); }
   void DateTimeValue(Field* field, Lumarin::System::DateTime&) override { SimpleValue(field, 20); }
   void UriValue(Field* field, const Uri& value) override { SimpleValue(field, value.size()); }
   void BinaryValue(Field* field, const Binary& value) override { SimpleValue(field, value.size()); }
   void MoRefValue(Field* field, MoRef* value) override { SimpleValue(field, value->GetId().size()); }
   void LinkValue(Field* field, const std::string& value) override { SimpleValue(field, value.size()); }
   void EnumValue(Field* field, EnumType*, const std::string& tag) override {
      SimpleValue(field, tag.size());
   }
   void PropertyPathValue(Field* field, const PropertyPath& value) override {
      SimpleValue(field, value.size());
   }
   void TypeNameValue(Field* field, const TypeName& value) override { SimpleValue(field, value.size()); }
   void MethodNameValue(Field* field, const MethodName& value) override { SimpleValue(field, value.size()); }
   void UnsetValue(Field*) override {}

   // Any of these, but for the unset one, with the least length of its text.
   virtual void SimpleValue(Field*, std::size_t) {}
};

}  // namespace Tavor
