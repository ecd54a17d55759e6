/*
 * Starts chromedriver, opens a session with a headless browser and turns the steps of a test into
 * JSON requests over HTTP. Announcer runs the program and reads the port from what it prints. Send
 * carries the requests and waits for each answer, so steps happen in the order in which they are
 * written. Find turns an XPath into an element's path, to which the next request adds its action.
 */
#pragma once

// A real browser without a window, which talks to nobody but this machine. What fails throws.

#include <unistd.h>

#include <filesystem>
#include <sstream>
#include <thread>

#include <lumarin/http_client.h>
#include <lumarin/system.h>
#define BOOST_BIND_GLOBAL_PLACEHOLDERS  // or the next header says that it is old
#include <boost/property_tree/json_parser.hpp>

// A program that runs while this lives, and tells something when it has started.
class Announcer {
public:
   explicit Announcer(const Lumarin::System::SysCommandSpec& spec) {
      Lumarin::System::GetSystemFactory()->CreateSysCommand(spec, _program);
      if (!_program->Start())
         throw std::runtime_error(spec.command + ": " + _program->GetErrorText());
      // Standard output goes to `_outputs[0]`, the errors to `_outputs[1]`.
      for (int stream : {1, 2}) {
         Lumarin::Ref<Lumarin::Reader> output;
         _program->GetOutput(stream, output);
         Lumarin::System::CreateReadStreamSink(output, -1, _outputs[stream - 1]);
      }
   }

   // The rest of the line in which the words come.
   std::string WaitFor(const std::string& words) {
      for (int tries = 0; tries < 1200; tries++) {
         // Asked before the text is fetched, so that what a program says just before it ends is
         // still looked at once.
         const bool hasEnded = _outputs[0]->WaitDone(50000);
         std::string text;
         _outputs[0]->GetData(text);
         const std::size_t start = text.find(words), end = text.find('\n', start);
         // The end of the line must be there too, or half a port number could be returned. In
         // "Browser: x\n" start is 0 and end 10, so the 8 characters of the words are skipped and
         // " x" comes back with its blank.
         if (start != std::string::npos && end != std::string::npos)
            return text.substr(start + words.size(), end - start - words.size());
         if (hasEnded)
            break;
      }
      std::string errors;
      _outputs[1]->GetData(errors);
      throw std::runtime_error("the program never said \"" + words + "\": " + errors);
   }

private:
   Lumarin::Ref<Lumarin::System::SysCommand> _program;
   Lumarin::Ref<Lumarin::System::ReadStreamSink> _outputs[2];
};

class WebDriver {
public:
   typedef boost::property_tree::ptree Json;

