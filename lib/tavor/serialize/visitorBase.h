/*
 * Gives every callback listed here an empty body, so that a derived visitor overrides just those
 * it needs and the walk can call the rest without effect. Begin alone returns something, a null
 * version.
 */
#pragma once

#include <tavor/serialize.h>

namespace Tavor {

// A visitor that does nothing: for those that want to hear of a few things only.
class SerializationVisitorBase : public virtual SerializationVisitor, public Lumarin::ObjectImpl {
public:
   // With a null version the walk in writingWalk.cpp leaves out no property for being invisible. A
   // visitor that writes for a certain version must override this, since the walk takes the
   // version from here before it visits the value.
   Version* Begin(Field*, Any*) override { return nullptr; }
   void End(Field*) override {}
   void BeginDataObject(Field*, Any*) override {}
   void EndDataObject(Field*) override {}
   void BeginArray(Field*, Any*) override {}
   void EndArray(Field*) override {}
   void BeginFault(Field*, MethodFault*) override {}
   void EndFault(Field*) override {}
   void BoolValue(Field*, bool) override {}
   void ByteValue(Field*, signed char) override {}
   void ShortValue(Field*, short) override {}
   void IntValue(Field*, int) override {}
   void LongValue(Field*, long long) override {}
   void FloatValue(Field*, float) override {}
   void DoubleValue(Field*, double) override {}
   void StringValue(Field*, const std::string&) override {}
   void DateTimeValue(Field*, Lumarin::System::DateTime&) override {}
   void UriValue(Field*, const Uri&) override {}
   void BinaryValue(Field*, const Binary&) override {}
   void MoRefValue(Field*, MoRef*) override {}
   void LinkValue(Field*, const std::string&) override {}
   void EnumValue(Field*, EnumType*, const std::string&) override {}
   void PropertyPathValue(Field*, const PropertyPath&) override {}
   void TypeNameValue(Field*, const TypeName&) override {}
   void MethodNameValue(Field*, const MethodName&) override {}
   void UnsetValue(Field*) override {}
};

}  // namespace Tavor
