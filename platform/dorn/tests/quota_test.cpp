// What one user's processes may take of the host's memory through the socket.

#include <sys/stat.h>

#include <list>

#include "asUser.h"
#include "cost/memoryMeter.h"
#include "fixture.h"
#include "support/rawGuest.h"

using namespace Test;
using Lumarin::Ref;
using Lumarin::Dorn::DornSvc;
using testing::ElementsAre;

namespace {

typedef RawGuest Raw;

const std::chrono::seconds STUCK(6);  // longer than a process may pause

// Makes blocking calls and leaves it to the test to read the answers.
class Process {
public:
   // _key comes from _connection, which is declared before it and so is ready by then.
   explicit Process(ServedTree& served)
      : _served(served),
        _connection(served.tree),
        _key(_connection.Ask(Raw::Message(Raw::HELLO, Raw::VERSION)).number) {}

   // Gives the socket where an answer of that size has come.
   Raw& Call(std::size_t size) {
      // Each call has its own socket, which joins the process by its key. A list keeps the
      // references given out valid as it grows.
      Raw& line = _lines.emplace_back(_served.tree);
      line.Ask(Raw::Message(Raw::JOIN, _key));
      const std::string entry = ServedTree::GetEntry(_connection.Lease(ServedTree::COMMANDS));
      line.Send(Raw::Message(Raw::POST, 0, "", {{Raw::CREATE, entry}, {Raw::SET, entry + "op/", "invoke"}}));
      // The POST is sent without awaiting a reply, so the tree has to show that the call has
      // arrived.
      EXPECT_TRUE(Eventually([&] { return _served.host.IsSet(entry + "op"); }));
      // One transaction, so that nobody finds the result without its status.
      DornTransaction transaction(_served.host);
      _served.host[entry + "result"] = std::string(size, 'f');
      _served.host[entry + "status"] = "done";
      transaction.Commit();
      return line;
   }

private:
   ServedTree& _served;
   Raw _connection;
   const std::uint64_t _key;
   std::list<Raw> _lines;
};

class SlowReader : public testing::Test, public ServedTree {};

TEST_F(SlowReader, LeavesOnlyTheRestOfALongAnswerInTheHost) {
   // Each answer has 10 MiB, of which all but 600 KiB is read at once. Twelve whole answers would
   // be 120 MiB; their rests are about 7 MiB, well under the 20 MiB allowed below.
   const long long size = 10 << 20, rest = 600 << 10;
   Process process(*this);
   std::vector<Raw*> lines;
   MemoryMeter::Restart();
   for (int i = 0; i < 12; ++i) {
      lines.push_back(&process.Call(size));
      EXPECT_TRUE(lines.back()->Skip(size - rest));
   }
   EXPECT_TRUE(Eventually([&] { return MemoryMeter::GetHeld() < 2 * size; }));
   // The rests must still arrive, so nothing may be dropped to save memory.
   for (Raw* line : lines)
      EXPECT_TRUE(line->Skip(rest));
}

class Quota : public testing::Test, public ServedTree {
protected:
   // Base classes are built first, so the tree is already shared when the limit is set.
   const ScopedSetting limit{"dorn/maxUserMB", 1};
   // One of these fits in 1 MB, two don't: 2 * 614400 = 1228800 bytes.
   const std::string large = std::string(600 << 10, 'f');
};

TEST_F(Quota, HoldsForAllConnectionsOfAUserAlsoThoseThatHaveGone) {
   Ref<DornSvc> guest = ConnectAsGuest(tree);
   const std::string left = AddEntry(DornContext(guest->GetDb()), COMMANDS);
   DornContext{guest->GetDb()}[left + "image"] = large;
   // The first connection goes, but its entry stays and still counts.
   guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string entry = AddEntry(client, COMMANDS);
   EXPECT_EQ(Dorn_Set(client, (entry + "image").c_str(), large.c_str()), DORN_NOT_ALLOWED);
   // What the host writes into a guest's entry counts for the guest's user as well.
   EXPECT_EQ(Dorn_Set(host, (entry + "result").c_str(), large.c_str()), DORN_NOT_ALLOWED);

   char made[DORN_PATH_SIZE];
   int count = 0;
   while (Dorn_NewArrayIndex(client, "/devices/cmd/##/", made) == 0)
      ASSERT_LT(++count, 1000);
   // Even with the quota used up, a status of 2000 bytes gets in, so a call can still be ended.
   EXPECT_EQ(Dorn_Set(host, (entry + "status").c_str(), std::string(2000, 'e').c_str()), 0);
   Dorn_LocalArrayUnset(host, left.c_str(), 1);
   EXPECT_NE(AddEntry(client, COMMANDS), "");
}

TEST_F(Quota, HoldsForNumbersThatAreNeverUsed) {
   std::list<Raw> strangers;
   int count = 0;
   do {
      // A new connection comes at counts 0, 500, 1000 and so on. The earlier ones stay open, so
      // their numbers go on counting.
      if (count++ % 500 == 0)
         strangers.emplace_back(tree).Greet();
      ASSERT_LT(count, 10000);
   } while (strangers.back().Ask(Raw::Message(Raw::LEASE, 0, COMMANDS)).result == 0);
   strangers.clear();
   EXPECT_TRUE(Eventually([&] { return ListChildren(host, "/db/connection/").size() == 1; }));
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   client[AddEntry(client, COMMANDS) + "image"] = large;
}

TEST_F(Quota, AnswersThatNobodyIsLeftToReadGiveWay) {
   for (const bool leavesFirst : {false, true}) {
      Ref<DornSvc> guest = ConnectAsGuest(tree);
      const std::string entry = AddEntry(DornContext(guest->GetDb()), COMMANDS);
      if (leavesFirst)
         guest = nullptr;
      // The second round finds the 600 KiB of the first answer, which may take a while to give
      // way.
      EXPECT_TRUE(Eventually([&] { return Dorn_Set(host, (entry + "result").c_str(), large.c_str()) == 0; }));
      host[entry + "status"] = "done";
   }
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string image = AddEntry(client, COMMANDS) + "image";
   EXPECT_TRUE(Eventually([&] { return Dorn_Set(client, image.c_str(), large.c_str()) == 0; }));
}

TEST_F(Quota, AnswersThatTheirProcessLeavesUnreadGiveWay) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   std::string entries[3];
   for (std::string& entry : entries) {
      entry = AddEntry(client, COMMANDS);
      DornTransaction transaction(host);
      host[entry + "result"] = std::string(400 << 10, 'f');
      host[entry + "status"] = "done";
      transaction.Commit();
   }
   // Three answers of 400 KiB make 1200 KiB, too much for 1 MB, so the oldest has gone and two
   // stay.
   EXPECT_THAT(ListChildren(host, COMMANDS), ElementsAre(entries[1], entries[2]));
   EXPECT_EQ(Dorn_Set(client, (AddEntry(client, COMMANDS) + "image").c_str(), large.c_str()), 0);
}

