/*
 * Generates the C++ text for a managed type: an abstract interface, a stub that forwards its calls
 * to Tavor, and a dispatch function for the opposite direction. Properties and methods are first
 * brought into one list of operations, and all three parts are written from that list. What ties
 * them together is the index of an operation: the stub uses it to pick the method object, and the
 * dispatch function uses it as a case label. Names that recur in the text are worked out once in
 * the constructor and filled into templates.
 */
#include "managedWriter.h"

#include "dataWriter.h"
#include "recordWriter.h"
#include "text.h"

namespace Qadel {
namespace {

// One operation of the interface: a method, or the getter of a property.
struct Operation {
   // The references point into the described type, so an operation must not outlive it.
   std::string name;
   const std::string& comment;
   const Field& result;
   const std::vector<Field>& parameters;
   const Version* since;
   size_t index;  // of its method object

   bool ReturnsNothing() const { return result.type->kind == Type::VOID; }
   // Objects are handed out through the last parameter, plain values are returned.
   bool HasResultParameter() const { return !ReturnsNothing() && IsReference(result); }
   bool ReturnsValue() const { return !ReturnsNothing() && !IsReference(result); }
};

// In the order of the interface: the properties come first. Among the method objects they come last.
std::vector<Operation> GetOperations(const Type& type) {
   // Static because the operations of properties keep a reference to it after this function has
   // returned.
   static const std::vector<Field> noParameters;
   std::vector<Operation> operations;
   // With two methods and one property, the property comes first in the list but has index 2, and
   // the methods have 0 and 1. The index must agree with the order of the method objects, whatever
   // the order of the list.
   size_t index = type.methods.size();
   for (const Field& property : type.fields)
      operations.push_back({GetGetterName(property, type), property.comment, property, noParameters,
                            property.since.target, index++});
   index = 0;
   for (const Method& method : type.methods)
      operations.push_back({Capitalize(method.name), method.comment, method.result, method.parameters,
                            method.since.target, index++});
   return operations;
}

class ManagedWriter {
public:
   ManagedWriter(const Type& type, const CppNames& names)
      : _type(type), _names(names), _namespace(GetNamespace(type)) {
      // A base with a record of its own has no generated stub to build on here, so the stub then
      // derives from the general one of Tavor. The base must be set, as it is read without a test.
      const bool hasOwnBase = type.base->record.empty();
      const std::string stubBase = hasOwnBase ? type.base->cppName + "Stub" : "Tavor::StubImpl";
      const std::string path = names.GetName(type.cppName, _namespace);
      _values = {{"name", GetLastName(type.cppName)},
                 {"path", path},
                 {"stub", path + "Stub"},
                 {"base", names.GetName(type.base->cppName, type.cppName)},
                 {"stubBase", names.GetName(stubBase, type.cppName)},
                 {"stubBaseName", GetLastName(stubBase)},
                 {"table", GetGlobalName(type.name, "MethodObjects")},
                 {"dispatch", GetDispatchName(type)}};
   }

