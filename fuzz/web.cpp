// Requests to the browser and the query service, without sockets. Each ends exactly once, and no page holds
// markup that came with the input.
//
// An input is a line "G ADDRESS" or "P ADDRESS", a line that every header gets as its value, and the body.
// Forms have the right nonce.

#include <cstdint>
#include <future>

#include <lumarin/panic.h>

#include "support/unsetLinks.h"
#include "web/servedCabinet.h"

namespace {

using Lumarin::Ref;
using Lumarin::Http::ResponseCode;

// Markup that stands in no page by right. The seeds hold it, and so does a switch.
const char* const MARKS[] = {"x!<!x", "x!\"!x", "x!'!x"};

class OneSession : public Lumarin::SessionMixin, public Lumarin::ObjectImpl {};

class GivenRequest : public virtual Lumarin::Http::Request, public Lumarin::ObjectImpl {
public:
   GivenRequest(const std::string& uri, const std::string& header, const std::string& body)
      : _uri(uri), _header(header) {
      Lumarin::CreateStringReader(body, _body);
   }

   int Read(char* buffer, int length) override { return _body->Read(buffer, length); }
   void Close() override {}
   const std::string& GetUri() override { return _uri; }
   bool GetHeader(const std::string&, std::string& out) override {
      return !_header.empty() && (out = _header, true);
   }
   bool GetCredentials(std::string&, std::string&) override { return false; }
   int GetVersion() override { return 0x110; }

private:
   const std::string _uri, _header;
   Ref<Lumarin::Reader> _body;
};

// Tells its text when the last reference goes. One that nobody has completed is the service's to answer.
class KeptResponse : public virtual Lumarin::Http::Response, public Lumarin::ObjectImpl {
public:
   ~KeptResponse() override { text.set_value(_text); }

   void Write(const char* data, int length) override {
      LUMARIN_ASSERT(!_isComplete, "nothing follows the end of an answer", "fuzz/web");
      _text.append(data, length);
   }
   void SendStatus(const ResponseCode::Info&, const std::string& body) override {
      Write(body.data(), static_cast<int>(body.size()));
      _isComplete = true;
   }
   void SendStatus(const ResponseCode::Info& code) override { SendStatus(code, ""); }
   void Finish() override { SendStatus(ResponseCode::Ok); }
   void Redirect(const std::string&) override { Finish(); }
   void RequestAuthentication(const std::string&) override { Finish(); }
   void Close() override {}
   void SetHeader(const std::string&, const std::string&) override {}
   void SetContentType(const std::string&, const std::string&) override {}
   bool AddHeldBytes(long long) override { return true; }
   void SetContentLength(long long) override {}
   void SetChunked() override {}
   void SetStatus(const ResponseCode::Info&) override {}

   std::promise<std::string> text;

private:
   std::string _text;
   bool _isComplete = false;
};

Lumarin::RefVector<Tavor::Any> posted;  // what the last form's method got

Cabinet::ServedCabinet* StartCabinet(Lumarin::Session* session) {
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(~0u);
   Lumarin::Service::SetLogSink([](auto&&...) {});
   Lumarin::Http::SetSessionResolver([session](auto, auto&, auto, Ref<Lumarin::Session>& out) {
      out = session;
      return 0;
   });
   auto* cabinet = new Cabinet::ServedCabinet();
   const Cabinet::ServedSwitch* filled = cabinet->AddFilledWith("x!<!x!\"!x!'!x");
   cabinet->home->values = filled->values;
   cabinet->home->run = [run = filled->run](Lumarin::RefVector<Tavor::Any>& args) {
      posted = args;
      return run(args);
   };
   return cabinet;
}

std::string TakeLine(std::string& text) {
   const std::string line = text.substr(0, text.find('\n'));
   text.erase(0, line.size() + 1);
   return line;
}

// The hidden data and the query service are XML, where a quote between tags is no markup.
void CheckMarkup(const std::string& page, bool isHtml) {
   const std::string visible = isHtml ? page.substr(0, page.find("<xml id=\"objData\">")) : "";
   LUMARIN_ASSERT(page.find(MARKS[0]) == std::string::npos, "brackets are escaped", "fuzz/web");
   for (const char* mark : MARKS)
      LUMARIN_ASSERT(visible.find(mark) == std::string::npos, "quotes are escaped", "fuzz/web");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
   static const Ref<Lumarin::Session> session(new OneSession());
   static Cabinet::ServedCabinet* const cabinet = StartCabinet(session);

   std::string body(data, data + size);
   const std::string line = TakeLine(body), header = TakeLine(body);
   if (line.size() < 2)
      return 0;
   const bool isForBrowser = line.compare(2, 8, "/changes") != 0;
   Lumarin::Object* adapter =
      isForBrowser ? static_cast<Lumarin::Object*>(cabinet->browser) : cabinet->queryService;
   auto* handler = dynamic_cast<Lumarin::Http::RequestHandler*>(adapter);

   const Ref<GivenRequest> request(new GivenRequest(
      line.substr(2), header, "halden-session-nonce=" + session->GetSessionNonce() + "&" + body));
   Ref<KeptResponse> response(new KeptResponse());
   std::future<std::string> text = response->text.get_future();
   try {
      if (line[0] == 'P')
         handler->HandlePost(request, response);
      else
         handler->HandleGet(request, response);
   } catch (const Lumarin::Exception&) {
      // The service answers 500.
   }
   response = nullptr;
   CheckMarkup(text.get(), isForBrowser);
   for (Tavor::Any* argument : std::exchange(posted, {}))
      Tavor::UnsetLinks(argument);
   LUMARIN_ASSERT(Tavor::GetCurrentActivation() == nullptr, "the thread works for nobody afterwards",
                  "fuzz/web");
   return 0;
}
