#pragma once

#include <atomic>
#include <locale>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include <locale.h>

#include <lumarin/config.h>
#include <lumarin/date_time.h>
#include <lumarin/log.h>
#include <lumarin/striped_lock.h>

#include <tavor/locale.h>

namespace Tavor {

class DataProperty;

// All tables here are filled from the host's own catalogue files.
typedef std::unordered_set<std::string> KeySet;

// The texts of one catalogue file and of the files that were merged into it. Most locales have the same keys,
// so that the tables refer to one copy of each and share the set that holds it.
struct KeyTable {
   std::shared_ptr<const KeySet> keys;
   std::unordered_map<std::string_view, std::string> texts;
};

typedef std::unordered_map<std::string, std::shared_ptr<KeyTable>> ModuleTable;
typedef std::unordered_map<std::string, std::shared_ptr<ModuleTable>> LocaleMap;

// The keys that each removable directory brought, by locale and module.
typedef std::unordered_map<std::string, std::unordered_set<std::string_view>> ModuleKeys;
typedef std::unordered_map<std::string, ModuleKeys> RemovalRecord;
typedef std::unordered_map<std::string, RemovalRecord> RemovalMap;

}  // namespace Tavor

// The locale object, and what all of them share.
//
// A locale has two names: that of the catalogues ("de_DE") and that of the runtime library ("de_DE.UTF-8").
// Three modules of definitions translate: "defloc" from any name to a supported one, "iso2psx" to the runtime
// library's and "loc2iso" back.
#pragma GCC visibility push(default)
class LocaleImpl : public virtual Tavor::Locale, public Lumarin::ObjectImpl {
public:
   // How much of a value is shown: 's', 'm', 'l' or 'x'. Any other character is accepted.
   typedef char HdFormat;

   void SetLocale(const std::string& name) override;
   std::string GetMessageLocale() override;
   std::vector<std::string> GetMessageLocales() override;
   std::vector<std::string> GetDataLocales() override;
   int LexCompare(const std::string& a, const std::string& b) override;
   std::string GetMsg(const std::string& key, const std::string& defaultText) override;
   bool FindMsg(const std::string& key, std::string& text) override;
   std::string FormatMsg(const char* format, va_list arguments) override;
   std::string FormatMsg(Tavor::DataObject* object, const std::string& format) override;

   std::string FormatNumber(int value, HdFormat size) const;
   std::string FormatFieldValue(long long value, HdFormat size) const;
   std::string FormatLongNumber(long long value, HdFormat size) const;
   std::string FormatDecimal(double value, HdFormat size) const;
   std::string FormatDate(Lumarin::System::DateTime value, HdFormat size) const;
   std::string FormatTime(Lumarin::System::DateTime value, HdFormat size) const;

   static void Init(const std::vector<std::string>& directories);
   static void Clear();
   static std::string ValidateLocale(const std::string& name);
   static void AddLocaleData(const std::string& path, bool removable);
   static void RemoveLocaleData(const std::string& path);

   static void SetDefaultLocaleLogged(bool logged) { _defaultLocaleLogged = logged; }
   static bool GetDefaultLocaleLogged() { return _defaultLocaleLogged; }
   static void SetEnglishLocaleLogged(bool logged) { _englishLocaleLogged = logged; }
   static bool GetEnglishLocaleLogged() { return _englishLocaleLogged; }

private:
   // localeImpl.cpp
   static void ChooseDirectories(Lumarin::Service::Config::View* settings,
                                 const std::vector<std::string>& directories);
   static std::string ChoosePreferredLocale(Lumarin::Service::Config::View* settings);
   static std::string ChooseMessageLocale();
   static void ClearCatalogues();

   // systemLocale.cpp
   static std::string GetOSLocale();
   static std::string GetLocaleModule(long kind);
   static std::string OSSetLocale(const std::string& name, LocaleImpl* object);
   static std::locale CreateRuntimeLocale(const std::string& name, const std::string& platformName,
                                          std::string& runtimeName);
   static bool IsFirstMissOf(const std::string& platformName);
   static std::string GetCatalogueName(const std::string& runtimeName);
   void SetRuntimeLocale(const std::locale& runtimeLocale, const std::string& platformName);
   static const wchar_t* GetFormatStr(HdFormat size, bool date);
   std::string FormatFields(const tm& fields, const wchar_t* pattern) const;

   // catalogue.cpp
   static void AddDefinitionFile(const std::string& path, const std::string& name);
   static void RemoveLocaleDataInt(const std::string& path, bool warnIfUnknown);
   static bool LoadResources(const std::string& path, const std::string& locale,
                             std::shared_ptr<Tavor::ModuleTable>& modules, Tavor::ModuleKeys* record);
   static bool LoadResourceFile(const std::string& name, const std::string& directory,
                                std::shared_ptr<Tavor::KeyTable>& out);
   static void MergeResources(Tavor::ModuleTable& modules, const std::string& module,
                              const std::string& directory, const std::shared_ptr<Tavor::KeyTable>& table,
                              std::unordered_set<std::string_view>* newKeys);

   // lookup.cpp
   enum class Found { NO_MODULE, NO_KEY, TEXT };
   struct MsgKey;
   Found FindText(const MsgKey& key, std::string& text);
   std::string GetMsgImpl(const std::string& key, const std::string& defaultText);
   static std::string GetLocaleString(const std::string& module, const std::string& key);

   // valueFormat.cpp
   std::string AddDecimalSep(std::string text) const;
   std::string AddGroupingSep(const std::string& text) const;

   // dataObjectMessage.cpp
   std::string FormatField(Tavor::DataObject* object, const std::string& path, HdFormat size);
   std::string FormatProperty(Tavor::DataObject* object, Tavor::DataProperty* property,
                              const std::string& fullName, const std::string& rest, HdFormat size);
   std::string GetBoolLabel(const std::string& fullName, bool value);

   std::string _dataLocale;
   std::string _messageLocale;
   std::string _osLocale;
   int _grouping[6] = {};  // the sizes of digit groups from the decimal point on; 0: no grouping
   std::string _decimalPoint;
   char _thousandsSep = 0;                               // 0: none
   std::shared_ptr<Tavor::ModuleTable> _messageModules;  // of _messageLocale
   std::locale _runtimeLocale;
   std::shared_ptr<std::remove_pointer_t<locale_t>> _timeLocale;  // the same for dates; null: the process's

   // None of these is ever freed: threads may still look things up while the process exits.
   static int _inited;
   static std::string& _defaultLocale;
   static std::string& _systemLocale;
   static std::string& _prefLocale;
   static std::string& _msgLocale;
   static std::vector<std::string>& _localeResPaths;
   static Lumarin::Ref<Lumarin::Service::Logger>& _log;
   static std::atomic<bool> _defaultLocaleLogged;
   static std::atomic<bool> _englishLocaleLogged;

   // Guards what follows, and the objects' numeric conventions.
   static Lumarin::System::StripedLock& _rwLock;
   static Tavor::LocaleMap& _localeMap;                // the messages
   static Tavor::ModuleTable& _localeResMap;           // the locale definitions
   static Tavor::RemovalMap& _removeableExtensionMap;  // by directory
   static Tavor::KeySet& _messageLocales;
   static Tavor::KeySet& _dataLocales;
   static Tavor::KeySet& _missingLocales;  // that the system lacks, as far as it was logged
   static std::shared_ptr<Tavor::KeySet>& _keyHash;
};
#pragma GCC visibility pop
