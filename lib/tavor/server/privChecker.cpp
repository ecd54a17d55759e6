/*
 * Decides whether a call may go ahead, by the privileges that its caller holds on the target and
 * on the objects that its arguments refer to. `Validate` turns the arguments into checks of
 * object, privilege and entity, drops those whose object has no entity, may add the target, and
 * puts the rest to the authorize manager in one question. Data objects are searched through an
 * `Objects` list that lives for one call. A refusal leaves its fault in the activation's response
 * and returns false.
 */
#include <algorithm>
#include <map>

#include <lumarin/exception.h>
#include <lumarin/log.h>
#include <lumarin/panic.h>
#include <boost/unordered/unordered_flat_set.hpp>

#include <qadel/core/faults.h>
#include <tavor/privChecker.h>

namespace Tavor {
namespace {

using Lumarin::Authorize::AuthEntity;

const char* const SOURCE = "lib/tavor/privChecker";

const char READ_PRIVILEGE[] = "System.Read";
const char VIEW_PRIVILEGE[] = "System.View";

// A field with an empty privilege id falls back to `System.Read`, so the checks made from it
// always name a privilege.
std::string GetPrivilege(DataField* field) {
   const std::string& privilegeId = field->GetPrivilegeId();
   return privilegeId.empty() ? READ_PRIVILEGE : privilegeId;
}

}  // namespace

// The data objects of one call's arguments, each once: links may lead round in a circle.
struct PrivilegeChecker::Objects {
   void Add(DataObject* object) {
      if (seen.insert(object).second)
         all.push_back(object);
   }

   std::vector<DataObject*> all;
   boost::unordered_flat_set<DataObject*> seen;
};

PrivilegeChecker::PrivilegeChecker(AuthEntityResolver* resolver, bool enabled)
   : _resolver(resolver),
     _authorizeManager(Lumarin::Authorize::AuthorizeManager::GetInstance()),
     _appModelProvider(Lumarin::Authorize::AuthorizeManager::GetAppModelProvider()),
     _enabled(enabled) {}

bool PrivilegeChecker::Validate(Activation* activation) {
   if (!_enabled)
      return true;
   LUMARIN_ASSERT(activation != nullptr, "activation != __null", SOURCE);
   MoRef* target = activation->_target;
   Lumarin::Session* session = activation->_session;
   bool isPrivate;
   // This comes before the resolver is asked. An id that the session may not use is answered as
   // not found, and `isPrivate` is set here for the choice further down.
   if (!IsMoIdAllowedForSession(target->GetId(), session, isPrivate)) {
      activation->_response->SetError(new Fault::ManagedObjectNotFound(target));
      return false;
   }

   Lumarin::Ref<AuthEntity> targetEntity;
   ManagedObjectType* realType;
   bool hasOwnEntity;
   try {
      hasOwnEntity = _resolver->GetAuthEntity(target, targetEntity);
      realType = _resolver->GetRealType(target);
   } catch (const Lumarin::NotFoundException&) {
      return RefuseMissingTarget(activation);
   }
   LUMARIN_ASSERT(realType != nullptr, "realType != __null", SOURCE);
   if (!hasOwnEntity)
      _appModelProvider->GetDefaultEntity(targetEntity);
   // The real type of the target is asked, so one method may need different privileges on
   // different types. A privilege of "dynamic" is treated like none and becomes `System.Read`.
   std::string methodPrivilege = activation->_method->GetPrivilegeId(realType);
   if (methodPrivilege.empty() || methodPrivilege == "dynamic")
      methodPrivilege = READ_PRIVILEGE;

   std::vector<Check> checks;
   GetArgumentEntityChecks(activation->_method, activation->_arguments, checks);
   KeepThoseWithEntities(checks);
   // A caller that may read the arguments may call a method that only reads, on an object without rights of
   // its own.
   bool argumentsDecide = !checks.empty() && !hasOwnEntity && methodPrivilege == READ_PRIVILEGE;
   // The target goes in after the entity filter, so it stays in the list with the default entity
   // too. Example: two referenced arguments of which one has no entity leave one check, at index
   // 0, and the target gets index 1.
   if (!isPrivate && !argumentsDecide)
      checks.push_back({target, methodPrivilege, targetEntity});

   Lumarin::Authorize::AuthorizeManager::CheckList entityChecks;
   // Both lists must keep the same order and length, because `failedIndex` counts in the one and
   // is used to look up the other.
   for (const Check& check : checks)
      entityChecks.emplace_back(check.entity, check.privilegeId);
   int failedIndex = 0;
   if (_authorizeManager->HasEntityPrivilegeList(session, entityChecks, failedIndex))
      return true;
   const Check& failed = checks.at(failedIndex);
   LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Lumarin::Service::Logger::Verbose,
               "%1 is refused: the caller lacks %2 on %3", activation->_method->GetFullyQualifiedName(),
               failed.privilegeId, failed.object->ToString());
   Lumarin::Ref<MethodFault> fault;
   _resolver->CreateAccessFault(failed.object, failed.privilegeId, _authorizeManager->HasRootAccess(session),
                                fault);
   activation->_response->SetError(fault);
   return false;
}

