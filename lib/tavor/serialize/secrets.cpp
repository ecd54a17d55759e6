/*
 * Decides whether a place in a value, or a property path, is secret, going by declarations and by
 * names. A caller goes down into a value with `SecretScope::Enter`, which hands back the scope one
 * level deeper and leaves its own unchanged. For the value of a pair it asks `IsSecretPath`, which
 * lets `SecretFinder` follow the pair's name through the declared types of the managed object that
 * an outer scope has noted.
 */
#include "secrets.h"

#include <lumarin/string_util.h>

#include <qadel/core/propertyCollector.h>
#include <qadel/reflect/types.h>

namespace Tavor {
namespace {

typedef Core::PropertyCollector Collector;

// Follows a path through the declared types.
class SecretFinder : public PropertyPathVisitor {
public:
   explicit SecretFinder(ManagedObjectType* root) : _root(root) {}

   bool HasFound() const { return _hasFound; }

   void PropName(const std::string& name) override {
      const bool isFirst = _type == nullptr;
      if (!isFirst && _type->GetKind() == Type::KIND_ARRAY)
         return;  // its "length"
      DataField* field = nullptr;
      if (isFirst)
         field = _root->GetProperty(name);
      else if (DataObjectType* type = dynamic_cast<DataObjectType*>(_type))
         field = type->GetProperty(name);
      // An unknown first name is no secret by itself, but a name behind it is: without a property
      // `foo`, "foo" gives false and "foo.bar" true. Once set, the flag stays, so a path into a
      // secret counts as well.
      _hasFound = _hasFound || (field == nullptr ? !isFirst : field->IsSecret());
      _type = field == nullptr ? GetType<Any>() : field->GetType();
   }
   void StringKey(const std::string&) override { EnterItem(); }
   void IntKey(int) override { EnterItem(); }

private:
   // An any stays an any here, so a name that follows the key finds no field and counts as secret.
   void EnterItem() {
      if (ArrayType* array = dynamic_cast<ArrayType*>(_type))
         _type = array->GetItemType();
   }

   ManagedObjectType* const _root;
   Type* _type = nullptr;  // of what the path has led to
   bool _hasFound = false;
};

// The name beside `field`, if that holds the value of a pair.
const std::string* FindPairName(DataObject* object, const std::string& field) {
   if (field == "value") {
      if (auto pair = dynamic_cast<KeyAnyValue*>(object))
         return &pair->GetKey();
   } else if (field == "val") {
      if (auto property = dynamic_cast<DynamicProperty*>(object))
         return &property->GetName();
      if (auto change = dynamic_cast<Collector::Change*>(object))
         return &change->GetName();
      if (auto argument = dynamic_cast<Reflect::ManagedMethodExecuter::SoapArgument*>(object))
         return &argument->GetName();
   }
   return nullptr;
}

// The managed object that the pairs in `field` tell about, if they do.
MoRef* FindSubject(DataObject* object, const std::string& field) {
   if (field == "changeSet") {
      if (auto update = dynamic_cast<Collector::ObjectUpdate*>(object))
         return update->GetObj();
   } else if (field == "propSet") {
      if (auto content = dynamic_cast<Collector::ObjectContent*>(object))
         return content->GetObj();
   }
   return nullptr;
}

}  // namespace

bool NamesSecret(const std::string& name) {
   const std::string lower = Lumarin::StringUtil::ToLower(name);
   return lower.find("password") != std::string::npos || lower.find("chapsecret") != std::string::npos;
}

bool IsSecretField(DataField* field) {
   return field != nullptr && (field->IsSecret() || NamesSecret(field->GetName()));
}

bool IsSecretPath(ManagedObjectType* type, const std::string& path) {
   // This looks at the whole text of the path, so a telling name in the middle is enough, even
   // without a type.
   if (NamesSecret(path))
      return true;
   if (type == nullptr)
      return false;
   SecretFinder finder(type);
   try {
      WalkPropertyPath(path, &finder);
   } catch (const Core::InvalidProperty::Exception&) {
      // A path that can't be followed is treated as leading to a secret.
      return true;
   }
   return finder.HasFound();
}

// Secrecy passes to all that lies inside, but the subject lasts just as far as the pairs:
// `changeSet` sets it, a null field keeps it for the items, and a change's `val` is judged by it.
// Other fields start without one.
SecretScope SecretScope::Enter(DataObject* object, DataField* field) const {
   SecretScope inner;
   if (_isSecret || IsSecretField(field))
      inner._isSecret = true;
   else if (field == nullptr)
      inner = *this;
   else if (const std::string* name = FindPairName(object, field->GetName()))
      inner._isSecret = IsSecretPath(_subject, *name);
   else if (MoRef* subject = FindSubject(object, field->GetName()))
      inner._subject = subject->GetMoType();
   return inner;
}

}  // namespace Tavor
