#include "wireChecks.h"

#include <algorithm>
#include <set>

#include "builtin.h"
#include "text.h"

namespace Qadel {
namespace {

const std::string TASK_SUFFIX = "_Task";
const std::string ARRAY_PREFIX = "ArrayOf";

bool EndsWith(const std::string& name, const std::string& end) {
   return name.size() >= end.size() && name.compare(name.size() - end.size(), end.size(), end) == 0;
}

// A built-in type knows its version by name only.
const std::string& GetFullName(const Reference<Version>& version) {
   return version ? version->name : version.name;
}

bool Sees(const Version& version, const Reference<Version>& since) {
   return std::any_of(
      version.includes.begin(), version.includes.end(),
      [&since](const Reference<Version>& included) { return included->name == GetFullName(since); });
}

bool IsOfLibrary(const std::string& name) {
   return name.rfind("qadel.", 0) == 0;
}

// What stands in front of an advice to change the version: nobody changes the library's own.
std::string AskForOwnVersion(const Version& version) {
   return IsOfLibrary(version.name) ? "write 'since' with a version of your own, and " : "";
}

// What callers of one version meet.
class Sight {
public:
   // `owners` are those of the names seen before. When the version is newer than what it sees, errors name
   // the version's line.
   Sight(const Version& version, std::map<std::string, std::string>& owners, bool isNewer)
      : _version(version), _owners(owners), _isNewer(isNewer) {
      if (!owners.empty())
         return;
      for (const Type* type : GetBuiltInTypes())
         owners.emplace("type " + Capitalize(type->wireName), "the built-in " + type->name);
      for (const std::string name : {"LocalizedMethodFault", "ManagedObjectReference"})
         owners.emplace("type " + name, "a word of the wire's own");
      owners.emplace("method Fetch", "the way to read a property");
   }

   void Look(const Type& type) {
      if (Sees(_version, type.since)) {
         ClaimType(type);
         for (const Field& field : type.fields)
            if (Sees(_version, field.since) && !CanLackType(field, type.kind == Type::MANAGED))
               CheckType("the field " + field.name, "type", field.type);
      }
      for (const Method& method : type.methods)
         if (Sees(_version, method.since) && !IsReplaced(method, type))
            LookAtMethod(method, type);
   }

private:
   // Whether callers who don't know the field's type can use it all the same. A single object, or a reference
   // to one, arrives as one of its base, which the field may have had for its type before. For references in
   // an array that holds only in properties. What is optional may be left out.
   bool CanLackType(const Field& field, bool isProperty) const {
      const Type& type = *field.type.target;
      if (type.kind == Type::MANAGED && (isProperty || !field.Has(F_ARRAY)))
         return true;
      const bool isObject = type.kind == Type::DATA || type.kind == Type::FAULT;
      if (isObject && type.since && !field.Has(F_ARRAY))
         return SeesBase(type);
      return field.Has(F_OPTIONAL);
   }

   // The library's own bases don't count, or every new type would do: all derive from them.
   bool SeesBase(const Type& type) const {
      for (const Type* base = type.base.target; !IsOfLibrary(base->name); base = base->base.target)
         if (Sees(_version, base->since))
            return true;
      return false;
   }

   void ClaimType(const Type& type) {
      if (type.wireName.rfind(ARRAY_PREFIX, 0) == 0)
         Fail(type.position, type.wireName + " on the wire means an array: give " + type.name +
                                " another name there with 'as'");
      Claim("type", Capitalize(type.wireName), type.name, type.position);
   }

   // Whether calls go to a newer method of the type, because the version that has it stands in front.
   bool IsReplaced(const Method& method, const Type& type) const {
      for (const Reference<Version>& included : _version.includes) {
         if (included.target == method.since.target)
            return false;
         for (const Method& other : type.methods)
            if (other.wireName == method.wireName && other.since.target == included.target &&
                Sees(*included.target, method.since))
               return true;
      }
      return false;
   }

