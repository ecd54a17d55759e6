/*
 * Checks locale objects from outside: messages, number and date conventions, sorting, the choice
 * of a locale, and what happens when catalogues, settings or system locales are missing. The first
 * group mostly uses the sample catalogues, or small ones written to provoke a fallback.
 * LocaleInitTest calls InitLocale on catalogues of its own and checks which settings it needs.
 * InitLocale takes effect only while nothing is loaded, so a test that wants another catalogue
 * must call FreeLocale in between.
 */
#include <unistd.h>

#include "locale_fixture.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

typedef Lumarin::Ref<Tavor::Locale> LocaleRef;

class LocaleTest : public LocaleFixture {};

TEST_F(LocaleTest, ReadsRightInFourLanguages) {
   InitFromSamples();
   const Lumarin::System::DateTime time("2013-03-05T14:07:09Z");
   const struct {
      const char* name;
      const char* restarted;
      const char* moved;
      const char* longForm;
   } CASES[] = {
      {"en_US", "switch-1 was restarted at 14:07 on 03/05/2013.",
       "Moved 1,234,567 files (1,234.50 GB) to store.", "Tuesday, 05 March, 2013 02:07:09 PM"},
      {"en_IN", "switch-1 was restarted at 14:07 on 05/03/13.",
       "Shifted 12,34,567 files (1,234.50 GB) to store.", "Tuesday, 05 March, 2013 02:07:09 PM UTC"},
      {"de_DE", "switch-1 wurde am 05.03.2013 um 14:07 Uhr neu gestartet.",
       "1.234.567 Dateien (1.234,50 GB) nach store verschoben.", "Dienstag, 05 März, 2013 14:07:09"},
      {"fr_FR", "switch-1 a été redémarré le 05/03/2013 à 14:07.",
       "1 234 567 fichiers (1 234,50 Go) ont été déplacés vers store.", "mardi, 05 mars, 2013 14:07:09"}};
   for (const auto& c : CASES) {
      const LocaleRef locale = CreateLocale(c.name);
      // The time goes in as second and third argument. Messages pick arguments by number, so
      // German can put the date before the clock time while English does the reverse.
      EXPECT_EQ(Format(locale, locale->GetMsg("device.restarted", "").c_str(), "switch-1", &time, &time),
                c.restarted);
      EXPECT_EQ(Format(locale, locale->GetMsg("device.moved", "").c_str(), 1234567, 1234.5, "store"),
                c.moved);
      // Without a size, D and T give the long form. Only en_IN adds the zone here.
      EXPECT_EQ(Format(locale, "{1,D} {2,T}", &time, &time), c.longForm);
   }
}

TEST_F(LocaleTest, NamesTheZoneOfTheValue) {
   InitFromSamples();
   const Lumarin::System::DateTime time("2013-03-05T14:07:09+01:00");
   // The clock time is not converted: 14:07:09 at +01:00 stays 02:07:09 PM, and the offset is
   // shown behind it.
   EXPECT_EQ(Format(CreateLocale("en_IN"), "{1,T}", &time), "02:07:09 PM +01:00");
}

TEST_F(LocaleTest, SortsByLanguage) {
   InitFromSamples();
   const LocaleRef german = CreateLocale("de_DE");
   // By bytes the order would be reversed, since Ä starts with 0xC3 in UTF-8 and B is 0x42. The
   // next line checks the same for a small ä against Z.
   EXPECT_LT(german->LexCompare("Äpfel", "Birnen"), 0);
   EXPECT_GT(german->LexCompare("Zebra", "ähnlich"), 0);
   EXPECT_EQ(german->LexCompare("abc", "abc"), 0);
   EXPECT_EQ(german->LexCompare("", ""), 0);
   // An empty text sorts behind a filled one, against the usual order of strings, and only two
   // empty ones are equal.
   EXPECT_GT(german->LexCompare("", "a"), 0);
   EXPECT_EQ(german->LexCompare("a", ""), -1);
}

