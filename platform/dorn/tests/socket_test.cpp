// The socket: its file, the end of either side, and what a stranger's process may try.

#include <dlfcn.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <list>

#include <lumarin/thread.h>

#include "asUser.h"
#include "fixture.h"
#include "support/capturedLog.h"
#include "support/fileLimit.h"
#include "support/rawGuest.h"

using namespace Test;
using Lumarin::Ref;
using Lumarin::Dorn::DornSvc;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

std::atomic<int> lookUps{0};        // of users' names
std::atomic<int> awaitedLookUp{0};  // the one that waits until this is 0
std::atomic<int> lookUpError{0};

}  // namespace

// Takes the place of the system's function, so that a test can make names come slowly.
extern "C" __attribute__((visibility("default"))) int getpwuid_r(uid_t user, passwd* record, char* buffer,
                                                                 std::size_t size, passwd** found) {
   const int number = ++lookUps;
   while (awaitedLookUp == number)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
   if (lookUpError != 0)
      return *found = nullptr, lookUpError;
   static const auto real = reinterpret_cast<decltype(&getpwuid_r)>(dlsym(RTLD_NEXT, "getpwuid_r"));
   return real(user, record, buffer, size, found);
}

namespace {

typedef RawGuest Raw;

class Socket : public testing::Test, public ServedTree {
protected:
   // Each loop of the network opens files of its own when it is first used.
   void OpenLoops() const {
      for (int i = 0; i < 8; i++)
         ConnectAsGuest(tree);
      EXPECT_TRUE(Eventually([&] { return ListChildren(host, "/db/connection/").size() == 1; }));
   }

   // Makes a blocking call, and gives its status.
   static std::string Call(const DornContext& client, const char* op, unsigned int timeoutMs = 20000) {
      DornTransaction transaction(client);
      const std::string entry = AddEntry(client, COMMANDS);
      client[entry + "op"] = op;
      transaction.CommitAndWait(entry + "status", timeoutMs);
      return Read(client, entry + "status");
   }
};

TEST_F(Socket, ItsFileIsTheOwnersAndGoesWithIt) {
   sharing = nullptr;
   struct stat file;
   EXPECT_NE(stat(tree.c_str(), &file), 0);
   EXPECT_THROW(ConnectAsGuest(tree), Lumarin::Exception);
   const mode_t mask = umask(0);
   sharing = Share(tree);
   umask(mask);
   ASSERT_EQ(stat(tree.c_str(), &file), 0);
   EXPECT_EQ(file.st_mode, S_IFSOCK | 0600u);
}

TEST_F(Socket, OnlyALeftoverIsReplaced) {
   EXPECT_THROW(Share(tree), Lumarin::AlreadyExistsException);
   ConnectAsGuest(tree);

   const std::string other = MakeTreeName();
   ASSERT_EQ(mknod(other.c_str(), S_IFSOCK | 0666, 0), 0);
   EXPECT_NO_THROW(Share(other));
   std::ofstream(other) << "firmware";
   EXPECT_THROW(Share(other), Lumarin::AlreadyExistsException);
   EXPECT_EQ(unlink(other.c_str()), 0);

   for (const std::string& path : {std::string(), "/tmp/" + std::string(200, 'p'), other + "/no/folder"})
      EXPECT_THROW(Share(path), Lumarin::Exception) << path;
}

TEST_F(Socket, OfHostsThatStartTogetherOneGetsIt) {
   for (int round = 0; round < 200; ++round) {
      const std::string path = MakeTreeName();
      ASSERT_EQ(mknod(path.c_str(), S_IFSOCK | 0666, 0), 0);
      std::vector<std::future<Ref<Lumarin::Object>>> hosts;
      for (int i = 0; i < 4; ++i)
         hosts.push_back(std::async(std::launch::async, [&] { return Share(path); }));
      std::vector<Ref<Lumarin::Object>> sharings;
      for (auto& host : hosts) {
         try {
            sharings.push_back(host.get());
         } catch (const Lumarin::AlreadyExistsException&) {
         }
      }
      ASSERT_EQ(sharings.size(), 1u);
      ConnectAsGuest(path);
   }
}

TEST_F(Socket, TheKernelNamesTheUser) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const std::string connection = GetPublisher(hostSvc, AddEntry(DornContext(guest->GetDb()), COMMANDS));
   const passwd* user = getpwuid(geteuid());
   EXPECT_EQ(GetUser(hostSvc, connection), user ? user->pw_name : "#" + std::to_string(geteuid()));
   Ref<Lumarin::System::BindingInfo> first, second;
   hostSvc->GetBindingInfo(connection, typeid(Lumarin::System::NamedPipeBindingInfo), first, second);
   EXPECT_EQ(first->ToString() + " " + second->ToString(), tree + " " + tree);
   hostSvc->GetBindingInfo(connection, typeid(Lumarin::System::TCPBindingInfo), first, second);
   EXPECT_TRUE(first == nullptr && second == nullptr);
}

