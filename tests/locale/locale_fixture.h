/*
 * Gives the locale tests a clean start: it collects the locale module's log lines, writes settings
 * and catalogue folders, and undoes this after the test. A test first configures or builds a
 * catalogue, then calls InitLocale, and then creates locale objects to format with. Settings, log
 * sink and catalogues belong to the process, so what one test left behind would change the next.
 */
#pragma once

#include <gmock/gmock.h>

#include <fstream>
#include <string>
#include <vector>

#include <stdlib.h>
#include <sys/stat.h>

#include <lumarin/app.h>
#include <lumarin/date_time.h>
#include <tavor/locale.h>

// Catalogues in use, and what the locale module wrote to the log.
class LocaleFixture : public testing::Test {
protected:
   typedef Lumarin::Service::Logger Logger;

   LocaleFixture() {
      Lumarin::Service::GetDefaultLogger()->SetLevelMask(~0U);
      Lumarin::Service::SetLogSink(
         [this](Logger::LogLevel level, const std::string& logger, const std::string& text) {
            // The level is compared when a line arrives, so a test can raise lowestLevel midway
            // and see more from then on.
            if (logger == "Locale" && level <= lowestLevel)
               log.push_back(text);
         });
   }

   // The sink holds a pointer to this object and must be gone before the log member is destroyed.
   ~LocaleFixture() override {
      Tavor::FreeLocale();
      Lumarin::Service::SetLogSink({});
      Configure({});
      if (!_folder.empty())
         std::system(("rm -r " + _folder).c_str());
   }

   // Replaces the configuration section "locale".
   static void Configure(const std::vector<std::pair<std::string, std::string>>& settings) {
      Lumarin::Ref<Lumarin::Service::Config::View> root;
      Lumarin::Service::GetApp()->GetConfig()->GetView(root);
      // Old settings are dropped first, so a call must list all that it wants to keep, and an
      // empty list leaves no section.
      root->Remove("locale");
      for (const auto& [key, value] : settings)
         root->SetString("locale/" + key, value);
   }

   // The tests' own catalogues, in four languages.
   static void InitFromSamples() {
      Configure({{"InstallPath", TEST_DATA_DIR "/catalogues/"}});
      Tavor::InitLocale("");
   }

   static Lumarin::Ref<Tavor::Locale> CreateLocale(const std::string& name = "") {
      Lumarin::Ref<Tavor::Locale> locale;
      Tavor::CreateLocale(locale);
      locale->SetLocale(name);
      return locale;
   }

   // A new catalogue directory. Files are given by their paths in it.
   std::string CreateDirectory(const std::vector<std::pair<std::string, std::string>>& files) {
      if (_folder.empty()) {
         _folder = testing::TempDir() + "locale-XXXXXX";
         // mkdtemp writes the final name over the six X in place, so the string must be writable.
         mkdtemp(&_folder[0]);
      }
      const std::string path = _folder + "/" + std::to_string(_directories++) + "/";
      mkdir(path.c_str(), 0700);
      for (const auto& [name, text] : files) {
         const size_t slash = name.find('/');
         // Only one folder level is made. For a second file in the same folder this call fails and
         // changes nothing.
         if (slash != std::string::npos)
            mkdir((path + name.substr(0, slash)).c_str(), 0700);
         std::ofstream(path + name) << text;
      }
      return path;
   }

   static std::string Signed(const std::string& entries) { return "signature = \"sIgNaTuRe\"\n" + entries; }

   static std::string Format(Tavor::Locale* locale, const char* format, ...) {
      va_list arguments;
      va_start(arguments, format);
      const std::string text = locale->FormatMsg(format, arguments);
      va_end(arguments);
      return text;
   }

   std::vector<std::string> log;
   Logger::LogLevel lowestLevel = Logger::Warning;

private:
   std::string _folder;
   int _directories = 0;
};