TEST_F(LocaleTest, AnswersWithDefaultsWhileNotInitialised) {
   LocaleRef locale;
   // Made without the fixture's helper, so that no SetLocale call comes before the questions
   // below.
   Tavor::CreateLocale(locale);
   std::string text = "unchanged";
   EXPECT_EQ(locale->GetMsg("device.moved", "default"), "default");
   EXPECT_EQ(locale->GetMsg("device.moved", Tavor::sNoDefaultMsg), "");
   // When nothing is found, the caller's text must keep its value.
   EXPECT_FALSE(locale->FindMsg("device.moved", text));
   EXPECT_EQ(text, "unchanged");
   EXPECT_THAT(locale->GetMessageLocales(), IsEmpty());
   EXPECT_THAT(locale->GetDataLocales(), IsEmpty());
   // With no catalogue there are no digit groups either: 1234 stays 1234, where en_US writes
   // 1,234.
   EXPECT_EQ(Format(locale, "{1,I} {2,F}", 1234, 1.5), "1234 1.50");
   Tavor::FreeLocale();
   EXPECT_THAT(log, IsEmpty());
}

TEST_F(LocaleTest, KeepsServingObjectsAfterTheCataloguesWereFreed) {
   InitFromSamples();
   const LocaleRef locale = CreateLocale("de_DE");
   Tavor::FreeLocale();
   // The German object outlives its catalogues and reports en in the meantime. After the next
   // InitFromSamples it speaks German again without another SetLocale, so it has to remember its
   // choice.
   EXPECT_EQ(locale->GetMessageLocale(), "en");
   InitFromSamples();
   EXPECT_THAT(locale->GetMsg("device.moved", ""), HasSubstr("verschoben"));
}

TEST_F(LocaleTest, ListsItsLocales) {
   InitFromSamples();
   const LocaleRef locale = CreateLocale();
   // Messages and data are listed apart: a locale such as de_DE has data of its own but takes its
   // messages from de.
   EXPECT_THAT(locale->GetMessageLocales(), UnorderedElementsAre("en", "en_IN", "de", "fr"));
   EXPECT_THAT(locale->GetDataLocales(),
               UnorderedElementsAre("en", "en_US", "en_IN", "de", "de_DE", "fr", "fr_FR", "xx"));
}

TEST_F(LocaleTest, SelectsMessagesByNameThenByLanguage) {
   InitFromSamples();
   const struct {
      const char* requested;
      // The full name is tried first, then the language in front of the underscore, then the
      // default. So de_AT gives de, and pt_BR, which has neither, gives en.
      const char* selected;
   } CASES[] = {{"", "en"}, {"en_IN", "en_IN"}, {"de_DE", "de"}, {"de_AT", "de"}, {"pt_BR", "en"}};
   for (const auto& c : CASES)
      EXPECT_EQ(CreateLocale(c.requested)->GetMessageLocale(), c.selected) << c.requested;
}

TEST_F(LocaleTest, FallsBackToEnglishConventionsWhenTheSystemLacksALocale) {
   InitFromSamples();
   // All three requests lead to the system name xx_XX.UTF-8, and its absence is logged once, not
   // three times.
   for (const char* name : {"xx", "xx", "xx_XX"})
      EXPECT_EQ(Format(CreateLocale(name), "{1,F}", 1234.5), "1,234.50");
   EXPECT_THAT(log,
               ElementsAre("Requested locale 'xx' and/or derived locale 'xx_XX.UTF-8' not supported on OS. "
                           "Using English."));
}

