#include <gmock/gmock.h>

#include <tavor/soapCmdStubAdapter.h>

#include "clients.h"
#include "support/builtProgram.h"

namespace {

using Lumarin::Ref;
using Lumarin::Http::MalformedHeaderException;
using Lumarin::Soap::InvalidResponseException;
using testing::ElementsAre;
using testing::EndsWith;
using testing::StartsWith;

const std::string XML = "Content-Type: text/xml\r\n";
const std::string RESULT = "\r\n" + GetEchoReply("eth0");
const std::string FAULT = "\r\n" + GetFaultReply("Busy", "<with>an update</with>");

Ref<Rack::DeviceStub> Connect(const Lumarin::System::SysCommandSpec& program, long long timeout = 100000000,
                              int version = 1) {
   Ref<Tavor::StubAdapter> adapter;
   Tavor::CreateSoapCmdStubAdapter({program, timeout, GetRackVersion(version), nullptr}, adapter);
   return MakeStub(adapter);
}

Lumarin::System::SysCommandSpec Script(const std::string& script, const std::string& argument = "") {
   return {"/bin/sh", {"-c", script, "sh", argument}, {}, {}};
}

// Through a program that says this, complains and fails.
std::string Echo(const std::string& output) {
   return Connect(Script("printf %s \"$1\"; printf complaint >&2; exit 3", output))->Echo("a");
}

TEST(CommandCalls, ReachOurCgiService) {
   const std::string text(300000, 'x');
   EXPECT_TRUE(Connect(BuiltProgram("rack_host"))->Echo(text) == text);
   EXPECT_THROW(Connect(BuiltProgram("rack_host"), NEVER, 2)->Run(), Rack::Busy::Exception);
}

TEST(CommandCalls, TellTheProgramOfTheRequest) {
   setenv("HTTP_SOAPACTION", "urn:another", 1);  // this process may serve a request itself
   const auto program = Script(
      "printf \"$1\" \"$REQUEST_METHOD $CONTENT_TYPE $((CONTENT_LENGTH - $(wc -c))) "
      "${HTTP_SOAPACTION-none}\"",
      XML + "\r\n" + GetEchoReply("%s"));
   EXPECT_EQ(Connect(program, NEVER, 1)->Echo("Zürich"), "POST text/xml 0 none");
   EXPECT_EQ(Connect(program, NEVER, 2)->Echo("Zürich"), "POST text/xml 0 urn:rack/2.0");
   unsetenv("HTTP_SOAPACTION");
}

TEST(CommandCalls, AcceptTheseHeaders) {
   for (const std::string& header :
        {XML, std::string("content-type:\t text/xml\r\n"), "HTTP/1.1 500 Error\r\n" + XML, "A:\n" + XML,
         XML + "Status: 200 Fine\r\n", XML + "Status: 404\r\n", XML + "Status: 4040 x\r\n"})
      EXPECT_EQ(Echo(header + RESULT), "eth0") << header;
   EXPECT_THROW(Echo(XML + "status: 500 \r\n" + FAULT), Rack::Busy::Exception);
}

TEST(CommandCalls, RefuseTheseAnswers) {
   const struct {
      std::string output;
      bool isMalformedHeader;
      std::string message;
      std::size_t lines;
   } cases[] = {
      {"Content-Type: text/xml\n\n<a/>", true, "End of header not found in response from command", 3},
      {XML + "Status: 200 a\r\nstatus: 200 a\r\n" + RESULT, true,
       "Duplicate header field status in command response", 1},
      {"Content-Type : text/xml\r\n" + RESULT, true, "Missing Content-Type header field in command response",
       1},
      {"Content-Type: text/xml; charset=utf-8\r\n" + RESULT, false,
       "Content-Type in command response is not text/xml", 1},
      {XML + "Status: 404 Not Here\r\n" + RESULT, false, "Invalid response code: 404 Not Here", 0},
      {XML + "\r\n<a>\n</b>", false, "Error parsing response body at line number 2: ", 3},
      {XML + "Status: 500 Error\r\n" + RESULT, false, "Missing fault in command response", 3},
      {XML + FAULT, false, "Missing response in command response", 3}};
   for (const auto& row : cases) {
      CapturedLog log;
      const auto call = [&] { Echo(row.output); };
      EXPECT_THAT(row.isMalformedHeader ? GetThrown<MalformedHeaderException>(call)
                                        : GetThrown<InvalidResponseException>(call),
                  StartsWith(row.message));
      ASSERT_EQ(log.GetLines().size(), row.lines) << row.message;
      if (row.lines == 3) {
         EXPECT_EQ(log.GetLines()[2], "4 SOAP command stub adapter /bin/sh: Command stderr: complaint");
      }
   }
   EXPECT_THROW(Echo(XML + "\r\n<a/>"), Lumarin::Exception);
}

TEST(CommandCalls, ShowOnlyTheEndOfLongOutputs) {
   CapturedLog log;
   EXPECT_THROW(Connect(Script("printf %0200000d 1; printf %0200000d 2 >&2"))->Run(),
                MalformedHeaderException);
   const std::string zeros(102399, '0');
   EXPECT_TRUE(testing::Matches(ElementsAre(testing::_, EndsWith("Command stdout: " + zeros + "1"),
                                            EndsWith("Command stderr: " + zeros + "2")))(log.GetLines()));
}

TEST(CommandCalls, EndWhenTheTimeIsOver) {
   for (const char* script : {"sleep 100", "sleep 100 &"}) {
      CapturedLog log;
      EXPECT_THROW(Connect(Script(script), 100000)->Run(), Lumarin::TimeoutException);
      EXPECT_THAT(log.GetLines(), ElementsAre(EndsWith("Error: timeout waiting for command")));
   }
}

TEST(CommandCalls, NeedAProgramAVersionAndTheBlockingForm) {
   CapturedLog log;
   const Ref<Rack::DeviceStub> device = Connect({"/no/such/program", {}, {}, {}});
   EXPECT_EQ(GetThrown<Lumarin::InternalErrorException>([&] { device->Run(); }),
             "Error No such file or directory starting command");
   EXPECT_THROW(StartEcho(device->_GetStubAdapter()), Lumarin::NotSupportedException);
   Ref<Tavor::StubAdapter> adapter;
   EXPECT_EQ(
      GetThrown<Lumarin::InvalidArgumentException>([&] { Tavor::CreateSoapCmdStubAdapter({}, adapter); }),
      "Invalid argument : spec.version");
}

}  // namespace
