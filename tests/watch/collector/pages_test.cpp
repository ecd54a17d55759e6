// Reading properties once: in one piece, and page by page.

#include <tavor/version.h>

#include "fixture.h"

using namespace Test;
using testing::EndsWith;

namespace {

// Reads properties through a CollectorClient, as a whole with Retrieve and in pages with
// FirstPage, NextPage and CancelPages, and compares the text that Told makes of the replies.
// FirstPage ends its reply with a token while something is left; the token leads NextPage to the
// rest or lets CancelPages drop it. Tokens count from 0 in each session, so the expected ones
// depend on the order of the calls in a test.
typedef CollectorTest PagesTest;

TEST_F(PagesTest, EachTokenFetchesOnePage) {
   const Ref<FilterSpec> spec = Names({"d1", "d2", "d3"});
   EXPECT_EQ(Told(_client->FirstPage(spec, 3)), "d1 name=a, d2 name=b, d3 name=c");
   // The reply before this one held everything and took no number, so the first token is 0.
   EXPECT_EQ(Told(_client->FirstPage(spec, 1)), "d1 name=a; token 0");
   EXPECT_EQ(Told(_client->FirstPage(spec, 2)), "d1 name=a, d2 name=b; token 1");
   // The page size of 1 carries over from the call that gave token 0, so d3 stays behind under a
   // new token.
   EXPECT_EQ(Told(_client->NextPage("0")), "d2 name=b; token 2");
   EXPECT_EQ(Told(_client->NextPage("1")), "d3 name=c");
   EXPECT_EQ(Told(_client->CancelPages("2")), "nothing");
   for (const char* token : {"0", "1", "2", "3", ""}) {
      EXPECT_EQ(Told(_client->NextPage(token)), "InvalidArgument token");
      EXPECT_EQ(Told(_client->CancelPages(token)), "InvalidArgument token");
   }
   EXPECT_EQ(Told(_client->FirstPage(Names({}), {})), "nothing");
   EXPECT_EQ(Told(_client->Retrieve(Names({}))), "");
}

TEST_F(PagesTest, TheLimitBoundsPagesAndNothingElse) {
   const Ref<FilterSpec> spec = Names({"d1", "d2", "d3"});
   Tavor::SetPropertyCollectorConfig({900, 2});
   EXPECT_THAT(Told(_client->FirstPage(spec, {})), EndsWith("d2 name=b; token 0"));
   // A size of 500 is cut to 2, while Retrieve below still returns the three objects.
   EXPECT_THAT(Told(_client->FirstPage(spec, 500)), EndsWith("d2 name=b; token 1"));
   EXPECT_THAT(Told(_client->Retrieve(spec)), EndsWith("d3 name=c"));
   Tavor::SetPropertyCollectorConfig({900, -1});
   EXPECT_THAT(Told(_client->FirstPage(spec, {})), EndsWith("d3 name=c"));
}

TEST_F(PagesTest, ThePageSizeIsCheckedFirstAndThenTheRootsOfTheLastSpec) {
   const Ref<Any> specs = ToDataArray<FilterSpec>({Names({"lost1"}), Names({"d1", "lost2", "lost3"})});
   const auto retrieve = [&](int size) {
      return Told(_client->Call(_client->collector, "retrievePropertiesEx",
                                {specs, new Collector::RetrieveOptions(size)}));
   };
   EXPECT_EQ(retrieve(0), "InvalidArgument options.maxObjects");
   // lost1 stands in the first spec and is not reported: the roots of the last spec count, and
   // lost2 is its first missing one.
   EXPECT_EQ(retrieve(1), "ManagedObjectNotFound lost2");
   EXPECT_NE(_client->Retrieve(nullptr)->GetFault(), nullptr);
}

TEST_F(PagesTest, OldClientsThatSkipEverythingGetEverything) {
   const CapturedLog log(Tavor::Activation::OP_ID);
   const auto skipping = [&](bool alsoTheTraversal) {
      const char* const TYPE = "qadel.query.PropertyCollector";  // one that they know
      return Spec({Report(TYPE, {}), Report("qadel.query.PropertyCollector.Filter", {})},
                  {From(_client->collector, {Follow("", TYPE, "filter", {}, alsoTheTraversal)}, SKIP)});
   };
   const std::string filter = Watch({"d1"})->GetId();
   _client->version = Tavor::FindVersionByQadelName("network.version.version1");
   EXPECT_EQ(Told(_client->Retrieve(skipping(true))), "");
   _client->version = Tavor::FindVersionByQadelName("qadel.query.version.version1");
   EXPECT_EQ(Told(_client->Retrieve(skipping(false))), filter);
   EXPECT_EQ(Told(_client->FirstPage(skipping(true), {})), "nothing");
   EXPECT_THAT(log.GetLines(), testing::IsEmpty());
   // Skip rules are dropped when three things meet: the old query version, a plain Retrieve, and a
   // skipped root whose traversal is skipped too. The calls above each lack one of them and log
   // nothing.
   EXPECT_EQ(Told(_client->Retrieve(skipping(true))), "propertyCollector, " + filter);
   EXPECT_THAT(
      log.GetLines(),
      testing::ElementsAre(
         "8 PropertyCollector: (opID) Ignoring skip rules for broken legacy RetrieveContents call."));
}

// Each of these specs weighs as much as a graph of 300,000 nodes.
TEST_F(PagesTest, BeyondTheCeilingTheLongestUnusedGoesWhoeverItBelongsTo) {
   const Ref<FilterSpec> heavy = Names({"d1", "d2", "d3"});
   heavy->SetDynamicType(std::string(30000000, 'x'));
   CollectorClient other(_server);
   EXPECT_THAT(Told(_client->FirstPage(heavy, 1)), EndsWith("token 0"));
   EXPECT_THAT(Told(_client->FirstPage(heavy, 1)), EndsWith("token 1"));
   EXPECT_THAT(Told(_client->NextPage("0")), EndsWith("token 2"));
   EXPECT_THAT(Told(other.FirstPage(heavy, 1)), EndsWith("token 0"));
   EXPECT_THAT(Told(other.FirstPage(heavy, 1)), EndsWith("token 1"));
   // Tokens 1 and 2 here and 0 of the other session fit together. The other's token 1 makes a
   // fourth retrieval, and token 1 here, idle since it was given out, has to go.
   EXPECT_EQ(Told(_client->NextPage("1")), "InvalidArgument token");
   EXPECT_EQ(Told(_client->NextPage("2")), "d3 name=c");
   EXPECT_EQ(Told(other.NextPage("0")), "d2 name=b; token 2");
}

TEST_F(PagesTest, TheEndOfTheSessionDropsItsRetrievalsAndKeepsNoLateOne) {
   const Ref<FilterSpec> spec = Names({"d1", "d2"});
   EXPECT_THAT(Told(_client->FirstPage(spec, 1)), EndsWith("token 0"));
   // The session closes in the middle of the next call, which still answers with a token, but
   // nothing is kept under it.
   OnNextRead([this] { _client->session->CloseSession(); });
   EXPECT_THAT(Told(_client->FirstPage(spec, 1)), EndsWith("token 1"));
   EXPECT_EQ(Told(_client->NextPage("0")), "InvalidArgument token");
   EXPECT_EQ(Told(_client->NextPage("1")), "InvalidArgument token");
}

}  // namespace
