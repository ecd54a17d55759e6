// The texts of the browser's pages. Calls are in forms_test.cpp; realBrowser_test.cpp clicks through all.

#include <future>
#include <thread>

#include "browserFixture.h"
#include "cost/memoryMeter.h"
#include "support/event.h"
#include "support/users.h"

namespace Cabinet {
namespace {

using Tavor::NewDataArray;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

// The names in the rows of a page, with a blank behind each.
std::string GetRowNames(std::string page) {
   const std::string mark = "<tr><td class=\"c2\">";
   std::string names;
   // Erasing one character past the start of the mark breaks that mark, so the next search finds
   // the following row and the loop ends.
   for (; page.find(mark) != std::string::npos; page.erase(0, page.find(mark) + 1))
      names += Between(page, mark, "<") + " ";
   return names;
}

TEST_F(BrowserTest, ShowsAnObjectWithItsPropertiesAndMethods) {
   // The blank in the ID shows the escaping of links: the address below has "switch%202", while
   // the text of the link keeps "switch 2".
   ServedSwitch* peer = Add("switch 2");
   peer->values["name"] = Text("R&D");
   home->values["name"] = Text("a  <b>");
   home->values["ports"] = NewDataArray(new Port(4, {}));
   home->values["peers"] = NewDataArray(peer->_GetRef());
   // An array without items is not the same as no value: "tags" gets an empty cell below, while
   // "label", which is not set here, reads "Unset".
   home->values["tags"] = new Tavor::Array<std::string>();
   home->values["speeds"] = new Tavor::Array<Speed>{Speed::Fast};
   home->values["extra"] = new Tavor::Primitive<int>(7);
   WireResponse response = _person.Get(SWITCH);
   EXPECT_EQ(response.headers["content-type"], "text/html; charset=utf-8");
   EXPECT_EQ(response.headers["cache-control"], "no-store");
   EXPECT_THAT(response.body,
               StartsWith("<!DOCTYPE html PUBLIC \"-//W3C//DTD HTML 4.01 Transitional//EN\"\n"));
   // Without qadel the rows are sorted by name, and properties without a value are listed too.
   EXPECT_EQ(GetRowNames(response.body),
             "adminPassword config extra label labels name peers pin ports speeds tags ");
   const std::string table = "<table class=\"clean\"><tr><td class=\"clean\">";
   // The cells hold escaped text within the quotes of a string. Of the two blanks in "a  <b>" the
   // first becomes "&nbsp;", as HTML would otherwise show them as one. The hidden XML at the end
   // keeps both blanks as they are.
   const std::string pieces[] = {
      "onclick=\"location='/browse';\"",
      "onclick=\"location='/browse/logout';\"",
      "Managed Object Type: <strong>ManagedObjectReference:Switch</strong>",
      Row("config", "Config", "<a href=\"/browse/?moid=switch-1&amp;doPath=config\">config</a>"),
      Row("extra", "int", "7"),
      Row("label", "Label", "Unset"),
      Row("name", "string", "&quot;a &nbsp;&lt;b&gt;&quot;"),
      Row("peers", "ManagedObjectReference:Switch[]",
          table + "<a href=\"/browse/?moid=switch%202\">switch 2</a> (R&amp;D)</td></tr></table>"),
      Row("ports", "Port[]",
          table + "<a href=\"/browse/?moid=switch-1&amp;doPath=ports%5B4%5D\">ports[4]</a></td>"
                  "<td class=\"clean\">Port</td></tr></table>"),
      Row("speeds", "Speed[]", table + "&quot;fast&quot;</td></tr></table>"),
      Row("tags", "string[]", ""),
      "<tr><td class=\"c1\" nowrap=\"nowrap\">anyType</td><td nowrap=\"nowrap\"><a href=\"javascript:"
      "openMethodInvocationWindow('/browse','switch-1','echo', false)\">EchoValue</a></td></tr>",
      "<textarea style=\"visibility:hidden;\">\n<xml id=\"objData\">\n<object>\n<adminPassword ",
      ">a  &lt;b&gt;</name>"};
   for (const std::string& piece : pieces)
      EXPECT_THAT(response.body, HasSubstr(piece));
   // The method is left out of the list here, though its form opens by address, as
   // AnswersEachAddress shows.
   EXPECT_THAT(response.body, Not(HasSubstr("wipe")));

   // The peer's name "R&D" stood in brackets behind its link above. With the setting off, the cell
   // ends right after the link.
   Configure("displayObjectName", "false");
   EXPECT_THAT(Show(), HasSubstr(">switch 2</a></td>"));
}

TEST_F(BrowserTest, InternalNamesShowWhatTheVersionHides) {
   // The presence of qadel counts and not its value: 0 turns the internal names on here, and a
   // bare "&qadel" does so below. Links on the page pass it on as qadel=1.
   const std::string page = Show("&qadel=0");
   EXPECT_EQ(GetRowNames(page),
             "name config ports tags peers speeds label labels extra pin adminPassword later laterLabel ");
   for (const char* piece :
        {"location='/browse/?qadel=1';", "location='/browse/logout';", "<strong>cabinet.Switch<",
         "doPath=config&amp;qadel=1\"", "'wipe', true)\">wipe<"})
      EXPECT_THAT(page, HasSubstr(piece));
   EXPECT_THAT(page, Not(HasSubstr("objData")));

   // The sorting is by character code, which puts the capital of "Zeta" before "account". With
   // qadel the same properties come in the order of their description, beta before alpha.
   EXPECT_EQ(
      GetRowNames(Show("&doPath=config")),
      "Zeta account alpha beta dynamicProperty dynamicType extras fans favourite labels notes ports uplink ");
   EXPECT_THAT(GetRowNames(Show("&doPath=config&qadel")),
               HasSubstr("beta alpha Zeta ports labels cabinet.Label:@link favourite notes"));
}

TEST_F(BrowserTest, AnswersEachAddress) {
   home->values["name"] = Text("one");
   // An empty text in "shows" is found in any body, so those rows check the status alone.
   const struct {
      std::string address;
      int status;
      const char* shows;
   } cases[] = {
      {"/browse", 200, "Managed Object ID: <strong>switch-1<"},  // the root that is gone is left out
      {"/favicon.ico?doPath=config&method=wipe", 200, "Managed Object ID: <strong>switch-1<"},
      {"/browse/logout?x", 200, "Managed Object ID"},
      {"/elsewhere?moid=switch-1&doPath=config", 200, "Property Path: <strong>config<"},
      {"/browse/?moid=switch-1&doPath=config&method=wipe", 200, "<h1>void Wipe</h1>"},
      {"/browse/?moid=switch-1&method=unknown", 200, "</script>  </body></html>"},
      {"/browse/?moid=switch-1&doPath=config.account", 200, "Data Object Type: <strong></strong>"},
      {"/browse/?moid=switch-1&doPath=config.account.user", 500, ""},
      {"/browse/?moid=switch-1&doPath=name", 500, "Property Path"},
      {"/browse/?moid=switch-1&doPath=unknown", 500, ""},
      {"/browse/?moid=switch-1&doPath=config.ports[9]", 500, ""},
      {"/browse/?moid=switch-1&doPath=.[", 500, ""},
      {"/browse/?moid=unknown", 404, ""},
      {"/browse/?moid=nothing", 404, ""},
      {"/browse/logout", 302, ""},
      {"/browse/logout/finish", 200, "<title>Please close your browser's windows</title>"},
   };
   for (const auto& c : cases) {
      // An unset property at the end of a path still gives a page, as "config.account" does, but a
      // step beyond it, to "config.account.user", is an error 500. An unknown object is a 404,
      // whereas an unknown method gives a page without a form.
      const WireResponse response = _person.Get(c.address);
      EXPECT_EQ(response.status, c.status) << c.address;
      EXPECT_THAT(response.body, HasSubstr(c.shows)) << c.address;
   }
   // The exact size catches a change to the fixed page that the search for its title would miss.
   EXPECT_EQ(_person.Get("/browse/logout/finish").body.size(), 369u);
   EXPECT_THROW(browser->Init({}, {}, {}, {}), Lumarin::NotInitializedException);
}

TEST_F(BrowserTest, EveryItemCanBeReached) {
   // The key has a quote and a backslash, which would end or garble the quoted key in a path if
   // they were not escaped.
   _config->SetLabels(NewDataArray(new Label("a\"b\\c", nullptr)));
   // The key is above 4294967295, so it would be cut if it went through 32 bits.
   _config->SetFans(NewDataArray(new Fan(5000000000)));
   // The array has two places and just the first is filled, so its page has to show [1] as "Unset"
   // instead of failing on null.
   _config->SetNotes(new Tavor::DataArray<Note>(2));
   _config->GetNotes()->SetAt(0, new Note("first"));
   _config->SetExtras(NewDataArray<Any>(new Note("loose"), Text("plain").Get()));
   const std::string page = Show("&doPath=config");
   EXPECT_THAT(page, HasSubstr(Row("key", "long", "5000000000")));
   EXPECT_THAT(page, HasSubstr(Row("text", "string", "&quot;loose&quot;")));
   EXPECT_THAT(page, HasSubstr(">&quot;plain&quot;</td><td class=\"clean\">string<"));
   EXPECT_THAT(page, HasSubstr("doPath=config.notes\">notes</a>"));

   // The path is taken from the link on the page, so the test follows the very escaping that the
   // browser wrote and checks that it can read it back.
   const std::string label = "config.labels" + Between(page, "doPath=config.labels", "\"");
   EXPECT_THAT(Show("&doPath=" + label), HasSubstr("Data Object Type: <strong>Label<"));
   const std::string notes = Show("&doPath=config.notes");
   EXPECT_THAT(notes, HasSubstr(">[0]</td><td class=\"c1\">Note</td><td>         <table summary="));
   EXPECT_THAT(notes, HasSubstr(Row("[1]", "Note", "Unset")));

   // As objects of run-time types have their arrays.
   home->values["ports"] = NewDataArray<Tavor::DataObject>(new Port(7, std::string("blue")));
   // The number in brackets is the key of a port and not its place: the array has one item, at
   // place 0, and 7 finds it.
   EXPECT_THAT(Show("&doPath=ports[7]"), HasSubstr(Row("cable", "string", "&quot;blue&quot;")));
}

TEST_F(BrowserTest, LinksShowTheirKeysAndCirclesEnd) {
   const Ref<Label> left(new Label("left", nullptr)), right(new Label("right", left));
   // The two labels now refer to each other, so a page that followed each link in full would not
   // end.
   left->SetNext(right);
   home->values["label"] = left;
   home->values["labels"] = NewDataArray(right.Get());
   _config->SetFavourite(left);
   EXPECT_THAT(Show(), HasSubstr(Row("label", "Label", "&quot;left&quot;")));
   EXPECT_THAT(Show(), HasSubstr("<td class=\"clean\">&quot;right&quot;</td>"));
   EXPECT_THAT(Show("&doPath=config"), HasSubstr(Row("favourite", "Label", "&quot;left&quot;")));

   home->run = [&](Arguments&) { return left; };
   const std::string result = GetResult("echo");
   // The result is "left", which shows its next label "right" in full. There the link back to
   // "left" is just its key, which ends the circle.
   EXPECT_THAT(result, HasSubstr(Row("key", "string", "&quot;right&quot;") +
                                 Row("next", "Label", "&quot;left&quot;")));
   // Counted references do not free a circle, so it is opened by hand.
   left->SetNext(nullptr);

   Ref<Label> chain;
   // The last label made, 19999, is the head of the chain, and label 19950 is 49 links below it.
   // So the page has to go down that far, and return despite the length of the rest.
   for (int i = 0; i < 20000; i++)
      chain = new Label(std::to_string(i), chain);
   home->run = [&](Arguments&) { return chain; };
   EXPECT_THAT(GetResult("echo"), HasSubstr("&quot;19950&quot;"));
}

TEST_F(BrowserTest, AnIncompleteValueIsLeftOutOfTheHiddenData) {
   // A Chain without its next one is the incomplete value. It must not take the properties beside
   // it out of the hidden data, so the name is looked for as well.
   home->values["extra"] = new Chain();
   home->values["name"] = Text("one");
   const std::string hidden = Between(Show(), "<object>", "</object>");
   EXPECT_THAT(hidden, HasSubstr(">one</name>"));
   EXPECT_THAT(hidden, Not(HasSubstr("<extra")));
}

TEST_F(BrowserTest, ReadsAsThePersonWhoLooks) {
   ServedSwitch* hidden = Add("private-1");
   hidden->values["name"] = Text("hush");
   _config->SetUplink(hidden->_GetRef());
   hidden->values["config"] = _config;
   // The cell ends right behind the link: the name of the hidden object is not added in brackets,
   // as it is for a peer that may be read.
   EXPECT_THAT(Show("&doPath=config"), HasSubstr(">private-1</a></td>"));
   // The page itself is given, with the property as "Unset". A path into an unreadable property
   // has nothing to show and ends as an error 500.
   EXPECT_THAT(_person.Get("/browse/?moid=private-1").body, HasSubstr(Row("name", "string", "Unset")));
   EXPECT_EQ(_person.Get("/browse/?moid=private-1&doPath=config").status, 500);
}

TEST_F(BrowserTest, GettersRunAsTheUser) {
   Users users;
   std::atomic<int> byUser{0}, byProcess{0};
   // Each read is counted by whether its thread has a current user, so a read outside the user's
   // session shows up as byProcess.
   home->whenRead = [&] { (Users::GetCurrent() ? byUser : byProcess)++; };
   home->run = [&](Arguments&) { return home->_GetRef(); };
   Show();
   Show("&doPath=config");
   _person.Get("/browse");
   GetResult("echo");
   const int reads = byUser;
   // The sum is 9 for the page of the object, 1 for its config, 9 for "/browse" with the same
   // object, and 1 for the name behind the result of "echo".
   EXPECT_EQ(reads, 20) << "two pages of objects, a value and a name";
   EXPECT_EQ(byProcess, 0);

   home->run = [&](Arguments&) {
      // The user is refused in the midst of the call, after it was let in. The name of the
      // returned object is looked up after that, so it is the outcome that turns into the error.
      users.Refuse(Users::GetCurrent());
      return home->_GetRef();
   };
   EXPECT_THAT(GetResult("echo"), StartsWith("SecurityError</p>"));
   for (const char* query : {"", "&doPath=config"})
      EXPECT_THAT(Show(query), HasSubstr("SecurityError</p>"));
   // The count is the one from before the refusal, so the pages with the error were made without a
   // read of the object.
   EXPECT_EQ(byUser + byProcess, reads);
}

// The thread that answers may hold the host's locks, or work for another user.
TEST_F(BrowserTest, ALateAnswerReadsNothingOnItsThread) {
   Users users;
   std::promise<Ref<Tavor::ActivationResponse>> call;
   std::promise<bool> isReadElsewhere;
   home->run = [&](Arguments&) {
      Tavor::GetCurrentActivation()->_completedLater = true;
      // The response goes to the test's thread, which completes the call after the method has
      // returned.
      call.set_value(Tavor::GetCurrentActivation()->_response);
      return nullptr;
   };
   // The ID is taken here, on the test's thread, which is the one that calls SetDone below. A
   // second read would fail too, as a promise takes one value.
   home->whenRead = [&, own = std::this_thread::get_id()] {
      isReadElsewhere.set_value(std::this_thread::get_id() != own);
   };
   std::future<std::string> result = std::async([this] { return GetResult("echo"); });
   // The value has to be an object: its name is what the browser must read for the page, and so
   // what may happen on the wrong thread.
   call.get_future().get()->SetDone(home->_GetRef());
   EXPECT_TRUE(isReadElsewhere.get_future().get());
   EXPECT_THAT(result.get(), StartsWith("ManagedObjectReference:Switch</p>"));
}

TEST_F(BrowserTest, AnAddressReadsItsPropertyOnce) {
   const Ref<Chain> circle(new Chain());
   // As the object is its own next one, a path with a thousand steps stays valid. The steps have
   // to be taken within the value that was read once, since a read for each step would raise the
   // count of uses.
   circle->SetNext(circle);
   home->values["extra"] = circle;
   std::string path = "&doPath=extra";
   for (int i = 0; i < 1000; i++)
      path += ".next";
   EXPECT_THAT(Show(path), HasSubstr("Data Object Type: <strong>Chain<"));
   EXPECT_EQ(home->uses, 1);
   // The object would otherwise hold itself and not be freed.
   circle->SetNext(new Chain());
}

TEST_F(BrowserTest, RefusesStrangers) {
   const std::string form = "/browse/?moid=switch-1&method=wipe";
   // The nonce is fetched while the guard is open, so the refusals below are due to the password
   // and not to a missing nonce.
   const std::string nonce = _person.GetNonceField();
   const std::string wrongPassword = "Authorization: Basic YTp3cm9uZw==\r\n";
   guard->isOpen = false;
   for (const std::string& address :
        {std::string("/browse"), std::string(SWITCH), SWITCH + std::string("&doPath=config"), form}) {
      // A new visitor has no session, while _person has one from the nonce. Both must be refused
      // once the guard is closed.
      Visitor stranger(browserSocket);
      for (WireResponse response :
           {stranger.Get(address), _person.Get(address), _person.Get(address, wrongPassword),
            _person.Send("POST", form, wrongPassword, nonce)}) {
         EXPECT_EQ(response.status, 401) << address;
         EXPECT_THAT(response.headers["www-authenticate"], HasSubstr("Halden Meridan API Browser"));
      }
   }
   EXPECT_EQ(Visitor(browserSocket).Get("/browse/logout").headers["location"], "/browse/logout/finish");

   guard->isOpen = true;
   const std::string others = Visitor(browserSocket).GetNonceField();
   // The bodies are a nonce from another visitor's session, the right one with a character too
   // many, an empty one, and no field at all.
   for (const std::string& body :
        {others, nonce + "0", std::string("halden-session-nonce="), std::string()}) {
      const WireResponse response = _person.Send("POST", form + "&qadel", "", body);
      EXPECT_EQ(response.status, 403);
      EXPECT_EQ(response.reason, "Forbidden: Possible Cross-Site Request Forgery");
      // The link leads back to the form of the same method and keeps the internal names, written
      // as qadel=1 though the address had a bare "&qadel".
      EXPECT_THAT(response.body,
                  HasSubstr("<a href=\"/browse/?moid=switch-1&amp;method=wipe&amp;qadel=1\">here<"));
   }
   // The "x" makes the method "wipex". With a right nonce an unknown method is a 404, whereas a
   // GET for one gives a page.
   EXPECT_EQ(_person.Send("POST", form + "x", "", nonce).status, 404);
   EXPECT_EQ(home->uses, 0);

   guard->isOpen = false;
   // The nonce from the start is still good after the refusals, and this is the first call that
   // gets to the object.
   EXPECT_EQ(_person.Send("POST", form, "Authorization: Basic YTpyaWdodA==\r\n", nonce).status, 200);
   EXPECT_EQ(home->uses, 1);
}

TEST_F(BrowserTest, SecretsAreInNoPage) {
   // Two marks stand for what is secret, "hush" in texts and 4711 in numbers, so one search at the
   // end covers the pages from all these ways.
   const Ref<Account> account(new Account("ann", "hush", new Tavor::Array<int>{4711, 4711}));
   const Ref<Port> locked(new LockedPort(1, {}, new Note("hush"), new Note("ask ann")));
   _config->SetAccount(account);
   _config->SetPorts(NewDataArray(locked.Get()));
   _config->SetExtras(NewDataArray<Any>(new Tavor::KeyAnyValue("rootPassword", Text("hush"))));
   home->values["pin"] = new Note("hush");
   home->values["adminPassword"] = Text("hush");
   std::vector<std::string> pages;
   for (const char* path : {"", "pin", "config", "config.account", "config.account.pins", "config.ports",
                            "config.ports[1]", "config.ports[1].combination"})
      for (const char* mode : {"", "&qadel=1"})
         pages.push_back(Show(std::string("&doPath=") + path + mode));
   // This makes sure that the account is in the hidden data at all, with its password replaced.
   // Without it the search at the end could pass on a page that lacks the account.
   EXPECT_THAT(pages[0], HasSubstr("<user>ann</user><password>(not shown)</password>"));
   EXPECT_THAT(Show("&doPath=config.ports[1].hint"), HasSubstr("ask ann"));

   // Here the secret is in the result as well as in the posted fields. The harmless "reason" must
   // come back in its field, which shows that the form was filled again.
   home->run = [](Arguments&) { return Text("hush"); };
   const std::string text = "<user>ann</user><password>hush</password>";
   pages.push_back(
      _person.Call("unlock", {{"pin", "4711"}, {"account", "<a>" + text + "</a>"}, {"reason", "why"}}).body);
   EXPECT_THAT(pages.back(), HasSubstr("value=\"why\""));
   // These two values cannot be read, a text for a number and XML that breaks off. The page that
   // refuses them must not quote them.
   pages.push_back(_person.Call("unlock", {{"pin", "hush"}}).body);
   pages.push_back(_person.Call("unlock", {{"account", "<pins>4711<"}}).body);
   // The argument is handed back, so the combination could show up both in the result and in the
   // field.
   home->run = [](Arguments& args) { return args[0]; };
   pages.push_back(_person
                      .Call("echo", {{"value",
                                      "<v xsi:type='LockedPort'><key>1</key>"
                                      "<combination><text>hush</text></combination></v>"}})
                      .body);
   EXPECT_THAT(pages.back(), HasSubstr("Result: LockedPort"));
   const std::string nonce = Between(_person.GetNonceField(), "=", "&");  // which may hold any digits
   for (const std::string& page : pages) {
      EXPECT_THAT(page, Not(HasSubstr("hush")));
      EXPECT_THAT(boost::algorithm::replace_all_copy(page, nonce, ""), Not(HasSubstr("4711")));
   }
}

TEST_F(BrowserTest, SlowReadersHoldNoCopiesOfALongText) {
   std::string text;
   while (text.size() < 1000000)
      text += "\"\"\"\"\" \"\"\"  \"\n";
   _config->SetAlpha(text);
   const std::string row =
      Row("alpha", "string", Lumarin::Http::HTMLEscapePreserveWhitespace('"' + text + '"'));
   for (const std::string page : {"&doPath=config", ""}) {  // the second has it in the hidden data alone
      // The meter starts again for each page, so the peak of the first does not count for the
      // second.
      MemoryMeter::Restart();
      std::vector<std::unique_ptr<RawClient>> clients;
      for (int i = 0; i < 5; i++)
         clients.emplace_back(std::make_unique<RawClient>(browserSocket->GetPort(), 100000))
            ->Send(std::string("GET ") + SWITCH + page + " HTTP/1.1\r\n\r\n");
      // No client reads its body until the peak is taken, so the answers are all under way at the
      // same time.
      for (auto& client : clients)
         EXPECT_TRUE(Eventually([&] { return client->HasAnswer(); }));
      // With five clients the limit is 40 MB. The escaped text has more than 4 MB, so 8 MB for
      // each client leave no room for two copies of it.
      EXPECT_LE(MemoryMeter::GetPeak(), 8e6 * clients.size()) << page;
      for (auto& client : clients) {
         const std::string body = client->Receive().body;
         // Just the end is compared, so a failure does not print megabytes. The minimum keeps the
         // start in range if the body is shorter than that.
         EXPECT_THAT(body.substr(body.size() - std::min(body.size(), sizeof TAIL)), EndsWith(TAIL)) << page;
         EXPECT_EQ(body.find(row) != std::string::npos, !page.empty());
      }
   }
}

}  // namespace
}  // namespace Cabinet