TEST_F(Socket, EveryCallEndsWithTheTreeAndTheNextConnectsAgain) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb()), unfinished(guest->GetDb());
   const std::string status = AddEntry(client, COMMANDS) + "status/";
   const std::string connection = GetPublisher(guest, status);
   Notices one(guest, status), all(guest, COMMANDS + "##/status/");
   Dorn_BeginTransaction(unfinished);
   AddEntry(unfinished, COMMANDS);
   std::future<int> waiting = std::async(std::launch::async, [&] {
      return Dorn_WaitForChange(DornContext(guest->GetDb()), status.c_str(), "", 0, 1800000);
   });

   sharing = nullptr;
   EXPECT_EQ(waiting.get(), DORN_TREE_GONE);
   EXPECT_THAT(one.Take(), ElementsAre("3 " + status));
   EXPECT_EQ(Dorn_IsSet(client, status.c_str()), DORN_TREE_GONE);
   EXPECT_EQ(Dorn_Set(client, status.c_str(), "done"), DORN_TREE_GONE);

   sharing = Share(tree);
   const std::string entry = AddEntry(client, COMMANDS);
   EXPECT_NE(GetPublisher(guest, entry), connection);
   EXPECT_EQ(Dorn_EndTransaction(unfinished, 1), DORN_TREE_GONE);
   host[entry + "status"] = "done";
   EXPECT_THAT(all.Take(), ElementsAre("1 " + entry + "status/"));
}

TEST_F(Socket, AForkedChildMakesNoCallsAndLeavesItsParentsAlone) {
   Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string entry = AddEntry(client, COMMANDS);
   const pid_t child = fork();
   if (child == 0) {
      alarm(20);
      const int result = Dorn_Set(client, (entry + "op").c_str(), "invoke");
      guest = nullptr;  // as destructors do when the child exits
      sharing = nullptr;
      _exit(result == DORN_TREE_GONE ? 0 : 1);
   }
   int status = 0;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
   EXPECT_NE(GetPublisher(guest, entry), "");
   ConnectAsGuest(tree);
}

TEST_F(Socket, AForkedChildConnectsToNoTreeAndTellsNobodyOfItsOwn) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string entry = AddEntry(client, COMMANDS);
   Dorn_Set(client, (entry + "op").c_str(), "invoke");
   const pid_t child = fork();
   if (child == 0) {
      alarm(20);
      EXPECT_THROW(ConnectAsGuest(tree), Lumarin::InvalidStateException);
      EXPECT_THROW(Share(MakeTreeName()), Lumarin::InvalidStateException);
      EXPECT_EQ(Dorn_Set(host, (entry + "progress").c_str(), "5"), 0);
      _exit(HasFailure());
   }
   int status = 0;
   waitpid(child, &status, 0);
   EXPECT_EQ(status, 0);
   for (int i = 0; i < 8; ++i)  // more than there are loops
      ConnectAsGuest(tree);
   EXPECT_EQ(Read(client, entry + "progress"), "<unset>");
}

// All threads of the pool may be waiting for a reply, or for a thread that waits for one.
TEST_F(Socket, AGuestReadsWithoutThePool) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string entry = AddEntry(client, COMMANDS);
   std::promise<void> gate;
   const std::shared_future<void> opened = gate.get_future();
   std::atomic<int> waiting{0};
   for (int i = 0; i < 1000; ++i)
      Lumarin::System::GetThreadPool()->QueueWork([&waiting, opened] {
         ++waiting;
         opened.wait();
      });
   Eventually([&] { return waiting == 1000; });
   host[entry + "image"] = std::string(1 << 20, 'f');
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   std::future<int> commit = std::async([&] { return Dorn_Set(client, (entry + "note").c_str(), ""); });
   EXPECT_EQ(commit.wait_for(std::chrono::seconds(20)), std::future_status::ready);
   gate.set_value();
}

