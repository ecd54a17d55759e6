#include <qadel/core/faults.h>

#include "locale_fixture.h"
#include "vm.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class DataObjectMessageTest : public LocaleFixture {
protected:
   DataObjectMessageTest() : _machine(new Sample::Machine) {
      InitFromSamples();
      _locale = CreateLocale("en_US");

      _machine->SetName("50%25 of %41%0A");
      _machine->SetConnected(true);
      _machine->SetSlots(-4);
      _machine->SetFiles(1234567);
      _machine->SetMemory(8589934592);
      _machine->SetLoad(1234.5);
      _machine->SetBootTime(Lumarin::System::DateTime("2013-03-05T14:07:09Z"));
      _machine->SetLastTask(Tavor::MethodName("sample.Machine.powerOn"));
      _machine->SetPower(Sample::Machine::Power::PoweredOn);
   }

   std::string Format(const std::string& format) { return _locale->FormatMsg(_machine.Get(), format); }

   Lumarin::Ref<Tavor::Locale> _locale;
   Lumarin::Ref<Sample::Machine> _machine;
};

TEST_F(DataObjectMessageTest, ShowsEveryKind) {
   _machine->SetHome(Tavor::Uri("http://host/%41"));
   _machine->SetTags(new Tavor::Array<std::string>{"a", "%41"});
   _machine->SetPorts(new Tavor::Array<int>{1, 2});
   Lumarin::Ref<Sample::Disk> disk = new Sample::Disk;
   disk->SetLabel("sda");
   _machine->SetDisk(disk);
   Lumarin::Ref<Sample::Broken> problem = new Sample::Broken;
   problem->SetPart("fan");
   problem->SetMsg("It is hot.");
   _machine->SetProblem(problem);
   _machine->SetExtra(disk);

   const std::pair<const char*, const char*> CASES[] = {
      {"{name}", "50% of A%0A"},
      {"{name,x}", "50%25 of %41%0A"},
      {"{connected} {locked}", "yes no"},
      {"{slots} {cpus} {files} {memory}", "-4 0 1,234,567 8,589,934,592"},
      {"{ files , s } {files,q} {files,} {files,m}", "1234567 1,234,567 1,234,567 12345%"},
      {"{load} {load,s}", "1,234.50 1234.50"},
      {"{bootTime,s}", "03/05/2013 14:07"},
      {"{home}", "http://host/%41"},
      {"{lastTask} {power}", "sample.Machine.powerOn poweredOn"},
      {"[{tags}] [{ports}] [{extra}]", "[a, %41] [] []"},
      {"{disk.label} {problem.part} {problem.msg}", "sda fan It is hot."},
      {"{{name} a}b {{{slots}", "{name} a}b {-4"},
   };
   for (const auto& [format, text] : CASES)
      EXPECT_EQ(Format(format), text) << format;
}

TEST_F(DataObjectMessageTest, TakesLabelsFromTheCatalogue) {
   const std::string path =
      CreateDirectory({{"en/enum.qmsg", Signed("vm.Machine.connected.true.label = \"online\"\n"
                                               "vm.Machine.Power.poweredOn.label = \"On\"\n")},
                       {"en/task.qmsg", Signed("Machine.powerOn.label = \"Power on\"\n")},
                       {"en/state.qmsg", Signed("true.label = \"up\"\npoweredOn.label = \"runs\"\n")},
                       {"en/sample.qmsg", Signed("vm.Machine = \"{power}, {connected}\"\n")}});
   Tavor::AddLocaleData(path, true);
   EXPECT_EQ(Format("{connected} {locked} {power} {lastTask}"), "online no On Power on");
   EXPECT_EQ(Format("{connected.@state} {power.@state} {name.@state}"), "up runs 50%25 of %41%0A");
   EXPECT_EQ(Format(""), "On, online");
}

TEST_F(DataObjectMessageTest, LeavesOutWhatIsMissing) {
   lowestLevel = Logger::Verbose;
   log.clear();
   EXPECT_EQ(Format("[{note}{spare.label}{unknown}{}]"), "[]");
   EXPECT_THAT(log, ElementsAre("FormatField: Optional unset (sample.vm.Machine.note)",
                                "FormatField: Unset (sample.vm.Machine.spare)",
                                "FormatField: Invalid (sample.vm.Machine.unknown)",
                                "FormatField: Invalid (sample.vm.Machine.)"));
   log.clear();
   _machine->SetDisk(new Sample::Disk);
   EXPECT_EQ(Format("{disk.@label}"), "");
   EXPECT_THAT(log, ElementsAre("FormatField: Invalid (sample.vm.Disk.)"))
      << "only simple values have labels";
   log.clear();
   EXPECT_EQ(Format("{slots} and {"), "{slots} and {");
   EXPECT_THAT(log, ElementsAre("Unbalanced '{' in format specification in {slots} and {"));
   log.clear();
   EXPECT_EQ(Format(""), "");
   EXPECT_EQ(log.back(), "No message string to format object sample.vm.Machine.\n");
}

TEST_F(DataObjectMessageTest, WordsTheStandardFaultsWithTheSampleCatalogue) {
   Tavor::FreeLocale();
   Configure({{"InstallPath", TEST_DATA_DIR "/../../samples/locale/"}});
   Tavor::InitLocale("");
   const Lumarin::Ref<Tavor::Fault::SystemError> fault = new Tavor::Fault::SystemError("disk full");
   const std::pair<const char*, const char*> CASES[] = {
      {"en_GB", "A general system error occurred: disk full"},
      {"de_CH", "Ein allgemeiner Systemfehler ist aufgetreten: disk full"},
      {"fr_CA", "Une erreur système générale s'est produite : disk full"}};
   for (const auto& [name, text] : CASES)
      EXPECT_EQ(CreateLocale(name)->FormatMsg(fault, ""), text);
}

}  // namespace
