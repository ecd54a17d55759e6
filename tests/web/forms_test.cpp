// Calls by the forms of the browser: how fields become arguments, and what the page says of the outcome.

#include <future>
#include <thread>

#include <tavor/simpleText.h>
#include "browserFixture.h"
#include "support/event.h"

namespace Cabinet {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST_F(BrowserTest, FormsHaveALargestSize) {
   const std::string form = "/browse/?moid=switch-1&method=wipe";
   std::string body = _person.GetNonceField() + "&";
   // The body is filled up to 1024 bytes, exactly the 1 KB that is set first. So it must pass, and
   // one byte more must not.
   body.resize(1024, 'x');
   // A negative size is no limit, and the largest 64-bit number would overflow when turned from KB
   // into bytes. Both rounds therefore expect the same edge at 1024 as the first.
   for (const char* size : {"1", "-1", "9223372036854775807"}) {  // the last two leave it as it is
      Configure("maxPostRequestSizeKB", size);
      EXPECT_EQ(_person.Send("POST", form, "", body).status, 200) << size;
      EXPECT_EQ(_person.Send("POST", form, "", body + "x").status, 400) << size;
   }
}

TEST_F(BrowserTest, AFormPostedUnchangedPassesItsSamples) {
   for (const std::string name : {"singles", "arrays"}) {
      // The fields are sent back as the form showed them, once their entities are undone.
      std::map<std::string, std::string> fields = GetSamples(name);
      Lumarin::RefVector<Tavor::DataField> parameters;
      Tavor::GetMoType<Switch>()->GetMethod(name)->GetParameters(parameters);
      // The promise takes the arguments out of the thread that serves the call, and it fails if
      // the method is called twice.
      std::promise<Arguments> passed;
      home->run = [&](Arguments& args) {
         passed.set_value(args);
         return nullptr;
      };
      ASSERT_EQ(GetResult(name, fields), "void</p>");
      const Arguments args = passed.get_future().get();
      for (std::size_t i = 0; i < parameters.size(); i++) {
         Ref<Any> sample;
         if (!parameters[i]->IsOptional())  // those are the one-line fields, which start empty
            Tavor::CreateSampleAny(parameters[i]->GetType(), 0, sample);
         // An optional parameter has no sample, so its empty field has to arrive as null and not
         // as an empty value.
         EXPECT_TRUE(Tavor::AreEqualAnys(args[i], sample)) << name << " " << fields[parameters[i]->GetName()];
      }
   }
   EXPECT_THAT(Show("&method=grow"), HasSubstr("name=\"chain\"></textarea>"));
}

// The depth says how far down a value stands, so a higher start leaves less room below. A Port
// still gets its cable at 3 and leaves it unset at 4. At 10 an array of strings has its item, but
// one of ports is not made, and at 11 there is not even a number.
TEST(SampleValue, EndsAtItsDepths) {
   const auto show = [](Tavor::Type* type, int depth) {
      Ref<Any> sample;
      Tavor::CreateSampleAny(type, depth, sample);
      return sample ? Tavor::FormatObject(sample, Tavor::F_ONE_LINE | Tavor::F_NO_TYPE_NAMES) : "none";
   };
   EXPECT_THAT(show(Tavor::GetType<Port>(), 3), HasSubstr("dynamicType = <unset>, key = 0, cable = \"\""));
   EXPECT_THAT(show(Tavor::GetType<Port>(), 4), HasSubstr("key = 0, cable = <unset>"));
   EXPECT_THAT(show(Tavor::GetType<std::string>()->GetArrayType(), 10), HasSubstr("\"string\""));
   EXPECT_EQ(show(Tavor::GetType<Port>()->GetArrayType(), 10), "none");
   EXPECT_EQ(show(Tavor::GetType<int>(), 11), "none");
}

TEST_F(BrowserTest, FieldsBecomeArguments) {
   // The answer tells apart what came in: the first argument as text, then whether the second and
   // the third were there.
   home->run = [](Arguments& args) {
      return Text(Tavor::FormatObject(args[0], 0) + (args[1] ? " set" : " unset") +
                  (args[2] ? " array" : ""));
   };
   // A field is read as XML text. "R&amp;D" arrives as R&D, FormatObject puts quotes around it,
   // and the page adds its own, hence the doubled ones. The bare ampersand of the second case is
   // not XML, and an empty field leaves the required name without a value.
   const std::pair<const char*, std::string> cases[] = {
      {"R&amp;D", Row("val", "string", "&quot;&quot;R&amp;D&quot; unset array&quot;")},
      {"R&D", Row("invalidProperty", "string", "&quot;name&quot;")},
      {"", "InvalidArgument</p>"},
   };
   for (const auto& [text, shown] : cases)
      EXPECT_THAT(GetResult("rename", {{"name", text}}), HasSubstr(shown)) << text;
   EXPECT_THAT(GetResult("rename", {{"name", "a"}, {"slots", "<s>x</s>"}}), StartsWith("SystemError"));
   // Just the first of these calls got to the object. The other three ended while their fields
   // were turned into arguments.
   EXPECT_EQ(home->uses, 1);
}

TEST_F(BrowserTest, ArraysInAnArrayOfAnythingStayApart) {
   // The argument at 15 is the one from the field "p", set below.
   home->run = [](Arguments& args) { return args[15]; };
   const std::string item = "<p xsi:type=\"ArrayOfString\"><string>";
   // The other fields keep their samples, so that nothing but "p" differs from a form that is
   // known to pass.
   std::map<std::string, std::string> fields = GetSamples("arrays");
   // The two items are arrays themselves, and their strings must not be joined or lost when the
   // outer array is built.
   fields["p"] = item + "one</string></p>" + item + "two</string></p>";
   const std::string page = GetResult("arrays", fields);
   EXPECT_THAT(page, AllOf(HasSubstr("one"), HasSubstr("two")));
}

TEST_F(BrowserTest, WhatCannotBeReadIsRefused) {
   const std::string port = "<key>1</key><cable>blue</cable>";
   // Each case has one mistake, such as text beside elements, mixed names of items, an unknown or
   // a repeated element, or a wrong order. The page has to name the field that holds it.
   const std::pair<const char*, std::string> cases[] = {
      {"slots", "plain"},
      {"slots", "<s>1</s>2"},
      {"slots", "<s>1</s><t>2</t>"},
      {"name", "R<b>D</b>"},
      {"name", "R<!-- and -->D"},
      {"port", "<port>" + port + "<cabel>red</cabel></port>"},
      {"config", "<config><alpha>a</alpha><beta>b</beta></config>"},  // as pages list them, not as described
      {"port", "<port>" + port + "</port><port>" + port + "</port>"},
      {"port", "<port><key>1</key>blue</port>"},
      {"port", "<port><key>1<cable>blue</cable></key></port>"},
      {"port", "<port><key>1</key><later>2</later></port>"},
      {"problems", "<problems><fault/></problems>"},
      {"problems", "<problems><fault><where type='Switch'>s</where></fault><fault/></problems>"},
   };
   for (const auto& [name, text] : cases) {
      // The name is required, so it gets a good value first. The cases about the name itself
      // replace it.
      std::map<std::string, std::string> fields = {{"name", "a"}};
      fields[name] = text;
      EXPECT_THAT(GetResult("repair", fields),
                  HasSubstr(Row("invalidProperty", "string", std::string("&quot;") + name + "&quot;")))
         << text;
   }
   EXPECT_EQ(home->uses, 0);
   // The same port passes with blanks and a comment around its elements. So the refusals above are
   // due to the mistakes, and a comment is wrong just within the text of a value.
   EXPECT_EQ(GetResult("repair", {{"name", "a"}, {"port", " <port> <!-- a --> " + port + " </port> "}}),
             "void</p>");
}

// No host gets to see such arguments, so none would open their circles.
TEST_F(BrowserTest, ArgumentsOfRefusedFormsAreFreed) {
   struct Refuser : Tavor::ActivationValidator, Lumarin::ObjectImpl {
      bool Validate(Tavor::Activation* activation) override {
         // Calls without arguments are let through, as the code below needs the config at place 1.
         if (activation->_arguments.empty())
            return true;
         // The label is kept beyond the call, so that the test can watch its count of references.
         label.Exchange(Lumarin::NarrowToType<Config>(activation->_arguments[1])->GetLabels()->GetAt(0));
         activation->_response->SetError(new Tavor::Fault::SecurityError());
         return false;
      }
      Lumarin::AtomicRef<Label> label;
   };
   const Ref<Refuser> refuser(new Refuser());
   server->AddActivationValidator(refuser);
   // The label has the key "a" and names "a" as its next one, so it holds itself once the link is
   // resolved.
   const std::string circle = "<config><labels><key>a</key><next>a</next></labels></config>";
   EXPECT_THAT(GetResult("repair", {{"name", "a"}, {"config", circle}}), StartsWith("SecurityError</p>"));
   // The arguments may be freed after the page has arrived, so this waits up to 20 seconds, 2000
   // times 10 ms. A count of 1 is the Refuser's own reference; the label's link to itself would
   // make it 2.
   for (int i = 0; i < 2000 && refuser->label.Get()->GetRefCount() > 1; i++)
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
   EXPECT_EQ(refuser->label.Get()->GetRefCount(), 1);
   // What leaks here, only the address sanitizer sees.
   EXPECT_THAT(GetResult("repair", {{"name", "a"}, {"config", circle}, {"port", "<"}}), HasSubstr("port"));
}

// A second click on "Invoke Method" calls with the same values, or with none for what is withheld.
TEST_F(BrowserTest, TheFormComesBackAsItWasPosted) {
   const auto getText = [](const std::string& page, const std::string& name) {
      return Unescape(Between(page, "rows=\"5\" name=\"" + name + "\">", "<"));
   };
   const std::string account = "<account><user>ann</user><password>hush</password></account>";
   const std::string harmless = "<config><alpha>a</alpha></config>",
                     typo = "<config><alhpa>a</alhpa></config>";
   const std::string locked =
      "<port xsi:type='LockedPort'><key>1</key><combination><text>hush</text></combination></port>";
   // What is withheld comes back as an empty field. That is the port with a combination, even
   // where a stray "<" makes it unreadable, and the whole config as soon as an account with a
   // password is in it. A mere typo comes back for the user to correct.
   const struct {
      std::map<std::string, std::string> posted;
      std::string config, port;
   } cases[] = {
      {{{"name", "a"}, {"config", harmless}, {"port", locked}}, harmless, ""},
      {{{"name", "<"}, {"config", harmless}, {"port", locked}}, harmless, ""},
      {{{"name", "a"}, {"config", typo}, {"port", locked + "<"}}, typo, ""},
      {{{"name", "a"}, {"config", "<config>" + account + "</config>"}, {"port", "<port/>"}}, "", "<port/>"},
   };
   for (const auto& c : cases) {
      const std::string page = _person.Call("repair", c.posted).body;
      EXPECT_EQ(getText(page, "config"), c.config);
      EXPECT_EQ(getText(page, "port"), c.port);
      // The name has a field of one line, so it is cut from an attribute and not from a text area.
      // It returns as posted, even where it was the value at fault.
      EXPECT_EQ(Unescape(Between(page, "name=\"name\" value=\"", "\"")), c.posted.at("name"));
   }
}

// The names of objects are read for the person who asked, though the answering thread works for nobody.
TEST_F(BrowserTest, OutcomesMayComeLaterAndNameObjects) {
   home->values["name"] = Text("one");
   // The object is in the fault here and not in a result, and its name has to be on the page all
   // the same.
   home->run = [&](Arguments&) -> Ref<Any> { throw Jammed::Exception(new Jammed(home->_GetRef())); };
   // The read for the name must still carry the ID of the operation in its log context, although
   // the method has ended by then.
   home->whenRead = [] { EXPECT_NE(Lumarin::Service::GetLogContext(Tavor::Activation::OP_ID), ""); };
   EXPECT_THAT(GetResult("echo"), HasSubstr(">switch-1</a> (one)"));
   home->whenRead = nullptr;

   std::promise<Ref<Tavor::ActivationResponse>> call;
   home->run = [&](Arguments&) {
      Tavor::GetCurrentActivation()->_completedLater = true;
      call.set_value(Tavor::GetCurrentActivation()->_response);
      return nullptr;
   };
   std::future<std::string> result = std::async([this] { return GetResult("echo"); });
   // The test's thread completes the call, which is the thread that has no user and no activation
   // of its own.
   call.get_future().get()->SetDone(home->_GetRef());
   EXPECT_THAT(result.get(),
               testing::AllOf(StartsWith("ManagedObjectReference:Switch</p>"), HasSubstr("(one)")));
   // Completing the call must not leave its activation behind on this thread.
   EXPECT_EQ(Tavor::GetCurrentActivation(), nullptr);
}

TEST_F(BrowserTest, ACallWhoseMethodDropsTheAnswerEnds) {
   home->run = [](Arguments&) {
      // The call is to be completed later, but nobody keeps the response. Once it is released no
      // answer can come, so the browser has to end the call with an error instead of letting the
      // visitor wait.
      Tavor::GetCurrentActivation()->_completedLater = true;
      return nullptr;
   };
   EXPECT_THAT(GetResult("echo"), StartsWith("SystemError</p>"));
}

TEST(BrowserMemoryTest, WhatIsReadFromFormsCounts) {
   Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   // The limit has to be set before the cabinet is built, and it is removed right after, so that
   // it holds for this server alone.
   settings->SetString("lumarin/http/maxUnfinishedMegabytes", "8");
   const ServedCabinet cabinet;
   settings->Remove("lumarin/http");
   // Calls may still come in when the test is over.
   struct Waiting {
      std::mutex lock;
      bool isOver = false;
      std::vector<Ref<Tavor::ActivationResponse>> responses;
   };
   // The method shares ownership, as a late call may use this when the test's own variables are
   // gone.
   const auto waiting = std::make_shared<Waiting>();
   cabinet.home->run = [waiting](Arguments&) {
      const std::lock_guard<std::mutex> lock(waiting->lock);
      // Once the test is over, a call completes at once, since nobody would be left to complete
      // it.
      Tavor::GetCurrentActivation()->_completedLater = !waiting->isOver;
      waiting->responses.push_back(Tavor::GetCurrentActivation()->_response);
      return nullptr;
   };
   // An element has 27 characters, so 10000 of them are about 270 KB of text. Four such forms stay
   // far below 8 MB, and the limit can be reached just by counting the objects made from them.
   std::string config = "<config>";
   for (int i = 0; i < 10000; i++)
      config += "<extras xsi:type='Config'/>";
   config += "</config>";
   std::atomic<int> dropped{0};
   std::vector<std::future<void>> calls;
   // The calls must overlap, as the arguments are held while a method waits for its answer.
   for (int i = 0; i < 4; i++)
      calls.push_back(std::async(std::launch::async, [&] {
         try {
            Visitor(cabinet.browserSocket).Call("repair", {{"name", "x"}, {"config", config}});
         } catch (const std::runtime_error&) {
            ++dropped;
         }
      }));
   EXPECT_TRUE(Eventually([&] { return dropped >= 2; }, std::chrono::seconds(8))) << "two fit";
   // The lock covers both the flag and the list. A call is either in the list and completed here,
   // or it comes later and sees isOver. Otherwise the futures, which wait for their threads when
   // destroyed, could block the end of the test.
   const std::lock_guard<std::mutex> lock(waiting->lock);
   waiting->isOver = true;
   for (Tavor::ActivationResponse* response : waiting->responses)
      response->SetDone(nullptr);
}

TEST_F(BrowserTest, AResultThatCannotBeShownIsAnsweredOnce) {
   const Ref<Chain> circle(new Chain());
   // Unlike a link between labels, which ends at a key, this circle has no end that could be
   // shown. The failure has to give one whole answer with an empty body, not a page that was begun
   // and then an error.
   circle->SetNext(circle);
   home->run = [&](Arguments&) { return circle; };
   const WireResponse response = _person.Call("echo");
   EXPECT_EQ(response.status, 500);
   EXPECT_EQ(response.body, "");
   circle->SetNext(new Chain());
}

}  // namespace
}  // namespace Cabinet
