// The locales of the operating system, as the C++ library builds them. The process-wide locale is never
// changed.

#include <map>
#include <mutex>
#include <stdexcept>

#include <time.h>
#include <wchar.h>

#include <lumarin/lasting.h>
#include <lumarin/system.h>

#include "localeImpl.h"

using Lumarin::Service::Logger;

namespace {

void FreeTimeLocale(locale_t locale) {
   if (locale)
      freelocale(locale);
}

struct RuntimeLocales {
   std::mutex lock;
   std::map<std::string, std::locale> made;  // by name; guarded by lock
};

// False when the system lacks the locale. Each is made once: the C++ library would stop the process if it ran
// out of memory in the middle.
bool FindRuntimeLocale(const std::string& name, std::locale& out) {
   auto& [lock, made] = Lumarin::GetLasting<RuntimeLocales>();
   const std::lock_guard<std::mutex> guard(lock);
   auto found = made.find(name);
   try {
      if (found == made.end())
         found = made.emplace(name, std::locale(name.c_str())).first;
   } catch (const std::runtime_error&) {
      return false;
   }
   out = found->second;
   return true;
}

}  // namespace

std::string LocaleImpl::GetOSLocale() {
   return _defaultLocale;
}

std::string LocaleImpl::GetLocaleModule(long) {
   return "iso2psx";
}

// Gives the object the conventions of a locale, and returns that locale's name in the catalogues.
std::string LocaleImpl::OSSetLocale(const std::string& name, LocaleImpl* object) {
   std::string platformName = name.empty() ? GetOSLocale() : name;
   if (!platformName.empty()) {
      const std::string module = GetLocaleModule(1);
      platformName = GetLocaleString(module, ValidateLocale(platformName));
      if (platformName.empty()) {
         LUMARIN_LOG(_log, Logger::Warning, "Locale '%1' not supported in module '%2'.", name, module);
         throw Tavor::InvalidLocaleException();
      }
   }
   std::string runtimeName;
   const std::locale runtimeLocale = CreateRuntimeLocale(name, platformName, runtimeName);
   const std::string catalogueName = GetCatalogueName(runtimeName);
   if (object)
      object->SetRuntimeLocale(runtimeLocale, platformName);
   return catalogueName;
}

// The system may lack the locale: English serves in its place, or what every system has.
std::locale LocaleImpl::CreateRuntimeLocale(const std::string& name, const std::string& platformName,
                                            std::string& runtimeName) {
   std::locale made = std::locale::classic();
   const bool isThere = FindRuntimeLocale(platformName, made);
   const bool hasName = isThere || FindRuntimeLocale(GetLocaleString(GetLocaleModule(1), "en_US"), made);
   runtimeName = hasName ? made.name() : ValidateLocale(_defaultLocale);
   if (!isThere && IsFirstMissOf(platformName))
      LUMARIN_LOG(_log, Logger::Warning,
                  "Requested locale '%1' and/or derived locale '%2' not supported on OS. Using %3.", name,
                  platformName, hasName ? "English" : "C");
   return made;
}

// Each message in the user's language asks for a locale, so what is missing is told once.
bool LocaleImpl::IsFirstMissOf(const std::string& platformName) {
   const std::unique_lock lock(_rwLock);
   return _missingLocales.insert(platformName).second;
}

std::string LocaleImpl::GetCatalogueName(const std::string& runtimeName) {
   const std::string withoutCodeset = runtimeName.substr(0, runtimeName.rfind('.'));
   if (withoutCodeset.size() == 5 && withoutCodeset[2] == '_')
      return withoutCodeset;
   std::string name = GetLocaleString("loc2iso", withoutCodeset);
   if (name.empty())
      name = GetLocaleString("loc2iso", withoutCodeset.substr(0, withoutCodeset.find('_')));
   if (name.empty()) {
      LUMARIN_LOG(_log, Logger::Warning, "Locale '%1' not supported in module '%2'.", withoutCodeset,
                  "loc2iso");
      name = _defaultLocale;
   }
   return ValidateLocale(name);
}

void LocaleImpl::SetRuntimeLocale(const std::locale& runtimeLocale, const std::string& platformName) {
   const auto& numbers = std::use_facet<std::numpunct<char>>(runtimeLocale);
   const std::string grouping = numbers.grouping();
   // Of a decimal point of several bytes the C++ library gives the first, which would spoil the text.
   const char point = numbers.decimal_point();

   std::unique_lock lock(_rwLock);
   _runtimeLocale = runtimeLocale;
   _timeLocale.reset(newlocale(LC_ALL_MASK, runtimeLocale.name().c_str(), nullptr), FreeTimeLocale);
   _osLocale = platformName;
   _decimalPoint = point > 0 ? point : '.';
   _thousandsSep = numbers.thousands_sep() & 0x7F;
   for (size_t i = 0; i < std::size(_grouping); i++) {
      // The last size repeats.
      _grouping[i] = i < grouping.size() ? static_cast<signed char>(grouping[i])
                     : i > 0             ? _grouping[i - 1]
                                         : 0;
   }
}

const wchar_t* LocaleImpl::GetFormatStr(HdFormat size, bool date) {
   if (date)
      return size == 'l' ? L"%A, %d %B, %Y" : L"%x";
   return size == 'l' ? L"%X" : size == 'm' ? L"%H:%M:%S" : L"%H:%M";
}

// The C++ library's own formatting of times takes twenty times as long, and threads wait for each other in
// it.
std::string LocaleImpl::FormatFields(const tm& fields, const wchar_t* pattern) const {
   wchar_t text[256];
   const size_t length = _timeLocale ? wcsftime_l(text, std::size(text), pattern, &fields, _timeLocale.get())
                                     : std::wcsftime(text, std::size(text), pattern, &fields);
   return Lumarin::System::UTF16ToUTF8(std::wstring(text, length));
}
