#pragma once

// Plays the inputs of a search for costly requests, and tells what each step cost.
//
// An input becomes a few requests (shapes.h) to a host (costlyHost.h). What it sets is read back in each way
// that the host serves, and by watchers.
//
// Include this in one source file of a program.

#include <ctime>
#include <future>
#include <list>
#include <thread>

#include <tavor/propertyCache.h>
#include <tavor/soapDeserialize.h>

#include "costlyHost.h"
#include "memoryMeter.h"
#include "shapes.h"
#include "support/storedText.h"
#include "web/visitor.h"

namespace Test {

struct StepCost {
   std::string step;  // as "set racks/fetch"
   std::size_t sent;  // with the request; where it only asks for what others left, with all so far
   std::size_t received;
   long long memory;  // the most at any moment of the step
   double seconds;    // of all the host's threads together

   // What was taken beyond the answer: that counts for the server's ceiling, and the client here keeps it
   // too.
   double GetMemoryForRequest() const { return std::max(0.0, memory - 6.0 * received); }
   // Of the memory that is allowed: some for any request, and some for each byte.
   double GetMemoryShare() const { return GetMemoryForRequest() / (25e6 + 60.0 * sent); }
   double GetSecondsForRequest() const { return std::max(0.0, seconds - 1.5e-7 * received); }
};

class CostlyRun {
public:
   CostlyRun(CostlyHost& host, const std::uint8_t* input, std::size_t size)
      : _host(host), _shapes(input, size) {
      Tavor::CreatePropertyCache(false, _cache);
   }

   std::vector<StepCost> Play() {
      using Lumarin::Service::Logger;
      const bool isTalkative = _shapes.IsOneIn(4);
      Lumarin::Service::GetDefaultLogger()->SetLevelMask(isTalkative ? ~0u : Logger::Error | Logger::Warning);
      // What was found names these and all other choices by their place.
      static constexpr std::size_t ROOMS[] = {5000, 500000, 20000, 80000};
      _room = _shapes.ChooseFrom(ROOMS);
      _version = _shapes.IsOneIn(6) ? _host.older : _host.newer;
      _hasCrowd = _shapes.IsOneIn(16);

      typedef void (CostlyRun::*Way)();
      static constexpr Way WAYS[] = {
         &CostlyRun::Set,          &CostlyRun::Set,           &CostlyRun::Set,
         &CostlyRun::Collect,      &CostlyRun::Echo,          &CostlyRun::SendHeader,
         &CostlyRun::SendSigned,   &CostlyRun::SendSigned,    &CostlyRun::Collect,
         &CostlyRun::Collect,      &CostlyRun::Browse,        &CostlyRun::PostForm,
         &CostlyRun::Query,        &CostlyRun::SetByDatabase, &CostlyRun::Set,
         &CostlyRun::Collect,      &CostlyRun::PostForm,      &CostlyRun::SignReferences,
         &CostlyRun::AskAndNotRead};
      (this->*_shapes.ChooseFrom(WAYS))();
      _host.Reset();
      return std::move(_costs);
   }

private:
   // The ways in.

   void Set() {
      Tavor::ManagedMethod* setter = ChooseSetter();
      const std::string target = _shapes.IsOneIn(4) ? "lazy" : "device";
      _way = "set " + ServedDevice::GetPropertyOf(setter);
      if (_hasCrowd)
         GatherCrowd();
      Watch();
      Again([&] { Call("call", target, setter->GetWsdlName(), MakeArguments(setter)); });
      ReadBack(target, ServedDevice::GetPropertyOf(setter));
   }

   void SetByDatabase() {
      _way = "database";
      Watch();
      Again([&] {
         _shapes.Begin(_host.newer, _room);
         _shapes.AddAny("value");
         const std::string text = InsertInTag(_shapes.End(), NAMESPACES);
         Lumarin::RefVector<Any> arguments(1);
         try {
            Tavor::DeserializeSoapToObject(text, arguments[0], _host.newer, Tavor::GetType<Any>(), nullptr);
            const std::size_t size = WriteStored(arguments[0], nullptr).size();  // of what a client sends
            CallByDatabase("call", size, Tavor::GetMoType<Cost::Device>()->GetMethod("setExtra"), arguments);
         } catch (const Lumarin::Exception&) {
            // It can't be sent.
         }
         Tavor::UnsetLinks(arguments[0]);
      });
      ReadBack("device", "extra");
   }

