/*
 * Checks how the objects that a filter selects are cut into pages, how many reads a page costs,
 * and what is left out of it. The tests build small networks with Add, compile a spec and either
 * take pages one by one or compare the sorted text from Retrieve. GetContents fills one page per
 * call and returns true along with the last, which is what the loops run on. Hooks on the network
 * and the server count reads and make look-ups fail.
 */
#include "graphFixture.h"

namespace Test {
namespace {

class ContentsRetrieverTest : public GraphTest {
protected:
   // The sizes of all pages.
   std::vector<int> Leaf(FilterSpec* spec, int maxObjects) {
      const Ref<ContentsRetriever> retriever = new ContentsRetriever(_server, Compile(spec), maxObjects);
      std::vector<int> sizes;
      Ref<Page> page;
      // The size is noted in the loop's last part, so the final page is counted as well, and an
      // empty answer gives {0} rather than nothing.
      for (bool isLast = false; !isLast; sizes.push_back(page->GetLength()))
         isLast = retriever->GetContents(page);
      // Asking beyond the end is allowed and gives an empty last page again.
      EXPECT_TRUE(retriever->GetContents(page));
      EXPECT_TRUE(page->IsEmpty());
      return sizes;
   }
};

TEST_F(ContentsRetrieverTest, EveryPageButTheLastIsFull) {
   Add("rack", {"d1", "d2", "d3", "d4"});
   // Each device points back to the rack. The cycle must neither run on forever nor count the rack
   // twice.
   for (const char* id : {"d1", "d2", "d3", "d4"})
      Add(id, {"rack"});
   // There are five objects. Zero and negative sizes mean no limit, 2 gives 2, 2 and 1, and 5
   // gives a single full page with no empty one after it.
   const std::pair<int, std::vector<int>> cases[] = {{-7, {5}},      {0, {5}}, {1, {1, 1, 1, 1, 1}},
                                                     {2, {2, 2, 1}}, {5, {5}}, {6, {5}}};
   for (const auto& [maxObjects, sizes] : cases)
      EXPECT_EQ(Leaf(Below("rack"), maxObjects), sizes) << maxObjects;
   EXPECT_EQ(Leaf(Below("nowhere"), 2), std::vector<int>{0});
}

TEST_F(ContentsRetrieverTest, APageReadsOneObjectMoreThanItHolds) {
   const int count = 200;
   int reads = 0;
   _network.onRead = [&](NetworkObject*) { reads++; };
   for (int width : {1, 3, count}) {  // a chain, a tree, a star
      for (int i = 0; i < count; i++) {
         std::vector<std::string> members;
         // Numbers the objects level by level. With width 3, object 0 has members 1 to 3 and
         // object 1 has 4 to 6; with width 200, object 0 has all the others.
         for (int k = width * i + 1; k <= width * (i + 1) && k < count; k++)
            members.push_back(std::to_string(k));
         Add(std::to_string(i), members);
      }
      reads = 0;
      Ref<Page> page;
      Ref<ContentsRetriever>(new ContentsRetriever(_server, Compile(Below("0")), 10))->GetContents(page);
      // Ten objects fill the page, and the eleventh shows that it isn't the last. The count is
      // reset for the filter below, which must stop just as early.
      EXPECT_EQ(std::exchange(reads, 0), 11) << width;
      PlainFilter(_server, Compile(Below("0"))).Compute(0, 1, 10);
      EXPECT_EQ(reads, 11) << width;
   }
}

TEST_F(ContentsRetrieverTest, LeavesOutWhatIsNotThereOrFails) {
   Add("behind");
   Add("failing", {"behind"});
   Add("d1");
   // "gone" was never added, and the look-up of "failing" throws. "behind" can be reached only
   // through "failing", so it is absent too.
   Add("rack", {"gone", "failing", "d1"});
   _server->afterLookup = [](const std::string& id) {
      if (id == "failing")
         throw Lumarin::InvalidStateException();
   };
   EXPECT_EQ(Retrieve(Below("rack")), "d1; rack");
}

TEST_F(ContentsRetrieverTest, EdgesAreShownOnlyWhereTheyAreReported) {
   const Ref<Any> refusal = new Tavor::Fault::SecurityError;
   Add("d1")->Set("members", refusal);
   Add("d2")->Set("name", refusal);
   Add("rack", {"d1", "d2"});
   // The refused members of d1 are followed silently here, because only name is reported. In the
   // next line members is reported, and there the refusal shows.
   EXPECT_EQ(Retrieve(Below("rack", {"name"})), "d1 name=D1; d2 !name; rack name=RACK");
   EXPECT_EQ(Retrieve(Below("rack", {"members"})), "d1 !members; d2 members; rack members");
}

TEST_F(ContentsRetrieverTest, WhoIsSkippedIsReadForItsEdgesAloneAndNotKept) {
   int reads = 0;
   _network.onRead = [&](NetworkObject*) { reads++; };
   Lumarin::RefVector<ObjectSpec> roots;
   const std::string text(100000, 'x');
   for (const char* id : {"a1", "a2", "a3", "a4", "d1", "d2"}) {
      Add(id)->Set("name", Text(text));
      roots.push_back(From(_network.To(id), {Follow("", DEVICE, "uplink")}, id[0] == 'a'));
   }
   const Ref<ContentsRetriever> retriever =
      new ContentsRetriever(_server, Compile(Spec({Report(DEVICE, {"name"})}, roots)), 1);
   Ref<Page> page;
   EXPECT_FALSE(retriever->GetContents(page));
   // The four skipped objects cost one read each, for uplink. d1 and d2 cost two, as name is read
   // too, which makes 8. d2 is read already, to learn that the page of d1 isn't the last.
   EXPECT_EQ(reads, 4 * 1 + 2 * 2);
   // Between two pages it holds one content, and weighs it.
   EXPECT_GT(retriever->GetWeight(), text.size());
   EXPECT_LT(retriever->GetWeight(), 2 * text.size());
}

TEST_F(ContentsRetrieverTest, PassesOverNullItemsAndTypesThatNobodyAskedFor) {
   Add("d1");
   _network.Add<Network::Task>("t1");
   // The list holds a task, which the filter doesn't follow, d1 twice, and a null. Only d1 may
   // come out of it, and once.
   Ref<Tavor::DataArray<MoRef>> members = _network.ToList({"t1", "d1", "d1"});
   members->Append(nullptr);
   Add("rack")->Assign("members", members);

   EXPECT_EQ(Retrieve(Below("rack")), "d1; rack");
}

}  // namespace
}  // namespace Test
