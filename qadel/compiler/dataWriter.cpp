#include "dataWriter.h"

#include "recordWriter.h"
#include "reservedNames.h"
#include "text.h"

namespace Qadel {
namespace {

std::string GetMemberName(const Field& field) {
   const std::string name = "_" + field.name;
   return IsReserved(name) ? name + "_" : name;
}

// All objects have the fields of DynamicData, and hardly one sets them. Their members stand apart, in a
// struct that only the source file knows.
bool HasRareFields(const Type& type) {
   return type.name == "qadel.DynamicData";
}

// DynamicData's fields, and those that all faults have, are never set by a constructor.
bool HasConstructorFields(const Type& type) {
   return type.record.empty() && !HasRareFields(type) &&
          (!type.fields.empty() || HasConstructorFields(*type.base.target));
}

std::vector<const Field*> GetConstructorFields(const Type& type) {
   std::vector<const Field*> fields;
   if (!HasConstructorFields(type))
      return fields;
   fields = GetConstructorFields(*type.base.target);
   for (const Field& field : type.fields)
      fields.push_back(&field);
   return fields;
}

class DataWriter {
public:
   DataWriter(const Type& type, const CppNames& names)
      : _type(type),
        _names(names),
        _namespace(GetNamespace(type)),
        _values{{"name", GetLastName(type.cppName)},
                {"path", names.GetName(type.cppName, _namespace)},
                {"base", names.GetName(type.base->cppName, type.cppName)}} {}

