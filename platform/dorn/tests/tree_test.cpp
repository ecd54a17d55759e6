// What holds for every connection, in the tree's process and through the socket.

#include <future>

#include "fixture.h"
#include "support/capturedLog.h"

using namespace Test;
using Lumarin::Ref;
using Lumarin::Dorn::DornSvc;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

namespace {

class Connection : public testing::TestWithParam<bool>, public ServedTree {
protected:
   Ref<DornSvc> Connect() { return GetParam() ? ConnectAsGuest(tree) : ConnectHere(tree, "operator"); }

   const Ref<DornSvc> svc = Connect();
   const DornContext client{svc->GetDb()};
};
INSTANTIATE_TEST_SUITE_P(, Connection, testing::Bool(),
                         [](const auto& info) { return info.param ? "Guest" : "Here"; });

TEST_P(Connection, SpellingsOfAPathNameOneNode) {
   const std::string entry = AddEntry(client, COMMANDS);
   client[entry + "op"] = "invoke";
   const DornCurrentPath current(client, entry + "op/invoke");
   client["in//method/"] = "";
   EXPECT_EQ(Read(host, entry + "op/"), "invoke");
   EXPECT_EQ(Read(host, "/" + entry + "op/invoke/in/method"), "");
   EXPECT_EQ(Read(client, "../../op"), "invoke");
   EXPECT_EQ(Read(client, "in"), "<unset>");
   EXPECT_EQ(client.GetAbsPath("../../"), entry);
}

TEST_P(Connection, OthersSeeATransactionAtItsCommit) {
   const std::string old = AddEntry(client, COMMANDS);
   client[old + "op"] = "old";
   commands->Take();

   DornTransaction transaction(client);
   const std::string first = AddEntry(client, COMMANDS);
   const std::string second = AddEntry(client, COMMANDS);
   client[second + "op"] = "b";
   client[first + "op"] = "a";
   client[first + "op"] = "c";
   Dorn_LocalArrayUnset(client, old.c_str(), 1);
   client[old + "op"] = "revived";
   EXPECT_EQ(Read(client, first + "op"), "c");
   EXPECT_EQ(Read(client, old + "op"), "<unset>");
   EXPECT_THAT(ListChildren(client, COMMANDS), ElementsAre(first, second));
   EXPECT_EQ(Read(host, first + "op"), "<unset>");
   EXPECT_THAT(ListChildren(host, COMMANDS), ElementsAre(old));

   transaction.Commit();
   for (const DornContext& context : {host, client})
      EXPECT_THAT(ListChildren(context, COMMANDS), ElementsAre(first, second));
   EXPECT_THAT(commands->Take(),
               ElementsAre("1 " + second + "op/ 1 " + first + "op/ 2 " + first + "op/ 3 " + old + "op/"));
}

TEST_P(Connection, AnAbandonedTransactionLeavesNothing) {
   std::string abandoned;
   {
      const DornContext context(svc->GetDb());
      Dorn_BeginTransaction(context);
      context[AddEntry(context, COMMANDS) + "op"] = "freed";
      const DornTransaction transaction(client);
      client[(abandoned = AddEntry(client, COMMANDS)) + "op"] = "ended";
   }
   EXPECT_THAT(ListChildren(host, COMMANDS), IsEmpty());
   EXPECT_NE(AddEntry(client, COMMANDS), abandoned);
}

TEST_P(Connection, EntriesNeedAServerUntilTheirCommit) {
   char entry[DORN_PATH_SIZE];
   EXPECT_EQ(Dorn_NewArrayIndex(client, "/ports/cmd/##/", entry), DORN_NOT_SERVED);
   const std::string old = AddEntry(client, COMMANDS);
   Dorn_BeginTransaction(client);
   client[old + "note"] = "all or nothing";
   AddEntry(client, COMMANDS);
   commands.reset();
   EXPECT_EQ(Dorn_EndTransaction(client, 1), DORN_NOT_SERVED);
   EXPECT_EQ(Dorn_EndTransaction(client, 0), 0);
   EXPECT_EQ(Read(host, old + "note"), "<unset>");
   Dorn_BeginTransaction(client);
   EXPECT_EQ(Dorn_NewArrayIndex(client, "/devices/cmd/##/", entry), DORN_NOT_SERVED);
}

TEST_P(Connection, ARemovedEntryStaysAway) {
   const std::string entry = AddEntry(client, COMMANDS);
   client[entry + "args/#name"] = "switch";
   client[entry + "args/#port"] = 7;
   EXPECT_EQ(Dorn_LocalArrayUnset(host, entry.c_str(), 0), 0);
   EXPECT_EQ(Dorn_LocalArrayUnset(client, (entry + "args/#name").c_str(), 1), 0);
   EXPECT_THAT(ListChildren(host, entry + "args/"), ElementsAre(entry + "args/#port/"));

   EXPECT_EQ(Dorn_LocalArrayUnset(client, entry.c_str(), 1), 0);
   for (const DornContext& context : {host, client}) {
      EXPECT_EQ(Dorn_Set(context, (entry + "status").c_str(), "late"), 0);
      EXPECT_EQ(Read(context, entry + "status"), "<unset>");
      EXPECT_THAT(ListChildren(context, COMMANDS), IsEmpty());
   }
   EXPECT_EQ(GetPublisher(svc, entry), "");
}

TEST_P(Connection, AWalkGoesOnFromWhatHasVanished) {
   DeclareKeepAlive(hostSvc);
   const std::string first = AddEntry(client, COMMANDS);
   const std::string second = AddEntry(client, COMMANDS);
   EXPECT_THAT(ListChildren(client, COMMANDS), ElementsAre(first, second, COMMANDS + "keepalive/"));
   Dorn_LocalArrayUnset(host, first.c_str(), 1);
   char next[DORN_PATH_SIZE];
   EXPECT_EQ(Dorn_GetNextSibling(client, first.c_str(), next), 0);
   EXPECT_EQ(next, second);
}

TEST_P(Connection, TheKeepAliveValueIsEverybodys) {
   const std::string path = COMMANDS + "keepalive/";
   DeclareKeepAlive(hostSvc);
   EXPECT_EQ(static_cast<int>(client[path]), 0);
   EXPECT_FALSE(client.IsSet(path));
   Notices notices(svc, path);
   const Ref<DornSvc> other = Connect();
   DornContext{other->GetDb()}[path] = 1;
   EXPECT_EQ(static_cast<int>(client[path]), 1);
   EXPECT_EQ(static_cast<int>(host[path]), 1);
   EXPECT_THAT(notices.Take(), ElementsAre("1 " + path));
}

TEST_P(Connection, ReadsSeeWhatWasCommittedJustBefore) {
   const std::string path = AddEntry(client, COMMANDS) + "progress";
   for (int i = 0; i < 500; ++i) {
      const std::string text = std::to_string(i) + std::string(i % 100 == 0 ? 1 << 20 : 0, ' ');
      host[path] = text;
      ASSERT_TRUE(Read(client, path) == text) << i;
   }
}

TEST_P(Connection, AWaitEndsWithADifferentValue) {
   const std::string entry = AddEntry(client, COMMANDS);
   const std::string status = entry + "status/";
   const auto wait = [&](const char* known, unsigned timeout) {
      return std::async(std::launch::async, [=] {
         return Dorn_WaitForChange(DornContext(svc->GetDb()), status.c_str(), known, 0, timeout);
      });
   };
   EXPECT_EQ(wait("", 5).get(), 0);

   std::future<int> waiting = wait("", 1800000);
   host[status] = "";
   host[entry + "status/error"] = "another node";
   EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(30)), std::future_status::timeout);
   host[status] = "done";
   EXPECT_EQ(waiting.get(), 0);
   EXPECT_EQ(wait("", 1800000).get(), 0);

   waiting = wait("done", 1800000);
   Dorn_LocalArrayUnset(host, entry.c_str(), 1);
   EXPECT_EQ(waiting.get(), 0);
}

