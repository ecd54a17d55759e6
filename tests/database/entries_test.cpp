// Each adapter against a peer that writes its entries by hand, rightly and wrongly.

#include "outcomes.h"
#include "support/rawGuest.h"

using namespace Test;
using testing::ElementsAre;

namespace {

typedef std::vector<std::pair<std::string, std::string>> Nodes;

// The text of a value with these keys.
std::string Stored(const Nodes& keys) {
   std::string text = "<config>";
   for (const auto& [key, value] : keys)
      text += "<v k=\"" + key + "\">" + value + "</v>";
   return text + "</config>";
}

const std::string HELLO = R"(<config><v k="_type">string</v><v k="_value">hello</v></config>)";
const std::string SEVEN = Stored({{"_type", "int"}, {"_value", "7"}});
const std::string PEER = Stored({{"_type", "rack.Switch"}, {"moid", "other"}});
const std::string NOTHING = Stored({});
// Of a version that knew no fields, it would need none.
const std::string WITHOUT_NUMBER = Stored({{"_tavor_config_serialize_version", "qadel.version.version0"},
                                           {"_type", "rack.Port[]"},
                                           {"_length", "1"},
                                           {"e[0]/_type", "rack.Port"}});
const std::string WITHOUT_PORTS =
   Stored({{"_type", "rack.Module"}, {"ports/_type", "rack.Port[]"}, {"ports/_length", "0"}});
const char* const TARGET = "rack.Switch:switch:1";

std::string Ports(const char* length) {
   return Stored(
      {{"_type", "rack.Port[]"}, {"_length", length}, {"e[0]/_type", "rack.Port"}, {"e[0]/number", "1"}});
}

class HandWrittenClient : public HostAndClient {
protected:
   std::string Write(const Nodes& nodes) {
      const std::string entry = AddEntry(context, COMMANDS);
      context[entry + "op"] = "invoke";
      for (const auto& [path, text] : nodes)
         context[entry + "op/invoke/in/" + path] = text;
      return entry;
   }

   std::string AwaitOutcome(const std::string& entry) {
      Dorn_WaitForChange(context, (entry + "status").c_str(), "", 0, 60000);
      const std::string status = Read(context, entry + "status");
      return status == "error" ? Read(context, entry + "status/error/type") : status;
   }

