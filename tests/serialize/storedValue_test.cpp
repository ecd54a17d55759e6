/*
 * Writes values as text, with a key for each field or item that spells its path below "v", and
 * reads them back. MakeText builds the expected text by hand, WriteStored and ReadStored convert,
 * and FailToRead turns a refusal into a message that tables of cases can compare. StoredText
 * serves tests in which a store lives through several steps, BusyView those that interrupt a
 * write, and LengthVisitor feeds the reader without any text. Several tests hold the writer to the
 * reader's limits on depth and null items.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <limits>
#include <stdexcept>

#include <lumarin/exception.h>

#include <links.h>
#include <store.h>
#include <tavor/diff.h>
#include <tavor/version.h>
#include "support/storedText.h"

namespace Test {
namespace {

using namespace Tavor;
using Lumarin::Ref;
using testing::ElementsAre;
using testing::IsEmpty;

typedef std::vector<std::pair<std::string, std::string>> Keys;

// A stored text with these keys below "v", as a writer puts them: in the order of their names.
std::string MakeText(const Keys& keys, const std::string& otherKeys = "") {
   // otherKeys is finished markup and goes in front as it stands. Nothing is escaped, so names and
   // values must hold no markup characters.
   std::string text = "<config>" + otherKeys;
   for (const auto& [key, value] : keys)
      text += "<v k=\"v/" + key + "\">" + value + "</v>";
   return text + "</config>";
}

// Goes in as otherKeys: the underscore sorts before the v of the value's own keys, so in name
// order this entry comes first.
const char VERSION1[] = "<v k=\"_tavor_config_serialize_version\">store.version.version1</v>";

// What went wrong, or "" when all is well.
std::string FailToRead(const std::string& text) {
   // The mismatch handler stands before the general one because handlers are tried in order. Its
   // prefix is needed since the message of a mismatch is just a type name.
   try {
      ReadStored(text, nullptr);
      return "";
   } catch (const Lumarin::TypeMismatchException& e) {
      return "mismatch: " + e.GetMessage();
   } catch (const Lumarin::Exception& e) {
      return e.GetMessage();
   }
}

TEST(StoredValue, NumbersAndTimesLoseNothing) {
   // Numbers that careless formatting would spoil: 0.1 has no exact binary form, -0.0 can lose its
   // sign, and the denormal is the smallest double above 0.
   const double doubles[] = {0.1, -0.0, 1e300, std::numeric_limits<double>::denorm_min(),
                             std::numeric_limits<double>::infinity()};
   for (double number : doubles) {
      Ref<Any> value = new Primitive<double>(number);
      EXPECT_TRUE(AreEqualAnys(value, ReadStored(WriteStored(value, nullptr), nullptr))) << number;
      value = new Primitive<float>(static_cast<float>(number));
      EXPECT_TRUE(AreEqualAnys(value, ReadStored(WriteStored(value, nullptr), nullptr))) << number;
   }
   for (long long time : {0LL, -1LL, 1234567890123456LL, -62135596800000000LL}) {
      Ref<Any> value = new Primitive<Lumarin::System::DateTime>(Lumarin::System::DateTimeFromUtc(time));
      EXPECT_TRUE(AreEqualAnys(value, ReadStored(WriteStored(value, nullptr), nullptr))) << time;
   }
}

// Pins the layout key by key. An object has _type and its fields; an array has _type, _length and
// items e[0], e[1] and so on. Items of boolean[] carry no _type, whereas those of anyType[] need
// one.
TEST(StoredValue, StandsUnderTheseKeys) {
   Ref<LocalizableMessage> message = new LocalizableMessage();
   message->SetKey("msg.disk.full");
   Ref<KeyAnyValue> argument = new KeyAnyValue();
   argument->SetKey("path");
   argument->SetValue(new Primitive<std::string>("/data"));
   message->SetArg(NewDataArray(argument.Get()));

   Ref<Net::Hub> hub = new Net::Hub();
   hub->SetKey("a");
   hub->SetSize(-3);
   hub->SetPeer(std::string("b"));
   hub->SetPeers(new Array<std::string>({"c", "d"}));

   Ref<DataArray<Any>> anys = new DataArray<Any>();
   anys->Append(new Array<bool>({true, false}));
   // A null item leaves no key: the expected text goes from e[0] to e[2], and the gap shows
   // because _length is still 4.
   anys->Append(nullptr);
   anys->Append(new MoRef(GetMoType<ManagedObject>(), "device-1"));
   anys->Append(new Primitive<Binary>({1, 2, 3, 4, 5}));

   const struct {
      Ref<Any> value;
      Keys keys;
   } cases[] = {
      {message,
       {{"_type", "qadel.LocalizableMessage"},
        {"arg/_length", "1"},
        {"arg/_type", "qadel.KeyAnyValue[]"},
        {"arg/e[0]/_type", "qadel.KeyAnyValue"},
        {"arg/e[0]/key", "path"},
        {"arg/e[0]/value/_type", "string"},
        {"arg/e[0]/value/_value", "/data"},
        {"key", "msg.disk.full"}}},
      {hub,
       {{"_type", "net.Hub"},
        {"key", "a"},
        {"peer/_key", "b"},
        {"peer/_type", "net.Node"},
        {"peers/_length", "2"},
        {"peers/_type", "net.Node[]"},
        {"peers/e[0]/_key", "c"},
        {"peers/e[0]/_type", "net.Node"},
        {"peers/e[1]/_key", "d"},
        {"peers/e[1]/_type", "net.Node"},
        {"size", "-3"}}},
      {anys,
       {{"_length", "4"},
        {"_type", "anyType[]"},
        {"e[0]/_length", "2"},
        {"e[0]/_type", "boolean[]"},
        {"e[0]/e[0]", "true"},
        {"e[0]/e[1]", "false"},
        {"e[2]/_type", "qadel.ManagedObject"},
        {"e[2]/moid", "device-1"},
        {"e[3]/_type", "qadel.Binary"},
        {"e[3]/_value", "01020304 05"}}},
   };
   // The reader gets the hand-made text and not the writer's output, so a mistake that both share
   // can't cancel itself out.
   for (const auto& [value, keys] : cases) {
      EXPECT_EQ(WriteStored(value, nullptr), MakeText(keys));
      EXPECT_TRUE(AreEqualAnys(value, ReadStored(MakeText(keys), nullptr)));
   }
}

TEST(StoredValue, WhatDoesNotFitIsRefused) {
   const std::string deep = [] {
      // place grows after the body has run, so the keys start at v/_type and v/key, then
      // v/inner/_type, down through 1000 nested nodes.
      std::string keys, place = "v";
      for (int i = 0; i < 1000; i++, place += "/inner")
         keys += "<v k=\"" + place + "/_type\">net.Node</v><v k=\"" + place + "/key\">a</v>";
      return "<config>" + keys + "</config>";
   }();
   // An expected problem of "" means that the text is accepted. The two large lengths fail
   // differently: 2000000000 is refused as a length, while 9000000 passes that check and fails at
   // e[100000], the first absent item after the 100000 allowed ones, e[0] to e[99999].
   const struct {
      std::string text;
      const char* problem;
   } cases[] = {
      {MakeText({{"_type", "anyType"}}), "mismatch: anyType"},
      {MakeText({{"_type", "no.such.Type"}}), "mismatch: no.such.Type"},
      {MakeText({{"_type", "qadel.KeyAnyValue"}, {"key", "a"}, {"value/_type", "anyType"}}),
       "mismatch: anyType"},
      {MakeText({{"_type", "qadel.KeyAnyValue"}, {"key", "a"}}), "Not initialized: anyType at /v/value"},
      {MakeText({{"_type", "net.Hub"}, {"key", "a"}}), "Not initialized: int size at /v/size"},
      {MakeText({{"_type", "net.Node"}, {"inner/_type", "net.Stranger"}, {"key", "a"}}),
       "mismatch: net.Stranger"},
      {MakeText({{"_type", "store.Mood"}, {"_value", "furious"}}),
       "Not initialized: store.Mood at /v/_value"},
      {MakeText({{"_length", "1"}, {"_type", "store.Mood[]"}, {"e[0]", "furious"}}),
       "Not initialized: store.Mood at /v"},
      {MakeText({{"_type", "int[]"}}), "Not initialized: int[] at /v/_length"},
      {MakeText({{"_length", "1"}, {"_type", "int[][]"}}), "mismatch: int[][]"},
      {MakeText({{"_length", "-1"}, {"_type", "int[]"}}), "Invalid argument : /v/_length"},
      {MakeText({{"_length", "2000000000"}, {"_type", "int[]"}}),
       "Invalid argument : array length 2000000000"},
      {MakeText({{"_length", "9000000"}, {"_type", "int[]"}}),
       "more than 100000 items of arrays are absent at /v/e[100000]"},
      {MakeText({{"_type", "qadel.ManagedObject"}, {"moid", "a"}}), ""},
      {MakeText({{"_type", "qadel.Binary"}, {"_value", "0g"}}),
       "Invalid argument : malformed hexadecimal text"},
      {MakeText({{"_type", "int"}, {"_value", "x"}}), "Not a number: x"},
      {deep, "Invalid argument : value nested deeper than 200"},
   };
   for (const auto& [text, problem] : cases)
      EXPECT_EQ(FailToRead(text), problem) << text.substr(0, 200);
}

TEST(StoredValue, NothingStoredChangesNothing) {
   StoredText store;
   store.Write(nullptr, nullptr);
   EXPECT_EQ(store.GetText(), "<config></config>");
   // result starts out as the same object as before. With no key below "v" the read has to leave
   // it alone, so a caller may put a default there.
   Ref<Any> before = new Primitive<int>(1), result = before;
   DeserializeObjectFromConfig(result, nullptr, store.GetView(), "v", nullptr, nullptr);
   EXPECT_EQ(result, before);
}

TEST(StoredValue, AbsentItemsAreEmptyValues) {
   Ref<Any> numbers = ReadStored(MakeText({{"_length", "3"}, {"_type", "int[]"}, {"e[1]", "7"}}), nullptr);
   EXPECT_THAT(Lumarin::NarrowToType<Array<int>>(numbers)->GetItems(), ElementsAre(0, 7, 0));
   Ref<Any> objects = ReadStored(MakeText({{"_length", "1"}, {"_type", "net.Node[]"}}), nullptr);
   EXPECT_EQ(Lumarin::NarrowToType<DataArray<Net::Node>>(objects)->GetAt(0), nullptr);
}

TEST(StoredValue, OldKeysStayUnlessCleared) {
   StoredText store;
   Ref<Net::Node> node = new Net::Node();
   node->SetKey("a");
   node->SetLabel(std::string("old"));
   store.Write(node, nullptr);
   node->SetLabel({});
   // This write sets the keys that the value has now and removes none. An unset label has no key
   // to replace the old one, so "old" stays until StoredText's Write stores the node.
   SerializeObjectToConfig(node, store.GetView(), "v", nullptr);
   EXPECT_EQ(store.GetText(), MakeText({{"_type", "net.Node"}, {"key", "a"}, {"label", "old"}}));
   store.Write(node, nullptr);
   EXPECT_EQ(store.GetText(), MakeText({{"_type", "net.Node"}, {"key", "a"}}));
}

TEST(StoredValue, ASaveThatFailsChangesNothing) {
   StoredText store;
   store.Write(Box(1), nullptr);
   const std::string before = store.GetText();
   // A KeyAnyValue must have a value, so this save fails. The whole text is compared, so neither a
   // version key nor a removal of old keys may be left behind.
   Ref<Any> lacksValue = new KeyAnyValue("a", nullptr);
   EXPECT_THROW(store.Write(lacksValue, FindVersionByQadelName("store.version.version1")),
                Lumarin::NotInitializedException);
   EXPECT_EQ(store.GetText(), before);
}

// A view that does something before it sets the fifth key.
class BusyView : public Lumarin::Service::Config::View, public Lumarin::ObjectImpl {
public:
   BusyView(View& view, const std::function<void()>& work) : _view(&view), _work(work) {}

   bool GetInt(const std::string&, int&) override { return false; }
   bool GetLong(const std::string&, long long&) override { return false; }
   bool GetBool(const std::string&, bool&) override { return false; }
   bool GetDouble(const std::string&, double&) override { return false; }
   bool GetString(const std::string&, std::string&) override { return false; }
   void SetInt(const std::string& key, int value) override {
      Work();
      _view->SetInt(key, value);
   }
   // Longs, booleans and doubles are dropped and not counted, so values whose stored text matters
   // must not depend on them.
   void SetLong(const std::string&, long long) override {}
   void SetBool(const std::string&, bool) override {}
   void SetDouble(const std::string&, double) override {}
   void SetString(const std::string& key, std::string value) override {
      Work();
      _view->SetString(key, std::move(value));
   }
   void Remove(const std::string& key) override { _view->Remove(key); }
   bool GetSection(const std::string&, Ref<View>&) override { return false; }

private:
   void Work() {
      // Runs before the inner view gets the key, so four keys have been passed on by then, and if
      // the work throws, the fifth is not set. The count goes on past five, so the work runs once.
      if (++_keys == 5)
         _work();
   }

   const Ref<View> _view;
   const std::function<void()> _work;
   int _keys = 0;
};

TEST(StoredValue, HalfAValueIsNeverStored) {
   StoredText store;
   BusyView view(store.GetView(), [] { throw std::bad_alloc(); });
   // With _length and _type, six numbers make eight keys. The fifth throws, so four are already in
   // the store and must be taken out again.
   const Ref<Any> numbers = new Array<int>({1, 2, 3, 4, 5, 6});
   EXPECT_THROW(SerializeObjectToConfig(numbers, view, "v", true, nullptr), std::bad_alloc);
   EXPECT_EQ(store.GetText(), "<config></config>");
}

// Threads take turns at such large values. A view that waits for one of them, or is one, must not wait for
// ever, also while small values are stored.
TEST(StoredValue, AViewMayStoreAnotherLargeValue) {
   // One leader is shared by 110 teams but written out for each, so the text exceeds 110 times
   // 1000000 characters while the value in memory stays small.
   const Ref<Net::Node> leader = new Net::Node();
   leader->SetKey("a");
   leader->SetLabel(std::string(1000000, 'x'));
   const Ref<DataArray<Net::Team>> teams = new DataArray<Net::Team>();
   for (int i = 0; i < 110; i++)
      teams->Append(new Net::Team(nullptr, leader, nullptr));
   const Ref<Any> small = new Array<int>(2000);
   StoredText store;
   std::string other;
   // Runs in the middle of the outer write, which already has its turn. The second thread wants to
   // write an equally large value and must still be waiting after 300 milliseconds.
   BusyView view(store.GetView(), [&] {
      auto writing = std::async(std::launch::async, WriteStored, teams.Get(), nullptr);
      EXPECT_EQ(writing.wait_for(std::chrono::milliseconds(300)), std::future_status::timeout);
      // The outer write can't go on before this function returns, so the waiting thread has to get
      // its turn while small values are stored here. If it did not, this loop would not end.
      while (writing.wait_for(std::chrono::seconds(0)) == std::future_status::timeout)
         WriteStored(small, nullptr);
      other = writing.get();
   });
   SerializeObjectToConfig(teams, view, "v", nullptr);
   EXPECT_GT(other.size(), 110000000);
   // EXPECT_EQ would print both texts, over 110 million characters each, if they differed.
   EXPECT_TRUE(store.TakeText() == other);
}

// Each kind of field counts the levels in its own way, so each is tried at the end of chains near the limit.
TEST(StoredValue, TheWriterRefusesTheDepthThatTheReaderWould) {
   const auto makeOptionals = [](auto setter, auto value) {
      Ref<Store::Optionals> optionals = new Store::Optionals();
      (optionals->*setter)(value);
      return Ref<Any>(optionals);
   };
   Ref<Net::Node> node =
      new Net::Node("a", {}, nullptr, nullptr, nullptr, "b", new Array<std::string>({"c"}));
   const Ref<Any> ends[] = {
      Box(1),
      new Array<int>({1}),
      new Store::Box(),
      node,
      new Net::Node("a", {}, node, NewDataArray(node.Get()), nullptr, {}, nullptr),
      makeOptionals(&Store::Optionals::SetOwner, new MoRef(GetMoType<ManagedObject>(), "a")),
      makeOptionals(&Store::Optionals::SetFault, new MethodFault())};
   for (const Ref<Any>& end : ends)
      for (bool isOneLevelDown : {false, true}) {
         // An any and an array are a level each.
         Ref<Any> value = new DynamicProperty("a", end);
         // The loop below adds two levels a step and so skips every other depth. This array adds a
         // single level, so the two runs together cover odd and even depths.
         if (isOneLevelDown)
            value = NewDataArray(static_cast<DynamicProperty*>(value.Get()));
         int stored = 0;
         for (int depth = 1; depth < 101; depth++) {
            value = NewDataArray<Any>(value);
            // 95 steps make 190 levels and 100 make 200, not counting the end of the chain, so the
            // limit of 200 should fall within the last six steps.
            if (depth < 95)
               continue;
            std::string text;
            try {
               text = WriteStored(value, nullptr);
            } catch (const Lumarin::InvalidArgumentException&) {
               continue;
            }
            stored++;
            EXPECT_EQ(FailToRead(text), "") << end->_GetType()->GetName() << " " << depth;
         }
         // Of six tries, six stored would mean that the limit was not reached, and none that it
         // lies below the range. In either case the comparison with the reader would show little.
         EXPECT_THAT(stored, testing::AllOf(testing::Gt(0), testing::Lt(6))) << end->_GetType()->GetName();
      }
}

// Each key repeats the path to it, so that a few megabytes of items would become gigabytes.
TEST(StoredValue, ManyValuesMayLieDeepButNotEndlesslyMany) {
   const auto makeNumbers = [](int count) {
      Ref<Any> value = new Array<int>(count);
      // Each holder adds a part to the path, so 30000 numbers repeat at least 2.7 million parts in
      // their keys, and 400000 at least 36 million. The depth is the same in both calls, so the
      // refusal comes from the count.
      for (int depth = 0; depth < 90; depth++) {
         const Ref<Store::Optionals> holder = new Store::Optionals();
         holder->SetAnything(value);
         value = holder;
      }
      return value;
   };
   EXPECT_EQ(FailToRead(WriteStored(makeNumbers(30000), nullptr)), "");
   EXPECT_THROW(WriteStored(makeNumbers(400000), nullptr), Lumarin::InvalidArgumentException);
}

TEST(StoredValue, TheWriterRefusesMoreNullItemsThanTheReaderTakes) {
   Ref<DataArray<Net::Node>> nodes = new DataArray<Net::Node>(100000);
   EXPECT_EQ(FailToRead(WriteStored(nodes, nullptr)), "");
   // 100000 nulls are just what the reader takes as absent items. This one makes 100001, which the
   // writer itself has to refuse.
   nodes->Append(nullptr);
   EXPECT_THROW(WriteStored(nodes, nullptr), Lumarin::NotInitializedException);
}

TEST(StoredValue, OlderVersionSeesBaseTypeAndItsFields) {
   Ref<Store::BigBox> box = new Store::BigBox();
   box->SetKey("a");
   box->SetSize(1);
   box->SetLabel(std::string("new"));
   // The first version knows store.BigBox but not its label, which is left out. Under the second,
   // just the base type qadel.DynamicData is stored, without fields.
   EXPECT_EQ(WriteStored(box, FindVersionByQadelName("store.version.version1")),
             MakeText({{"_type", "store.BigBox"}, {"key", "a"}, {"size", "1"}}, VERSION1));
   EXPECT_EQ(WriteStored(box, FindVersionByQadelName("qadel.version.version2")),
             "<config><v k=\"_tavor_config_serialize_version\">qadel.version.version2</v>"
             "<v k=\"v/_type\">qadel.DynamicData</v></config>");
}

class MissingFieldsFilter : public virtual ResultFilter, public Lumarin::ObjectImpl {
public:
   void FilterResult(ManagedMethod* method, Any* result, MissingFields& missing,
                     StubAdapter* adapter) override {
      // Reading stored text involves no call, so a filter used here gets null for method, result
      // and adapter and must not rely on them.
      EXPECT_TRUE(method == nullptr && result == nullptr && adapter == nullptr);
      for (const auto& [property, object] : missing)
         names.push_back(object->_GetType()->GetName() + "." + property->GetName());
   }
   std::vector<std::string> names;
};

TEST(StoredValue, FilterHearsOfRequiredFieldsThatTheVersionHides) {
   Ref<MissingFieldsFilter> filter = new MissingFieldsFilter();
   // Neither ledger has its required pages. Under version1, which hides that field, the filter
   // hears of it once per item; with no version in the text, the same keys are an error.
   const Keys keys = {{"_length", "2"},    {"_type", "store.Ledger[]"},    {"e[0]/_type", "store.Ledger"},
                      {"e[0]/owner", "a"}, {"e[1]/_type", "store.Ledger"}, {"e[1]/owner", "b"}};
   // The stored version counts, not the one that the reader expects.
   StoredText(MakeText(keys, VERSION1)).Read(FindVersionByQadelName("store.version.version2"), filter);
   EXPECT_THAT(filter->names, ElementsAre("store.Ledger.pages", "store.Ledger.pages"));
   EXPECT_EQ(FailToRead(MakeText(keys)), "Not initialized: int pages at /v/e[0]/pages");

   filter->names.clear();
   StoredText(MakeText({{"_type", "store.Box"}, {"key", "a"}}, VERSION1)).Read(nullptr, filter);
   EXPECT_THAT(filter->names, IsEmpty());
}

// A store that knows nothing but the length of its root, an array.
class LengthVisitor : public SerializeVisitor {
public:
   explicit LengthVisitor(int length) : _length(length) {}
   void Begin(bool, Type** type, bool& set) override {
      *type = GetType<int>()->GetArrayType();
      set = true;
   }
   void End(bool, Type*) override { hasEnded = true; }
   void BeginDataObject(Referrer*, DataObjectType**, bool&) override {}
   void EndDataObject(Referrer*, DataObjectType*) override {}
   void BeginArray(Referrer*, Type*, int& length) override { length = _length; }
   void EndArray(Referrer*, Type*) override {}
   void BeginAny(Referrer*, Type**, bool&) override {}
   void EndAny(Referrer*, Type*) override {}
   // The Value functions touch neither the value nor the flag, so the numbers keep what the reader
   // gave them, which is 0 in the test.
   void Value(Referrer*, bool&, bool&) override {}
   void Value(Referrer*, signed char&, bool&) override {}
   void Value(Referrer*, short&, bool&) override {}
   void Value(Referrer*, int&, bool&) override {}
   void Value(Referrer*, long long&, bool&) override {}
   void Value(Referrer*, float&, bool&) override {}
   void Value(Referrer*, double&, bool&) override {}
   void Value(Referrer*, std::string&, bool&) override {}
   void Value(Referrer*, Lumarin::System::DateTime&, bool&) override {}
   void Value(Referrer*, Uri&, bool&) override {}
   void Value(Referrer*, Binary&, bool&) override {}
   void Value(Referrer*, std::string&, std::string&, bool&) override {}
   void ValueLink(Referrer*, std::string&, std::string&, bool&) override {}
   void ValueSecret(Referrer*, std::string&, bool&) override {}

   bool hasEnded = false;

private:
   const int _length;
};

TEST(DeserializeObject, HoldsVisitorsToSoundLengths) {
   Ref<Any> result;
   LengthVisitor two(2), negative(-1);
   DeserializeObject(result, &two, nullptr, nullptr);
   EXPECT_THAT(Lumarin::NarrowToType<Array<int>>(result)->GetItems(), ElementsAre(0, 0));
   EXPECT_TRUE(two.hasEnded);
   // A length of -1 has to be refused with an exception, and the read breaks off before End, which
   // hasEnded shows.
   EXPECT_THROW(DeserializeObject(result, &negative, nullptr, nullptr), std::length_error);
   EXPECT_FALSE(negative.hasEnded);
}

}  // namespace
}  // namespace Test