   void Echo() {
      Tavor::ManagedMethod* method =
         Tavor::GetMoType<Cost::Device>()->GetMethod(_shapes.IsOneIn(2) ? "echo" : "fail");
      _way = method->GetName();
      Call("call", "device", method->GetWsdlName(), MakeArguments(method));
   }

   void SendHeader() {
      _way = "header";
      const std::string declarations = MakeDeclarations(), header = MakeMarkup();
      Send("call", MakeEnvelope(declarations, header, MakeCall("device", "Echo", "")));
   }

   // An honest request with something put in here and there.
   void SendSigned() {
      _way = "signed";
      std::string text = _host.MakeSignedCall();
      for (int places = 1 + _shapes.Choose(2); places > 0; places--) {
         std::size_t end = text.find('>');
         for (int tags = _shapes.Choose(60); tags > 0 && text.find('>', end + 1) != std::string::npos; tags--)
            end = text.find('>', end + 1);
         const bool isStartTag =
            text[end - 1] != '/' && text[end - 1] != '?' && text[text.rfind('<', end) + 1] != '/';
         if (isStartTag && _shapes.IsOneIn(2)) {
            _shapes.Begin(_version, _room);
            text.insert(end, _shapes.MakeAttributes());
         } else {
            text.insert(end + 1, MakeMarkup());
         }
      }
      text.insert(text.find("Envelope") + 8, MakeDeclarations());
      Send("call", text);
   }

   void SignReferences() {
      _way = "references";
      _shapes.Begin(_version, _room);
      _shapes.AddAny("value");
      const std::string argument = _shapes.End();
      const int references = _shapes.Choose(40);
      std::string prefixes;
      for (std::size_t count = _shapes.ChooseCount(200); count > 0; count--)
         prefixes += "p" + std::to_string(count) + " ";
      Send("call", _host.RepeatReference(_host.MakeSignedCall(argument), references, prefixes));
   }

   void Collect() {
      _way = "collector";
      Fill();
      static constexpr struct {
         const char *method, *filter, *more;
      } REQUESTS[] = {{"createFilter", "spec", "<partialUpdates>true</partialUpdates>"},
                      {"createFilter", "spec", "<partialUpdates>false</partialUpdates>"},
                      {"retrieveContents", "specSet", ""},
                      {"retrievePropertiesEx", "specSet", "<options><maxObjects>1</maxObjects></options>"}};
      const auto& request = _shapes.ChooseFrom(REQUESTS);
      Tavor::ManagedMethod* method =
         Tavor::GetMoType<Tavor::Core::PropertyCollector>()->GetMethod(request.method);
      _way = request.method;
      // Of the arguments that only follow the types, the collector refuses most.
      const bool isFilter = !_shapes.IsOneIn(4);
      const auto makeArguments = [&] {
         return isFilter ? MakeFilter(request.filter) + request.more : MakeArguments(method);
      };
      const std::size_t set = _sent;
      const auto call = [&] {
         Call("call", "collector", method->GetWsdlName(), makeArguments());
         _costs.back().sent = _sent;  // a retrieval looks at all that was set, and counts for the ceiling
      };
      const int calls = _shapes.IsOneIn(2)
                           ? Again(call)
                           : CallOften("calls", "collector", method->GetWsdlName(), makeArguments());
      _sent += (calls - 1) * set;  // each filter watches all that was set, and there may be any number
      for (const char* text : {"a", "b"}) {
         Check("check", "", _version);
         _host.device->Set("tags", new Tavor::Array<std::string>{text});
      }
   }

   void Browse() {
      _way = "browser";
      Fill();
      _shapes.Begin(_version, std::min<std::size_t>(_room, 40000));
      const std::string path = Encode(_shapes.MakePath()), id = Encode(_shapes.MakeText());
      Get("path", _host.browserSocket, "/browse/?moid=device&doPath=" + path, path.size());
      Get("id", _host.browserSocket, "/browse/?moid=" + id, id.size());
      Get("method", _host.browserSocket, "/browse/?moid=device&method=" + id, id.size());
   }

   void PostForm() {
      Tavor::ManagedMethod* method =
         _shapes.IsOneIn(3) ? Tavor::GetMoType<Cost::Device>()->GetMethod("echo") : ChooseSetter();
      _way = "form " + method->GetName();
      const std::string form = "halden-session-nonce=" + _host.GetSession("")->GetSessionNonce() +
                               "&value=" + Encode(MakeArguments(method));
      Step("post", form.size(), [&] {
         return Visitor(_host.browserSocket)
            .Send("POST", "/browse/?moid=device&method=" + method->GetName(), "", form)
            .body.size();
      });
   }