   CapturedLog log;
   const DornContext context{client.svc->GetDb()};
};
INSTANTIATE_TEST_SUITE_P(, HandWrittenClient, testing::Bool(), HostAndClient::GetName);

TEST_P(HandWrittenClient, FindsResultsAndFaultsInTheirPlaces) {
   DornTransaction transaction(context);
   const std::string echo = Write({{"moRef", TARGET}, {"method", "echo"}, {"args/#text", HELLO}});
   const std::string run = Write({{"moRef", TARGET}, {"method", "run"}});
   const std::string task = Write({{"moRef", TARGET}, {"method", "update"}});
   const std::string unknown = Write({{"moRef", TARGET}, {"method", "Update_Task"}});
   transaction.Commit();
   for (const std::string& entry : {echo, run, task})
      EXPECT_EQ(AwaitOutcome(entry), "done");
   EXPECT_EQ(Read(context, echo + "op/invoke/out/#result"), HELLO);
   EXPECT_THAT(ListChildren(context, run + "op/invoke/"), ElementsAre(run + "op/invoke/in/"));
   EXPECT_EQ(Read(context, task + "op/invoke/out/#result"),
             R"(<config><v k="_type">rack.Update</v><v k="moid">update-1</v></config>)");
   EXPECT_EQ(AwaitOutcome(unknown), "qadel.fault.MethodNotFound");
   EXPECT_THAT(Read(context, unknown + "status/error/data/#fault"),
               AllOf(testing::HasSubstr(R"(<v k="method">Update_Task</v>)"),
                     testing::HasSubstr(R"(<v k="receiver/moid">switch:1</v>)")));
}

// All in one notice, so that each bad command stands before others.
TEST_P(HandWrittenClient, GetsAFaultForEachBadCommand) {
   const auto echo = [](const std::string& text) {
      return Nodes{{"moRef", TARGET}, {"method", "echo"}, {"args/#text", text}};
   };
   const auto connect = [](const std::string& peer, const std::string& ports,
                           const std::string& speeds = NOTHING) {
      return Nodes{{"moRef", TARGET},
                   {"method", "connect"},
                   {"args/#peer", peer},
                   {"args/#ports", ports},
                   {"args/#speeds", speeds}};
   };
   const std::pair<Nodes, std::string> cases[] = {
      {{}, "InvalidRequest"},
      {{{"moRef", "switch"}}, "InvalidRequest"},
      {{{"moRef", ":switch"}}, "InvalidType"},
      {{{"moRef", "rack.Port:1"}}, "InvalidType"},
      {{{"moRef", "rack.Switch[][]:1"}}, "InvalidType"},
      {{{"moRef", TARGET}}, "MethodNotFound"},
      {{{"moRef", "rack.Switch:"}, {"method", "run"}}, "ManagedObjectNotFound"},
      {{{"moRef", "rack.Update:switch:1"}, {"method", "IsRunning"}}, "InvalidType"},
      {{{"moRef", TARGET}, {"method", "echo"}}, "InvalidArgument"},
      {echo(""), "InvalidArgument"},
      {echo("hello"), "SystemError"},
      {echo(Stored({{"_type", "rack.Router"}})), "SystemError"},
      {echo(SEVEN), "InvalidType"},
      {connect(NOTHING, Ports("1")), "InvalidArgument"},
      {connect(Stored({{"_type", "rack.Switch"}}), Ports("1")), "InvalidArgument"},
      {connect(PEER, Ports("0")), "InvalidArgument"},
      {connect(PEER, Ports("2000000000")), "SystemError"},
      {connect(PEER, Ports("2")), "InvalidArgument"},
      {connect(PEER, Ports("1"), Stored({{"_type", "rack.Speed[]"}, {"_length", "100000"}})),
       "InvalidArgument"},
      {connect(PEER, WITHOUT_NUMBER), "InvalidArgument"},
      {connect(PEER, HELLO), "InvalidType"},
      {{{"moRef", TARGET}, {"method", "mirror"}, {"args/#value", WITHOUT_PORTS}}, "InvalidArgument"},
   };
   DornTransaction transaction(context);
   std::vector<std::string> entries;
   for (const auto& row : cases)
      entries.push_back(Write(row.first));
   Dorn_LocalArrayUnset(context, Write(echo(HELLO)).c_str(), 1);  // gone before the server looks
   const std::string good = Write(connect(PEER, Ports("1")));
   transaction.Commit();
   for (std::size_t i = 0; i < entries.size(); i++)
      EXPECT_EQ(AwaitOutcome(entries[i]), "qadel.fault." + cases[i].second) << "case " << i;
   EXPECT_EQ(AwaitOutcome(good), "done");
}

TEST_P(HandWrittenClient, GetsAFaultForMoreKeysThanAnyValueNeeds) {
   std::string text = R"(<config><v k="_type">string</v><v k="_value">hello</v>)";
   for (int i = 0; i < 500000; i++)
      text += "<v k=\"" + std::to_string(i) + "\"></v>";
   DornTransaction transaction(context);
   const std::string entry =
      Write({{"moRef", TARGET}, {"method", "echo"}, {"args/#text", text + "</config>"}});
   transaction.Commit();
   EXPECT_EQ(AwaitOutcome(entry), "qadel.fault.SystemError");
}

// The database forgets whose connection it was when the connection's last entry goes.
TEST(Stranger, CannotShedHisName) {
   const SwitchHost host;
   const DornContext context(host.svc->GetDb());
   RawGuest stranger(host.tree);
   stranger.Greet();
   const std::uint64_t first = stranger.Lease(COMMANDS), second = stranger.Lease(COMMANDS);
   const std::string entry = COMMANDS + "#" + std::to_string(first) + "/";
   ASSERT_EQ(stranger.Commit({{RawGuest::CREATE, entry}}), 0);
   const std::string connection = GetPublisher(host.svc, entry);
   const std::string next = "/db/connection/#" + std::to_string(second + (second - first)) + "/";
   ASSERT_EQ(stranger.Commit({{RawGuest::REMOVE, connection},
                              {RawGuest::SET, entry + "op/invoke/in/moRef/", TARGET},
                              {RawGuest::SET, entry + "op/invoke/in/method/", "run"},
                              {RawGuest::SET, entry + "op/", "invoke"},
                              {RawGuest::REMOVE, next}}),
             0);
   Dorn_WaitForChange(context, (entry + "status").c_str(), "", 0, 60000);
   EXPECT_EQ(Read(context, entry + "status/error/type"), "qadel.fault.InvalidRequest");
}

TEST_P(HandWrittenClient, LeavesNoSessionWhenItHasGoneBeforeItsCommandIsRead) {
   DornTransaction transaction(context);
   const std::string probe = Write({{"moRef", TARGET}, {"method", "run"}});
   transaction.Commit();
   const std::string connection = GetPublisher(client.svc, probe);
   AwaitOutcome(probe);
   client.adapter->Close();

   DornTransaction last(context);
   Write({{"moRef", TARGET}, {"method", "hold"}});
   Dorn_LocalArrayUnset(context, connection.c_str(), 1);
   last.Commit();
   const Ref<Lumarin::Session> session = host.served->TakeHeld(1)[0]->_session;
   EXPECT_NE(session->GetUserBinding(), "host");
   EXPECT_TRUE(Eventually([&] { return !IsManaged(session); }));
}

// Answers each command with the same nodes, after it has noted the request.
class HandWrittenServer : public testing::Test {
protected:
   HandWrittenServer() {
      svc->GetCallbackRegistry(registry);
      registry->RegisterCallback(COMMANDS + "##/op/", 2, [this](DornUpdateInfo* record) {
         if (record->kind == DORN_NEWLY_SET)
            Serve(record->path);
      });
   }
   ~HandWrittenServer() override { registry->UnregisterCallback(COMMANDS + "##/op/"); }

