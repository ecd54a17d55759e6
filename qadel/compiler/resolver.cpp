#include "resolver.h"

#include <set>

#include "catalogue.h"
#include "memberChecks.h"

namespace Qadel {
namespace {

class Resolver {
public:
   Resolver(Catalogue& catalogue, File& file) : _catalogue(catalogue), _file(file) {}

   void Run() {
      for (const auto& version : _file.versions)
         ResolveParts(*version);
      for (const auto& type : _file.types) {
         ResolveType(*type);
         _defined.insert(type.get());
      }
      _defined.clear();
      for (const auto& type : _file.types) {
         _defined.insert(type.get());
         ResolveMembers(*type);
      }
      for (const auto& type : _file.types)
         CheckMembers(*type, _catalogue.GetGlobalNames());
   }

private:
   void ResolveVersion(Reference<Version>& version, const std::string& scope) {
      version.target = _catalogue.FindVersion(version.name, scope);
      if (!version)
         throw Error(version.position, "unknown version " + version.name);
   }

   void ResolveParts(Version& version) {
      bool includesItself = false;
      for (Reference<Version>& included : version.includes) {
         ResolveVersion(included, version.name);
         includesItself = includesItself || included.target == &version;
      }
      if (!includesItself)
         throw Error(version.position,
                     version.name + " must include itself, or it sees none of its own types");
      if (!version.taskType.name.empty())
         ResolveTypeName(version.taskType, version.name);
   }

   void ResolveTypeName(Reference<Type>& type, const std::string& scope) {
      type.target = _catalogue.FindType(type.name, scope);
      if (!type)
         throw Error(type.position, "unknown type " + type.name);
   }

   void ResolveType(Type& type) {
      if (type.since.name.empty())
         throw Error(type.position, type.name + " has no version: write 'since' behind it or above");
      ResolveVersion(type.since, type.name);
      ResolveBase(type);
   }

   void ResolveBase(Type& type) {
      if (type.kind == Type::ENUM) {
         if (!type.base.name.empty())
            throw Error(type.base.position, "an enum has no base");
         return;
      }
      if (type.base.name.empty()) {
         type.base.name = type.kind == Type::DATA    ? "qadel.DynamicData"
                          : type.kind == Type::FAULT ? "qadel.MethodFault"
                                                     : "qadel.ManagedObject";
         type.base.position = type.position;
      }
      ResolveTypeName(type.base, type.name);
      if (type.base->kind != type.kind)
         throw Error(type.base.position, type.base->name + " is of another kind than " + type.name);
      if (IsDefinedLater(*type.base.target))
         throw Error(type.base.position,
                     type.base->name + " must stand above the types that it is the base of");
   }

   bool IsDefinedLater(const Type& type) const {
      return type.position.file == _file.types[0]->position.file && _defined.count(&type) == 0;
   }

   // The generated code can name a class before it is defined, but neither an enum nor a class within
   // another.
   void CheckOrder(const Field& field, const Type& user) const {
      const Type& type = *field.type.target;
      if (!IsDefinedLater(type))
         return;
      bool isDeclared = type.outer == nullptr && type.kind != Type::ENUM;
      for (const Type* scope = &user; scope && !isDeclared; scope = scope->outer)
         isDeclared = type.outer == scope;
      if (!isDeclared)
         throw Error(field.type.position, type.name + " must stand above what uses it");
   }

   void ResolveMembers(Type& type) {
      for (Field& field : type.fields) {
         if (field.isDemanded)
            throw Error(field.position, "only a parameter is demanded by '!'");
         ResolveField(field, type);
      }
      for (Method& method : type.methods)
         ResolveMethod(method, type);
   }

   void ResolveField(Field& field, const Type& user) {
      ResolveTypeName(field.type, user.name);
      ResolveVersion(field.since, user.name);
      CheckOrder(field, user);
      CheckFlags(field);
      if (field.type->kind == Type::VOID)
         throw Error(field.type.position, "only a method is void");
   }

   void CheckFlags(const Field& field) {
      const bool isData = field.type->kind == Type::DATA;
      if ((field.Has(F_LINK) || field.Has(F_LINKABLE) || field.Has(F_STRING_LINK)) && !isData)
         throw Error(field.type.position, "only data objects can be linked, not " + field.type->name);
      if (field.isNeverNull && !field.Has(F_ARRAY))
         throw Error(field.position, "only an array can be empty");
      if ((field.Has(F_LIST) || field.Has(F_SET) || field.Has(F_MAP)) && !field.Has(F_ARRAY))
         throw Error(field.position, "a list, set or map is an array: write [] behind its type");
   }

   void ResolveMethod(Method& method, const Type& type) {
      const std::string& scope = type.name;
      ResolveVersion(method.since, scope);
      ResolveTypeName(method.result.type, scope);
      if (method.result.type->kind == Type::VOID && method.result.flags != 0)
         throw Error(method.result.type.position, "void stands alone");
      // A result is as old as its type, whatever the method.
      method.result.since = method.result.type->since;
      CheckFlags(method.result);
      CheckOrder(method.result, type);

      std::set<std::string> names;
      for (Field& parameter : method.parameters) {
         ResolveField(parameter, type);
         if (!names.insert(parameter.name).second)
            throw Error(parameter.position, "a second parameter " + parameter.name);
      }
      for (Reference<Type>& fault : method.faults) {
         ResolveTypeName(fault, scope);
         if (fault->kind != Type::FAULT)
            throw Error(fault.position, fault->name + " is no fault");
      }
      for (TypePrivilege& privilege : method.typePrivileges) {
         ResolveTypeName(privilege.type, scope);
         if (privilege.type->kind != Type::MANAGED)
            throw Error(privilege.type.position, privilege.type->name + " is no managed type");
      }
   }

   Catalogue& _catalogue;
   File& _file;
   std::set<const Type*> _defined;
};

}  // namespace

void Resolve(Catalogue& catalogue, File& file) {
   Resolver(catalogue, file).Run();
}

}  // namespace Qadel
