#include <atomic>
#include <thread>

#include "locale_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class CatalogueTest : public LocaleFixture {
protected:
   CatalogueTest() {
      InitFromSamples();
      _locale = CreateLocale();
   }

   std::string Get(const std::string& key) { return _locale->GetMsg(key, "-"); }

   std::string Add(const std::string& file, const std::string& text, bool removable = true) {
      const std::string path = CreateDirectory({{file, text}});
      Tavor::AddLocaleData(path, removable);
      return path;
   }

   Lumarin::Ref<Tavor::Locale> _locale;
};

TEST_F(CatalogueTest, ReadsEntries) {
   Add("en/a.qmsg", Signed("quoted = \"say \"hi\" \" now\n"
                           "empty = \"\"\n"
                           "  spaced key \t=ignored\"x\"\n"
                           " = \"of the empty key\"\n"
                           "# comment = \"no\" \\\n"
                           "hidden = \"behind a comment\"\n"
                           "joined = \"one\\\n"
                           "  two\"\n"
                           "lines = \"a\\nb\\\\nc\"\n"
                           "last = \"lost\"\\"));
   EXPECT_EQ(Get("a.quoted"), "say \"hi\" ");
   EXPECT_EQ(Get("a.empty"), "");
   EXPECT_EQ(Get("a.spaced key"), "x");
   EXPECT_EQ(Get("a."), "of the empty key");
   EXPECT_EQ(Get("a.hidden"), "-");
   EXPECT_EQ(Get("a.joined"), "one  two");
   EXPECT_EQ(Get("a.lines"), "a \nb\\ \nc");
   EXPECT_EQ(Get("a.last"), "-");
   EXPECT_EQ(Get("a.signature"), "-");
}

TEST_F(CatalogueTest, ReportsWhatItSkips) {
   const std::string path = Add("en/a.qmsg", Signed("no equals\n"
                                                    "one = \\\n"
                                                    "\"quote\n"
                                                    "=\"x\"\n"
                                                    "k=\"1\"\n"
                                                    "k=\"2\"\n"
                                                    "end=\"\"\\"));
   const std::string file = path + "en/a.qmsg";
   EXPECT_THAT(log, ElementsAre("'" + file + "', line 2: Invalid message 'no equals'",
                                "'" + file + "', line 4: Invalid message 'one = \"quote'",
                                "'" + file + "', line 5: Invalid message '=\"x\"'",
                                "Duplicate key 'k' in file '" + file + "', only first one is used",
                                "Escaped newline at end of file '" + file + "'; message ignored"));
   EXPECT_EQ(Get("a.k"), "1");
}

TEST_F(CatalogueTest, RefusesFilesWithoutTheirMark) {
   const std::string messages = Add("en/a.qmsg", "signature = \"SIGNATURE\"\nk = \"1\"\n");
   const std::string definitions = Add("defloc.qlcl", "zz = \"zz\"\n");
   Add("en/a.txt", Signed("k = \"1\"\n"));
   EXPECT_THAT(log, ElementsAre("Invalid resource file '" + messages + "en/a.qmsg' - ignored",
                                "Invalid locale-definition resource file '" + definitions +
                                   "','defloc.qlcl' - ignored"));
   EXPECT_EQ(Get("a.k"), "-");
}

TEST_F(CatalogueTest, SplitsKeysAtTheFirstDot) {
   Add("en/a.qmsg", Signed("b.c = \"abc\"\nmsg = \"type\"\nb = \"ab\"\n"));
   Add("en/default.qmsg", Signed("a = \"plain\"\n"));
   Add("en/qadel.qmsg", Signed("a = \"second qadel\"\n"));
   const std::pair<const char*, const char*> CASES[] = {
      {"a", "plain"},    {"a.b.c", "abc"},  {"qadel.a.b.c", "abc"},
      {"kuv.a", "type"}, {"kuv.a.b", "ab"}, {"qadel.qadel.a", "second qadel"}};
   for (const auto& [key, text] : CASES)
      EXPECT_EQ(Get(key), text) << key;
}