   void Serve(const std::string& opPath) {
      const DornContext context(svc->GetDb());
      const DornCurrentPath current(context, opPath + "..");
      request = {Read(context, "op"), Read(context, "op/invoke/in/moRef"),
                 Read(context, "op/invoke/in/method")};
      for (const std::string& argument : ListChildren(context, "op/invoke/in/args/"))
         request.push_back(argument.substr(argument.rfind('#')) + " " + Read(context, argument));
      DornTransaction transaction(context);
      for (const auto& [path, text] : answer)
         context[path] = text;
      transaction.Commit();
   }

   CapturedLog log;
   const Ref<Lumarin::Dorn::DornSvc> svc = ConnectHere(MakeTreeName());
   Ref<Lumarin::Dorn::DornCallbackRegistry> registry;
   const SwitchClient client{svc};
   std::vector<std::string> request;
   Nodes answer;
};

TEST_F(HandWrittenServer, FindsTheRequestInItsPlaces) {
   answer = {{"status", "done"}};
   const Ref<Tavor::DataArray<Rack::Port>> ports(new Tavor::DataArray<Rack::Port>());
   ports->Append(new Rack::Port());
   Ref<Tavor::Array<Rack::Speed>> speeds(new Tavor::Array<Rack::Speed>());
   client->Connect(client->_GetRef(), ports, speeds, speeds);
   EXPECT_THAT(request,
               ElementsAre("invoke", TARGET, "connect",
                           R"(#peer/ <config><v k="_type">rack.Switch</v><v k="moid">switch:1</v></config>)",
                           testing::StartsWith("#ports/ <config>")));
}

TEST_F(HandWrittenServer, EndsEachCallWhateverItAnswers) {
   const auto done = [](const std::string& text) {
      return Nodes{{"status", "done"}, {"op/invoke/out/#result", text}};
   };
   const auto failed = [](const char* type, const std::string& text) {
      return Nodes{{"status", "error"}, {"status/error/type", type}, {"status/error/data/#fault", text}};
   };
   const std::string hot = Stored({{"_type", "rack.Overheated"}, {"degrees", "90"}});
   const std::string unreadable = "qadel.fault.SystemError: Internal error";
   const std::string invalid = "qadel.fault.InvalidType";
   const std::pair<Nodes, std::string> cases[] = {
      {done(HELLO), "hello"},
      {done("hello"), unreadable},
      {done(NOTHING), unreadable},
      {{{"status", "done"}}, unreadable},
      {failed("rack.Overheated", hot), "rack.Overheated"},
      {failed("rack.Melted", hot), invalid},
      {failed("rack.Overheated", SEVEN), invalid},
      {failed("rack.Overheated", NOTHING), invalid},
      {{{"status", "error"}}, invalid},
      {{{"status", "perhaps"}}, UNREACHABLE},
   };
   for (const auto& [nodes, expected] : cases) {
      answer = nodes;
      EXPECT_EQ(GetOutcome([&] { return client->Hold(); }), expected) << nodes.back().second;
      EXPECT_EQ(StartHold(client).Get(), expected) << nodes.back().second;
   }
   EXPECT_EQ(ListChildren(DornContext(svc->GetDb()), COMMANDS).size(), 2u);  // of the last case

   answer = failed("rack.Overheated", "hot");
   EXPECT_EQ(StartHold(client).Get(), "qadel.fault.SystemError: internal error");
   client.adapter->Close();
   EXPECT_TRUE(
      Eventually([&] { return client.adapter->GetRefCount() == 2; }));  // the client's and its stub's
}

}  // namespace