   void LookAtMethod(const Method& method, const Type& type) {
      Claim("method", method.wireName, type.name + "." + method.name, method.position);
      // Callers who don't know its type get no result. An optional one may be missing, but never a task.
      if (method.isTask || !method.result.Has(F_OPTIONAL))
         CheckType("the method " + method.name, "result", method.result.type);
      for (const Field& parameter : method.parameters)
         if (!Sees(_version, parameter.since)) {
            if (parameter.isDemanded)
               Fail(parameter.position, "callers of " + _version.name + " can't give the parameter " +
                                           parameter.name + ", which '!' demands: write '?' in its place");
         } else if (!parameter.Has(F_OPTIONAL) && !CanLackType(parameter, false)) {
            CheckType("the parameter " + parameter.name, "type", parameter.type);
         }
   }

   [[noreturn]] void Fail(const Position& position, const std::string& message) const {
      throw Error(_isNewer ? _version.position : position, message);
   }

   void Claim(const std::string& kind, const std::string& wireName, const std::string& owner,
              const Position& position) {
      const auto [first, isNew] = _owners.emplace(kind + " " + wireName, owner);
      if (!isNew)
         Fail(position, "a second " + kind + " " + wireName + " on the wire in " + _version.name +
                           ", beside " + first->second + ": give " + owner + " another name there with 'as'");
   }

   void CheckType(const std::string& user, const std::string& role, const Reference<Type>& type) const {
      if (Sees(_version, type->since))
         return;
      const bool isTypeNewer = type->since && Sees(*type->since.target, {_version.name, _version.position});
      Fail(type.position,
           _version.name + " sees " + user + ", but not its " + role + " " + type->name + ": " +
              (isTypeNewer ? "write 'since' behind it, with the version of the " + role
                           : AskForOwnVersion(_version) + "let it include " + GetFullName(type->since)));
   }

   const Version& _version;
   std::map<std::string, std::string>& _owners;
   const bool _isNewer;
};

void CheckCalls(const File& file) {
   for (const auto& type : file.types)
      for (const Method& method : type->methods) {
         for (const Field& parameter : method.parameters)
            if (parameter.name == "_this")
               throw Error(parameter.position,
                           "a call names its object by _this: call the parameter otherwise");
         if (method.isTask && !EndsWith(method.wireName, TASK_SUFFIX))
            throw Error(method.position,
                        "the task " + method.name + " needs a name on the wire that ends in " + TASK_SUFFIX +
                           ": write 'as \"" + method.wireName + TASK_SUFFIX + "\"' behind it");
         if (method.isTask && method.since->taskType.name.empty())
            throw Error(method.position, method.since->name + " doesn't say what the task " + method.name +
                                            " answers with: " + AskForOwnVersion(*method.since.target) +
                                            "write 'task TYPE;' there");
      }
}

}  // namespace

void WireChecks::Add(const File& file) {
   CheckCalls(file);
   AddVersions(file);
   const auto look = [this](const Version& version, const File& seen, bool isNewer) {
      Sight sight(version, _owners[&version], isNewer);
      for (const auto& type : seen.types)
         sight.Look(*type);
   };
   for (const File* earlier : _files)
      for (const auto& version : earlier->versions)
         look(*version, file, false);
   for (const auto& version : file.versions) {
      for (const File* earlier : _files)
         look(*version, *earlier, true);
      look(*version, file, false);
   }
   _files.push_back(&file);
}

void WireChecks::AddVersions(const File& file) {
   const auto claim = [this](const std::string& what, const Version& version) {
      const auto [first, isNew] = _versions.emplace(what, &version);
      if (!isNew)
         throw Error(version.position, version.name + " has " + what + ", and so has " + first->second->name +
                                          ": peers could not tell them apart");
   };
   for (const auto& version : file.versions) {
      const std::string& name =
         version->wireNamespace.empty() ? version->serviceNamespace : version->wireNamespace;
      if (!version->id.empty())
         claim("the namespace \"" + name + "\" and the id \"" + version->id + "\"", *version);
      if (version->isLegacy)
         claim("the namespace \"" + name + "\" and is 'legacy'", *version);
   }
}

}  // namespace Qadel