   std::string Declare() {
      std::string text = FormatComment(_type.comment, "") + Fill(R"(
class $path : public $base {
public:
)");
      text += DeclareNested(_type);
      if (IsFault())
         text += Fill(R"(
   class Exception : public $base::Exception {
   public:
      explicit Exception($name* fault) : $base::Exception(fault) {}
      LUMARIN_EXCEPTION(Exception)
   };

)");
      _values["fieldwise"] = DeclareFieldwiseConstructor();
      text += Fill(R"(
   $name();
   $fieldwise
   $name(const $name& other);
   ~$name() override;

)");
      for (const Field& field : _type.fields)
         text += DeclareAccessors(field);
      text += Fill(R"(
   Tavor::Type* _GetType() const override;
   Tavor::DataObjectType* _GetDataType() const override;
   Tavor::Any* _Clone() const override;
)");
      if (!_type.fields.empty())
         text += Fill(R"(
   unsigned _GetSize(Tavor::SizeFn sizeFn) const override;
   bool _IsEqual(Tavor::Any* other, bool partial) const override;
)");
      if (HasDifference())
         text += Fill(R"(
   void _DiffProperties(Tavor::Any* other, const std::string& prefix, Tavor::PropertyDiffSet& diffSet) const override;
)");
      if (IsFault())
         text += Fill(R"(
   [[noreturn]] void Throw() override { throw Exception(this); }
   Exception* CreateException() override { return new Exception(this); }
)");
      if (!_type.fields.empty())
         text += DeclareMembers();
      return text + "};\n\n";
   }

   std::string Define() {
      _values["fieldwise"] = DefineFieldwiseConstructor();
      std::string text;
      if (HasRareFields(_type))
         text += "struct " + GetRareStructName() + " {\n" + ListMembers() + "};\n\n";
      text += Fill(R"(
$path::$name() = default;
$path::$name(const $name& other) = default;
$path::~$name() = default;

$fieldwise
)");
      for (const Field& field : _type.fields)
         text += DefineAccessors(field);
      text += Fill(R"(
Tavor::Type* $path::_GetType() const {
   return Tavor::GetType<$name>();
}

Tavor::DataObjectType* $path::_GetDataType() const {
   return Tavor::GetDoType<$name>();
}

Tavor::Any* $path::_Clone() const {
   return new $name(*this);
}

)");
      if (!_type.fields.empty())
         text += DefineFieldOperations() + DefineFieldFunctions();
      return text;
   }

private:
   std::string Fill(const char* text) const { return Qadel::Fill(text, _values); }

   bool IsFault() const { return _type.kind == Type::FAULT; }
   // A difference of faults names none of their own fields.
   bool HasDifference() const { return !_type.fields.empty() && !IsFault(); }

   std::string GetRareStructName() const { return _values.at("name") + "Fields"; }

   // A field's member for code that only looks at it, and for code that may change it.
   std::string ReadMember(const Field& field) const {
      return (HasRareFields(_type) ? "_rare.Read()." : "") + GetMemberName(field);
   }
   std::string ChangeMember(const Field& field) const {
      return (HasRareFields(_type) ? "_rare.Make()." : "") + GetMemberName(field);
   }
   // The first read of an array makes it.
   std::string GetMember(const Field& field) const {
      return field.Has(F_ARRAY) ? ChangeMember(field) : ReadMember(field);
   }

   std::string ListConstructorParameters() const {
      return Join(_names.ListParameters(GetConstructorFields(_type), _type.cppName), ", ");
   }

   std::string DeclareFieldwiseConstructor() const {
      const size_t count = GetConstructorFields(_type).size();
      if (count == 0)
         return "";
      return (count == 1 ? "explicit " : "") + _values.at("name") + "(" + ListConstructorParameters() + ");";
   }

   std::string DefineFieldwiseConstructor() const {
      if (!HasConstructorFields(_type))
         return "";
      std::vector<std::string> initializers;
      std::vector<std::string> baseArguments;
      for (const Field* field : GetConstructorFields(*_type.base.target))
         baseArguments.push_back(_names.GetParameterName(*field));
      if (!baseArguments.empty())
         initializers.push_back(_values.at("base") + "(" + Join(baseArguments, ", ") + ")");
      for (const Field& field : _type.fields)
         initializers.push_back(GetMemberName(field) + "(" + _names.GetParameterName(field) + ")");
      const std::string head =
         _values.at("path") + "::" + _values.at("name") + "(" + ListConstructorParameters() + ")";
      const std::string list = Join(initializers, ", ") + " {}";
      if (head.size() + list.size() + 3 <= MAX_COLUMNS)
         return head + " : " + list + "\n";
      const bool fits = list.size() + 5 <= MAX_COLUMNS;
      return head + "\n   : " + (fits ? list : Join(initializers, ",\n     ") + " {}") + "\n";
   }

   std::map<std::string, std::string> GetFieldValues(const Field& field) const {
      std::map<std::string, std::string> values = _values;
      values["Field"] = Capitalize(field.name);
      values["parameter"] = _names.GetParameterName(field);
      values["get"] = "return " + GetMember(field) + (IsReference(field) ? ".Get();" : ";");
      values["set"] = ChangeMember(field) + (IsReference(field) ? ".Set(" + values["parameter"] + ");"
                                                                : " = " + values["parameter"] + ";");
      values["Value"] = _names.GetParameter(field, _type.cppName);
      values["Result"] = _names.GetParameter(field, _namespace);
      return values;
   }

   // Accessors stand in the header unless they need a class that may not be complete there.
   bool IsGetterInline(const Field& field) const { return !field.Has(F_ARRAY) && !HasRareFields(_type); }
   bool IsSetterInline(const Field& field) const { return !IsReference(field) && !HasRareFields(_type); }

   std::string DeclareAccessors(const Field& field) const {
      const std::string getter = IsGetterInline(field) ? " { $get }\n" : ";\n";
      const std::string setter = IsSetterInline(field) ? " { $set }\n\n" : ";\n\n";
      return FormatComment(field.comment, "   ") +
             Qadel::Fill(
                "   $Value Get$Field() const" + getter + "   void Set$Field($Value $parameter)" + setter,
                GetFieldValues(field));
   }

   std::string DefineAccessors(const Field& field) const {
      std::string text;
      if (!IsGetterInline(field))
         text += "$Result $path::Get$Field() const {\n   $get\n}\n\n";
      if (!IsSetterInline(field))
         text += "void $path::Set$Field($Value $parameter) {\n   $set\n}\n\n";
      return Qadel::Fill(text, GetFieldValues(field));
   }

   std::string ListMembers() const {
      std::string text;
      for (const Field& field : _type.fields) {
         const bool isScalar = _names.GetParameter(field, "") == _names.GetMember(field, "");
         text += "   " + _names.GetMember(field, _type.cppName) + " " + GetMemberName(field) +
                 (isScalar ? "{}" : "") + ";\n";
      }
      return text;
   }

   std::string DeclareMembers() const {
      return "\n   struct Fields;  // the type system's way to the fields\n\nprivate:\n" +
             (HasRareFields(_type) ? "   Tavor::RareFields<struct " + GetRareStructName() + "> _rare;\n"
                                   : ListMembers());
   }

   std::string DefineFieldOperations() {
      std::vector<std::string> sizes;
      std::vector<std::string> equalities;
      std::string differences;
      for (const Field& field : _type.fields) {
         const std::string member = ReadMember(field);
         const std::string pair = member + ", that->" + member + ", ";
         const std::string flags =
            IsReference(field)
               ? FormatFlags(field.flags & (F_ARRAY | F_OPTIONAL | F_LINK | F_STRING_LINK)) + ", "
               : "";
         sizes.push_back("Tavor::GetFieldSize(" + member + ", sizeFn)");
         equalities.push_back("Tavor::AreFieldsEqual(" + pair + flags + "partial)");
         differences +=
            "   Tavor::DiffFields(" + pair + "prefix + \"." + field.name + "\", " + flags + "diffSet);\n";
      }
      _values["sizes"] = Join(sizes, " + ");
      _values["equalities"] = Join(equalities, " && ");
      _values["differences"] = differences;
      std::string text = Fill(R"(
unsigned $path::_GetSize(Tavor::SizeFn sizeFn) const {
   return $base::_GetSize(sizeFn) - sizeFn(sizeof($base)) + sizeFn(sizeof($name)) + $sizes;
}

bool $path::_IsEqual(Tavor::Any* other, bool partial) const {
   if (!$base::_IsEqual(other, partial))
      return false;
   const $name* that = static_cast<const $name*>(other);
   return $equalities;
}

)");
      if (HasDifference())
         text += Fill(R"(
void $path::_DiffProperties(Tavor::Any* other, const std::string& prefix, Tavor::PropertyDiffSet& diffSet) const {
   $base::_DiffProperties(other, prefix, diffSet);
   const $name* that = Lumarin::NarrowOrNull<$name>(other);
   if (!that)
      return;
$differences}

)");
      return text;
   }

   std::string DefineFieldFunctions() {
      std::string reads;
      std::string writes;
      std::string tests;
      std::string resets;
      for (size_t i = 0; i < _type.fields.size(); ++i) {
         const Field& field = _type.fields[i];
         const std::string start = "         case " + std::to_string(i) + ": return ";
         reads += start + "Tavor::ReadField(self->" + GetMember(field) + ", out);\n";
         writes += start + "Tavor::WriteField(self->" + ChangeMember(field) + ", value);\n";
         if (field.Has(F_OPTIONAL) || IsReference(field))
            tests += start + "Tavor::IsFieldSet(self->" + ReadMember(field) + ");\n";
         if (field.Has(F_OPTIONAL))
            resets += start + "Tavor::UnsetField(self->" + ChangeMember(field) + ");\n";
      }
      return Fill("struct $path::Fields {") + DefineFieldFunction("void Get", "void* out", reads, "") + "\n" +
             DefineFieldFunction("void Set", "void* value", writes, "") + "\n" +
             DefineFieldFunction("bool IsSet", "", tests, "         default: return true;\n") + "\n" +
             DefineFieldFunction("void Unset", "", resets, "") + "};\n\n";
   }

   // A function that has nothing to do for any field does not look at the object.
   std::string DefineFieldFunction(const std::string& name, const std::string& value,
                                   const std::string& cases, const std::string& otherwise) {
      const std::string last = value.empty() ? "" : ", " + value;
      if (cases.empty())
         return "   static " + name + "(Tavor::DataObject*, int" + last + ") {" +
                (otherwise.empty() ? "" : " return true; ") + "}\n";
      return "   static " + name + "(Tavor::DataObject* object, int index" + last + ") {\n      " +
             Fill("$name* self = Lumarin::NarrowToType<$name>(object);") + "      switch (index) {\n" +
             cases + otherwise + "      }\n   }\n";
   }

   const Type& _type;
   const CppNames& _names;
   const std::string _namespace;
   std::map<std::string, std::string> _values;
};

}  // namespace

std::string DeclareData(const Type& type, const CppNames& names) {
   return DataWriter(type, names).Declare();
}

std::string DefineData(const Type& type, const CppNames& names) {
   return DataWriter(type, names).Define();
}

std::string DeclareEnum(const Type& type) {
   const std::string indent = type.outer ? "   " : "";
   const std::string constant = type.outer ? "static constexpr" : "inline constexpr";
   const std::string name = GetLastName(type.cppName);
   std::vector<std::string> values;
   std::string tags;
   for (const std::string& tag : type.tags) {
      values.push_back(GetEnumerator(tag));
      tags += indent + constant + " const char* " + GetTagName(type, tag) + " = " + Quote(tag) + ";\n";
   }
   return FormatComment(type.comment, indent) + indent + "enum class " + name + " { " + Join(values, ", ") +
          " };\n" + tags + "\n";
}

std::string DeclareNested(const Type& type) {
   std::string classes;
   std::string enums;
   for (const Type* nested : type.nested) {
      const std::string name = GetLastName(nested->cppName);
      if (nested->kind == Type::ENUM)
         enums += DeclareEnum(*nested);
      else
         classes += "   class " + name + ";\n";
      if (nested->kind == Type::MANAGED)
         classes += "   class " + name + "Stub;\n";
   }
   return classes + (classes.empty() ? "" : "\n") + enums;
}

}  // namespace Qadel