   void Query() {
      _way = "query";
      Fill();
      _shapes.Begin(_version, std::min<std::size_t>(_room, 40000));
      std::string names = Encode(_shapes.MakePath());
      const std::size_t length = _shapes.ChooseCount(40000);
      while (names.size() < length)
         names += "," + names;
      const std::string address = "/changes/N2R?urn:tavor:Device:device:G";
      Get("address", _host.querySocket, address + "#" + names, names.size());
      Get("header", _host.querySocket, address, names.size(), "X-Tavor-Prop: " + names + "\r\n");
   }

   // What the host holds for clients that don't take their answers is little, or has a limit.
   void AskAndNotRead() {
      _way = "unread";
      const std::string property = Fill();
      for (const auto& [socket, address] :
           {std::pair(_host.browserSocket, "/browse/?moid=device&doPath=" + property),
            {_host.browserSocket, "/browse/?moid=device"},
            {_host.querySocket, "/changes/N2R?urn:tavor:Device:device:G"}}) {
         static const int CLIENTS = 30;
         Step(address, 0, [&, socket = socket, address = address] {
            std::list<RawClient> clients;
            for (int i = 0; i < CLIENTS; i++)
               clients.emplace_back(socket->GetPort(), 100000).Send("GET " + address + " HTTP/1.1\r\n\r\n");
            for (RawClient& client : clients)
               client.IsClosed();  // waits until its answer begins
            long long last;
            do {
               last = MemoryMeter::GetPeak();
               std::this_thread::sleep_for(std::chrono::milliseconds(20));
            } while (MemoryMeter::GetPeak() > last);
            return CostlyHost::LONGEST_ANSWER;
         });
         _costs.back().seconds /= CLIENTS;
      }
   }

   // What they are made of.

   // Plays the same choices a few times, with small differences, and lets the watchers look each time.
   template<class Request>
   int Again(const Request& send) {
      const int rounds = _shapes.IsOneIn(12) ? 15 : 1 + _shapes.Choose(3);
      const std::size_t start = _shapes.position;
      for (_shapes.round = 0; _shapes.round < rounds; _shapes.round++) {
         _shapes.position = start;
         send();
         Watch();
      }
      return rounds;
   }

   // Gives the device something to ask for, in the property that it returns.
   std::string Fill() {
      Tavor::ManagedMethod* setter =
         _shapes.IsOneIn(3) ? Tavor::GetMoType<Cost::Device>()->GetMethod("setPeers") : ChooseSetter();
      Call("fill", "device", setter->GetWsdlName(), MakeArguments(setter));
      return ServedDevice::GetPropertyOf(setter);
   }

   Tavor::ManagedMethod* ChooseSetter() {
      Lumarin::RefVector<Tavor::ManagedMethod> methods, setters;
      Tavor::GetMoType<Cost::Device>()->GetMethods(methods, false);
      for (Tavor::ManagedMethod* method : methods)
         if (method->GetName().rfind("set", 0) == 0 && method->IsVisible(_version))
            setters.push_back(method);
      return setters[_shapes.Choose(static_cast<int>(setters.size()))];
   }

   std::string MakeArguments(Tavor::ManagedMethod* method) {
      _shapes.Begin(_version, _room);
      _shapes.AddArguments(method);
      return _shapes.End();
   }
   std::string MakeFilter(const std::string& tag) {
      _shapes.Begin(_version, _room);
      _shapes.AddFilter(tag);
      return _shapes.End();
   }
   std::string MakeMarkup() {
      _shapes.Begin(_version, _room);
      _shapes.AddMarkup();
      return _shapes.End();
   }
   std::string MakeDeclarations() {
      _shapes.Begin(_version, _room);
      return " xmlns:x=\"urn:" + _shapes.MakeText() + "\" xmlns:y=\"urn:y\"";
   }

   static std::string InsertInTag(std::string element, const std::string& attributes) {
      return element.insert(element.find_first_of("/> "), attributes);
   }
   static std::string Encode(const std::string& text) { return Lumarin::Http::URLEncode(text); }

