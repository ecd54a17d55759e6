/*
 * Finds texts in the catalogue tables, for messages and for locale definitions. GetMsg and FindMsg
 * split a full key with MsgKey and hand it to FindText, which searches the object's own modules,
 * then the shared tables. GetLocaleString reads the definitions instead and knows no other locale
 * to fall back on. Both searches copy the text while they hold the shared lock, and convert its
 * line breaks after they have released it.
 */
#include <shared_mutex>

#include "localeImpl.h"

using Lumarin::Service::Logger;
using Tavor::KeyTable;
using Tavor::ModuleTable;

namespace {

// Null when there are no modules or the module is missing. The result is a bare pointer into the
// tables, so the caller must hold _rwLock for as long as it uses it.
const KeyTable* FindModule(const ModuleTable* modules, const std::string& module) {
   if (!modules)
      return nullptr;
   const auto found = modules->find(module);
   return found == modules->end() ? nullptr : found->second.get();
}

const KeyTable* FindModule(const Tavor::LocaleMap& locales, const std::string& locale,
                           const std::string& module) {
   const auto found = locales.find(locale);
   return found == locales.end() ? nullptr : FindModule(found->second.get(), module);
}

// Leaves the text alone when the key is missing; FindMsg passes that on to its caller. On a hit it
// copies, so that the text outlives the lock.
bool FindKey(const KeyTable& table, std::string_view key, std::string& text) {
   const auto found = table.texts.find(key);
   if (found == table.texts.end())
      return false;
   text = found->second;
   return true;
}

// Catalogues write a line break as backslash and n.
void ConvertLineBreaks(std::string& text) {
   // The replacement is as long as what it replaces, two characters, so the search goes on right
   // behind it and nothing has to move.
   for (size_t at = 0; (at = text.find("\\n", at)) != std::string::npos; at += 2)
      text.replace(at, 2, " \n");
}

}  // namespace

// A full key as module and key. "module.key" is the usual form, and "qadel.module.key" the name of a type.
struct LocaleImpl::MsgKey {
   // "hello" is key "hello" in module "default", and "core.a.b" is key "a.b" in "core", since only
   // the first dot separates. "qadel.core.Order" loses its prefix and becomes "Order" in "core".
   // The full key must outlive this object, which only refers to it.
   explicit MsgKey(const std::string& fullKey) : module("default"), key(fullKey) {
      size_t dot = key.find('.');
      if (dot == std::string_view::npos)
         return;
      const std::string_view first = key.substr(0, dot);
      if (first == "qadel" || first == "kuv") {
         key.remove_prefix(dot + 1);
         dot = key.find('.');
         if (dot == std::string_view::npos) {
            // Only a module follows the prefix: "kuv.core" asks for "msg" in "core". The module
            // must be copied before the key is overwritten.
            module = key;
            key = "msg";
            return;
         }
      }
      module = key.substr(0, dot);
      key.remove_prefix(dot + 1);
   }

   std::string module;
   std::string_view key;  // points into the full key
};

// Looks the module up in the object's locale, the default one and English. The first that has the module
// decides, also when it lacks the key.
LocaleImpl::Found LocaleImpl::FindText(const MsgKey& key, std::string& text) {
   bool missesOwn = false;
   bool missesDefault = false;
   Found result = Found::NO_MODULE;
   {
      std::shared_lock lock(_rwLock);
      const KeyTable* table = FindModule(_messageModules.get(), key.module);
      if (!table) {
         missesOwn = true;
         table = FindModule(_localeMap, _defaultLocale, key.module);
      }
      // English is tried only if the default locale is another one and has tables at all.
      if (!table && _defaultLocale != "en" && _localeMap.count(_defaultLocale) > 0) {
         missesDefault = true;
         table = FindModule(_localeMap, "en", key.module);
      }
      if (table)
         result = FindKey(*table, key.key, text) ? Found::TEXT : Found::NO_KEY;
   }
   // The plain read keeps later misses from writing to the shared flag; the exchange then lets one
   // of several threads log.
   if (missesOwn && !_defaultLocaleLogged && !_defaultLocaleLogged.exchange(true)) {
      LUMARIN_LOG(_log, Logger::Warning,
                  "Resource module '%1' not found for locale '%2', using from default locale...", key.module,
                  GetMessageLocale());
   }
   if (missesDefault && !_englishLocaleLogged && !_englishLocaleLogged.exchange(true)) {
      LUMARIN_LOG(_log, Logger::Warning,
                  "Resource module '%1' not found in default locale either. Using from English locale...",
                  key.module);
   }
   if (result == Found::TEXT)
      ConvertLineBreaks(text);
   return result;
}

std::string LocaleImpl::GetMsgImpl(const std::string& key, const std::string& defaultText) {
   const MsgKey parsed(key);
   std::string text;
   const Found found = FindText(parsed, text);
   if (found == Found::TEXT)
      return text;
   // The caller asked to get nothing in place of a missing text, so this is not logged either.
   if (defaultText == Tavor::sNoDefaultMsg)
      return "";
   if (found == Found::NO_MODULE) {
      LUMARIN_LOG(_log, Logger::Warning, "Resource module '%1' not found.", parsed.module);
   } else {
      LUMARIN_LOG(_log, Logger::Verbose, "Default resource used for '%1' expected in module '%2'.",
                  std::string(parsed.key), parsed.module);
   }
   return defaultText;
}

std::string LocaleImpl::GetMsg(const std::string& key, const std::string& defaultText) {
   // Before Init there is nothing to search, and the default text is returned without a log entry.
   if (_inited)
      return GetMsgImpl(key, defaultText);
   return defaultText == Tavor::sNoDefaultMsg ? "" : defaultText;
}

bool LocaleImpl::FindMsg(const std::string& key, std::string& text) {
   return _inited && FindText(MsgKey(key), text) == Found::TEXT;
}

// A locale definition, or "".
std::string LocaleImpl::GetLocaleString(const std::string& module, const std::string& key) {
   // The module and the key come separately and are used as they are, without MsgKey's prefixes
   // and defaults. A missing module, a missing key and an empty text look the same to the caller.
   std::string text;
   {
      std::shared_lock lock(_rwLock);
      const KeyTable* table = FindModule(&_localeResMap, module);
      if (!table || !FindKey(*table, key, text))
         return "";
   }
   ConvertLineBreaks(text);
   return text;
}
