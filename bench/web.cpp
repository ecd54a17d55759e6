// Pages and feeds, against the same bytes written ready-made through the same kind of response.

#include <future>

#include "compare.h"
#include "heapCount.h"
#include "web/servedCabinet.h"
#include "web/visitor.h"

namespace {

using namespace Cabinet;
using Lumarin::Http::Request;
using Lumarin::Http::Response;

// Answers each GET with the same text, whatever the address, so that only the transport is left to
// measure. With a single answer there are no handlers to look up, and the three methods for them
// do nothing.
class ReadyMade : public Lumarin::Http::RequestHandlerMixin, public Lumarin::ObjectImpl {
public:
   explicit ReadyMade(const std::string& text) : RequestHandlerMixin(nullptr), _text(text) {}

   void HandleGet(Request*, Response* response) override {
      // Written in pieces, the last one shorter: 40000 bytes go out as 16384, 16384 and 7232.
      for (std::size_t at = 0; at < _text.size(); at += PIECE)
         response->Write(_text.data() + at, static_cast<int>(std::min(PIECE, _text.size() - at)));
      response->Finish();
   }
   void RegisterURIHandler(const std::string&, const Lumarin::Http::UriHandler&) override {}
   void UnregisterURIHandler(const std::string&) override {}
   bool GetURIHandler(const std::string&, Lumarin::Http::UriHandler&) override { return false; }

private:
   static constexpr std::size_t PIECE = 16384;
   const std::string _text;
};

// Milliseconds until the last byte, the median of some rounds. The bytes are dropped as they come.
double Fetch(Lumarin::System::ServerSocket* socket, const std::string& address, int rounds = 11) {
   std::vector<double> times;
   while (rounds-- > 0) {
      // Starts before the connection is made, so connecting counts as well.
      const Stopwatch stopwatch;
      RawClient client(socket->GetPort());
      client.Send("GET " + address + " HTTP/1.1\r\nHost: bench\r\nConnection: close\r\n\r\n");
      // The request asks the server to close the connection, so an empty read marks the end and no
      // length has to be parsed.
      while (!client.ReceiveBytes(65536).empty()) {
      }
      times.push_back(stopwatch.Get() * 1000);
   }
   std::sort(times.begin(), times.end());
   // The middle one of the sorted times, times[5] for 11 rounds. It needs at least one round, and
   // an odd number gives a true middle.
   return times[times.size() / 2];
}

void CompareWithReadyMade(const char* what, Lumarin::System::ServerSocket* socket,
                          const std::string& address) {
   // Fetched once before the timing; the second server then hands out exactly this body.
   const std::string text = Visitor(socket).Get(address).body;
   Ref<Lumarin::System::ServerSocket> plain;
   // With port 0 the system picks a free one, which Fetch asks the socket for.
   Lumarin::System::CreateServerSocket("127.0.0.1", 0, plain);
   Ref<Lumarin::Http::HttpSvc> service;
   Lumarin::Http::CreateHttpSvc(plain, nullptr, service);
   service->SetHandler(Ref<ReadyMade>(new ReadyMade(text)));
   service->Start();
   const double ours = Fetch(socket, address), floor = Fetch(plain, "/");
   std::printf("%s, %.1f MB: %.1f ms, ready-made %.1f: %.1f times\n", what, text.size() / 1e6, ours, floor,
               ours / floor);
}

void MeasureLargePage(ServedCabinet& cabinet) {
   Ref<Tavor::DataArray<Port>> ports(new Tavor::DataArray<Port>());
   Ref<Tavor::Array<std::string>> tags(new Tavor::Array<std::string>());
   Ref<Tavor::DataArray<Tavor::MoRef>> peers(new Tavor::DataArray<Tavor::MoRef>());
   for (int i = 0; i < 10000; i++) {
      ports->Append(new Port(i, "cable " + std::to_string(i)));
      tags->Append("rack 7, row " + std::to_string(i));
      // Each peer is a served object with a name of its own, so a page that shows names has 10000
      // of them to get.
      ServedSwitch* peer = cabinet.Add("peer-" + std::to_string(i));
      peer->values["name"] = Text("switch " + std::to_string(i));
      peers->Append(peer->_GetRef());
   }
   cabinet.Add("large")->values = {{"ports", ports}, {"tags", tags}, {"peers", peers}};
   CompareWithReadyMade("a page of 30,000 items with names", cabinet.browserSocket, "/browse/?moid=large");
   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   // The browser is set up again below with the changed setting. It isn't switched back, so the
   // later measurements in main run without names too.
   settings->SetBool("tavor/mob/displayObjectName", false);
   cabinet.InitBrowser();
   CompareWithReadyMade("the same without names", cabinet.browserSocket, "/browse/?moid=large");
}

void MeasureFeed(ServedCabinet& cabinet) {
   cabinet.generation = 100000;
   CompareWithReadyMade("a feed of 100,000 entries", cabinet.querySocket, "/changes/atom");
   // Taken after the comparison, so that what it left behind doesn't count towards the feed.
   const HeapCount count;
   long long most = 0;
   auto feed = std::async([&] { Fetch(cabinet.querySocket, "/changes/atom", 1); });
   // Looks at the heap about every 200 microseconds while the other thread fetches. A shorter peak
   // can slip through between two looks.
   while (feed.wait_for(std::chrono::microseconds(200)) != std::future_status::ready)
      most = std::max(most, count.GetBytes());
   std::printf("memory meanwhile: %.1f MB\n", most / 1e6);
}

void MeasureGrowth(ServedCabinet& cabinet, bool keepsCookie) {
   RawClient client(cabinet.browserSocket->GetPort());
   std::string cookie;
   const HeapCount count;
   for (int i = 0; i < 100000; i++) {
      // `cookie` is either empty or a whole header line with its own line end, so the request is
      // well formed both ways.
      client.Send("GET /browse HTTP/1.1\r\nHost: bench\r\n" + cookie + "\r\n");
      WireResponse response = client.Receive();
      // Only the first answer's cookie is kept, without the attributes after the semicolon, and
      // goes along with all later requests. Without it each request comes as if from a new
      // visitor.
      if (keepsCookie && i == 0)
         cookie = "Cookie: " + Between(response.headers["set-cookie"], "", ";") + "\r\n";
   }
   std::printf("100,000 pages %s a cookie leave %.2f MB\n", keepsCookie ? "with" : "without",
               count.GetBytes() / 1e6);
}

void MeasureBesideWaitingCalls(ServedCabinet& cabinet) {
   const int CALLS = 50;
   std::atomic<int> waiting{0};
   std::promise<void> end;
   // Each call counts itself and then blocks. The future is shared because one promise has to wake
   // all 50.
   cabinet.home->run = [&, ended = end.get_future().share()](Lumarin::RefVector<Any>&) {
      ++waiting;
      ended.wait();
      return Text("late");
   };
   const double alone = Fetch(cabinet.browserSocket, "/browse", 501);
   std::vector<std::future<WireResponse>> calls;
   for (int i = 0; i < CALLS; i++)
      calls.push_back(std::async([&] { return Visitor(cabinet.browserSocket).Call("echo"); }));
   // The page is timed only once all calls are inside `run`; before that, some might not be
   // waiting yet.
   while (waiting < CALLS)
      std::this_thread::yield();
   const double beside = Fetch(cabinet.browserSocket, "/browse", 501);
   // Must come before call.get() below, which would otherwise wait for calls that never end.
   end.set_value();
   int complete = 0;
   // A result counts as whole if the page goes on after the late value as far as the end of its
   // body.
   for (auto& call : calls)
      complete +=
         Between(call.get().body, "&quot;late&quot;", "</html>").find("</body>") != std::string::npos;
   std::printf("a page beside %d waiting calls: %.2f times its usual time; %d results came whole\n", CALLS,
               beside / alone, complete);
}

}  // namespace

int main() {
   ServedCabinet cabinet;
   MeasureLargePage(cabinet);
   MeasureFeed(cabinet);
   MeasureBesideWaitingCalls(cabinet);
   MeasureGrowth(cabinet, true);
   MeasureGrowth(cabinet, false);
}
