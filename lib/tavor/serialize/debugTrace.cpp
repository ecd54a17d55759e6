/*
 * Prints a trace of the calls that the serializing walk makes on its visitor, as indented lines.
 * The walk drives it: a call that opens an object, an array or an Any prints its line and indents
 * what follows, and the matching call takes the indentation back before it prints. Properties
 * print nothing themselves, but each puts a secret scope on a stack, and the top one decides
 * whether a value is shown or replaced. Of the two entry points, one takes the writer and the
 * other makes one for standard output.
 */
#include <tavor/debugSerialize.h>

#include <vector>

#include <lumarin/format.h>
#include <lumarin/panic.h>
#include <lumarin/system.h>

#include <tavor/printValue.h>
#include "secrets.h"
#include "twoWayWalk.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::PrintFormatter;

const char* const SOURCE = "lib/tavor/serialize/debugTrace";

// Tells where a value stands in its parent: `array[2]` for the item with index 2, `field{name}`
// for a property called name.
std::string GetPlace(Referrer* referrer) {
   switch (referrer->GetKind()) {
      case Referrer::ANONYMOUS: return "anonymous";
      case Referrer::ARRAY: return "array[" + std::to_string(referrer->GetIndex()) + "]";
      case Referrer::STRUCTURE: return "field{" + referrer->GetName() + "}";
   }
   // Each case above returns, so only a kind without a case gets here. A new kind needs its own.
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

// Accepts null, so that a call without a type still gets its line.
std::string GetTypeName(Type* type) {
   return type == nullptr ? "unknown" : type->GetName();
}

class DebugSerializeVisitor : public SerializeVisitor, public PropertyObserver {
public:
   explicit DebugSerializeVisitor(Lumarin::Writer* writer) : _writer(writer) {
      LUMARIN_ASSERT(writer != nullptr, "writer != __null", SOURCE);
   }

   // `type` and `set` could be changed through their parameters; a trace only reads them.
   void Begin(bool serialize, Type** type, bool& set) override {
      CheckAtRoot(serialize);
      MessageFormatter::Print(_writer, "Begin(type=%1 set=%2)\n", GetTypeName(*type), set);
   }
   void End(bool serialize, Type* type) override {
      CheckAtRoot(serialize);
      MessageFormatter::Print(_writer, "End(type=%1)\n", GetTypeName(type));
   }

   // The new scope is derived from the one around it, so it can depend on the whole path from the
   // root. The answer is true whatever the scope: hiding is left to `ValueLine`.
   bool BeginProperty(DataObject* object, DataProperty* property) override {
      _scopes.push_back(_scopes.back().Enter(object, property));
      return true;
   }
   // Has to pair with `BeginProperty`. The first scope is the root's and must stay, because
   // `ValueLine` reads the last one without a check.
   void EndProperty() override { _scopes.pop_back(); }

   void BeginDataObject(Referrer* referrer, DataObjectType** type, bool& set) override {
      BeginLine("BeginDataObject(type=%1 referrer=%2 set=%3)\n", *type, referrer, set);
   }
   void EndDataObject(Referrer* referrer, DataObjectType* type) override {
      EndLine("EndDataObject(type=%1 referrer=%2)\n", type, referrer);
   }
   // The type in the line is that of the items, not of the array.
   void BeginArray(Referrer* referrer, Type* itemType, int& length) override {
      BeginLine("BeginArray(type=%1 referrer=%2 length=%3)\n", itemType, referrer, length);
   }
   void EndArray(Referrer* referrer, Type* itemType) override {
      EndLine("EndArray(type=%1 referrer=%2)\n", itemType, referrer);
   }
   void BeginAny(Referrer* referrer, Type** type, bool& set) override {
      BeginLine("BeginAny(type=%1 referrer=%2 set=%3)\n", *type, referrer, set);
   }
   void EndAny(Referrer* referrer, Type* type) override {
      EndLine("EndAny(type=%1 referrer=%2)\n", type, referrer);
   }

   void Value(Referrer* referrer, bool& value, bool& set) override {
      ValueLine("bool", referrer, value, set);
   }
   void Value(Referrer* referrer, signed char& value, bool& set) override {
      ValueLine("Char", referrer, static_cast<char>(value), set);
   }
   void Value(Referrer* referrer, short& value, bool& set) override {
      ValueLine("short", referrer, static_cast<int>(value), set);
   }
   void Value(Referrer* referrer, int& value, bool& set) override { ValueLine("int", referrer, value, set); }
   void Value(Referrer* referrer, long long& value, bool& set) override {
      ValueLine("Long", referrer, value, set);
   }
   void Value(Referrer* referrer, float& value, bool& set) override {
      ValueLine("float", referrer, value, set);
   }
   void Value(Referrer* referrer, double& value, bool& set) override {
      ValueLine("double", referrer, value, set);
   }
   void Value(Referrer* referrer, std::string& value, bool& set) override {
      ValueLine("string", referrer, value, set);
   }
   void Value(Referrer* referrer, Lumarin::System::DateTime& value, bool& set) override {
      ValueLine("DateTime", referrer, Lumarin::DateTimePrintFormatter(value), set);
   }
   void Value(Referrer* referrer, Uri& value, bool& set) override {
      ValueLine("Uri", referrer, static_cast<const std::string&>(value), set);
   }
   // Printed as hex digits. `PrintBytes` keeps only a pointer into `value`, which is enough since
   // the line is written before this call returns.
   void Value(Referrer* referrer, Binary& value, bool& set) override {
      ValueLine("Binary", referrer, PrintBytes(value.data(), static_cast<int>(value.size())), set);
   }
   void Value(Referrer* referrer, std::string& typeName, std::string& moId, bool& set) override {
      ValueLine("MoRef", referrer, typeName + ":" + moId, set);
   }
   void ValueLink(Referrer* referrer, std::string& typeName, std::string& key, bool& set) override {
      ValueLine("Link", referrer, typeName + ":" + key, set);
   }
   // Hides the text even where the scope around it isn't secret. Whether there is one still shows,
   // since `ValueLine` prints an unset value as `null`.
   void ValueSecret(Referrer* referrer, std::string&, bool& set) override {
      ValueLine("string<secret>", referrer, NOT_SHOWN, set);
   }

private:
   // This visitor can't read. The depth must be 0 at both ends of the walk: anything else means
   // that an object, array or Any was opened and not closed, or the reverse.
   void CheckAtRoot(bool serialize) {
      LUMARIN_ASSERT(serialize, "serialize", SOURCE);
      LUMARIN_ASSERT(_depth == 0, "_depth == 0", SOURCE);
   }

   void Indent() {
      for (int i = 0; i < _depth; i++)
         _writer->Write("   ", 3);
   }

   // The depth grows after the line is written, so the line stands at the level of its
   // surroundings and its content three spaces further in. `detail` fills %3: the set flag, or the
   // length of an array.
   void BeginLine(const char* format, Type* type, Referrer* referrer, const PrintFormatter& detail) {
      Indent();
      MessageFormatter::Print(_writer, format, GetTypeName(type), GetPlace(referrer), detail);
      _depth++;
   }
   // Lowers the depth first, which aligns the closing line with its opening one.
   void EndLine(const char* format, Type* type, Referrer* referrer) {
      _depth--;
      Indent();
      MessageFormatter::Print(_writer, format, GetTypeName(type), GetPlace(referrer));
   }
   // Unset comes before secret: an unset value is `null` in any scope, a set one in a secret scope
   // is replaced by `NOT_SHOWN`, and others are printed as they are.
   void ValueLine(const char* type, Referrer* referrer, const PrintFormatter& value, bool set) {
      const PrintFormatter shown = _scopes.back().IsSecret() ? PrintFormatter(NOT_SHOWN) : value;
      Indent();
      MessageFormatter::Print(_writer, "Value(type=%1 referrer=%2 value=%3 set=%4)\n", type,
                              GetPlace(referrer), set ? shown : PrintFormatter("null"), set);
   }

   const Lumarin::Ref<Lumarin::Writer> _writer;
   // Counts the open objects, arrays and Anys, but not the properties.
   int _depth = 0;
   std::vector<SecretScope> _scopes = {SecretScope()};  // of the root and of each open property
};

}  // namespace

void SerializeObjectDebug(Lumarin::Writer* writer, Any* value) {
   DebugSerializeVisitor visitor(writer);
   SerializeObject(value, &visitor, nullptr);
}

void SerializeObjectDebug(Any* value) {
   Lumarin::Ref<Lumarin::Writer> writer;
   Lumarin::System::GetSystemFactory()->CreateStdoutWriter(writer);
   SerializeObjectDebug(writer, value);
}

}  // namespace Tavor