// The resolver is asked once for each object.
void PrivilegeChecker::KeepThoseWithEntities(std::vector<Check>& checks) {
   std::map<std::string, Lumarin::Ref<AuthEntity>> entities;  // by object id; null for none
   for (Check& check : checks) {
      // The entry is made before the resolver is asked. If that throws or finds nothing, the null
      // stays, and a second check with the same id isn't asked again. Three checks of one id thus
      // cost one question.
      const auto [found, isNew] = entities.try_emplace(check.object->GetId());
      try {
         if (Lumarin::Ref<AuthEntity> entity; isNew && _resolver->GetAuthEntity(check.object, entity))
            found->second = entity;
      } catch (const Lumarin::NotFoundException&) {
         // The method itself will meet the missing object.
      }
      check.entity = found->second;
   }
   const auto hasNone = [](const Check& check) { return check.entity == nullptr; };
   checks.erase(std::remove_if(checks.begin(), checks.end(), hasNone), checks.end());
}

// Only a caller that sees everything learns that an object is missing; to others it looks like one that they
// may not see.
bool PrivilegeChecker::RefuseMissingTarget(Activation* activation) {
   Lumarin::Ref<MethodFault> fault;
   if (_authorizeManager->HasRootAccess(activation->_session))
      fault = new Fault::ManagedObjectNotFound(activation->_target);
   else
      _resolver->CreateAccessFault(activation->_target, VIEW_PRIVILEGE, false, fault);
   activation->_response->SetError(fault);
   return false;
}

// An older client leaves out required parameters that its version doesn't know: they are null here.
void PrivilegeChecker::GetArgumentEntityChecks(ManagedMethod* method,
                                               const Lumarin::RefVector<Any>& arguments,
                                               std::vector<Check>& out) {
   Lumarin::RefVector<DataField> parameters;
   method->GetParameters(parameters);
   Objects objects;
   // Arguments and parameters are matched by index, so `arguments` must be at least as long as
   // `parameters`.
   for (std::size_t i = 0; i < parameters.size(); i++)
      if (arguments[i] != nullptr)
         AddChecks(arguments[i], parameters[i]->GetType(), GetPrivilege(parameters[i]), true, objects, out);
   // The loop goes by index and reads the size anew, since appending may move the vector's
   // storage. It ends because `Add` takes an object once: if A refers to B and B to A, A adds B, B
   // adds nothing, and the loop stops at 2.
   for (std::size_t i = 0; i < objects.all.size(); i++)  // they add others
      AddDOReadChecks(objects.all[i], objects, out);
}

// For a value of the declared type. References in it need the privilege of their field.
void PrivilegeChecker::AddChecks(Any* value, Type* type, const std::string& privilegeId, bool isArgument,
                                 Objects& objects, std::vector<Check>& out) {
   switch (type->GetKind()) {
      case Type::KIND_MANAGED_OBJECT:
         out.push_back({Lumarin::NarrowToType<MoRef>(value), privilegeId, nullptr});
         break;
      case Type::KIND_DATA_OBJECT: objects.Add(Lumarin::NarrowToType<DataObject>(value)); break;
      case Type::KIND_ARRAY: {
         Type* itemType = Lumarin::NarrowToType<ArrayType>(type)->GetItemType();
         // An array of references is followed when it is an argument, but not when it is a
         // property of a data object, whereas a single reference is checked in both places. Arrays
         // of other items, nested arrays among them, end here.
         bool isOfReferences = itemType->GetKind() == Type::KIND_MANAGED_OBJECT;
         if (itemType->GetKind() != Type::KIND_DATA_OBJECT && !(isOfReferences && isArgument))
            break;
         DataArrayBase* array = Lumarin::NarrowToType<DataArrayBase>(value);
         for (int i = 0; i < array->GetLength(); i++)
            if (array->GetAt(i) != nullptr)
               AddChecks(array->GetAt(i), itemType, privilegeId, isArgument, objects, out);
         break;
      }
      default: break;
   }
}

void PrivilegeChecker::AddDOReadChecks(DataObject* object, Objects& objects, std::vector<Check>& out) {
   for (const Lumarin::Ref<DataProperty>& property : object->_GetDataType()->GetProperties()) {
      Type* type = property->GetType();
      // `AddChecks` would ignore the other kinds anyway; leaving them out here saves fetching
      // their values.
      bool mayRefer = type->GetKind() == Type::KIND_MANAGED_OBJECT ||
                      type->GetKind() == Type::KIND_DATA_OBJECT || type->GetKind() == Type::KIND_ARRAY;
      if (!mayRefer)
         continue;
      Lumarin::Ref<Any> value;
      property->GetAny(object, value);
      if (value != nullptr)
         AddChecks(value, type, GetPrivilege(property), false, objects, out);
   }
}

bool PrivilegeChecker::CheckEntityPrivilege(MoRef* object, Lumarin::Session* session,
                                            const std::string& privilegeId) {
   if (!_enabled)
      return true;
   Lumarin::Ref<AuthEntity> entity;
   _resolver->GetAuthEntity(object, entity);
   return _authorizeManager->HasEntityPrivilege(session, entity, privilegeId);
}

}  // namespace Tavor