TEST_P(Connection, TheWaitFunctionMayEndTheWait) {
   static unsigned seen;
   const DornWaitFunc giveUp = [](unsigned* remaining) { seen = std::exchange(*remaining, 0); };
   Dorn_SetCtxParam(client, 4, giveUp);
   EXPECT_EQ(Dorn_WaitForChange(client, "/firmware", "", 0, 1800000), 0);
   EXPECT_EQ(seen, 1799000u);
}

TEST_P(Connection, ACallbackForOnePathHearsItsValueAndItsEnd) {
   DornTransaction transaction(client);
   const std::string answered = AddEntry(client, COMMANDS) + "status/";
   const std::string dropped = AddEntry(client, COMMANDS);
   Notices first(svc, answered), second(svc, dropped + "status");
   transaction.Commit();
   host[answered] = "done";
   Dorn_LocalArrayUnset(host, dropped.c_str(), 1);
   EXPECT_THAT(first.Take(), ElementsAre("1 " + answered));
   EXPECT_THAT(second.Take(), ElementsAre("3 " + dropped + "status/"));
   EXPECT_EQ(GetUser(hostSvc, first.registry->GetUpdateConnection(answered)), "host");
}

TEST_P(Connection, ARemovedConnectionKeepsItsEntriesAndGetsANewPath) {
   Notices errors(hostSvc, "/db/connection/#/lastError");
   const std::string entry = AddEntry(client, COMMANDS);
   client[entry + "op"] = "invoke";
   const std::string connection = GetPublisher(svc, entry + "status/");
   EXPECT_EQ(commands->registry->GetUpdateConnection(entry + "op/"), connection);
   EXPECT_TRUE(client.IsSet(connection));
   EXPECT_EQ(static_cast<int>(client[connection + "lastError"]), 0);

   EXPECT_EQ(Dorn_RemoveConnection(hostSvc->GetDb(), connection.c_str()), 0);
   EXPECT_EQ(Dorn_RemoveConnection(svc->GetDb(), connection.c_str()), 0);
   EXPECT_FALSE(client.IsSet(connection));
   client[entry + "note"] = "still mine";
   EXPECT_EQ(GetPublisher(hostSvc, entry), connection);

   const std::string renewed = GetPublisher(svc, AddEntry(client, COMMANDS));
   EXPECT_NE(renewed, connection);
   EXPECT_EQ(GetUser(hostSvc, renewed), GetUser(svc, "/devices/"));
   client[renewed + "lastError"] = 5;
   EXPECT_THAT(errors.Take(2),
               UnorderedElementsAre("3 " + connection + "lastError/", "2 " + renewed + "lastError/"));
}