TEST_F(Socket, AGuestLearnsNothingOfOthers) {
   Raw stranger(tree);
   stranger.Greet();
   stranger.Ask(Raw::Message(Raw::FOLLOW));
   const Ref<DornSvc> guest = ConnectAsGuest(tree), victim = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   Notices notices(guest, COMMANDS + "##/op/");

   const std::string entry = AddEntry(DornContext(victim->GetDb()), COMMANDS);
   host[entry + "op"] = "sesame";
   host[entry + "cmd/keepalive"] = "sesame";
   host["/firmware/key"] = "sesame";
   stranger.Ask(Raw::Message(Raw::SYNC));
   EXPECT_THAT(stranger.GetAllReceived(), Not(HasSubstr("sesame")));
   EXPECT_THAT(stranger.GetAllReceived(), Not(HasSubstr(entry)));

   EXPECT_EQ(Read(client, entry + "op"), "<unset>");
   EXPECT_EQ(Read(client, "/firmware/key"), "<unset>");
   EXPECT_EQ(GetPublisher(guest, entry), "");
   EXPECT_EQ(GetUser(guest, GetPublisher(hostSvc, entry)), "<nobody>");
   EXPECT_THAT(ListChildren(client, COMMANDS), IsEmpty());
   EXPECT_EQ(ListChildren(client, "/db/connection/").size(), 1u);
   EXPECT_THAT(notices.Take(0), IsEmpty());
}

TEST_F(Socket, AGuestChangesNothingOfOthers) {
   const Ref<DornSvc> victim = ConnectAsGuest(tree);
   const std::string entry = AddEntry(DornContext(victim->GetDb()), COMMANDS);
   const std::string connection = GetPublisher(hostSvc, entry);
   const std::uint64_t victims = std::stoull(entry.substr(COMMANDS.size() + 1));
   host["/ports/#1/name"] = "uplink";
   Raw stranger(tree);
   stranger.Greet();
   const std::uint64_t number = stranger.Lease(COMMANDS);
   const std::string own = GetEntry(number), used = GetEntry(number + 1);
   ASSERT_EQ(stranger.Commit({{Raw::CREATE, own}, {Raw::CREATE, used}, {Raw::REMOVE, used}}), 0);

   const Raw::Change attacks[] = {
      {Raw::SET, entry + "status/", "done"},
      {Raw::REMOVE, entry},
      {Raw::CREATE, entry},
      {Raw::CREATE, GetEntry(victims + 1)},  // the victim's next
      {Raw::CREATE, GetEntry(number + (1 << 16))},
      {Raw::CREATE, used},
      {Raw::CREATE, COMMANDS + "#key/"},
      {Raw::CREATE, "/db/connection/#" + std::to_string(number + 2) + "/"},
      {Raw::SET, connection + "lastError/", "1"},
      {Raw::REMOVE, connection},
      {Raw::SET, "/firmware/", "mine"},
      {Raw::SET, COMMANDS + "#key/op/", "invoke"},
      {Raw::SET, COMMANDS + "#0" + std::to_string(victims) + "/op/", "invoke"},
      {Raw::REMOVE, "/ports/#1/"},
      {Raw::SET, "/ports/cmd/keepalive/", "1"},
      {Raw::SET, COMMANDS + "keepalive/", std::string(100, '1')},
      {Raw::DECLARE, COMMANDS + "keepalive/", "9"},
      {Raw::DECLARE, own + "retries/", "9"},
   };
   for (const Raw::Change& attack : attacks) {
      EXPECT_EQ(stranger.Commit({{Raw::SET, own + "note/", "half"}, attack}), DORN_NOT_ALLOWED)
         << attack.path;
      EXPECT_EQ(Read(host, own + "note"), "<unset>");
   }
   EXPECT_THAT(ListChildren(host, COMMANDS), ElementsAre(entry, own));

   // Nor does it sign with another's name.
   stranger.Commit({{Raw::SET, own + "op/", "invoke", std::stoull(connection.substr(16))}});
   EXPECT_EQ(commands->registry->GetUpdateConnection(own + "op/"), GetPublisher(hostSvc, own));
}

