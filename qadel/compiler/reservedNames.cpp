#include "reservedNames.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <iterator>
#include <set>

namespace Qadel {
namespace {

const std::set<std::string> KEYWORDS = {
   "alignas",     "alignof",  "and",        "and_eq",    "asm",       "auto",         "bitand",
   "bitor",       "bool",     "break",      "case",      "catch",     "char",         "char16_t",
   "char32_t",    "char8_t",  "class",      "co_await",  "co_return", "co_yield",     "compl",
   "concept",     "const",    "const_cast", "consteval", "constexpr", "constinit",    "continue",
   "decltype",    "default",  "delete",     "do",        "double",    "dynamic_cast", "else",
   "enum",        "explicit", "export",     "extern",    "false",     "float",        "for",
   "friend",      "goto",     "if",         "inline",    "int",       "long",         "mutable",
   "namespace",   "new",      "noexcept",   "not",       "not_eq",    "nullptr",      "operator",
   "or",          "or_eq",    "private",    "protected", "public",    "register",     "reinterpret_cast",
   "requires",    "return",   "short",      "signed",    "sizeof",    "static",       "static_assert",
   "static_cast", "struct",   "switch",     "template",  "this",      "thread_local", "throw",
   "true",        "try",      "typedef",    "typeid",    "typename",  "typeof",       "union",
   "unsigned",    "using",    "virtual",    "void",      "volatile",  "wchar_t",      "while",
   "xor",         "xor_eq",   "_Complex"};

// Thousands: as a set's initializer they would take the compiler a minute.
const struct {
   const char* name;
   const char* value;
} STANDARD_MACROS[] = {
#include "standardMacros.inc"
};
const std::set<std::string> MACROS = [] {
   std::set<std::string> names;
   for (const auto& macro : STANDARD_MACROS)
      if (std::strcmp(macro.name, macro.value) != 0)
         names.insert(macro.name);
   return names;
}();

// The test of inherited names holds these lists against the library's headers.
const struct {
   const char* owner;
   bool allowsOverloads;  // nobody calls the members through the class itself
   std::set<Type::Kind> kinds;
   std::set<std::string> members;
   std::set<std::string> others;  // which a description may have too
} BASES[] = {
   {"every object",
    false,
    {Type::DATA, Type::FAULT, Type::MANAGED},
    {"DecRef", "FinalDecRef", "FirstIncRef", "GetRefCount", "IncRef", "ToString"},
    {"CountDown", "CountUp", "Object", "ObjectImpl", "TryIncRef"}},
   {"every data type",
    false,
    {Type::DATA, Type::FAULT},
    {"Fields", "Get", "IsSet", "Set", "Unset"},
    {"Any", "DataObject"}},
   {"every fault",
    false,
    {Type::FAULT},
    {"CreateException", "Exception", "GetDynamicProperty", "GetDynamicType", "GetFaultCause",
     "GetFaultMessage", "GetMsg", "SetDynamicProperty", "SetDynamicType", "SetFaultCause", "SetFaultMessage",
     "SetMsg", "Throw"},
    {"DynamicData", "MethodFault", "RuntimeFault"}},
   {"every managed object",
    true,
    {Type::MANAGED},
    {"BeforeWriteLockRelease", "DowngradeWriteLock", "ReadLock", "Unlock", "UpgradeReadLock", "WriteLock"},
    {"FinishReading", "GetEffectiveRequestContext", "InvokeMixin", "IsReadLocked", "IsUnlocked",
     "IsWriteLocked", "LockMode", "ManagedObject", "ManagedObjectImpl", "MayKeepValues",
     "NotifyBeforeRelease", "PendingChanges", "PropertyProvider", "PropertyProviderMixin",
     "RWLockableNotifiedObject", "RWLockableObject", "RWLockableObjectImpl", "Stub", "StubImpl"}},
};

}  // namespace

bool IsReserved(const std::string& name) {
   return KEYWORDS.count(name) || MACROS.count(name);
}

bool IsReservedForCalls(const std::string& name) {
   return IsReserved(name) || MACROS.count(name + "(");
}

const char* FindInheritedMember(Type::Kind kind, const std::string& name, bool mayOverride) {
   if (name[0] == '_' && std::isupper(static_cast<unsigned char>(name[1])))
      return "every object";  // or may have one day: the library keeps such names for itself
   for (const auto& base : BASES)
      if (base.kinds.count(kind) && base.members.count(name) && (mayOverride || !base.allowsOverloads))
         return base.owner;
   return nullptr;
}

bool IsSharedName(Type::Kind kind, const std::string& name) {
   return std::any_of(std::begin(BASES), std::end(BASES),
                      [&](const auto& base) { return base.kinds.count(kind) && base.others.count(name); });
}

}  // namespace Qadel
