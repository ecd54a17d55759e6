/*
 * Sends HTTP requests to the query service of a ServedCabinet and compares statuses, headers and
 * bodies with fixed text. The fixture is itself the cabinet: a test fills `values` or changes the
 * guard, then asks through `_client`, and the answer comes from the served switches or from the
 * feed. The memory test builds a cabinet of its own, because its setting has to stand before the
 * servers are made. The last test calls the address builder directly, without a server.
 */
#include <gmock/gmock.h>

#include "servedCabinet.h"
#include "support/event.h"
#include "support/users.h"
#include "visitor.h"

namespace Cabinet {
namespace {

using testing::HasSubstr;

// An address goes on with type, id and server guid, such as T:switch-1:G.
const std::string OBJECTS = "/changes/N2R?urn:tavor:";

class QueryServiceTest : public testing::Test, public ServedCabinet {
protected:
   WireResponse GetFeed(const std::string& generation) {
      return _client.Get("/changes/atom", "X-Tavor-If-Modified-Since-Generation: " + generation + "\r\n");
   }

   // The base classes are complete before this member is made, so the socket already has the port
   // that Visitor reads.
   Visitor _client{querySocket};
};

TEST_F(QueryServiceTest, WritesAnObjectAsADocument) {
   ServedSwitch* object = Add("a&b");
   // Three forms in the document: a text becomes an element's content, a reference an xlink, and a
   // Label in an array its text alone.
   object->values = {{"name", Text("R&D")},
                     {"peers", Tavor::NewDataArray(object->_GetRef())},
                     {"labels", Tavor::NewDataArray(new Label("<left>", nullptr))}};
   // The address says T and X, yet the answer says Switch and G: the id is made from the object,
   // not copied from the request.
   WireResponse response = _client.Get(OBJECTS + "T:a&b:X");
   EXPECT_EQ(response.headers["content-type"], "text/xml; charset=utf-8");
   EXPECT_EQ(
      response.body,
      "<?xml version=\"1.0\" encoding=\"utf-8\"?><Switch xmlns=\"urn:cabinet\""
      " qs:id=\"urn:tavor:Switch:a&amp;b:G\" xmlns:qs=\"urn:halden:queryservice\""
      " xmlns:xsi=\"http://www.w3.org/2001/XMLSchema-instance\" xmlns:xlink=\"http://www.w3.org/1999/xlink\""
      " xmlns:xsd=\"http://www.w3.org/2001/XMLSchema\"><name>R&amp;D</name>"
      "<peers xlink:type=\"simple\" xlink:href=\"urn:tavor:Switch:a&amp;b:G\"/>"
      "<labels>&lt;left&gt;</labels></Switch>");
}

TEST_F(QueryServiceTest, AddressAndHeaderChooseObjectAndProperties) {
   home->values = {{"name", Text("n")},
                   {"tags", new Tavor::Array<std::string>{"t"}},
                   {"later", new Tavor::Primitive<int>(1)},
                   {"laterLabel", new Label("hidden", nullptr)}};
   Add("private-1")->values = home->values;
   Add("broken")->values = {{"name", Text("n")}, {"extra", new Chain()}};
   // `header` names properties beside the one after '#'. In the second case tags comes from the
   // address, then name and tags from the header, so tags stands twice, and the closing comma adds
   // nothing. In the third, " tags" with its blank and the path config.alpha select nothing. 300
   // commas pass, 301 are refused. The private switch has home's values but shows none, since the
   // guard refuses such ids. The broken one has written its name before `extra` fails.
   const struct {
      const char* uri;
      std::string header;
      int status;
      const char* content;
   } cases[] = {
      {"T:switch-1:G:", "", 200, "<name>n</name><tags>t</tags>"},
      {"T:switch-1:G#{x}tags", "{urn:cabinet}name,tags,", 200, "<tags>t</tags><name>n</name><tags>t</tags>"},
      {"T:switch-1:G", "name, tags,config.alpha", 200, "<name>n</name>"},
      {"T:switch-1:G", "later,laterLabel", 200, ""},
      {"T:switch-1:G", std::string(300, ','), 200, ""},
      {"T:switch-1:G", std::string(301, ','), 400, ""},
      {"T:private-1:G", "", 200, ""},
      {"T:broken:G", "", 500, "<name>n</name>"},
      {"T:switch-1:G#{urn:cabinet}name", "", 400, ""},
      {"T:switch-1:", "", 400, ""},
      {"", "", 400, ""},
      {"T::G", "", 404, ""},
      {"T:nothing:G", "", 404, ""},
   };
   for (const auto& c : cases) {
      const WireResponse response = _client.Get(OBJECTS + c.uri, "X-Tavor-Prop: " + c.header + "\r\n");
      EXPECT_EQ(response.status, c.status) << c.uri;
      // Between gives nothing when its first mark is missing, so an error matches empty content as
      // well; only the status tells the two apart.
      EXPECT_EQ(Between(response.body, "XMLSchema\">", "</Switch>"), c.content) << c.uri;
   }
}

TEST_F(QueryServiceTest, WritesTheChangesAsAFeed) {
   // The feed is about the switch added last, so this one appears in it and not home.
   Add("<a&b>");
   // After generation 1, with 2 the current one, there is a single entry: generation 2, whose kind
   // is (2 - 1) & 3 = 1, a delete.
   WireResponse response = GetFeed("1");
   const std::string uri = "urn:tavor:Switch:&lt;a&amp;b&gt;:G", time = "2013-03-05T14:07:09Z";
   EXPECT_EQ(response.headers["content-type"], "application/atom+xml; charset=utf-8");
   EXPECT_EQ(response.headers.count("x-tavor-current-generation"), 0u);
   EXPECT_EQ(response.body,
             "<?xml version=\"1.0\" encoding=\"utf-8\"?><feed xmlns=\"http://www.w3.org/2005/Atom\""
             " xmlns:qs=\"urn:halden:queryservice\">   <title>G</title>   <id>G</id>   <updated>" +
                time + "</updated>   <qs:generation>2</qs:generation><entry>   <title>" + uri +
                "</title>   <id>" + uri + "</id>   <updated>" + time +
                "</updated>   <link href=\"/changes/N2R?" + uri +
                "\"/>   <qs:changekind>delete</qs:changekind>   <qs:generation>2</qs:generation>"
                "   <qs:type>{urn:cabinet}Switch</qs:type><qs:property qs:updated=\"" +
                time + "\" qs:generation=\"2\">{urn:cabinet}name</qs:property></entry></feed>");

   // Between takes the first entry. Generation 1 gives (1 - 1) & 3 = 0, create; after -1 comes
   // generation 0, and -1 & 3 = 3, edit.
   EXPECT_EQ(Between(_client.Get("/changes/atom").body, "<qs:changekind>", "<"), "create");
   EXPECT_EQ(Between(GetFeed("-1").body, "<qs:changekind>", "<"), "edit");
   for (const char* known : {"2", "3"}) {
      response = GetFeed(known);
      EXPECT_EQ(response.status, 304);
      EXPECT_EQ(response.headers["x-tavor-current-generation"], "2");
   }
   // Below -5 the cabinet's feed function throws std::out_of_range, which comes out as 400.
   EXPECT_EQ(GetFeed("-6").status, 400) << "the host has forgotten it";
   EXPECT_EQ(GetFeed("soon").status, 500);
   EXPECT_EQ(_client.Get("/changes/atom?x").status, 400);
}

TEST_F(QueryServiceTest, RefusesStrangers) {
   guard->isOpen = false;
   for (const std::string& address :
        {std::string("/changes/atom"), OBJECTS + "T:switch-1:G", std::string("/")}) {
      for (const WireResponse& response : {Visitor(querySocket).Get(address), _client.Get(address)}) {
         EXPECT_EQ(response.status, 401) << address;
         EXPECT_EQ(response.body, "");
      }
      EXPECT_EQ(_client.Send("POST", address, "", "x").status, 405);
   }
   // The refusals must come before any getter or method has run.
   EXPECT_EQ(home->uses, 0);
}

TEST_F(QueryServiceTest, GettersRunAsTheUser) {
   Users users;
   Lumarin::Session* seen = nullptr;
   // Holds a reference to a local, so nothing may read home once the test has ended.
   home->whenRead = [&] { seen = Users::GetCurrent(); };
   EXPECT_EQ(_client.Get(OBJECTS + "T:switch-1:G").status, 200);
   ASSERT_NE(seen, nullptr);
   // Clearing `seen` while handing the session over lets the last line prove that no getter ran
   // for the refused request.
   users.Refuse(std::exchange(seen, nullptr));
   EXPECT_EQ(_client.Get(OBJECTS + "T:switch-1:G").status, 401);
   EXPECT_EQ(seen, nullptr);
}

TEST(WebMemoryTest, TextsCountWhileTheirReadersAreSlow) {
   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   // The limit has to stand before the cabinet makes its servers, and goes right after, so that
   // later cabinets do not get it.
   settings->SetString("lumarin/http/maxUnfinishedMegabytes", "20");
   ServedCabinet cabinet;
   settings->Remove("lumarin/http");
   std::string text;
   while (text.size() < 8000000)
      text += "it's ";  // an entity goes out by itself, so that little is unsent
   cabinet.home->values = {{"name", Text(text)}};
   const Ref<Config> config(new Config());
   config->SetAlpha(text);
   ServedSwitch* nested = cabinet.Add("switch-2");  // its page has the text in the hidden data alone
   nested->values = {{"config", config}};
   // Ten clients ask for each address and do not read yet. An answer has at least 8 MB, so two
   // make 16 of the 20 allowed and a third would make 24.
   for (const auto& [socket, address, object] :
        {std::tuple(cabinet.querySocket.Get(), OBJECTS + "T:switch-1:G", cabinet.home),
         {cabinet.browserSocket.Get(), "/browse/?moid=switch-1", cabinet.home},
         {cabinet.browserSocket.Get(), "/browse/?moid=switch-2", nested}}) {
      // home serves two of the rounds, so its count has to start over.
      object->uses = 0;
      std::vector<std::unique_ptr<RawClient>> clients;
      for (int i = 0; i < 10; i++)
         clients.emplace_back(std::make_unique<RawClient>(socket->GetPort(), 100000))
            ->Send("GET " + address + " HTTP/1.1\r\n\r\n");
      // Receiving starts only after ten uses are counted, so that answers pile up first. C++17
      // does not let a lambda capture a structured binding directly, hence `object = object`.
      EXPECT_TRUE(Eventually([&, object = object] { return object->uses >= 10; }));
      int dropped = 0;
      for (auto& client : clients) {
         // An answer that is cut short and a connection that fails both count as dropped.
         try {
            dropped += !client->Receive().isWhole;
         } catch (const std::runtime_error&) {
            ++dropped;
         }
      }
      EXPECT_GE(dropped, 5) << address << ": two fit at most";
   }
}

TEST(QsUri, PrefersTheServerThatTheReferenceNames) {
   // "G" is the fallback guid: a reference without one gets an address that ends in :G.
   const auto uri = [](const Lumarin::Optional<std::string>& guid) {
      return Tavor::CreateQsURI(Ref<Tavor::MoRef>(new Tavor::MoRef(Tavor::GetMoType<Switch>(), "s", guid)),
                                "G");
   };
   EXPECT_EQ(uri({}), "urn:tavor:Switch:s:G");
   EXPECT_EQ(uri(""), "urn:tavor:Switch:s:");
}

}  // namespace
}  // namespace Cabinet
