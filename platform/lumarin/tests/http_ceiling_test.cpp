#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/wait.h>

#include <thread>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "http_fixture.h"
#include "support/capturedLog.h"
#include "support/event.h"
#include "support/fileLimit.h"

// What is held for clients has a ceiling, and the client that has been stuck longest gives way.
namespace Lumarin {
namespace Http {
namespace {

using testing::HasSubstr;

const int SMALL_BUFFER = 100000;
const std::string UNFINISHED_BODY = "POST / HTTP/1.1\r\nContent-Length: 100000\r\n\r\n";

void Sleep(int milliseconds) {
   std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

// Reads the request, and answers with as much text as the path says.
void Answer(Request* request, Response* response) {
   char buffer[1000];
   while (request->Read(buffer, sizeof buffer) > 0) {
   }
   response->SendStatus(ResponseCode::Ok, std::string(std::stoi(request->GetUri().substr(1)), 'x'));
}

// Leaves the process only this many free descriptors.
class FewDescriptors {
public:
   explicit FewDescriptors(int count) : _limit(FindLimit(count)), _files(_limit) {}

   int Get() const { return _limit; }
   int CountFree() const {
      int count = 0;
      for (int file = 0; file < _limit; ++file)
         count += fcntl(file, F_GETFD) < 0;
      return count;
   }

private:
   // Some of the free ones may lie far below those in use.
   static int FindLimit(int count) {
      int file = 0;
      for (; count > 0; ++file)
         count -= fcntl(file, F_GETFD) < 0;
      return file;
   }

   const int _limit;
   const FileLimit _files;
};

class HttpCeilingTest : public HttpServerTest {
protected:
   // Sends the text, and then does nothing for some time.
   RawClient& Stall(const std::string& text) {
      RawClient& client = *_clients.emplace_back(std::make_unique<RawClient>(GetPort(), SMALL_BUFFER));
      client.Send(text);
      return client;
   }

   std::vector<std::unique_ptr<RawClient>> _clients;
};

TEST_F(HttpCeilingTest, WhoHasBeenStuckLongestGivesWayWhenMemoryRunsOut) {
   CapturedLog log;
   Configure({{"maxUnfinishedMegabytes", "40"}});
   Serve(Answer);
   const std::string large = "GET /10000000 HTTP/1.1\r\n\r\n";
   const std::string head = "GET /1 HTTP/1.1\r\nX-Long: " + std::string(50000, 'x');
   RawClient& halfHead = Stall(head);
   Sleep(1100);  // else the large ones end themselves
   for (int i = 0; i < 10; ++i)
      Stall(large);
   EXPECT_TRUE(halfHead.IsClosed());
   while (log.GetLines().empty())
      std::this_thread::yield();
   EXPECT_THAT(log.GetLines(), testing::ElementsAre(HasSubstr("8 : Running out of memory for clients")));

   // Whoever goes on is served.
   RawClient& late = Stall(head);
   late.Send("\r\n\r\n");
   EXPECT_EQ(200, late.Receive().status);
   EXPECT_TRUE(Eventually([&] { return Ask(large).body.size() == 10000000; }))
      << "once the others have been stuck";
}

// The system reports that a client reads only when it has read a lot.
TEST_F(HttpCeilingTest, ASlowClientGetsItsAnswer) {
   Configure({{"stallTimeout", "2"}});
   Serve(Answer);
   RawClient& client = Stall("GET /12000000 HTTP/1.1\r\n\r\n");
   std::size_t count = 0;
   for (int i = 0; i < 100; ++i) {
      count += client.ReceiveBytes(10000).size();
      Sleep(50);
   }
   EXPECT_EQ(100 * 10000u, count);
   EXPECT_EQ(12000000 - count, client.ReceiveBytes(12000000 - count).size());
}

TEST_F(HttpCeilingTest, TheLongestIdleMakeRoomWhenDescriptorsRunOut) {
   Serve([](Request*, Response* response) { response->Finish(); });
   std::vector<std::unique_ptr<RawClient>> clients;
   const auto ask = [](RawClient& client) {
      client.Send(GET_REQUEST);
      return client.Receive().status;
   };
   const auto connect = [&] { return ask(*clients.emplace_back(std::make_unique<RawClient>(GetPort()))); };
   for (int i = 0; i < 100; ++i) {
      connect();
      if (i == 3)  // these must be the oldest, however late the server's threads are
         std::this_thread::sleep_for(std::chrono::milliseconds(500));
   }
   std::this_thread::sleep_for(std::chrono::milliseconds(1100));
   ask(*clients[0]);

   CapturedLog log;
   {
      const FewDescriptors few(16);
      for (int i = 0; i < 3; ++i)
         EXPECT_EQ(200, connect());
   }

   for (int i : {1, 2, 3})
      EXPECT_TRUE(clients[i]->IsClosed()) << i;
   for (int i : {0, 4, 99})
      EXPECT_EQ(200, ask(*clients[i])) << i;
   while (log.GetLines().empty())
      std::this_thread::yield();
   EXPECT_THAT(log.GetLines(), testing::ElementsAre(HasSubstr("8 : Running out of file descriptors")));
}

// A client that only sends a byte now and then gives way too.
TEST_F(HttpCeilingTest, UnfinishedRequestsMakeRoomWhenDescriptorsRunOut) {
   Serve(Answer);
   for (int i = 0; i < 100; ++i)
      Stall(UNFINISHED_BODY);
   for (int i = 0; i < 12; ++i) {
      Sleep(100);
      for (auto& client : _clients)
         client->Send("x");
   }
   const FewDescriptors few(16);  // ten for the clients in here, and the server takes some for a moment
   for (int i = 0; i < 10; ++i)
      EXPECT_EQ(200, Stall("GET /1 HTTP/1.1\r\n\r\n").Receive().status) << i;
}

// Whether the system says how many clients wait for a socket. Emulators don't.
bool IsQueueKnown() {
   const int listener = socket(AF_INET, SOCK_STREAM, 0);
   listen(listener, 10);
   tcp_info info = {};
   socklen_t length = sizeof info;
   getsockopt(listener, IPPROTO_TCP, TCP_INFO, &info, &length);
   close(listener);
   return info.tcpi_sacked == 10;
}

TEST_F(HttpCeilingTest, AFewNewcomersWaitForSlowClientsWhoGetDone) {
   if (!IsQueueKnown())
      GTEST_SKIP() << "so nobody waits";
   Serve(Answer);
   const std::string begin = "GET /1 HTTP/1.1\r\nX-Long: ";
   for (int i = 0; i < 40; ++i)
      Stall(begin);
   Sleep(600);
   for (auto& client : _clients)
      client->Send(std::string(10000, 'x'));
   Sleep(50);
   const FewDescriptors few(20);
   for (int i = 0; i < 6; ++i) {  // the last ones find no room
      Stall(begin);
      Sleep(20);
   }
   EXPECT_LE(few.CountFree(), few.Get() / 8);
   for (auto& client : _clients) {
      client->Send("\r\n\r\n");
      EXPECT_EQ(200, client->Receive().status);
   }
}

// Clients that wait for answers have done nothing wrong. They give way one by one, and only if no other can.
TEST_F(HttpCeilingTest, OneOfTheLaterMakesRoomWhenAllWaitForAnswers) {
   std::mutex mutex;
   std::vector<Ref<Response>> open;
   Configure({{"stallTimeout", "1"}});
   Serve([&](Request* request, Response* response) {
      if (request->GetUri() != "/wait")
         return response->Finish();
      const std::lock_guard<std::mutex> lock(mutex);
      open.push_back(response);
   });
   const std::string wait = "GET /wait HTTP/1.1\r\n\r\n";
   RawClient& oldest = Stall(wait);
   Sleep(2100);
   for (int i = 0; i < 30; ++i)
      Stall(wait);
   Sleep(3100);
   const FewDescriptors few(10);
   EXPECT_EQ(200, Ask(GET_REQUEST).status);
   const std::lock_guard<std::mutex> lock(mutex);
   for (Response* response : open)
      response->Finish();
   EXPECT_EQ(200, oldest.Receive().status);
   int answered = 0;
   for (int i = 1; i <= 30; ++i)
      answered += !_clients[i]->IsClosed();
   EXPECT_GE(answered, 28);
}

// Else a stranger that connects again and again would end one watcher's wait each second.
TEST_F(HttpCeilingTest, WhoWaitsForAnAnswerOutlivesCrowdsOfNewClients) {
   Ref<Response> open;
   Configure({{"stallTimeout", "1"}});
   Serve([&](Request* request, Response* response) {
      if (request->GetUri() != "/wait")
         return response->Finish();
      open = response;
   });
   RawClient& waiting = Stall("GET /wait HTTP/1.1\r\n\r\n");
   Sleep(3100);
   const FewDescriptors few(20);
   while (few.CountFree() > few.Get() / 8 + 1)
      Stall(GET_REQUEST).Receive();
   for (int i = 0; i < 3; ++i)  // these find no room, though nobody has been stuck for long
      Stall(GET_REQUEST);
   Sleep(1500);
   open->Finish();
   EXPECT_EQ(200, waiting.Receive().status);
}

TEST_F(HttpCeilingTest, TheLastDescriptorsAreLeftToTheHost) {
   // Requests still come in when the test is over.
   struct Answers {
      std::mutex mutex;
      std::vector<Ref<Response>> open;
   };
   const auto answers = std::make_shared<Answers>();
   Serve([answers](Request*, Response* response) {
      const std::lock_guard<std::mutex> lock(answers->mutex);
      answers->open.push_back(response);
   });
   const FewDescriptors few(30);
   // The clients have descriptors of their own.
   const pid_t child = fork();
   if (child == 0) {
      sockaddr_in address = {};
      address.sin_family = AF_INET;
      address.sin_port = htons(GetPort());
      address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
      for (int i = 0; i < 60; ++i) {
         const int client = socket(AF_INET, SOCK_STREAM, 0);
         if (client < 0)
            close(3 + i);
         else if (connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0)
            send(client, GET_REQUEST, sizeof GET_REQUEST - 1, MSG_NOSIGNAL);
      }
      pause();
   }
   Sleep(2500);
   for (int i = 0; i < 40 && few.CountFree() < few.Get() / 8; i++)
      Sleep(50);  // a client that has just come takes one before the server hangs up
   EXPECT_GE(few.CountFree(), few.Get() / 8);
   kill(child, SIGKILL);
   waitpid(child, nullptr, 0);
   const std::lock_guard<std::mutex> lock(answers->mutex);
   EXPECT_GT(answers->open.size(), 5u);
   answers->open.clear();
}

}  // namespace
}  // namespace Http
}  // namespace Lumarin