TEST_F(Quota, AnswersThatAreStillBeingSentGiveWayToNone) {
   Raw guest(tree);
   guest.Greet();
   std::uint64_t number = guest.Lease(COMMANDS);
   std::vector<std::string> entries;
   for (int i = 0; i < 6; ++i) {
      entries.push_back(GetEntry(number++));
      EXPECT_EQ(guest.Commit({{Raw::CREATE, entries.back()}}), 0);
   }
   std::vector<int> results;
   for (const std::string& entry : entries) {
      results.push_back(Dorn_Set(host, (entry + "result").c_str(), std::string(400 << 10, 'f').c_str()));
      host[entry + "status"] = results.back() == 0 ? "done" : "error";
   }
   // Two times 400 KiB fit, a third doesn't. The guest reads nothing meanwhile, so the first two
   // are still on their way and aren't dropped for the others.
   EXPECT_THAT(results,
               ElementsAre(0, 0, DORN_NOT_ALLOWED, DORN_NOT_ALLOWED, DORN_NOT_ALLOWED, DORN_NOT_ALLOWED));
   EXPECT_EQ(ListChildren(host, COMMANDS), entries);
   guest.Ask(Raw::Message(Raw::SYNC));
}

TEST_F(Quota, AnswersGiveWayBesideAProcessThatDoesNotRead) {
   Raw idle(tree);
   idle.Greet();
   const std::string unsent = GetEntry(idle.Lease(COMMANDS));
   EXPECT_EQ(idle.Commit({{Raw::CREATE, unsent}}), 0);
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string sent = AddEntry(client, COMMANDS);
   for (const std::string& entry : {unsent, sent}) {
      host[entry + "result"] = std::string(400 << 10, 'f');
      host[entry + "status"] = "done";
   }
   const std::string next = AddEntry(client, COMMANDS);
   EXPECT_EQ(Dorn_Set(client, (next + "image").c_str(), std::string(400 << 10, 'f').c_str()), 0);
   // The third 400 KiB needs room. The unsent answer was made first, but the one that its client
   // has received is what goes.
   EXPECT_THAT(ListChildren(host, COMMANDS), ElementsAre(unsent, next));
}

TEST_F(Quota, WhenBuffersAreFullTheProcessThatHoldsMostIsHungUpOn) {
   Process hanging(*this), reading(*this);
   // With 900 KiB waiting here, the 600 KiB of the other process don't fit in 1 MB. The process
   // that holds more loses its socket.
   Raw& unread = hanging.Call(900 << 10);
   EXPECT_TRUE(reading.Call(large.size()).Skip(large.size()));
   EXPECT_FALSE(unread.Skip(900 << 10));
}