   static std::string MakeCall(const std::string& target, const std::string& method,
                               const std::string& arguments) {
      const char* type = target == "collector" ? "PropertyCollector" : "Device";
      return "<" + method + " xmlns=\"urn:cost\"><_this type=\"" + type + "\">" + target + "</_this>" +
             arguments + "</" + method + ">";
   }
   static std::string MakeEnvelope(const std::string& declarations, const std::string& header,
                                   const std::string& body) {
      return "<e:Envelope xmlns:e=\"http://schemas.xmlsoap.org/soap/envelope/\"" + NAMESPACES + declarations +
             "><e:Header>" + header + "</e:Header><e:Body>" + body + "</e:Body></e:Envelope>";
   }

   // Steps.

   void Call(const std::string& name, const std::string& target, const std::string& method,
             const std::string& arguments) {
      Send(name, MakeEnvelope("", "", MakeCall(target, method, arguments)));
   }
   void Send(const std::string& name, const std::string& envelope) {
      SendSoap(name, envelope, envelope.size(), "", _version);
   }

   // What each of them leaves behind adds up.
   int CallOften(const std::string& name, const std::string& target, const std::string& method,
                 const std::string& arguments) {
      static constexpr int TIMES = 20;
      const std::string envelope = MakeEnvelope("", "", MakeCall(target, method, arguments));
      Step(name, TIMES * envelope.size(), [&] {
         std::size_t received = 0;
         for (int i = 0; i < TIMES; i++)
            received = std::max(received, Post(envelope, "", _version).size());
         return received;
      });
      _costs.back().seconds /= TIMES;
      if (method == "RetrievePropertiesEx")
         _costs.back().memory -= 100000000;  // all that wait for their next page have that ceiling
      return TIMES;
   }

   std::string SendSoap(const std::string& name, const std::string& envelope, std::size_t counted,
                        const std::string& client, Tavor::Version* version) {
      std::string answer;
      Step(name, counted, [&] {
         answer = Post(envelope, client, version);
         return answer.size();
      });
      return answer;
   }

   std::string Post(const std::string& envelope, const std::string& client, Tavor::Version* version) {
      const std::string action = version == _host.older ? "1.0" : "2.0";
      return Visitor(_host.soapSocket)
         .Send("POST", "/soap", "SOAPAction: \"urn:cost/" + action + "\"\r\nX-Client: " + client + "\r\n",
               envelope)
         .body;
   }

   void Get(const std::string& name, Lumarin::System::ServerSocket* socket, const std::string& address,
            std::size_t counted, const std::string& headers = "") {
      Step(name, counted, [&] { return Visitor(socket).Get(address, headers).body.size(); });
   }

   void CallByDatabase(const std::string& name, std::size_t counted, Tavor::ManagedMethod* method,
                       Lumarin::RefVector<Any> arguments) {
      Step(name, counted, [&] {
         Ref<Any> result;
         _host.database->Invoke_Task(_host.device->_GetRef(), method, arguments, nullptr, result);
         return 0;
      });
      // The database and its client are in this process, too.
      _costs.back().memory = _costs.back().memory * 2 / 3;
   }

   // A client with a thousand filters. It looks only once: all that it could see would take too long.
   void GatherCrowd() {
      for (int i = 0; i < 1000; i++)
         CreateFilter("crowd", "true", _host.newer);
      Check("crowd", "crowd", _host.newer);
   }

   // Three clients look at all that has changed.
   void Watch() {
      for (const auto& [client, isPartial, version] :
           {std::tuple("partial", "true", _host.newer), std::tuple("whole", "false", _host.newer),
            std::tuple("older", "true", _host.older)}) {
         if (_versions.count(client) == 0)
            CreateFilter(client, isPartial, version);
         Check(client, client, version);
      }
   }

   void CreateFilter(const std::string& client, const std::string& isPartial, Tavor::Version* version) {
      const std::string filter = MakeEnvelope(
         "", "",
         MakeCall("collector", "CreateFilter",
                  "<spec><propSet><type>Device</type><all>true</all></propSet>"
                  "<objectSet><obj type=\"Device\">device</obj></objectSet>"
                  "<objectSet><obj type=\"Device\">lazy</obj></objectSet></spec><partialUpdates>" +
                     isPartial + "</partialUpdates>"));
      SendSoap("watch", filter, client == "crowd" ? filter.size() : 0, client, version);
   }
   void Check(const std::string& name, const std::string& client, Tavor::Version* version) {
      std::string& last = _versions[client];
      const std::string answer = SendSoap(
         name,
         MakeEnvelope("", "", MakeCall("collector", "CheckForUpdates", "<version>" + last + "</version>")), 0,
         client, version);
      if (const std::string next = Between(answer, ":version>", "<"); !next.empty())
         last = next;
      if (client == "partial")
         Cache(answer);
   }