// Everybody hears of each.
TEST_F(Socket, ACommitHoldsFewKeepAlives) {
   DeclareKeepAlive(hostSvc);
   Raw stranger(tree);
   stranger.Greet();
   const Raw::Change keepAlive = {Raw::SET, COMMANDS + "keepalive/", "1"};
   EXPECT_EQ(stranger.Commit({keepAlive}), 0);
   EXPECT_EQ(stranger.Commit(std::vector<Raw::Change>(1000, keepAlive)), DORN_NOT_ALLOWED);
}

TEST_F(Socket, ALineBringsOneAnswerForEachCall) {
   Raw guest(tree), line(tree);
   const std::uint64_t key = guest.Ask(Raw::Message(Raw::HELLO, Raw::VERSION)).number;
   const std::string entry = GetEntry(guest.Lease(COMMANDS));
   EXPECT_EQ(line.Ask(Raw::Message(Raw::JOIN, key)).result, 0);
   line.Send(Raw::Message(Raw::POST, 0, "", {{Raw::CREATE, entry}, {Raw::SET, entry + "op/", "invoke"}}));
   EXPECT_THAT(commands->Take(), ElementsAre("1 " + entry + "op/"));
   EXPECT_EQ(commands->registry->GetUpdateConnection(entry + "op/"), GetPublisher(hostSvc, entry));
   DornTransaction transaction(host);
   host[entry + "status"] = "done";
   host[entry + "result"] = "up";
   transaction.Commit();
   EXPECT_THAT(ListChildren(host, COMMANDS), IsEmpty());

   line.Send(Raw::Message(Raw::SYNC));
   EXPECT_FALSE(line.AwaitReply());
   guest.Ask(Raw::Message(Raw::SYNC));
   EXPECT_THAT(line.GetAllReceived(), HasSubstr("result/" + Raw::Counted("up")));
   EXPECT_THAT(guest.GetAllReceived(), Not(HasSubstr("result/")));
}

TEST_F(Socket, ACallThatRanOutOfTimeHoldsUpNoOther) {
   std::promise<void> gate;
   commands->registry->RegisterCallback(
      COMMANDS + "##/op/", 2, [svc = hostSvc, opened = gate.get_future().share()](DornUpdateInfo* record) {
         const DornContext own(svc->GetDb());  // the test may end first
         if (Read(own, record->path) == "hold")
            opened.wait();
         own[record->path + "../status"] = "done";
      });
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   EXPECT_EQ(Call(client, "run"), "done");
   EXPECT_EQ(Call(client, "hold", 50), "<unset>");
   EXPECT_EQ(Call(client, "run"), "done");
   gate.set_value();
   EXPECT_TRUE(Eventually([&] { return ListChildren(host, COMMANDS).empty(); }));
}

// An entry whose answer came by the shared socket stays until it is read.
TEST_F(Socket, WithoutFilesToSpareCallersShareASocketForAMoment) {
   commands->registry->RegisterCallback(COMMANDS + "##/op/", 2, [&](DornUpdateInfo* record) {
      DornContext{hostSvc->GetDb()}[record->path + "../status"] = "done";
   });
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   {
      const FileLimit none(3);
      EXPECT_EQ(Call(client, "run"), "done");
   }
   std::size_t shared = 1;
   EXPECT_EQ(ListChildren(host, COMMANDS).size(), shared);
   EXPECT_TRUE(Eventually([&] {
      EXPECT_EQ(Call(client, "run"), "done");
      return ListChildren(host, COMMANDS).size() < ++shared;
   }));
}

TEST_F(Socket, ACallWithoutTimeToWaitIsMadeAllTheSame) {
   std::atomic<int> count{0};
   commands->registry->RegisterCallback(COMMANDS + "##/op/", 2, [&](DornUpdateInfo* record) {
      DornContext{hostSvc->GetDb()}[record->path + "../status"] = "done";
      if (record->kind == DORN_NEWLY_SET)
         ++count;  // last, since the test may end then, before it hears of what else happens to the record
   });
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   EXPECT_EQ(Call(client, "run"), "done");
   Call(client, "run", 0);
   EXPECT_TRUE(Eventually([&] { return count == 2; }));
}