TEST_F(Quota, AProcessThatFillsTheBuffersAloneLosesTheCallThatFindsNoRoom) {
   Process process(*this);
   Raw& first = process.Call(900 << 10);
   // There is no other process to hang up on, so the newer call fails and the first answer stays
   // whole.
   EXPECT_FALSE(process.Call(large.size()).Skip(large.size()));
   EXPECT_TRUE(first.Skip(900 << 10));
}

TEST_F(Quota, AProcessThatHasStoppedReadingMakesRoom) {
   Process hanging(*this), reading(*this);
   Raw& unread = hanging.Call(700 << 10);
   // By size, the 900 KiB of the reader would lose against these 700 KiB. After this pause the
   // hanging process counts as stopped and goes first.
   std::this_thread::sleep_for(STUCK);
   EXPECT_TRUE(reading.Call(900 << 10).Skip(900 << 10));
   EXPECT_FALSE(unread.Skip(700 << 10));
}

TEST_F(Quota, AnswersToAProcessThatHasStoppedReadingMakeRoom) {
   Raw hanging(tree);
   hanging.Greet();
   const std::string entry = GetEntry(hanging.Lease(COMMANDS));
   EXPECT_EQ(hanging.Commit({{Raw::CREATE, entry}}), 0);
   host[entry + "result"] = large;
   host[entry + "status"] = "done";
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const std::string next = AddEntry(DornContext(guest->GetDb()), COMMANDS) + "result";
   // Too early: the first answer may still be read, so it doesn't give way yet.
   EXPECT_EQ(Dorn_Set(host, next.c_str(), large.c_str()), DORN_NOT_ALLOWED);
   std::this_thread::sleep_for(STUCK);
   EXPECT_EQ(Dorn_Set(host, next.c_str(), large.c_str()), 0);
   // The host and the guest are left; the hanging connection has ended.
   EXPECT_TRUE(Eventually([&] { return ListChildren(host, "/db/connection/").size() == 2; }));
}

TEST_F(Quota, ManyUsersTakeTwiceAsMuchAsOneAndLeaveRoomForTheNext) {
   if (geteuid() != 0)
      GTEST_SKIP() << "only root can be many users";
   // Lets the other users open the socket's file.
   chmod(tree.c_str(), 0666);
   std::list<Raw> guests;
   int count = 0;
   for (uid_t user = 1001; user <= 1004; ++user) {
      const AsUser other(user);
      guests.emplace_back(tree).Greet();
      std::uint64_t number = guests.back().Lease(COMMANDS);
      const int before = count;
      // Each round takes the next number and commits 50 KiB, until a commit is refused. The count
      // runs on over all users.
      for (std::string entry;
           entry = GetEntry(number++),
           guests.back().Commit(
              {{Raw::CREATE, entry}, {Raw::SET, entry + "image/", std::string(50 << 10, 'f')}}) == 0;)
         ASSERT_LT(++count, 40);  // 2 MB
      // The earlier guests are still connected and hold what they took, yet this user got at least
      // one entry in.
      EXPECT_GT(count, before);
   }
}

// Else it could fill the server's queue with arguments that the tree has forgotten.
TEST_F(Quota, AWithdrawnCallCountsUntilItsAnswer) {
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   const std::string withdrawn = AddEntry(client, COMMANDS);
   client[withdrawn + "image"] = large;
   // Emptying the node doesn't help: what counts is the largest size that the entry ever had.
   client[withdrawn + "image"] = "";
   client[withdrawn + "status"] = "done";
   Dorn_LocalArrayUnset(client, withdrawn.c_str(), 1);
   const std::string next = AddEntry(client, COMMANDS) + "image";
   EXPECT_EQ(Dorn_Set(client, next.c_str(), large.c_str()), DORN_NOT_ALLOWED);
   // The host's answer ends the call, and with it the charge.
   host[withdrawn + "status"] = "done";
   EXPECT_EQ(Dorn_Set(client, next.c_str(), large.c_str()), 0);
}

TEST_F(Quota, EndsAGuestWhoNeverFinishesOrNeverReads) {
   std::string requests;
   while (requests.size() < large.size())
      requests += Raw::Message(Raw::SYNC);
   // The first stranger opens with 60 << 20 and then sends data, but 20 floods of 600 KiB are only
   // about 12 MB. The second sends whole requests and reads none of the replies.
   for (const auto& [opening, flood] : {std::pair(Raw::Number(60 << 20, 4), large), {"", requests}}) {
      Raw stranger(tree);
      stranger.Greet();
      stranger.Send(opening);
      int rounds = 0;
      // Send fails once the host has hung up, which must happen before the 20th flood gets
      // through.
      while (stranger.Send(flood))
         ASSERT_LT(++rounds, 20);
   }
   // What they took is given back.
   EXPECT_TRUE(Eventually([&] { return ListChildren(host, "/db/connection/").size() == 1; }));
   const Ref<DornSvc> guest = ConnectAsGuest(tree);
   const DornContext client(guest->GetDb());
   client[AddEntry(client, COMMANDS) + "image"] = large;
}

}  // namespace