TEST_F(CatalogueTest, FallsBackByModule) {
   lowestLevel = Logger::Verbose;
   _locale->SetLocale("de_DE");
   Add("de/a.qmsg", Signed(""));
   Add("en/a.qmsg", Signed("k = \"English\"\n"));
   log.clear();
   EXPECT_EQ(Get("a.k"), "-") << "the German module lacks the key";
   EXPECT_EQ(Get("enum.true.label"), "yes");
   EXPECT_EQ(Get("enum.false.label"), "no");
   EXPECT_EQ(Get("nowhere.k"), "-");
   EXPECT_EQ(_locale->GetMsg("nowhere.k", Tavor::sNoDefaultMsg), "");
   EXPECT_THAT(log,
               ElementsAre("Default resource used for 'k' expected in module 'a'.",
                           "Resource module 'enum' not found for locale 'de', using from default locale...",
                           "Resource module 'nowhere' not found."));
   std::string text = "unchanged";
   EXPECT_FALSE(_locale->FindMsg("a.k", text));
   EXPECT_EQ(text, "unchanged");
   EXPECT_TRUE(_locale->FindMsg("enum.true.label", text));
   EXPECT_EQ(text, "yes");
}

TEST_F(CatalogueTest, FallsBackToEnglishLast) {
   Tavor::FreeLocale();
   Configure({{"InstallPath", TEST_DATA_DIR "/catalogues/"}, {"DefaultLocale", "de"}});
   Tavor::InitLocale("");
   _locale->SetLocale("fr");
   EXPECT_EQ(Get("enum.true.label"), "yes");
   EXPECT_THAT(log,
               ElementsAre("Resource module 'enum' not found for locale 'fr', using from default locale...",
                           "Resource module 'enum' not found in default locale either. Using from English "
                           "locale..."));
}

TEST_F(CatalogueTest, KeepsTheTextThatCameFirst) {
   Add("en/a.qmsg", Signed("k = \"1\"\n"), false);
   const std::string second = Add("en/a.qmsg", Signed("k = \"2\"\nl = \"2\"\n"));
   EXPECT_THAT(
      log, ElementsAre("Key 'k' in module 'a' under '" + second + "en/' was previously defined; ignored"));
   EXPECT_EQ(Get("a.k") + Get("a.l"), "12");
   Tavor::RemoveLocaleData(second);
   EXPECT_EQ(Get("a.k") + Get("a.l"), "1-");
}

TEST_F(CatalogueTest, RemovesAllThatADirectoryBrought) {
   const std::string path =
      CreateDirectory({{"en/a.qmsg", Signed("k = \"1\"\n")}, {"en/a.more.qmsg", Signed("l = \"2\"\n")}});
   Tavor::AddLocaleData(path, true);
   Tavor::AddLocaleData(path, true);  // reads it anew
   EXPECT_EQ(Get("a.k") + Get("a.l"), "12");
   Tavor::RemoveLocaleData(path);
   EXPECT_EQ(Get("a.k") + Get("a.l"), "--");
   EXPECT_THAT(log, IsEmpty());
   Tavor::RemoveLocaleData(path);
   EXPECT_THAT(log, ElementsAre("Locale directory '" + path + "' cannot be removed"));
}

TEST_F(CatalogueTest, WarnsOfDirectoriesWithoutLocales) {
   Tavor::AddLocaleData("/nowhere/", false);
   const std::string path = Add("zz/readme.txt", "", false);
   EXPECT_THAT(log, ElementsAre("No supported locales in directory '/nowhere/'.",
                                "No valid message files found in directory '" + path + "zz/'."));
}

TEST_F(CatalogueTest, ALogSinkMayWaitForALookUp) {
   Lumarin::Service::SetLogSink([this](Logger::LogLevel, const std::string&, const std::string&) {
      std::string text = "-";
      std::thread([&] { _locale->FindMsg("device.extra", text); }).join();
      log.push_back(text);
   });
   log.clear();
   Tavor::RemoveLocaleData(Add("en/device.qmsg", Signed("extra = \"extra\"\n")));
   EXPECT_EQ(log.front(), "extra");
   EXPECT_EQ(log.back(), "-");
}

TEST_F(CatalogueTest, ServesThreadsWhileDirectoriesComeAndGo) {
   const std::string path = CreateDirectory({{"en/device.qmsg", Signed("extra = \"extra\"\n")}});
   std::atomic<bool> done(false);
   std::atomic<int> wrong(0);
   std::vector<std::thread> readers;
   for (int i = 0; i < 4; i++) {
      readers.emplace_back([&] {
         while (!done) {
            const std::string extra = Get("device.extra");
            if (Get("device.twoLines") != "First line. \nSecond line." ||
                (extra != "extra" && extra != "-") || Format(_locale, "{1,I}", 12345) != "12,345")
               wrong++;
         }
      });
   }
   for (int i = 0; i < 200; i++) {
      Tavor::AddLocaleData(path, true);
      Tavor::RemoveLocaleData(path);
   }
   done = true;
   for (std::thread& reader : readers)
      reader.join();
   EXPECT_EQ(wrong, 0);
}

}  // namespace