TEST_F(Socket, CallersLeaveSocketsForNewConnections) {
   const FileLimit few(300);
   Raw guest(tree);
   const std::string join = Raw::Message(Raw::JOIN, guest.Ask(Raw::Message(Raw::HELLO, Raw::VERSION)).number);
   std::list<Raw> lines;
   do {
      EXPECT_LT(lines.size(), 100);
      lines.emplace_back(tree).Send(join);
   } while (lines.back().AwaitReply() && lines.size() <= 100);
   ConnectAsGuest(tree);
}

TEST_F(Socket, ManyUsersLeaveFilesToTheHostAndRoomForTheNext) {
   if (geteuid() != 0)
      GTEST_SKIP() << "only root can be many users";
   chmod(tree.c_str(), 0666);
   const FileLimit few(600);
   const std::string hello = Raw::Message(Raw::HELLO, Raw::VERSION);
   std::list<Raw> guests;  // with a file each, as their host has for them
   for (uid_t user = 1001; user <= 1003; ++user) {
      const AsUser other(user);
      do {
         ASSERT_LT(guests.size(), 270);
         guests.emplace_back(tree).Send(hello);
      } while (guests.back().AwaitReply());
   }
   const AsUser next(1004);
   Raw(tree).Greet();
}

TEST_F(Socket, ShortOfFilesTheHostTakesNobodyForAnother) {
   OpenLoops();
   std::optional<FileLimit> few(200);
   std::vector<int> others;
   for (int file; (file = dup(0)) >= 0;)
      others.push_back(file);
   for (int i = 0; i < 2; i++) {  // for the guest and the host
      close(others.back());
      others.pop_back();
   }
   Raw guest(tree);
   guest.Send(Raw::Message(Raw::HELLO, Raw::VERSION));
   std::this_thread::sleep_for(std::chrono::milliseconds(50));
   std::for_each(others.begin(), others.end(), close);
   few.reset();
   ASSERT_TRUE(guest.AwaitReply());
   const passwd* user = getpwuid(geteuid());
   EXPECT_EQ(GetUser(hostSvc, ListChildren(host, "/db/connection/").back()),
             user ? user->pw_name : "#" + std::to_string(geteuid()));
}

TEST_F(Socket, NobodyIsTakenInWhileNamesAreOutOfReach) {
   const CapturedLog log;
   lookUpError = EAGAIN;
   EXPECT_THROW(ConnectAsGuest(tree), Lumarin::Exception);
   lookUpError = 0;
   ConnectAsGuest(tree);
}

TEST_F(Socket, ASlowNameHoldsUpNobodyElseAndACallerNeedsNone) {
   const std::string hello = Raw::Message(Raw::HELLO, Raw::VERSION);
   awaitedLookUp = lookUps + 1;
   Raw slow(tree);
   slow.Send(hello);
   EXPECT_TRUE(Eventually([&] { return lookUps == awaitedLookUp; }));
   Raw guest(tree), line(tree);
   EXPECT_EQ(line.Ask(Raw::Message(Raw::JOIN, guest.Ask(hello).number)).result, 0);
   EXPECT_EQ(lookUps, awaitedLookUp + 1);
   awaitedLookUp = 0;
   EXPECT_TRUE(slow.AwaitReply());
}

TEST_F(Socket, ACallerWhoHasGoneHoldsNoSocket) {
   OpenLoops();
   const auto countFiles = [] {
      const std::filesystem::directory_iterator files("/proc/self/fd");
      return std::distance(begin(files), end(files));
   };
   const auto before = countFiles();
   {
      Raw guest(tree), line(tree);
      line.Ask(Raw::Message(Raw::JOIN, guest.Ask(Raw::Message(Raw::HELLO, Raw::VERSION)).number));
      const std::string entry = GetEntry(guest.Lease(COMMANDS));
      line.Send(Raw::Message(Raw::POST, 0, "", {{Raw::CREATE, entry}, {Raw::SET, entry + "op/", "invoke"}}));
      EXPECT_THAT(commands->Take(), ElementsAre("1 " + entry + "op/"));
   }
   EXPECT_TRUE(Eventually([&] { return countFiles() <= before; }));
}