TEST_P(Connection, AConnectionIsKnownAsLongAsItsEntries) {
   Notices errors(hostSvc, "/db/connection/#/lastError");
   Ref<DornSvc> other = Connect();
   const std::string user = GetUser(other, "/");
   const std::string entry = AddEntry(DornContext(other->GetDb()), COMMANDS);
   const std::string connection = GetPublisher(hostSvc, entry);
   other = nullptr;
   EXPECT_THAT(errors.Take(), ElementsAre("3 " + connection + "lastError/"));
   EXPECT_EQ(GetUser(hostSvc, connection), user);
   Dorn_LocalArrayUnset(host, entry.c_str(), 1);
   EXPECT_EQ(GetUser(hostSvc, connection), "<nobody>");  // and not "host"
}

TEST_P(Connection, EntriesGoSomeTimeAfterTheirStatusOrTheirConnection) {
   const ScopedSetting lifetime("dorn/entryLifetimeMS", 20);
   ServedTree brief;
   const auto connect = [&] { return GetParam() ? ConnectAsGuest(brief.tree) : ConnectHere(brief.tree); };
   const Ref<DornSvc> staying = connect();
   const DornContext context(staying->GetDb());
   const std::string running = AddEntry(context, COMMANDS);
   brief.host[AddEntry(context, COMMANDS) + "status"] = "done";
   AddEntry(DornContext(connect()->GetDb()), COMMANDS);  // its connection goes with this statement
   EXPECT_TRUE(Eventually([&] { return ListChildren(brief.host, COMMANDS).size() <= 1; }));
   EXPECT_THAT(ListChildren(context, COMMANDS), ElementsAre(running));
}

