/*
 * Checks one type of a description for C++ names that would collide and for links to types that
 * can't be linked. Names outside the class go into a list that the caller passes in and can share
 * between types, while names inside the class go into a fresh list per type, which first takes
 * note of what the bases bring along. Links are checked last, on fields, method results and
 * parameters alike.
 */
#include "memberChecks.h"

#include <set>

#include "claims.h"
#include "cppNames.h"
#include "reservedNames.h"
#include "text.h"

namespace Qadel {
namespace {

// The names within the C++ class of one type.
class ClassNames {
public:
   // Walks up the whole chain of bases, so that names from distant ones are known before the type
   // claims its own.
   explicit ClassNames(const Type& type) : _type(type) {
      for (const Type* base = type.base.target; base; base = base->base.target) {
         if (type.kind == Type::MANAGED)
            _claims.Note(GetLastName(base->cppName) + "Stub", "the stub of " + base->name);
         for (const Field& field : base->fields)
            _claims.Note(GetGetterName(field, type), "the field " + field.name + " of " + base->name);
         for (const Method& method : base->methods)
            _claims.Note(Capitalize(method.name), "the method " + method.name + " of " + base->name);
      }
   }

   void ClaimAll() {
      const std::string name = GetLastName(_type.cppName);
      Claim(name, "the type " + _type.name, _type.position);
      if (_type.kind == Type::MANAGED)
         Claim(name + "Stub", "the stub of " + _type.name, _type.position);
      for (const Type* nested : _type.nested)
         ClaimNested(*nested);
      for (const Field& field : _type.fields) {
         ClaimMember(field.name, field.position);
         Claim(GetGetterName(field, _type), "the field " + field.name, field.position);
         // A managed type has no setters: its interface offers a property through its getter
         // alone.
         if (_type.kind != Type::MANAGED)
            Claim("Set" + Capitalize(field.name), "the field " + field.name, field.position);
      }
      for (const Method& method : _type.methods) {
         ClaimMember(method.name, method.position);
         // Only a method whose C++ form has no parameters may override. One that returns an object
         // is ruled out, because the object is handed out through an extra parameter.
         const bool mayOverride = method.parameters.empty() && !ReturnsObject(method);
         Claim(Capitalize(method.name), "the method " + method.name, method.position, mayOverride);
         Claim("METHOD_" + ToUpper(method.name), "the method " + method.name, method.position);
      }
   }

private:
   void ClaimNested(const Type& nested) {
      const std::string owner = "the type " + nested.name;
      // The constants of a nested enum lie in the class around it, as enumerators do in C++, so
      // they compete with the members of this type.
      Claim(GetLastName(nested.cppName), owner, nested.position);
      for (const std::string& tag : nested.tags)
         _claims.ClaimConstant(GetTagName(nested, tag), "the tag " + tag + " of " + nested.name,
                               nested.position);
   }

   // Compares the names as described, across fields and methods: a field and a method that are
   // both called `state` are refused, before any generated name is looked at.
   void ClaimMember(const std::string& name, const Position& position) {
      if (!_members.insert(name).second)
         throw Error(position, "a second member " + name);
   }

   void Claim(const std::string& name, const std::string& owner, const Position& position,
              bool mayOverride = false) {
      // Names that the C++ base classes bring along are looked up first, by the kind of the type,
      // as they appear in no description.
      if (const char* first = FindInheritedMember(_type.kind, name, mayOverride))
         ThrowTaken(name, owner, position, std::string(first) + " has");
      _claims.Claim(name, owner, position);
   }

   const Type& _type;
   std::set<std::string> _members;  // as they are described
   Claims _claims;
};

// What the type has outside its class.
void ClaimGlobalNames(const Type& type, Claims& names) {
   const std::string owner = "the type " + type.name;
   names.Claim(GetRecordName(type), owner, type.position);
   // Generated code finds these namespaces from everywhere.
   for (std::string name = type.cppName; !GetScope(name).empty(); name = GetScope(name))
      for (const char* library : {"Tavor", "Lumarin", "std"})
         if (GetLastName(name) == library)
            ThrowTaken(name, owner, type.position, std::string("hides the namespace ") + library);
   // The name of a nested type lies within the class of its outer type and is claimed there.
   if (type.outer)
      return;
   // For `A::B::C` this claims `A::B` and `A`, so that a type with the same full name as a
   // namespace meets it in the list.
   for (std::string scope = GetScope(type.cppName); !scope.empty(); scope = GetScope(scope))
      names.Claim(scope, "the namespace " + scope, type.position);
   names.Claim(type.cppName, owner, type.position);
   if (type.kind == Type::MANAGED)
      names.Claim(type.cppName + "Stub", "the stub of " + type.name, type.position);
   // Enumerators belong to the scope around their enum, so a tag is claimed next to the type and
   // not below it.
   for (const std::string& tag : type.tags)
      names.ClaimConstant(GetScope(type.cppName) + "::" + GetTagName(type, tag),
                          "the tag " + tag + " of " + type.name, type.position);
}

// The nearest field called `key` decides: if the type has one of the wrong kind, such as an array,
// the bases are not asked. Without any such field up to the root the answer is no.
bool HasTextKey(const Type& type) {
   static const std::set<std::string> texts = {"string", "qadel.TypeName", "qadel.MethodName",
                                               "qadel.PropertyPath"};
   for (const Field& field : type.fields)
      if (field.name == "key")
         return !field.Has(F_ARRAY) && (texts.count(field.type->name) != 0 || field.Has(F_STRING_LINK));
   return type.base && HasTextKey(*type.base.target);
}

void CheckLink(const Field& field) {
   if ((field.Has(F_LINK) || field.Has(F_LINKABLE)) && !HasTextKey(*field.type.target))
      throw Error(field.type.position, field.type->name + " can't be linked: it has no field 'string key'");
}

}  // namespace

// An enum is done after its global names, as it has no class with members. The others get their
// class names checked before the links, so a name clash is reported ahead of a bad link.
void CheckMembers(const Type& type, Claims& globalNames) {
   ClaimGlobalNames(type, globalNames);
   if (type.kind == Type::ENUM)
      return;
   ClassNames(type).ClaimAll();
   for (const Field& field : type.fields)
      CheckLink(field);
   for (const Method& method : type.methods) {
      CheckLink(method.result);
      for (const Field& parameter : method.parameters)
         CheckLink(parameter);
   }
}

}  // namespace Qadel