TEST_F(Socket, NobodyJoinsAnothersConnection) {
   std::optional<Raw> victim(tree);
   const std::uint64_t key = victim->Ask(Raw::Message(Raw::HELLO, Raw::VERSION)).number;
   const std::string hello = Raw::Message(Raw::HELLO, Raw::VERSION);
   const auto expectEnd = [&](const std::string& opening) {  // else it waits for ever
      Raw stranger(tree);
      stranger.Send(opening);
      while (stranger.AwaitReply()) {
      }
   };
   expectEnd(Raw::Message(Raw::JOIN, 0));
   expectEnd(Raw::Message(Raw::JOIN, key + 1));
   expectEnd(hello + Raw::Message(Raw::JOIN, key));
   expectEnd(Raw::Message(Raw::JOIN, key) + Raw::Message(Raw::JOIN, key));
   expectEnd(Raw::Message(Raw::JOIN, key) + hello);
   victim.reset();
   Eventually([&] { return ListChildren(host, "/db/connection/").size() == 1; });
   expectEnd(Raw::Message(Raw::JOIN, key));
}

TEST_F(Socket, WhoBreaksTheFormIsHungUpOn) {
   const std::string hello = Raw::Message(Raw::HELLO, Raw::VERSION);
   const std::string sync = Raw::Message(Raw::SYNC);
   const auto commit = [](const Raw::Change& change) { return Raw::Message(Raw::COMMIT, 0, "", {change}); };
   const std::string breaches[] = {
      hello,
      "GET / HTTP/1.1\r\n\r\n",
      Raw::Number((64 << 20) + 1, 4),
      Raw::Number(0xFFFFFFFF, 4),
      Raw::Counted(""),
      Raw::Counted(sync.substr(4) + "x"),
      Raw::Counted(sync.substr(4, 17) + Raw::Number(0xFFFFFFFF, 4)),
      Raw::Message(Raw::UPDATE),
      Raw::Message(99),
      Raw::Message(Raw::LEASE, 0, "devices/cmd"),
      commit({9, "/firmware/"}),
      commit({Raw::SET, ""}),
      commit({Raw::SET, COMMANDS + "#1/../../../firmware/"}),
      commit({Raw::SET, COMMANDS + "#1/" + std::string(300, 'p') + "/"}),
      commit({Raw::SET, COMMANDS + "keepalive/", std::string("1\0", 2)}),
   };
   for (const std::string& breach : breaches) {
      Raw stranger(tree);
      stranger.Greet();
      stranger.Send(breach + sync);
      EXPECT_FALSE(stranger.AwaitReply()) << "case " << &breach - breaches;
   }
   for (const std::string& opening : {sync, Raw::Message(Raw::HELLO, Raw::VERSION + 1)}) {
      Raw stranger(tree);
      stranger.Send(opening);
      EXPECT_FALSE(stranger.AwaitReply());
   }
   EXPECT_TRUE(Eventually([&] { return ListChildren(host, "/db/connection/").size() == 1; }));
}

TEST_F(Socket, AMessageMayComeInAnyPieces) {
   Raw guest(tree);
   for (const char byte : Raw::Message(Raw::HELLO, Raw::VERSION) + Raw::Message(Raw::LEASE, 0, COMMANDS)) {
      guest.Send({byte});
      std::this_thread::sleep_for(std::chrono::microseconds(200));
   }
   ASSERT_TRUE(guest.AwaitReply());
   EXPECT_EQ(guest.Commit({{Raw::CREATE, GetEntry(guest.AwaitReply().value().number)}}), 0);
}

TEST_F(Socket, WhatFitsInNoMessageIsRefusedAndTheConnectionStays) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string path = AddEntry(client, COMMANDS) + "firmware";
   const std::string block(64 << 10, 'f');
   for (const DornContext& context : {client, host}) {
      Dorn_BeginTransaction(context);
      for (int i = 0; i < 1024; ++i)
         context[path] = block;
      EXPECT_EQ(Dorn_EndTransaction(context, 1), DORN_BAD_ARGUMENT);
   }
   EXPECT_NE(GetPublisher(guest, path), "");
}

}  // namespace