class Tree : public testing::Test, public ServedTree {};

TEST_F(Tree, WrongCallsAreRefused) {
   host["/firmware"] = "2.1";
   host["/huge"] = "2147483648";
   const std::string tooLong = "/" + std::string(252, 'p');
   char out[DORN_PATH_SIZE];
   int number;
   const std::pair<int, int> cases[] = {
      {Dorn_Set(host, tooLong.c_str(), ""), DORN_PATH_TOO_LONG},
      {Dorn_GetAbsPath(host, tooLong.c_str(), out), DORN_PATH_TOO_LONG},
      {Dorn_GetAbsPath(host, tooLong.substr(0, 252).c_str(), out), 0},
      {Dorn_SetCurrentPath(host, "../"), DORN_BAD_ARGUMENT},
      {Dorn_Set(host, "/firmware", nullptr), DORN_BAD_ARGUMENT},
      {Dorn_IsSet(nullptr, "/firmware"), DORN_BAD_ARGUMENT},
      {Dorn_GetInt(host, "/firmware", &number), DORN_NO_NUMBER},
      {Dorn_GetInt(host, "/huge", &number), DORN_NO_NUMBER},
      {Dorn_GetInt(host, "/unset", &number), DORN_NO_NUMBER},
      {Dorn_NewArrayIndex(host, "/devices/cmd/", out), DORN_BAD_ARGUMENT},
      {Dorn_NewArrayIndex(host, "/db/connection/##/", out), DORN_NOT_ALLOWED},
      {Dorn_LocalArrayUnset(host, "/devices/cmd", 1), DORN_BAD_ARGUMENT},
      {Dorn_RemoveConnection(hostSvc->GetDb(), "/devices/cmd/#1/"), DORN_BAD_ARGUMENT},
      {Dorn_EndTransaction(host, 1), DORN_BAD_ARGUMENT},
      {DornUtil_GetParentPath("/", out), DORN_BAD_ARGUMENT},
   };
   for (const auto& row : cases)
      EXPECT_EQ(row.first, row.second) << "case " << &row - cases;
}

TEST(Paths, PatternsMatchOneEntry) {
   const std::tuple<const char*, const char*, bool> cases[] = {
      {"/db/connection/#3/lastError/", "/db/connection/#/lastError", true},
      {"/d/cmd/#result/op", "/d/cmd/##/op/", true},
      {"/d/cmd/keepalive/op/", "/d/cmd/##/op/", false},
      {"/d/cmd/#3/op/invoke/", "/d/cmd/##/op/", false},
      {"/d/cmd/#3/#4/op/", "/d/cmd/##/op/", false},
      {"/d/cmd/#3/", "/d/cmd/#4/", false},
   };
   for (const auto& [path, pattern, matches] : cases)
      EXPECT_EQ(Dorn_CheckPath(nullptr, path, pattern) != 0, matches) << path;
   EXPECT_TRUE(DornUtil_IsPathArrayIndex("/d/cmd/#12/"));
   EXPECT_FALSE(DornUtil_IsPathArrayIndex("/d/cmd/#12a/"));
   EXPECT_FALSE(DornUtil_IsPathArrayIndex("/d/cmd/keepalive/"));
}

TEST_F(Tree, AnArrayMayLieBelowANumberThatTheHostChose) {
   const Notices served(hostSvc, "/ports/#3/cmd/##/op/");
   host["/ports/#10/name"] = "uplink";
   host["/ports/#spare/name"] = "none";
   const std::string entry = AddEntry(host, "/ports/#3/cmd/");
   EXPECT_THAT(ListChildren(host, "/ports/"), ElementsAre("/ports/#3/", "/ports/#10/", "/ports/#spare/"));
   Dorn_LocalArrayUnset(host, "/ports/#3", 1);
   EXPECT_EQ(GetPublisher(hostSvc, entry), "");
}