   // As clients do with what they are told.
   void Cache(const std::string& answer) {
      Step("cached", 0, [&] {
         std::async(std::launch::async, [&] {
            Ref<Lumarin::Reader> reader;
            Lumarin::CreateStringReader(answer, reader);
            Ref<Any> result;
            bool isFault;
            Tavor::DeserializeSoapResponse(
               reader, Tavor::GetMoType<Tavor::Core::PropertyCollector>()->GetMethod("checkForUpdates"),
               _host.newer, "", Lumarin::Service::GetDefaultLogger(), isFault, result);
            auto* updates = Lumarin::NarrowOrNull<Tavor::Core::PropertyCollector::UpdateSet>(result.Get());
            for (int i = 0; updates != nullptr && i < updates->GetFilterSet()->GetLength(); i++) {
               Ref<Tavor::DataArray<Tavor::Core::PropertyCollector::ObjectUpdate>> batch =
                  updates->GetFilterSet()->GetAt(i)->GetObjectSet();
               _cache->ApplyUpdates(batch);
            }
         }).get();
         return 0;
      });
      _costs.back().sent = std::max(_costs.back().sent, answer.size());
   }

   void ReadBack(const std::string& target, const std::string& property) {
      const std::string fetch =
         MakeEnvelope("", "", MakeCall(target, "Fetch", "<prop>" + property + "</prop>"));
      SendSoap("fetched", fetch, 0, "", _host.newer);
      SendSoap("fetched by an older client", fetch, 0, "", _host.older);
      Get("page", _host.browserSocket, "/browse/?moid=" + target + "&doPath=" + property, 0);
      Get("object's page", _host.browserSocket, "/browse/?moid=" + target, 0);
      Get("document", _host.querySocket, "/changes/N2R?urn:tavor:Device:" + target + ":G#" + property, 0);
      Step("stored", 0, [&] {
         const Ref<Any> value = (target == "device" ? _host.device : _host.lazy)->Get(property);
         // Elsewhere, since this thread's time doesn't count.
         auto stored = std::async(std::launch::async, WriteStored, value, _host.newer);
         try {
            return stored.get().size();
         } catch (const Lumarin::InvalidArgumentException&) {
            return CostlyHost::REFUSED_STORE;
         }
      });
      if (target != "device")
         return;
      const std::size_t length = _costs.back().received;
      CallByDatabase("read by the database", 0,
                     Tavor::GetMoType<Cost::Device>()->GetProperty(property)->GetAccessor(), {});
      _costs.back().received = length;  // the answer is the same text
   }

   // `run` gives the length of the answer. What it leaves running counts for the next step.
   template<class Run>
   void Step(const std::string& name, std::size_t counted, const Run& run) {
      _sent += counted;
      MemoryMeter::Restart();
      std::size_t received = 0;
      try {
         received = run();
      } catch (const std::runtime_error&) {
         received = CostlyHost::LONGEST_ANSWER;  // dropped at the server's ceiling
      } catch (const std::exception&) {
         // Refused. It has cost something all the same.
      }
      const double start = std::exchange(_seconds, GetHostSeconds());
      _costs.push_back({_way + "/" + name, counted > 0 ? counted : _sent, received, MemoryMeter::GetPeak(),
                        _seconds - start});
   }

   // That the process has worked, but for this thread.
   static double GetHostSeconds() {
      timespec process, own;
      clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &process);
      clock_gettime(CLOCK_THREAD_CPUTIME_ID, &own);
      return process.tv_sec - own.tv_sec + (process.tv_nsec - own.tv_nsec) / 1e9;
   }

   static inline const std::string NAMESPACES =
      " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\""
      " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"";

   CostlyHost& _host;
   Shapes _shapes;
   std::size_t _room = 0;
   bool _hasCrowd = false;
   Tavor::Version* _version = nullptr;
   std::string _way;
   std::size_t _sent = 0;
   std::map<std::string, std::string> _versions;  // the last that each watcher knows
   Ref<Tavor::PropertyCache> _cache;
   double _seconds = GetHostSeconds();
   std::vector<StepCost> _costs;
};

}  // namespace Test