TEST_F(LocaleTest, FallsBackToPlainConventionsWhenTheSystemLacksEnglishToo) {
   // The first table leads from a language to a locale, the second from there to the system's
   // name: de to de_DE to xx_DE.UTF-8. Neither system name exists, so English can't step in for
   // German, and numbers come out without digit groups.
   const std::string path =
      CreateDirectory({{"defloc.qlcl", Signed("de=\"de_DE\"\nen=\"en_US\"\n")},
                       {"iso2psx.qlcl", "de_DE=\"xx_DE.UTF-8\"\nen_US=\"xx_US.UTF-8\"\n"},
                       {"en/device.qmsg", Signed("")}});
   Configure({{"InstallPath", path}});
   Tavor::InitLocale("");
   for (const char* name : {"de", "en", "de"})
      EXPECT_EQ(Format(CreateLocale(name), "{1,F}", 1234.5), "1234.50");
   const std::string text = " not supported on OS. Using C.";
   // The empty name stands for the default, which leads to xx_US.UTF-8. The later request for en
   // ends at the same system name and adds no line, nor does the second request for de.
   EXPECT_THAT(log, ElementsAre("Requested locale '' and/or derived locale 'xx_US.UTF-8'" + text,
                                "Requested locale 'de' and/or derived locale 'xx_DE.UTF-8'" + text));
}

TEST_F(LocaleTest, WritesAPlainPointForALongerOne) {
   InitFromSamples();
   const std::string path = CreateDirectory({});
   // Builds the definition of ps_AF under the name that xx leads to, so that asking for xx loads
   // it.
   if (std::system(("localedef -i ps_AF -f UTF-8 " + path + "xx_XX.UTF-8").c_str()) != 0)
      GTEST_SKIP() << "this machine can't build the locale ps_AF, whose decimal point has two bytes";
   const LocaleRef locale = CreateLocale();
   // In a process of its own, since the C library leaks memory with this setting.
   const auto print = [&] {
      // The C library looks for locales in this folder. The variable is set inside the child
      // process only, so the other tests keep the system's own locales.
      setenv("LOCPATH", path.c_str(), 1);
      locale->SetLocale("xx");
      std::fputs(Format(locale, "{1,F}", 1234.5).c_str(), stderr);
      // Ends the child at once, without exit handlers. The text is not lost, since stderr is not
      // buffered.
      _exit(0);
   };
   EXPECT_EXIT(print(), testing::ExitedWithCode(0), "^1'234\\.50$");
}

TEST_F(LocaleTest, KeepsItsLocaleWhenAnotherIsRefused) {
   const std::string path =
      CreateDirectory({{"defloc.qlcl", Signed("de=\"de_DE\"\nen=\"en_US\"\nyy=\"yy\"\n")},
                       {"iso2psx.qlcl", "de_DE=\"de_DE.UTF-8\"\nen_US=\"en_US.UTF-8\"\n"},
                       {"de/device.qmsg", Signed("")},
                       {"en/device.qmsg", Signed("")}});
   Configure({{"InstallPath", path}});
   Tavor::InitLocale("");
   const LocaleRef locale = CreateLocale("de");
   EXPECT_THROW(locale->SetLocale("yy"), Tavor::InvalidLocaleException);
   // A refused request must change nothing: both the messages and the decimal comma remain German.
   EXPECT_EQ(locale->GetMessageLocale(), "de");
   EXPECT_EQ(Format(locale, "{1,F}", 1.5), "1,50");
   EXPECT_THAT(log, ElementsAre("Locale 'yy' not supported in module 'iso2psx'."));
}

// Unlike LocaleTest, these tests are about InitLocale itself, so each calls it on catalogues built
// here.
class LocaleInitTest : public LocaleFixture {
protected:
   // A directory with messages in the given locales only.
   std::string CreateCatalogue(const std::vector<std::string>& locales) {
      // Both tables are written even for an empty list, so such a catalogue is a folder that has
      // tables but no messages.
      std::vector<std::pair<std::string, std::string>> files = {
         {"defloc.qlcl", Signed("en=\"en_US\"\nen_US=\"en_US\"\nde=\"de_DE\"\n")},
         {"iso2psx.qlcl", "en=\"en_US.UTF-8\"\nen_US=\"en_US.UTF-8\"\nde_DE=\"de_DE.UTF-8\"\n"}};
      for (const std::string& locale : locales)
         files.emplace_back(locale + "/" + locale + ".qmsg", Signed("name=\"" + locale + "\"\n"));
      return CreateDirectory(files);
   }
};