   // Port 0 lets the driver choose a port, which it then prints. `_folder` is declared before
   // `_driver`, so its path exists by now.
   WebDriver() : _driver({"/usr/bin/env", {"chromedriver", "--port=0"}, {"TMPDIR=" + _folder.path}, {}}) {
      Lumarin::Ref<Lumarin::Http::ConnectionSpec> server;
      // stoi stops at the first character that is no digit, so punctuation after the number does
      // not matter.
      Lumarin::Http::CreateTcpConnectionSpec("127.0.0.1", std::stoi(_driver.WaitFor("successfully on port ")),
                                             server);
      Lumarin::Http::CreateHttpUserAgent(server, nullptr, nullptr, _agent);
      // As root it does not start with its protection on.
      const std::string asRoot = geteuid() == 0 ? R"(, "--no-sandbox")" : "";
      const Json session =
         Send("/session", R"({"capabilities": {"alwaysMatch": {"timeouts": {"implicit": 60000},
         "goog:chromeOptions": {"args": ["--headless", "--disable-gpu", "--disable-background-networking",
         "--disable-component-update", "--disable-sync", "--disable-quic", "--no-first-run", "--no-proxy-server",
         "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1")" +
                             asRoot + "]}}}}");
      _session = "/session/" + session.get<std::string>("sessionId");
   }

   void Open(const std::string& address) { Send(_session + "/url", Object({{"url", address}})); }
   void Back() { Send(_session + "/back", "{}"); }

   // These wait until there is such an element.
   void Click(const std::string& xpath) { Send(Find(xpath) + "/click", "{}"); }
   std::string GetText(const std::string& xpath) { return Send(Find(xpath) + "/text", "").data(); }
   void Type(const std::string& xpath, const std::string& text) {
      // Looked up once, so that clearing and typing go to the same element.
      const std::string element = Find(xpath);
      Send(element + "/clear", "{}");
      Send(element + "/value", Object({{"text", text}}));
   }

   Json Run(const std::string& script) {
      // WebDriver demands an array of arguments, and a property tree cannot write an empty one, so
      // it is put in as text right after the opening brace.
      return Send(_session + "/execute/sync", Object({{"script", script}}).insert(1, "\"args\": [],"));
   }

   // 0 is the first window, 1 the one that it has opened.
   void SwitchTo(std::size_t window) {
      // Handles get their numbers in the order in which they are first seen and keep them, so ask
      // for 0 before a second window opens. If the window does not come, at() throws after about
      // 1200 times 50 ms, a minute.
      for (int tries = 0; tries < 1200 && _windows.size() <= window; tries++) {
         std::this_thread::sleep_for(std::chrono::milliseconds(tries == 0 ? 0 : 50));
         for (const auto& [index, handle] : Send(_session + "/window/handles", ""))
            if (std::count(_windows.begin(), _windows.end(), handle.data()) == 0)
               _windows.push_back(handle.data());
      }
      Send(_session + "/window", Object({{"handle", _windows.at(window)}}));
   }

private:
   // The driver leaves folders behind.
   struct Folder {
      // mkdtemp writes the chosen name over the X's in `path` itself, which is already set, since
      // member initializers run before this body.
      Folder() { mkdtemp(path.data()); }
      ~Folder() {
         // With an error code remove_all does not throw for a file that it cannot remove, which
         // inside a destructor would end the program.
         std::error_code ignored;
         std::filesystem::remove_all(path, ignored);
      }
      std::string path = std::filesystem::temp_directory_path() / "browser.XXXXXX";
   };

   static std::string Object(const std::vector<std::pair<std::string, std::string>>& members) {
      Json object;
      // put takes a dot in a name as a path into the tree, so names must have none. Texts may hold
      // quotes and line breaks, which write_json escapes.
      for (const auto& [name, text] : members)
         object.put(name, text);
      std::ostringstream json;
      boost::property_tree::write_json(json, object);
      return json.str();
   }

   std::string Find(const std::string& xpath) {
      const Json found = Send(_session + "/element", Object({{"using", "xpath"}, {"value", xpath}}));
      // The answer is an object with one member, the element's id under a fixed key, so the first
      // member is taken without naming the key.
      return _session + "/element/" + found.front().second.data();
   }

   // Without a body it only asks.
   Json Send(const std::string& path, const std::string& body) {
      using namespace Lumarin::Http;
      Lumarin::Ref<ClientRequest> request;
      CreateHttpRequest(body.empty() ? METHOD_GET : METHOD_POST, path, request);
      request->Write(body.data(), static_cast<int>(body.size()));
      Lumarin::Ref<PendingRequestItem> pending;
      _agent->SendRequest(
         request, [](auto&&...) {}, pending);
      Lumarin::Ref<ClientResponse> response;
      _agent->WaitForResponse(pending, 100000000, response);
      std::stringstream text;
      char piece[4096];
      // Only a negative count ends the loop; after a count of zero it reads on.
      for (int count; (count = response->Read(piece, sizeof piece)) >= 0;)
         text.write(piece, count);
      if (response->GetResponseCode().code != 200)
         throw std::runtime_error(path + " " + body + ": " + text.str().substr(0, 400));
      Json answer;
      boost::property_tree::read_json(text, answer);
      // WebDriver wraps its results in "value"; get_child throws when that is missing.
      return answer.get_child("value");
   }

   // Members go in reverse order, so the folder is removed only after `_driver` is gone.
   Folder _folder;
   Announcer _driver;  // its end is the browser's too
   Lumarin::Ref<Lumarin::Http::UserAgent> _agent;
   std::string _session;
   std::vector<std::string> _windows;
};
