#pragma once

// The one rule for secrets. Every text that people read asks it: log lines, error texts, traces, pages. What
// programs read (SOAP, stores) carries secrets like any other value.
//
// Secret is all that is held, however deep and of whatever kind, by
//
// - a field, parameter, result or managed property that is declared `secret`, or whose name says so;
// - a pair of a name and a value (`KeyAnyValue`, `DynamicProperty`, a collector's `Change`, `SoapArgument`)
//   whose name says so, or is the path of a secret in the managed object that the pair tells about.
//
// Code that shows one parameter or property asks `IsSecretField`; code that goes into values carries a
// `SecretScope`.

#include <string>

#include <tavor/managedType.h>

namespace Tavor {

// What stands in a secret's place.
inline constexpr const char* NOT_SHOWN = "(not shown)";

// Characters of a value in a log line. Each line of a value is indented, and has one for each unset field:
// what lies deep has hundreds of times the text that it had in a message.
inline constexpr int MOST_SHOWN = 1000000;

// Whether a name or path has "password" or "chapsecret" in it, in any case.
bool NamesSecret(const std::string& name);

// Of a field, parameter, result or managed property; a getter's result is its property. False for null.
bool IsSecretField(DataField* field);

// Whether a property path leads to a secret or into one. A path counts as one if it goes on where the
// declared types end, into a subtype or an any: it might lead to a secret.
bool IsSecretPath(ManagedObjectType* type, const std::string& path);

// What the rule says about one place in a value. The items of an array stand in the array's scope.
//
//    const SecretScope inner = scope.Enter(object, property);
//    Show(property->GetName(), inner.IsSecret() ? NOT_SHOWN : GetStringLiteral(property, object));
class SecretScope {
public:
   SecretScope() = default;  // of a value that stands alone

   // The scope of what `field` holds. `object` stands in this scope and has the field; it is null for a
   // parameter, a result or a managed property. Of an object that is being read, the earlier fields are
   // enough.
   SecretScope Enter(DataObject* object, DataField* field) const;

   bool IsSecret() const { return _isSecret; }

private:
   bool _isSecret = false;
   ManagedObjectType* _subject = nullptr;  // of the managed object whose properties the pairs here name
};

}  // namespace Tavor