TEST_F(LocaleInitTest, ChoosesTheDefaultLocale) {
   const std::string path = CreateCatalogue({"de", "en", "fr"});
   const struct {
      const char* preferred;  // null: no setting
      const char* chosen;
   } CASES[] = {{nullptr, "en"}, {"de_DE", "de"}, {"de_AT", "de"}, {"pt_BR", "en"}};
   for (const auto& c : CASES) {
      Configure({{"InstallPath", path}});
      // Configure replaces the whole section, so InstallPath has to be given again beside
      // DefaultLocale.
      if (c.preferred)
         Configure({{"InstallPath", path}, {"DefaultLocale", c.preferred}});
      Tavor::InitLocale("");
      EXPECT_EQ(CreateLocale()->GetMessageLocale(), c.chosen);
      // Without this, InitLocale would do nothing in the next round and the first choice would
      // stay.
      Tavor::FreeLocale();
   }
}

TEST_F(LocaleInitTest, LoadsTheHostsDirectoriesWithoutAConfiguredOne) {
   Configure({{"DefaultLocale", "en_US"}});
   // No InstallPath is set, and the folders come from the caller. Their messages are merged into
   // one set.
   Tavor::InitLocale(std::vector<std::string>{CreateCatalogue({"en"}), CreateCatalogue({"fr"})});
   EXPECT_THAT(CreateLocale()->GetMessageLocales(), UnorderedElementsAre("en", "fr"));
   EXPECT_THAT(log, IsEmpty());

   Tavor::InitLocale(CreateCatalogue({"de"}));  // a second time it does nothing
   EXPECT_THAT(CreateLocale()->GetMessageLocales(), UnorderedElementsAre("en", "fr"));
}

TEST_F(LocaleInitTest, FailsWithoutMessagesAndCanBeTriedAgain) {
   Configure({{"DefaultLocale", "en_US"}});
   const std::string empty = CreateCatalogue({});
   EXPECT_THROW(Tavor::InitLocale(empty), Tavor::LocaleInitFailedException);
   EXPECT_THAT(log, ElementsAre("No locale directories found in '" + empty + "'."));
   const std::string foreign = CreateCatalogue({"fr"});
   // French messages alone are not enough when the default is en_US: neither en_US nor en can be
   // served.
   EXPECT_THROW(Tavor::InitLocale(foreign), Tavor::LocaleInitFailedException);
   EXPECT_EQ(log.back(), "No message files available under '" + foreign + "'.");
   // A failed attempt must not count as initialised. Otherwise this call would return quietly, and
   // the good catalogue below would not be loaded.
   EXPECT_THROW(Tavor::InitLocale(empty), Tavor::LocaleInitFailedException);
   Tavor::InitLocale(CreateCatalogue({"en"}));
   EXPECT_THAT(CreateLocale()->GetMessageLocales(), ElementsAre("en"));
}

TEST_F(LocaleInitTest, WarnsOfMissingSettings) {
   EXPECT_THROW(Tavor::InitLocale(CreateCatalogue({"en"})), Tavor::LocaleInitFailedException);
   // Only the first line is compared, since the failure that follows may log more.
   EXPECT_EQ(log.front(), "Locale setting section 'locale' not found in config file.");
   log.clear();
   Configure({{"DefaultLocale", "en_US"}});
   EXPECT_THROW(Tavor::InitLocale(""), Tavor::LocaleInitFailedException);
   EXPECT_EQ(log.front(), "Locale setting for 'InstallPath' not found in config file. Using locale/");
}

}  // namespace
