/*
 * Checks how a locale words a data object through a format whose placeholders name fields, such as
 * {name} or {module.label}. The fixture loads the sample catalogues, opens en_US and fills one
 * switch, which most tests extend by further fields or by a second catalogue before they format
 * it. Where nothing comes out, the captured log tells why. The last test leaves the switch aside
 * and formats a fault in other languages.
 */
#include <qadel/core/faults.h>

#include "device.h"
#include "locale_fixture.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DataObjectMessageTest : public LocaleFixture {
protected:
   DataObjectMessageTest() : _switch(new Sample::Switch) {
      InitFromSamples();
      _locale = CreateLocale("en_US");

      // The percent escapes tell the forms apart: {name} decodes %25 to % and %41 to A but keeps
      // %0A, while {name,x} shows the text as stored.
      _switch->SetName("50%25 of %41%0A");
      _switch->SetConnected(true);
      _switch->SetSlots(-4);
      _switch->SetFiles(1234567);
      // This is 2 to the power of 33, so a value cut to 32 bits would show as 0.
      _switch->SetMemory(8589934592);
      _switch->SetLoad(1234.5);
      _switch->SetBootTime(Lumarin::System::DateTime("2013-03-05T14:07:09Z"));
      _switch->SetLastTask(Tavor::MethodName("sample.Switch.restart"));
      _switch->SetState(Sample::Switch::State::Running);
   }

   std::string Format(const std::string& format) { return _locale->FormatMsg(_switch.Get(), format); }

   Lumarin::Ref<Tavor::Locale> _locale;
   Lumarin::Ref<Sample::Switch> _switch;
};

TEST_F(DataObjectMessageTest, ShowsEveryKind) {
   _switch->SetHome(Tavor::Uri("http://host/%41"));
   _switch->SetTags(new Tavor::Array<std::string>{"a", "%41"});
   _switch->SetPorts(new Tavor::Array<int>{1, 2});
   Lumarin::Ref<Sample::Module> module = new Sample::Module;
   module->SetLabel("uplink");
   _switch->SetModule(module);
   Lumarin::Ref<Sample::Broken> problem = new Sample::Broken;
   problem->SetPart("fan");
   problem->SetMsg("It is hot.");
   _switch->SetProblem(problem);
   _switch->SetExtra(module);

   // {files,m} reads 1234567 as hundredths of a percent and cuts 12345.67 to 12345%. An unknown or
   // empty size falls back to the grouped number, and {{ gives one literal brace. Fields that were
   // not set, such as locked and fans, show as no and 0, while the integer array and the bare
   // object give nothing.
   const std::pair<const char*, const char*> CASES[] = {
      {"{name}", "50% of A%0A"},
      {"{name,x}", "50%25 of %41%0A"},
      {"{connected} {locked}", "yes no"},
      {"{slots} {fans} {files} {memory}", "-4 0 1,234,567 8,589,934,592"},
      {"{ files , s } {files,q} {files,} {files,m}", "1234567 1,234,567 1,234,567 12345%"},
      {"{load} {load,s}", "1,234.50 1234.50"},
      {"{bootTime,s}", "03/05/2013 14:07"},
      {"{home}", "http://host/%41"},
      {"{lastTask} {state}", "sample.Switch.restart running"},
      {"[{tags}] [{ports}] [{extra}]", "[a, %41] [] []"},
      {"{module.label} {problem.part} {problem.msg}", "uplink fan It is hot."},
      {"{{name} a}b {{{slots}", "{name} a}b {-4"},
   };
   for (const auto& [format, text] : CASES)
      EXPECT_EQ(Format(format), text) << format;
}

TEST_F(DataObjectMessageTest, TakesLabelsFromTheCatalogue) {
   const std::string path =
      CreateDirectory({{"en/enum.qmsg", Signed("device.Switch.connected.true.label = \"online\"\n"
                                               "device.Switch.State.running.label = \"On\"\n")},
                       {"en/task.qmsg", Signed("Switch.restart.label = \"Restart\"\n")},
                       {"en/state.qmsg", Signed("true.label = \"up\"\nrunning.label = \"runs\"\n")},
                       {"en/sample.qmsg", Signed("device.Switch = \"{state}, {connected}\"\n")}});
   // The locale object exists since the constructor, so the new entries must reach objects already
   // in use.
   Tavor::AddLocaleData(path, true);
   EXPECT_EQ(Format("{connected} {locked} {state} {lastTask}"), "online no On Restart");
   // Behind @ stands the catalogue that is searched for the value's text. The name has no entry
   // there and stays as stored, escapes included.
   EXPECT_EQ(Format("{connected.@state} {state.@state} {name.@state}"), "up runs 50%25 of %41%0A");
   EXPECT_EQ(Format(""), "On, online");
}

TEST_F(DataObjectMessageTest, LeavesOutWhatIsMissing) {
   lowestLevel = Logger::Verbose;
   log.clear();
   // The path ends at the unset spare, so the log names spare and not label.
   EXPECT_EQ(Format("[{note}{spare.label}{unknown}{}]"), "[]");
   EXPECT_THAT(log, ElementsAre("FormatField: Optional unset (sample.device.Switch.note)",
                                "FormatField: Unset (sample.device.Switch.spare)",
                                "FormatField: Invalid (sample.device.Switch.unknown)",
                                "FormatField: Invalid (sample.device.Switch.)"));
   log.clear();
   _switch->SetModule(new Sample::Module);
   EXPECT_EQ(Format("{module.@label}"), "");
   EXPECT_THAT(log, ElementsAre("FormatField: Invalid (sample.device.Module.)"))
      << "only simple values have labels";
   log.clear();
   // One open brace without its end leaves the whole format as it is, {slots} included.
   EXPECT_EQ(Format("{slots} and {"), "{slots} and {");
   EXPECT_THAT(log, ElementsAre("Unbalanced '{' in format specification in {slots} and {"));
   log.clear();
   EXPECT_EQ(Format(""), "");
   EXPECT_EQ(log.back(), "No message string to format object sample.device.Switch.\n");
}

TEST_F(DataObjectMessageTest, WordsTheStandardFaultsWithTheSampleCatalogue) {
   // InitLocale does nothing while catalogues are loaded, so those from the constructor must go
   // first.
   Tavor::FreeLocale();
   Configure({{"InstallPath", TEST_DATA_DIR "/../../samples/locale/"}});
   Tavor::InitLocale("");
   const Lumarin::Ref<Tavor::Fault::SystemError> fault = new Tavor::Fault::SystemError("firmware too old");
   const std::pair<const char*, const char*> CASES[] = {
      {"en_GB", "A general system error occurred: firmware too old"},
      {"de_CH", "Ein allgemeiner Systemfehler ist aufgetreten: firmware too old"},
      {"fr_CA", "Une erreur système générale s'est produite : firmware too old"}};
   for (const auto& [name, text] : CASES)
      EXPECT_EQ(CreateLocale(name)->FormatMsg(fault, ""), text);
}

}  // namespace
