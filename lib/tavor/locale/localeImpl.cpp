/*
 * Sets up the locale state shared by the whole process and gives each locale object its messages.
 * Init picks the directories, loads their catalogues through AddLocaleData, and only then chooses
 * the preferred and message locales, since both choices depend on what was loaded. SetLocale later
 * binds one object to the tables of the best matching locale. The free functions at the end are
 * the entry points; InitLocale has to succeed before CreateLocale can yield an object with
 * messages.
 */
#include <mutex>
#include <shared_mutex>

#include <lumarin/app.h>

#include "localeImpl.h"

using Lumarin::Service::Logger;

namespace {

const char DEFAULT_LOCALE[] = "en_US";
// Ends in a slash because paths are joined by plain concatenation: "locale/" + "en_US" + "/".
const char DEFAULT_PATH[] = "locale/";
const char SECTION[] = "locale";
const char INSTALL_PATH[] = "InstallPath";

}  // namespace

int LocaleImpl::_inited = 0;
// This and the other references name heap objects that are never deleted, so code that runs while
// the process exits can still use them.
std::string& LocaleImpl::_defaultLocale = *new std::string;
std::string& LocaleImpl::_systemLocale = *new std::string;
std::string& LocaleImpl::_prefLocale = *new std::string;
std::string& LocaleImpl::_msgLocale = *new std::string;
std::vector<std::string>& LocaleImpl::_localeResPaths = *new std::vector<std::string>;
Lumarin::Ref<Logger>& LocaleImpl::_log = *new Lumarin::Ref<Logger>;
std::atomic<bool> LocaleImpl::_defaultLocaleLogged(false);
std::atomic<bool> LocaleImpl::_englishLocaleLogged(false);

// Held exclusively while directories are added or removed, and shared by SetLocale and the lists
// of locales.
Lumarin::System::StripedLock& LocaleImpl::_rwLock = *new Lumarin::System::StripedLock;
Tavor::LocaleMap& LocaleImpl::_localeMap = *new Tavor::LocaleMap;
Tavor::ModuleTable& LocaleImpl::_localeResMap = *new Tavor::ModuleTable;
// For each removable directory, the keys it brought, by locale and module. Directories loaded by
// Init have no entry, so RemoveLocaleData refuses them.
Tavor::RemovalMap& LocaleImpl::_removeableExtensionMap = *new Tavor::RemovalMap;
Tavor::KeySet& LocaleImpl::_messageLocales = *new Tavor::KeySet;
Tavor::KeySet& LocaleImpl::_dataLocales = *new Tavor::KeySet;
Tavor::KeySet& LocaleImpl::_missingLocales = *new Tavor::KeySet;
std::shared_ptr<Tavor::KeySet>& LocaleImpl::_keyHash =
   *new std::shared_ptr<Tavor::KeySet>(std::make_shared<Tavor::KeySet>());

// Once it has succeeded, further calls do nothing, even with other directories. When it throws,
// `_inited` is still 0 and a later call starts again.
void LocaleImpl::Init(const std::vector<std::string>& directories) {
   if (_inited)
      return;
   Lumarin::Service::App* app = Lumarin::Service::GetApp();
   app->GetLogger()->CreateChildLogger("Locale", _log);
   // Gives ValidateLocale a fallback while the real choice is still to be made.
   _prefLocale = _systemLocale = _defaultLocale = _msgLocale = DEFAULT_LOCALE;

   Lumarin::Ref<Lumarin::Service::Config::View> settings;
   app->GetConfig()->GetView(SECTION, settings);
   if (!settings)
      LUMARIN_LOG(_log, Logger::Warning, "Locale setting section '%1' not found in config file.", SECTION);
   ChooseDirectories(settings, directories);

   ClearCatalogues();  // of an attempt that failed
   // Order matters: when two directories define the same message key, the text of the earlier one
   // stays.
   for (const std::string& path : _localeResPaths)
      AddLocaleData(path, false);
   // AddLocaleData only logs a directory without messages, so the failure of all of them shows
   // here.
   if (_messageLocales.empty()) {
      LUMARIN_LOG(_log, Logger::Error, "No locale directories found in '%1'.", _localeResPaths[0]);
      throw Tavor::LocaleInitFailedException();
   }

   // From here each step needs the one before: the preferred locale may be the system one, and the
   // message locale is chosen from both.
   _systemLocale = OSSetLocale("", nullptr);
   _prefLocale = ChoosePreferredLocale(settings);
   _msgLocale = ChooseMessageLocale();
   _defaultLocale = _msgLocale;
   _defaultLocaleLogged = false;
   _englishLocaleLogged = false;
   _inited = 1;
   LUMARIN_LOG(_log, Logger::Info, "Locale subsystem initialized from %1 with default locale %2.",
               _localeResPaths[0], _defaultLocale);
}