TEST_F(Tree, DeclaredDefaultsHoldForEveryEntry) {
   DorndeclState state = {"/devices/", 0, {1}, 0};
   EXPECT_EQ(_DorndeclPushKey(&state, "cmd"), 0);
   state.flags[1] = 7;
   EXPECT_EQ(_DorndeclPushKey(&state, "##"), 0);
   EXPECT_EQ(state.flags[state.depth], 7);
   EXPECT_EQ(_DorndeclTuple(hostSvc->GetDb(), &state, "retries", 7, 2, "3"), 0);
   EXPECT_EQ(_DorndeclPopKey(&state) | _DorndeclPopKey(&state), 0);
   EXPECT_STREQ(state.path, "/devices/");
   EXPECT_LT(_DorndeclPopKey(&state), 0);
   EXPECT_EQ(static_cast<int>(host[AddEntry(host, COMMANDS) + "retries"]), 3);
   while (_DorndeclPushKey(&state, "deep") == 0) {
   }
   EXPECT_EQ(state.depth, 15);
}

TEST_F(Tree, ACallbackLivesUntilUnregisteredAndWhatItThrowsIsLogged) {
   CapturedLog log;
   const auto held = std::make_shared<int>();
   commands->registry->RegisterCallback("/firmware", 0, [held](DornUpdateInfo*) { throw DornError(-13); });
   Notices sameElsewhere(hostSvc, "/firmware");
   host["/firmware"] = "2.1";
   ASSERT_TRUE(Eventually([&] { return !log.GetLines().empty(); }));
   EXPECT_THAT(log.GetLines()[0], testing::HasSubstr("Error[DornError] (-13) Not allowed"));

   commands->registry->UnregisterCallback("/firmware/");
   EXPECT_TRUE(Eventually([&] { return held.use_count() == 1; }));
   host["/firmware"] = "2.2";
   EXPECT_THAT(sameElsewhere.Take(2), UnorderedElementsAre("1 /firmware/", "2 /firmware/"));
}

TEST(Trees, ALogSinkMayWriteToATree) {
   const ScopedSetting wrong("dorn/entryLifetimeMS", -1);
   const auto written = std::make_shared<Event>();
   const std::string tree = MakeTreeName(), logTree = MakeTreeName();
   Lumarin::Service::SetLogSink([=](int, const std::string&, const std::string& text) {
      DornContext{ConnectHere(logTree)->GetDb()}["/line"] = text;
      written->Report();
   });
   std::thread([tree] { ConnectHere(tree); }).detach();
   const bool isWritten = written->Wait();
   Lumarin::Service::SetLogSink({});
   ASSERT_TRUE(isWritten);
   EXPECT_THAT(Read(DornContext(ConnectHere(logTree)->GetDb()), "/line"),
               testing::HasSubstr("entryLifetimeMS"));
}

TEST_F(Tree, ErrorsNameThePathAndTheValue) {
   const auto describe = [](const std::function<void()>& action) {
      try {
         action();
         return std::string();
      } catch (const DornError& error) {
         return error.GetFullDescription();
      }
   };
   EXPECT_EQ(describe([&] { host[".."] = ""; }),
             "Error[DornSetError] (-1) Bad argument. Path = ... Value = (null)");
   EXPECT_EQ(describe([&] { host["../x"] = 7; }),
             "Error[DornSetError] (-1) Bad argument. Path = ../x. Value = 7");
   EXPECT_EQ(describe([&] { EXPECT_NE(static_cast<int>(host["port"]), 0); }),
             "Error[DornGetError] (-3) Value is no number. Path = port");
   EXPECT_NE(describe([&] { host["name"] = std::string("switch\0-2", 9); }), "");
}

}  // namespace
