#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <lumarin/exception.h>

#include <links.h>
#include <tavor/debugSerialize.h>
#include <tavor/link.h>
#include <tavor/managedType.h>
#include "support/storedText.h"

namespace Test {
namespace {

using namespace Tavor;
using Lumarin::Ref;
using testing::ElementsAre;
using testing::IsEmpty;

Net::Node* NewNode(const std::string& key) {
   Net::Node* node = new Net::Node();
   node->SetKey(key);
   return node;
}

// Notes what is reported, and goes on.
class Reports : public ReportingLinkErrorHandler {
public:
   mutable std::vector<std::string> texts;

private:
   void Report(Problem, const std::string& message, DataObject* scope, DataObject*) const override {
      EXPECT_NE(scope, nullptr);
      texts.push_back(message);
   }
};

std::vector<std::string> Verify(DataObject* root) {
   Reports reports;
   VerifyLinks(root, reports);
   return reports.texts;
}

TEST(Links, EveryLinkMustLeadToAnObjectOfItsType) {
   Ref<Net::Node> root = NewNode("root");
   root->SetNext(new Net::Hub("hub", {}, nullptr, nullptr, nullptr, {}, nullptr, 3));
   root->SetNodes(NewDataArray(NewNode("a"), NewNode("b")));
   root->SetPeer(std::string("hub"));
   root->SetPeers(new Array<std::string>({"a", "b"}));
   EXPECT_THAT(Verify(root), IsEmpty());

   // The root and objects in ordinary fields are no targets.
   root->SetInner(NewNode("inner"));
   root->SetPeer(std::string("root"));
   root->SetPeers(new Array<std::string>({"inner", "", "a"}));
   EXPECT_THAT(Verify(root),
               ElementsAre("Empty link in field peers[1] (wsdl name peers, data type net.Node[])",
                           "Unable to resolve link 'root'", "Unable to resolve link 'inner'",
                           "Unable to resolve link ''"));

   Ref<Net::Mixed> mixed = new Net::Mixed();
   mixed->SetStrangers(NewDataArray(new Net::Stranger("x")));
   mixed->SetNode(std::string("x"));
   EXPECT_THAT(Verify(mixed),
               ElementsAre("Type mis-match when resolving link. Expected net.Node found net.Stranger"));
}

TEST(Links, LinkableObjectsNeedKeysOfTheirOwn) {
   Ref<Net::Mixed> mixed = new Net::Mixed();
   mixed->SetLabels(
      NewDataArray(new Net::Label(), new Net::Label(std::string()), new Net::Label(std::string("x"))));
   mixed->SetStrangers(NewDataArray(new Net::Stranger("y"), new Net::Stranger("y")));
   EXPECT_THAT(
      Verify(mixed),
      ElementsAre(
         "Duplicate key 'y' in linkable net.Stranger referenced by field strangers (wsdl name strangers)",
         "Unset key in linkable net.Label referenced by field labels (wsdl name labels)",
         "Empty key in linkable net.Label referenced by field labels (wsdl name labels)"));
}

TEST(Links, OneObjectInTwoPlacesIsNoDuplicate) {
   Ref<Net::Node> root = NewNode("root");
   root->SetNext(NewNode("a"));
   root->SetNodes(NewDataArray(root->GetNext()));
   EXPECT_THAT(Verify(root), IsEmpty());
}

TEST(Links, ThrowingHandlerNamesTheProblem) {
   static const ThrowLinkErrorHandler handler;
   Ref<Net::Node> root = NewNode("root");
   root->SetPeer(std::string("a"));
   try {
      VerifyLinks(root, handler);
      FAIL();
   } catch (const Lumarin::NotFoundException& e) {
      EXPECT_EQ(e.GetMessage(), "Object not found: Unable to resolve link 'a'");
   }
   root->SetNodes(NewDataArray(NewNode("a"), NewNode("a")));
   Ref<LinkResolver> resolver;
   EXPECT_THROW(CreateLinkResolver(root, handler, resolver), Lumarin::AlreadyExistsException);
   EXPECT_EQ(resolver, nullptr);
}

TEST(Links, ResolverFindsObjectsByKey) {
   Reports reports;
   Ref<Net::Node> root = NewNode("root");
   Ref<Net::Node> a = NewNode("a"), b = NewNode("b");
   root->SetNodes(NewDataArray(a.Get()));
   Ref<LinkResolver> resolver;
   CreateLinkResolver(root, reports, resolver);
   EXPECT_EQ(resolver->Resolve("a"), a);

   std::vector<DataObject*> found;
   Ref<Array<std::string>> keys = new Array<std::string>({"a", "b"});
   resolver->Resolve(keys, found);
   EXPECT_THAT(found, ElementsAre(a.Get(), nullptr));
   EXPECT_THAT(reports.texts,
               ElementsAre("Unable to resolve link 'b'", "Unable to resolve link 'b' at array index 1"));

   reports.texts.clear();
   resolver->AddLinkable(b);
   resolver->AddLinkable(b);
   resolver->RemoveLinkable(a);
   resolver->Resolve(keys, found);
   EXPECT_THAT(found, ElementsAre(nullptr, b.Get()));
   EXPECT_EQ(resolver->Resolve(""), nullptr);
   EXPECT_THAT(reports.texts,
               ElementsAre("Unable to resolve link 'a'", "Unable to resolve link 'a' at array index 0",
                           "Empty link", "Unable to resolve link ''"));
}

TEST(Links, OnlyOneObjectHasAKey) {
   Reports reports;
   Ref<Net::Node> root = NewNode("root"), a = NewNode("a"), other = NewNode("a");
   Ref<LinkResolver> resolver;
   CreateLinkResolver(root, reports, resolver);
   resolver->AddLinkable(a);
   EXPECT_DEATH(resolver->AddLinkable(other), "mapped == dobj");
   EXPECT_DEATH(resolver->RemoveLinkable(root), "it != _linkables.end\\(\\)");
}

TEST(StoredLinks, ObjectWithTheSameKeyIsTheSameObject) {
   Ref<Net::Node> root = NewNode("root");
   root->SetNext(NewNode("a"));
   root->SetNodes(NewDataArray(NewNode("a"), NewNode("b")));
   root->GetNodes()->GetAt(0)->SetLabel(std::string("later"));
   StoredText store;
   store.Write(root, nullptr);
   Ref<Any> value = store.Read(nullptr);
   Net::Node* read = Lumarin::NarrowToType<Net::Node>(value);
   EXPECT_EQ(read->GetNext(), read->GetNodes()->GetAt(0));
   EXPECT_EQ(read->GetNext()->GetLabel(), std::string("later"));
   EXPECT_NE(read->GetNext(), read->GetNodes()->GetAt(1));
}

// Each object stands twice in the one before: a text of 50 objects for a value of 2^50.
TEST(StoredLinks, SharedObjectsCannotMultiplyWithoutEnd) {
   const auto addNode = [](std::string& keys, const std::string& place, int key) {
      keys += "<v k=\"" + place + "/_type\">net.Node</v><v k=\"" + place + "/key\">" + std::to_string(key) +
              "</v>";
   };
   std::string keys, place = "v";
   addNode(keys, place, 0);
   for (int i = 1; i < 50; i++) {
      addNode(keys, place + "/next", i);
      place += "/nodes";
      keys += "<v k=\"" + place + "/_type\">net.Node[]</v><v k=\"" + place + "/_length\">1</v>";
      place += "/e[0]";
      addNode(keys, place, i);
   }
   EXPECT_THROW(ReadStored("<config>" + keys + "</config>", nullptr), Lumarin::InvalidArgumentException);
}

TEST(StoredLinks, ACircleIsRefused) {
   Ref<Net::Rack> root = new Net::Rack(), child = new Net::Rack();
   root->SetKey("root");
   child->SetKey("child");
   root->GetRacks()->Append(child);
   child->SetParent(root);
   EXPECT_THROW(WriteStored(root, nullptr), Lumarin::InvalidArgumentException);
   Ref<Lumarin::StringWriter> trace;
   Lumarin::CreateStringWriter(trace);
   EXPECT_THROW(SerializeObjectDebug(trace, root), Lumarin::InvalidArgumentException);
   child->SetParent(nullptr);
}

TEST(StoredLinks, WrongLinksAreRefused) {
   const std::string node = "<v k=\"v/_type\">net.Node</v><v k=\"v/key\">r</v>";
   const struct {
      const char* keys;
      const char* problem;
   } cases[] = {
      {"<v k=\"v/peer/_type\">net.Hub</v><v k=\"v/peer/_key\">a</v>", ""},
      {"<v k=\"v/peer/_type\">net.Stranger</v><v k=\"v/peer/_key\">a</v>", "net.Stranger"},
      {"<v k=\"v/peer/_type\">qadel.ManagedObject</v><v k=\"v/peer/_key\">a</v>", "qadel.fault.InvalidType"},
      {"<v k=\"v/peer/_type\"></v><v k=\"v/peer/_key\">a</v>", ""},
      {"<v k=\"v/peer/_type\"></v><v k=\"v/peer/_key\"></v>", ""},
      {"<v k=\"v/peers/_type\">net.Node[]</v><v k=\"v/peers/_length\">1</v>",
       "Not initialized: net.Node peers at /v/peers/e[0]"},
      {"<v k=\"v/next/_type\">net.Node</v>", "Not initialized: string key at /v/next/key"},
      {"<v k=\"v/next/_type\">net.Node</v><v k=\"v/next/key\"></v>",
       "Not initialized: string key at /v/next/key"},
      {"<v k=\"v/next/_type\">net.Node</v><v k=\"v/next/key\">a</v>"
       "<v k=\"v/next/next/_type\">net.Node</v><v k=\"v/next/next/key\">a</v>",
       "Invalid argument : linkable object inside itself: net.Node:a"},
   };
   for (const auto& [keys, problem] : cases) {
      std::string message;
      try {
         ReadStored("<config>" + node + keys + "</config>", nullptr);
      } catch (const Lumarin::Exception& e) {
         message = e.GetMessage();
      }
      EXPECT_EQ(message, problem) << keys;
   }
}

}  // namespace
}  // namespace Test