// An InstallPath in the config wins over the directories of the caller. Each branch leaves at
// least one path, which the uses of `_localeResPaths[0]` rely on.
void LocaleImpl::ChooseDirectories(Lumarin::Service::Config::View* settings,
                                   const std::vector<std::string>& directories) {
   std::string installPath;
   if (!settings || settings->GetString(INSTALL_PATH, installPath)) {
      _localeResPaths = {installPath};
   } else if (!directories.empty() && !directories[0].empty()) {
      _localeResPaths = directories;
   } else {
      LUMARIN_LOG(_log, Logger::Warning, "Locale setting for '%1' not found in config file. Using %2",
                  INSTALL_PATH, DEFAULT_PATH);
      _localeResPaths = {DEFAULT_PATH};
   }
}

std::string LocaleImpl::ChoosePreferredLocale(Lumarin::Service::Config::View* settings) {
   std::string preferred = DEFAULT_LOCALE;
   // A section without DefaultLocale means the system locale, taken as it is. Without a section,
   // DEFAULT_LOCALE is validated instead.
   if (settings && !settings->GetString("DefaultLocale", preferred))
      return _systemLocale;
   // Only logged here; ValidateLocale then throws for the empty name, and Init fails with it.
   if (preferred.empty())
      LUMARIN_LOG(_log, Logger::Error, "The setting '%1/DefaultLocale' is empty.", SECTION);
   return ValidateLocale(preferred);
}

// The first locale with messages among those wanted, each followed by its language alone.
std::string LocaleImpl::ChooseMessageLocale() {
   // With "de_AT" preferred and "fr_FR" as system locale: "de_AT", "de", "fr_FR", "fr", "en_US",
   // "en".
   for (const std::string& name :
        {_prefLocale, _prefLocale.substr(0, 2), _systemLocale, _systemLocale.substr(0, 2),
         std::string(DEFAULT_LOCALE), std::string("en")})
      if (_localeMap.count(name) > 0)
         return name;
   LUMARIN_LOG(_log, Logger::Error, "No message files available under '%1'.", _localeResPaths[0]);
   throw Tavor::LocaleInitFailedException();
}

void LocaleImpl::Clear() {
   if (_inited) {
      ClearCatalogues();
      _inited = 0;
   }
}

// Locale objects may still hold tables, and these the set of their keys.
void LocaleImpl::ClearCatalogues() {
   _localeMap.clear();
   _localeResMap.clear();
   _removeableExtensionMap.clear();
   _messageLocales.clear();
   _dataLocales.clear();
   _missingLocales.clear();
   // A new set, not clear(): the keys in tables still held elsewhere are views into the strings of
   // the old one.
   _keyHash = std::make_shared<Tavor::KeySet>();
}

// The name that the definitions give for a requested one, or for its language.
std::string LocaleImpl::ValidateLocale(const std::string& name) {
   if (name.empty())
      throw Tavor::InvalidLocaleException();
   std::string supported = GetLocaleString("defloc", name);
   if (supported.empty())
      supported = GetLocaleString("defloc", name.substr(0, 2));
   return supported.empty() ? _defaultLocale : supported;
}

// Does nothing before Init. If no candidate has messages, the object keeps the message locale and
// tables it had.
void LocaleImpl::SetLocale(const std::string& name) {
   if (!_inited)
      return;
   _dataLocale = OSSetLocale(name, this);

   std::shared_lock lock(_rwLock);
   for (const std::string& candidate : {_dataLocale, _dataLocale.substr(0, 2), _defaultLocale}) {
      const auto found = _localeMap.find(candidate);
      if (found != _localeMap.end()) {
         _messageLocale = candidate;
         _messageModules = found->second;
         return;
      }
   }
}

std::string LocaleImpl::GetMessageLocale() {
   // Clear leaves `_defaultLocale` set, so "en" is given only when Init has never got as far as
   // setting it.
   if (!_inited)
      return _defaultLocale.empty() ? "en" : _defaultLocale;
   return _messageLocale.empty() ? _msgLocale : _messageLocale;
}

std::vector<std::string> LocaleImpl::GetMessageLocales() {
   std::shared_lock lock(_rwLock);
   // The copy is made before the lock is released, so callers may use it while directories are
   // added.
   return {_messageLocales.begin(), _messageLocales.end()};
}

std::vector<std::string> LocaleImpl::GetDataLocales() {
   std::shared_lock lock(_rwLock);
   return {_dataLocales.begin(), _dataLocales.end()};
}

namespace Tavor {

void InitLocale(const std::vector<std::string>& directories) {
   LocaleImpl::Init(directories);
}

// An empty string counts as no directory, see ChooseDirectories.
void InitLocale(const std::string& directory) {
   InitLocale(std::vector<std::string>{directory});
}

void FreeLocale() {
   LocaleImpl::Clear();
}

void CreateLocale(Lumarin::Ref<Locale>& out) {
   out = new LocaleImpl;
   // The empty name asks for the system locale, as in Init.
   out->SetLocale("");
}

void AddLocaleData(const std::string& path, bool removable) {
   LocaleImpl::AddLocaleData(path, removable);
}

void RemoveLocaleData(const std::string& path) {
   LocaleImpl::RemoveLocaleData(path);
}

}  // namespace Tavor
