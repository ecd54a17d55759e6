/*
 * Checks that secrets are left out of the printed forms of an object while the rest stays
 * readable. The tests plant 4711 as the secret, and ExpectHidden looks for it in the plain form
 * first and then in the forms from GetTexts. Secrecy is decided here by the declared field, by the
 * name in a pair, or by the path in a collector's report.
 */
#include <gmock/gmock.h>

#include <lumarin/stream.h>

#include <links.h>
#include <qadel/core/propertyCollector.h>
#include <qadel/reflect/types.h>
#include <tavor/debugSerialize.h>
#include <tavor/simpleText.h>

namespace Test {
namespace {

using namespace Tavor;
using Lumarin::Ref;
using testing::HasSubstr;
typedef Core::PropertyCollector Collector;

// Every text form that hides secrets.
std::vector<std::string> GetTexts(Ref<Any> value) {
   Ref<Lumarin::StringWriter> trace;
   Lumarin::CreateStringWriter(trace);
   SerializeObjectDebug(trace, value);
   return {FormatObject(value, F_HIDE_SECRETS), trace->ToString()};
}

void ExpectHidden(Ref<Any> value, bool isHidden) {
   // The plain form must contain 4711, or its absence from the other texts would prove nothing.
   ASSERT_THAT(FormatObject(value, 0), HasSubstr("4711"));
   for (const std::string& text : GetTexts(value)) {
      EXPECT_EQ(text.find("4711") == std::string::npos, isHidden) << text;
      if (isHidden) {
         EXPECT_THAT(text, HasSubstr("(not shown)"));
      }
   }
}

TEST(Secrets, WhateverASecretFieldHoldsIsHidden) {
   Ref<MethodFault> fault = new MethodFault();
   fault->SetMsg("4711");
   // All values but the last print as 4711 in some way, whatever their type: the bytes 0x47 and
   // 0x11 do so in hex.
   Ref<Net::Vault> vault =
      new Net::Vault(4711, Uri("urn:4711"), Binary({0x47, 0x11}), new Array<long long>({4711}),
                     new Net::Lock("4711", {}, 4711), NewDataArray<Any>(new Primitive<int>(4711)), fault,
                     new MoRef(GetMoType<Net::Safe>(), "4711"), std::string("4711"), 815);
   ExpectHidden(vault, true);
   // 815 is in a field that is no secret, so hiding has to go field by field and not blank the
   // whole object.
   EXPECT_THAT(GetTexts(vault), testing::Each(HasSubstr("815")));
}

// Case and leading text do not matter, as in a.PassWord, but pass alone is not enough to make a
// value secret.
TEST(Secrets, PairsAreToldByTheirNames) {
   Ref<Any> value = new Primitive<int>(4711);
   ExpectHidden(new KeyAnyValue("adminPassword", value), true);
   ExpectHidden(new DynamicProperty("a.PassWord", value), true);
   ExpectHidden(new Collector::Change("config.chapSecret", Collector::Change::Op::Assign, value), true);
   ExpectHidden(new Reflect::ManagedMethodExecuter::SoapArgument("password", "4711"), true);
   ExpectHidden(new KeyAnyValue("pass", value), false);
}

TEST(Secrets, ReportsOfACollectorAreToldByTheTypeOfTheirObject) {
   const struct {
      const char* path;
      bool isHidden;
   } cases[] = {{"pin", true},
                {"size", false},
                {"locks[\"a\"].pin", true},
                {"locks[\"a\"].turns", false},
                {"locks[\"a\"].code", true},  // of a subtype
                {"locks.length", false},
                {"locks[", true}};
   // The paths are followed from the type of this reference, so pin is secret and size is not. A
   // path that breaks off, such as locks[, is hidden rather than shown.
   Ref<MoRef> safe = new MoRef(GetMoType<Net::Safe>(), "safe-1");
   Ref<Any> value = new Primitive<int>(4711);
   for (const auto& [path, isHidden] : cases) {
      SCOPED_TRACE(path);
      auto changes = NewDataArray(new Collector::Change(path, Collector::Change::Op::Assign, value));
      ExpectHidden(new Collector::ObjectUpdate(Collector::ObjectUpdate::Kind::Modify, safe, changes, nullptr),
                   isHidden);
      ExpectHidden(
         new Collector::ObjectContent(safe, NewDataArray(new DynamicProperty(path, value)), nullptr),
         isHidden);
   }
}

}  // namespace
}  // namespace Test
