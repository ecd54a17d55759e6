// Uses the thread pool and forks. Then the child, and after it the parent, asks the server at the given port,
// and says how that ended.

#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>

#include <lumarin/http_client.h>
#include <lumarin/thread.h>

#include "support/event.h"

using namespace Lumarin;

static const char* Ask(int port) {
   Ref<Http::ConnectionSpec> server;
   Http::CreateTcpConnectionSpec("127.0.0.1", port, server);
   Ref<Http::UserAgent> agent;
   Http::CreateHttpUserAgent(server, nullptr, nullptr, agent);
   Ref<Http::ClientRequest> request;
   Http::CreateHttpRequest(Http::METHOD_GET, "/", request);
   static Event ended;
   Ref<Http::PendingRequestItem> item;
   try {
      agent->SendRequest(
         request, [](Exception*, Http::ClientResponse*, Http::PendingRequestItem*) { ended.Report(); }, item);
   } catch (const InvalidStateException&) {
      return "refused";
   }
   return ended.Wait() ? "ended" : "lost";
}

int main(int, char** arguments) {
   static Event ran;
   System::GetThreadPool()->QueueWork([] { ran.Report(); });
   ran.Wait();
   const pid_t child = fork();
   if (child != 0)
      waitpid(child, nullptr, 0);
   std::printf("%s: %s\n", child == 0 ? "child" : "parent", Ask(std::stoi(arguments[1])));
   std::fflush(stdout);
   _exit(0);
}
