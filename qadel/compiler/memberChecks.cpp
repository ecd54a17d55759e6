#include "memberChecks.h"

#include <set>

#include "cppNames.h"
#include "text.h"

namespace Qadel {
namespace {

// The names within the C++ class of one type, and what has each.
class ClassNames {
public:
   explicit ClassNames(const Type& type) : _type(type) {
      for (const char* name : {"IncRef", "DecRef", "FirstIncRef", "FinalDecRef", "GetRefCount", "ToString"})
         _owners[name] = "every object";
      if (type.kind != Type::MANAGED)
         for (const char* name : {"Fields", "Get", "Set", "IsSet", "Unset"})
            _owners[name] = "every data type";
      if (type.kind == Type::FAULT)
         for (const char* name : {"Exception", "Throw", "CreateException", "GetMsg", "GetFaultCause",
                                  "GetFaultMessage", "GetDynamicType", "GetDynamicProperty"})
            _owners[name] = "every fault";
      for (const Type* base = type.base.target; base; base = base->base.target)
         for (const Field& field : base->fields)
            _owners[GetGetterName(field, type)] = "the field " + field.name + " of " + base->name;
   }

   void ClaimAll() {
      const std::string name = GetLastName(_type.cppName);
      Claim(name, "the type " + _type.name, _type.position);
      if (_type.kind == Type::MANAGED)
         Claim(name + "Stub", "the stub of " + _type.name, _type.position);
      for (const Type* nested : _type.nested)
         Claim(GetLastName(nested->cppName), "the type " + nested->name, nested->position);
      for (const Field& field : _type.fields) {
         ClaimMember(field.name, field.position);
         Claim(GetGetterName(field, _type), "the field " + field.name, field.position);
         if (_type.kind != Type::MANAGED)
            Claim("Set" + Capitalize(field.name), "the field " + field.name, field.position);
      }
      for (const Method& method : _type.methods) {
         ClaimMember(method.name, method.position);
         Claim(Capitalize(method.name), "the method " + method.name, method.position);
         Claim("METHOD_" + ToUpper(method.name), "the method " + method.name, method.position);
      }
   }

private:
   void ClaimMember(const std::string& name, const Position& position) {
      if (!_members.insert(name).second)
         throw Error(position, "a second member " + name);
   }

   void Claim(const std::string& name, const std::string& owner, const Position& position) {
      const auto [first, isNew] = _owners.emplace(name, owner);
      if (!isNew)
         throw Error(position, owner + " needs the C++ name " + name + ", which " + first->second + " has");
   }

   const Type& _type;
   std::set<std::string> _members;  // as they are described
   std::map<std::string, std::string> _owners;
};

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

void CheckMembers(const Type& type) {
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
