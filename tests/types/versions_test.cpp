/*
 * Checks which versions see one another, which version a wire namespace or an id leads to, and
 * what the errors say about unknown names. The helpers register versions in the shared map and
 * then declare their parents, which must be registered first. A version comes with an internal
 * twin of the same name, which has its own look-up functions and a namespace that starts with
 * "internal". Most tests ask for both, because the twin follows partly different rules.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include <lumarin/exception.h>

#include <tavor/type.h>
#include <tavor/version.h>

// The version map is one for the process, so each test names its versions after itself.

namespace Tavor {
namespace {

// Leaves the wire namespace empty, so the service namespace takes its place in look-ups.
void AddVersion(const std::string& name, const std::string& serviceNamespace,
                const std::string& versionId = "", bool isLegacy = false) {
   GetVersionMap()->AddVersion(name, "", versionId, isLegacy, "", false, serviceNamespace);
}

// Parents are declared one by one in the given order, repetitions included. An unknown name
// throws, and the parents before it stay declared.
void AddParents(const std::string& name, const std::vector<std::string>& parents) {
   for (const std::string& parent : parents)
      GetVersionMap()->AddVersionParent(name, parent);
}

// The list is taken by value, so a test can pass one that already holds something and see what
// GetParentVersions does with it.
std::vector<std::string> GetParents(Version* version, Lumarin::RefVector<Version> list = {}) {
   version->GetParentVersions(list);
   std::vector<std::string> names;
   for (Version* parent : list)
      names.push_back((parent->IsInternal() ? "internal " : "") + parent->GetName());
   return names;
}

TEST(VersionTest, SeesWhatItDeclaredAndNothingElse) {
   AddVersion("see.a", "see");
   AddVersion("see.b", "see");
   AddVersion("see.c", "see");
   // A version sees itself only if it is declared as its own parent. see.c leaves this out and is
   // not even compatible with itself.
   AddParents("see.a", {"see.a"});
   AddParents("see.b", {"see.b", "see.a", "see.b"});
   // Parents are not followed further: see.c sees see.b, and see.b sees see.a, but see.c does not
   // see see.a.
   AddParents("see.c", {"see.b"});

   const struct {
      const char* asker;
      const char* other;
      bool expected;
   } cases[] = {{"see.a", "see.a", true}, {"see.a", "see.b", false}, {"see.b", "see.a", true},
                {"see.c", "see.b", true}, {"see.c", "see.a", false}, {"see.c", "see.c", false}};
   for (const auto& each : cases) {
      SCOPED_TRACE(std::string(each.asker) + " asks for " + each.other);
      Version* asker = FindVersionByQadelName(each.asker);
      Version* other = FindVersionByQadelName(each.other);
      Version* askerTwin = FindInternalVersionByQadelName(each.asker);
      Version* otherTwin = FindInternalVersionByQadelName(each.other);
      EXPECT_EQ(each.expected, asker->IsCompatible(other));
      // The twin sees both the plain version and the twin of whatever its version sees. A plain
      // version does not see twins, whatever it declared.
      EXPECT_EQ(each.expected, askerTwin->IsCompatible(other));
      EXPECT_EQ(each.expected, askerTwin->IsCompatible(otherTwin));
      EXPECT_FALSE(asker->IsCompatible(otherTwin));
      EXPECT_FALSE(asker->IsCompatible(nullptr));
      EXPECT_FALSE(askerTwin->IsCompatible(nullptr));
   }
}

TEST(VersionTest, ListsParentsInOrderOfDeclaration) {
   AddVersion("order.a", "order");
   AddVersion("order.b", "order");
   AddParents("order.b", {"order.b", "order.a", "order.b"});

   // A version replaces what the list held, while a twin adds to it: order.a stays in front in the
   // second result. In both, the repeated order.b appears once, at its first place.
   const Lumarin::RefVector<Version> held = {FindVersionByQadelName("order.a")};
   EXPECT_EQ((std::vector<std::string>{"order.b", "order.a"}),
             GetParents(FindVersionByQadelName("order.b"), held));
   EXPECT_EQ((std::vector<std::string>{"order.a", "internal order.b", "internal order.a"}),
             GetParents(FindInternalVersionByQadelName("order.b"), held));
}

TEST(VersionMapTest, NamespaceBelongsToTheFirstClaimUntilALegacyVersionTakesIt) {
   const struct {
      const char* name;
      const char* versionId;
      bool isLegacy;
      bool clashes;
      const char* owner;  // of the bare namespace, afterwards
   } steps[] = {{"claim.numbered", "1.0", false, false, nullptr},
                {"claim.first", "", false, false, "claim.first"},
                {"claim.second", "", false, false, "claim.first"},
                {"claim.legacy", "2.0", true, false, "claim.legacy"},
                {"claim.late", "", false, false, "claim.legacy"},
                {"claim.secondLegacy", "", true, true, "claim.legacy"},
                {"claim.sameId", "1.0", false, true, "claim.legacy"},
                {"claim.first", "1.0", true, false, "claim.legacy"}};  // known: nothing is looked at
   // The steps build on one another, so their order matters. A version with an id leaves the bare
   // namespace free, the first without one gets it, and the first legacy version takes it over. A
   // second legacy version or a used id is refused.
   for (const auto& step : steps) {
      SCOPED_TRACE(step.name);
      if (step.clashes)
         EXPECT_THROW(AddVersion(step.name, "claim", step.versionId, step.isLegacy),
                      Lumarin::AlreadyExistsException);
      else
         AddVersion(step.name, "claim", step.versionId, step.isLegacy);
      // Holds for the refused steps too: the version stays known by its name, and only its claim
      // is turned down.
      EXPECT_EQ(step.name, FindVersionByQadelName(step.name)->GetName());

      Version* owner = step.owner == nullptr ? nullptr : FindVersionByQadelName(step.owner);
      Version* twin = step.owner == nullptr ? nullptr : FindInternalVersionByQadelName(step.owner);
      // Before anybody owns the bare namespace both look-ups return null. Afterwards the twin
      // follows its version, so a takeover moves both together.
      EXPECT_EQ(owner, FindVersionByWsdlNamespace("claim"));
      EXPECT_EQ(twin, FindVersionByWsdlNamespace("internalclaim"));
   }
   EXPECT_EQ(FindVersionByQadelName("claim.numbered"), FindVersion("claim", "1.0"));
   EXPECT_EQ(FindInternalVersionByQadelName("claim.legacy"), FindVersion("internalclaim", "2.0"));
   EXPECT_EQ(nullptr, FindVersion("claim", "3.0"));
}

// Nobody catches it while a program loads: its text is all that there is.
TEST(VersionMapTest, NamesBothVersionsThatWantOneId) {
   AddVersion("twice.a", "twice", "1.0");
   try {
      AddVersion("twice.b", "twice", "1.0");
      ADD_FAILURE();
   } catch (const Lumarin::AlreadyExistsException& e) {
      // The text names the namespace with the id, the newcomer and the version that holds the id,
      // in this order.
      EXPECT_STREQ(e.what(), "Already exists: the id twice/1.0 of the version twice.b is that of twice.a");
   }
}

TEST(VersionMapTest, RefusesANamespaceThatStandsForAnothersTwin) {
   AddVersion("pair.a", "pair");
   // A legacy version may take a namespace from an ordinary one, but not the one that belongs to a
   // twin.
   EXPECT_THROW(AddVersion("pair.b", "internalpair", "", true), Lumarin::AlreadyExistsException);
   EXPECT_EQ(FindInternalVersionByQadelName("pair.a"), FindVersionByWsdlNamespace("internalpair"));
}

TEST(VersionMapTest, WireNamespaceGoesBeforeServiceNamespace) {
   // The second argument is the wire namespace and the last the service namespace. With both
   // given, the version is entered under the first alone, so "service" with the same id finds
   // nothing.
   GetVersionMap()->AddVersion("wire.a", "wire", "1.0", false, "", false, "service");
   AddVersion("wire.b", "service");
   Version* version = FindVersionByQadelName("wire.a");
   EXPECT_EQ(version, FindVersion("wire", "1.0"));
   EXPECT_EQ(nullptr, FindVersion("service", "1.0"));

   EXPECT_EQ("wire", GetEffectiveNamespace(version));
   EXPECT_EQ("internalwire", GetEffectiveNamespace(FindInternalVersionByQadelName("wire.a")));
   EXPECT_EQ("service", GetEffectiveNamespace(FindVersionByQadelName("wire.b")));
   EXPECT_EQ("internalservice", GetEffectiveNamespace(FindInternalVersionByQadelName("wire.b")));
}

template<class Action>
std::string GetNotFoundMessage(Action&& action) {
   // An action that does not throw yields "found", which no expected message equals. Other
   // exceptions pass through and fail the test.
   try {
      action();
   } catch (const Lumarin::NotFoundException& e) {
      return e.GetMessage();
   }
   return "found";
}

TEST(VersionMapTest, NamesWhatIsMissing) {
   VersionMap* map = GetVersionMap();
   Version* version = map->GetVersion("qadel.version.version0");
   EXPECT_EQ("Object not found: GetVersion: versionName = no.such",
             GetNotFoundMessage([&] { map->GetVersion("no.such"); }));
   EXPECT_EQ("Object not found: GetInternalVersion: versionName = no.such",
             GetNotFoundMessage([&] { map->GetInternalVersion("no.such"); }));
   EXPECT_EQ(
      "Object not found: AddVersionParent: versionName = qadel.version.version0; versionParentName = no.such",
      GetNotFoundMessage([&] { map->AddVersionParent("qadel.version.version0", "no.such"); }));
   // Nothing is left for an item's name behind the prefix. The error still gives the whole name
   // that was asked for.
   EXPECT_EQ("Object not found: GetWsdlType: wsdlName = ArrayOf",
             GetNotFoundMessage([&] { version->GetWsdlType("ArrayOf"); }));
   EXPECT_EQ("Object not found: GetWsdlMethod: wsdlName = NoSuch",
             GetNotFoundMessage([&] { version->GetWsdlMethod("NoSuch"); }));
}

}  // namespace
}  // namespace Tavor