   // Inheritance from the base is virtual because the stub reaches it twice, through its own
   // interface and through the stub of the base. Both ways then lead to a single base object.
   std::string Declare() const {
      std::string text = FormatComment(_type.comment, "");
      text += Fill(R"(
class $path : public virtual $base {
public:
)");
      text += DeclareNested(_type);
      for (const Method& method : _type.methods)
         text += "   static constexpr const char* METHOD_" + ToUpper(method.name) + " = " +
                 Quote(_type.name + "." + method.name) + ";\n";
      text += _type.methods.empty() ? "" : "\n";
      text += "   Tavor::Type* _GetType() override;\n";
      for (const Operation& operation : GetOperations(_type))
         text += "\n" + FormatComment(operation.comment + WarnOfNull(operation), "   ") + "   virtual " +
                 WriteHead(operation, "", _type.cppName) + " = 0;\n";
      text += "};\n\n";

      text += Fill(R"(
// The client side of $name.
//
// Each call has a second form that returns at once and tells its completion how the call ended.
class $stub : public virtual $name, public $stubBase {
public:
   using $stubBase::$stubBaseName;
)");
      // Both forms share one name and differ in their parameters, so they are overloads. The
      // blocking form alone overrides the interface.
      for (const Operation& operation : GetOperations(_type))
         text += "\n   " + WriteHead(operation, "", _type.cppName) + " override;\n   " +
                 WriteAsynchronousHead(operation, "") + ";\n";
      return text + "};\n\n";
   }

   std::string Define() const {
      std::string text = Fill(R"(
Tavor::Type* $path::_GetType() {
   return Tavor::GetMoType<$name>();
}

)");
      for (const Operation& operation : GetOperations(_type))
         text += DefineCalls(operation);
      return text + DefineDispatch();
   }

private:
   std::string Fill(const char* text) const { return Qadel::Fill(text, _values); }

   // A comment on the arguments that look required, and which older callers can't give.
   std::string WarnOfNull(const Operation& operation) const {
      // A reference parameter that isn't optional, but whose version differs from that of its
      // operation, was not part of the operation from the start. Versions are compared by address,
      // so both must point to the same object to count as equal.
      std::vector<std::string> names;
      for (const Field& parameter : operation.parameters)
         if (IsReference(parameter) && !parameter.Has(F_OPTIONAL) &&
             parameter.since.target != operation.since)
            names.push_back("`" + _names.GetParameterName(parameter) + "`");
      return names.empty() ? "" : " Null in calls of older versions: " + Join(names, ", ") + ".\n";
   }

   std::vector<std::string> ListParameters(const Operation& operation) const {
      std::vector<const Field*> fields;
      for (const Field& parameter : operation.parameters)
         fields.push_back(&parameter);
      return _names.ListParameters(fields, _type.cppName);
   }

   // The scope of the result is passed in because C++ looks up a return type before it has read
   // the class name. Inside the class it may be shortened relative to the class, but in a
   // definition outside it only relative to the namespace. Parameters come after the class name,
   // so the class scope suits them in both places.
   std::string WriteHead(const Operation& operation, const std::string& className,
                         const std::string& resultScope) const {
      std::vector<std::string> parameters = ListParameters(operation);
      if (operation.HasResultParameter())
         parameters.push_back("Lumarin::Ref<" + _names.GetClass(operation.result, _type.cppName) +
                              ">& result");
      const std::string result =
         operation.ReturnsValue() ? _names.GetValue(operation.result, resultScope) : "void";
      return result + " " + className + operation.name + "(" + Join(parameters, ", ") + ")";
   }

   // There is no result here, not even as a parameter: the call returns before there is one, and
   // the completion is told how it ended.
   std::string WriteAsynchronousHead(const Operation& operation, const std::string& className) const {
      std::vector<std::string> parameters = ListParameters(operation);
      parameters.push_back("const Tavor::InvokeCompletion& completion");
      parameters.push_back("Lumarin::Ref<Lumarin::System::ScheduledItem>& item");
      return "void " + className + operation.name + "(" + Join(parameters, ", ") + ")";
   }

   std::string DefineCalls(const Operation& operation) const {
      const std::string className = _values.at("stub") + "::";
      const std::string method = _values.at("table") + "[" + std::to_string(operation.index) + "]";
      std::string arguments;
      // Each argument brings its own leading comma, so the list can follow the fixed arguments
      // even when it is empty.
      for (const Field& parameter : operation.parameters)
         arguments += ", " + _names.GetParameterName(parameter);

      // The call is wrapped from the inside out: first the call itself, then the unboxing, then
      // `return` or `result =`. For an operation with index 2, a parameter `a` and no result, it
      // stays `Tavor::CallMethod(this, ...[2], a)`.
      std::string call = "Tavor::CallMethod(this, " + method + arguments + ")";
      if (operation.result.isNeverNull)
         call = "Tavor::UnboxArray<" + _names.GetClass(operation.result, _type.cppName) + ">(" + call + ")";
      else if (!operation.ReturnsNothing())
         call = "Tavor::Unbox<" + _names.GetValue(operation.result, _type.cppName) + ">(" + call + ")";
      if (!operation.ReturnsNothing())
         call = (operation.ReturnsValue() ? "return " : "result = ") + call;

      return WriteHead(operation, className, _namespace) + " {\n   " + call + ";\n}\n\n" +
             WriteAsynchronousHead(operation, className) + " {\n   Tavor::StartMethod(this, " + method +
             ", completion, item" + arguments + ");\n}\n\n";
   }

   std::string DefineDispatch() const {
      if (_type.fields.empty() && _type.methods.empty())
         return "";
      // The map sorts the cases by index, since the operations arrive with the properties first.
      std::map<size_t, std::string> cases;  // by index
      std::map<std::string, std::string> values = _values;
      // The parameter stays unnamed unless some operation reads it, because compilers may warn of
      // a named parameter that is unused.
      values["args"] = "";
      for (const Operation& operation : GetOperations(_type)) {
         cases[operation.index] = DefineCase(operation);
         if (!operation.parameters.empty())
            values["args"] = " args";
      }
      for (const auto& [index, text] : cases)
         values["cases"] += text;
      // The result is set to null first, so an operation that returns nothing, or an index without
      // a case, leaves it null.
      return Qadel::Fill(R"(
static void $dispatch(Tavor::ManagedObject* object, int index, Lumarin::RefVector<Tavor::Any>&$args, Lumarin::Ref<Tavor::Any>& result) {
   result = nullptr;
   $path* self = Tavor::KnownNarrow<$path>(object);
   switch (index) {
$cases
   }
}

)",
                         values);
   }

   std::string DefineCase(const Operation& operation) const {
      std::vector<std::string> arguments;
      // The number of arguments gathered so far is the position of the next one, so the second
      // parameter is read with index 1. Types are named relative to the namespace, since the
      // dispatch function is no member of the class.
      for (const Field& parameter : operation.parameters)
         arguments.push_back((parameter.isDemanded ? "Tavor::DemandArgument<" : "Tavor::TakeArgument<") +
                             _names.GetValue(parameter, _namespace) + ">(args, " +
                             std::to_string(arguments.size()) + ", " + Quote(parameter.name) + ")");
      const std::string start = "      case " + std::to_string(operation.index) + ": ";
      if (!operation.HasResultParameter()) {
         const std::string call = "self->" + operation.name + "(" + Join(arguments, ", ") + ")";
         return start + (operation.ReturnsValue() ? "result = Tavor::Box(" + call + ")" : call) +
                "; break;\n";
      }
      arguments.push_back("value");
      // The braces are needed: C++ doesn't let a later case label jump past the initialization of
      // `value` within the same scope.
      return start + "{\n         Lumarin::Ref<" + _names.GetClass(operation.result, _namespace) +
             "> value;\n         self->" + operation.name + "(" + Join(arguments, ", ") +
             ");\n         result = value;\n         break;\n      }\n";
   }

   const Type& _type;
   const CppNames& _names;
   const std::string _namespace;
   std::map<std::string, std::string> _values;
};

}  // namespace

std::string DeclareManaged(const Type& type, const CppNames& names) {
   return ManagedWriter(type, names).Declare();
}

std::string DefineManaged(const Type& type, const CppNames& names) {
   return ManagedWriter(type, names).Define();
}

}  // namespace Qadel
