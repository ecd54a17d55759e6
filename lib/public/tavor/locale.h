#pragma once

#include <cstdarg>
#include <string>
#include <vector>

#include <lumarin/exception.h>
#include <lumarin/object.h>

#include <tavor/visibility.h>

// Messages, numbers, dates and sorting in a reader's own language and conventions.
//
// The host calls InitLocale once, before any other thread uses this. It loads the message catalogues (see
// samples/locale/README.md) that the settings "locale/InstallPath" and "locale/DefaultLocale" name:
//
//    Lumarin::Ref<Lumarin::Service::Config::View> settings;
//    Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
//    settings->SetString("locale/InstallPath", "/usr/local/share/tavor/locale/");
//    Tavor::InitLocale("");
//
// A Locale then stands for one reader:
//
//    Lumarin::Ref<Tavor::Locale> locale;
//    Tavor::CreateLocale(locale);
//    locale->SetLocale("de_DE");
//    locale->GetMsg("device.port.busy", "The port is busy");
//
// What a language lacks comes from the default locale, then from English; a missing text is never an error.
//
// Any number of threads may use one Locale at once, and catalogue directories may come and go meanwhile. Only
// SetLocale needs the object for itself.

namespace TAVOR_PUBLIC Tavor {

class DataObject;

// The name of a locale is empty, or neither it nor its language is supported.
class InvalidLocaleException : public Lumarin::Exception {
public:
   InvalidLocaleException() : Exception("Invalid Locale.") {}
   LUMARIN_EXCEPTION(InvalidLocaleException)
};

class LocaleInitFailedException : public Lumarin::Exception {
public:
   LocaleInitFailedException() : Exception("Locale initialization failed.") {}
   LUMARIN_EXCEPTION(LocaleInitFailedException)
};

// The default text of a look-up that has none: a missing message then gives "", without a word in the log.
inline constexpr char sNoDefaultMsg[] = "#@!$";

class Locale : public virtual Lumarin::Object {
public:
   // Takes numbers, dates and messages from a locale such as "de_DE", or from the default one for "". After
   // an InvalidLocaleException everything is as before. Does nothing before InitLocale.
   virtual void SetLocale(const std::string& name) = 0;

   virtual std::string GetMessageLocale() = 0;

   // All locales that have messages, and all names that SetLocale knows, in no particular order.
   virtual std::vector<std::string> GetMessageLocales() = 0;
   virtual std::vector<std::string> GetDataLocales() = 0;

   // Negative, 0 or positive as `a` sorts before, with or after `b`. Empty texts sort last.
   virtual int LexCompare(const std::string& a, const std::string& b) = 0;

   // The text for a key such as "module.key".
   virtual std::string GetMsg(const std::string& key, const std::string& defaultText) = 0;

   // False leaves `text` as it was.
   virtual bool FindMsg(const std::string& key, std::string& text) = 0;

   // Fills in "{1}" to "{9}" with the arguments, which stand in the order of their numbers: "{2,I}" is an
   // int, "{1,D,s}" a date in its short form. "{{" is a brace.
   //
   //    type: C text (const char*), I int, L long long, F double, D and T date and time (pointers to
   //          Lumarin::System::DateTime); C when left out
   //    size: s, m, l or x; l when left out
   //
   // The format decides how the arguments are read, and nothing can check that they fit: every translation
   // must use the types that the program passes. A number that the text leaves out still takes an int. A
   // number that stands twice repeats its type each time: "{2,I} of {2,I}".
   virtual std::string FormatMsg(const char* format, va_list arguments) = 0;

   // Fills in "{path}" and "{path,size}" with properties of the object. An empty format stands for the
   // message whose key is the name of the object's type.
   virtual std::string FormatMsg(DataObject* object, const std::string& format) = 0;
};

// Loads the catalogues. The directories end with "/". They serve only when there are settings below "locale",
// but no "locale/InstallPath": without any such setting they are ignored. Throws LocaleInitFailedException
// when there are no messages at all. Does nothing when done before.
void InitLocale(const std::vector<std::string>& directories);
void InitLocale(const std::string& directory);

// Drops the catalogues. No other thread may use any Locale meanwhile.
void FreeLocale();

// A Locale for the default locale.
void CreateLocale(Lumarin::Ref<Locale>& out);

// Adds a catalogue directory, whose path ends with "/". Texts that exist already stay. A removable one can be
// taken out again; added a second time, it is read anew.
void AddLocaleData(const std::string& path, bool removable);
void RemoveLocaleData(const std::string& path);

}  // namespace Tavor
