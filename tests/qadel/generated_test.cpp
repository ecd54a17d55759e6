// What generated classes do, on the types of shop.qadel.

#include <gmock/gmock.h>
#include <lumarin/thread.h>
#include <qadel/core/faults.h>
#include <shop.h>
#include <tavor/diff.h>
#include <tavor/field.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/version.h>

namespace Shop {
namespace {

using Lumarin::Optional;
using Lumarin::Ref;
using Lumarin::RefVector;
using Tavor::Any;
using Tavor::Array;
using Tavor::DataArray;
using Tavor::DataProperty;
using Tavor::GetDoType;
using Tavor::GetMoType;
using Tavor::GetType;
using Tavor::MoRef;
using Tavor::Primitive;
using testing::ElementsAre;
using testing::IsEmpty;

// The lookup goes through the object's runtime type. The record it returns belongs to that type,
// not to the object, so the tests name the object again with each call on it.
DataProperty* GetProperty(Tavor::DataObject* object, const std::string& name) {
   return object->_GetDataType()->GetProperty(name);
}

// Sets the key alone. Two articles made with the same key therefore compare equal, which the array
// test relies on.
Ref<Article> MakeArticle(const std::string& key) {
   Ref<Article> article = new Article;
   article->SetKey(key);
   return article;
}

Ref<MoRef> MakeCounterRef(const std::string& id) {
   return new MoRef(GetMoType<CashCounter>(), id);
}

// The values that aren't optional must differ from those of a new Everything, because the test of
// fields by name first expects a difference for each such property. A 0, false or "" here could
// break it. 5LL << 40 is 5497558138880, which a 32-bit field would cut off.
Ref<Everything> MakeEverything() {
   return new Everything(new Primitive<int>(1), true, -2, 3, 4, 5LL << 40, 0.5f, 0.25, "text",
                         Lumarin::System::DateTimeFromUtc(6), Tavor::Uri("urn:a"), {7, 8}, "shop.Article",
                         "shop.Counter.ask", "a.b", Color::Green, MakeArticle("k"),
                         new Tavor::Fault::SystemError("r"), MakeCounterRef("c"));
}

// A callback for _GetSize that hands back the size it is given, so the tests compare sizes without
// any rounding.
unsigned GetSameSize(unsigned size) {
   return size;
}

// "p" is the path of the compared object, so a changed price is reported as "p.price" and a
// difference of the objects as a whole as plain "p". Only the modified paths are returned.
std::vector<std::string> Diff(Any* a, Any* b) {
   Tavor::PropertyDiffSet diffSet;
   a->_DiffProperties(b, "p", diffSet);
   return {diffSet.modified.begin(), diffSet.modified.end()};
}

TEST(GeneratedData, IsRegisteredWhenTheProgramStarts) {
   EXPECT_EQ(Tavor::GetTypeMap()->GetType("shop.Article"), GetType<Article>());
   Tavor::Version* version = Tavor::FindVersion("shop", "2.0");
   ASSERT_TRUE(version);
   EXPECT_EQ(version->GetWsdlType("ShopArticle"), GetType<Article>());
   // The index is the method's place in the generated table and has to follow if the order there
   // changes.
   EXPECT_EQ(version->GetWsdlMethod("CloseCounter_Task"), gShopCashCounterMethodObjects[1]);
}

// Every kind passes through its property in the form that the type system uses for it.
TEST(GeneratedData, EveryFieldCanBeReadAndWrittenByName) {
   const Ref<Everything> source = MakeEverything();
   const Ref<Everything> copy = new Everything;
   for (const Ref<DataProperty>& property : GetDoType<Everything>()->GetProperties()) {
      // Optional properties stay unset in the copy. The strict comparison after the loop therefore
      // also needs them unset in the source.
      if (property->IsOptional())
         continue;
      Ref<Any> value;
      property->GetAny(source, value);
      // The difference has to be there before the write. Otherwise its absence afterwards would
      // not show that SetAny did anything.
      EXPECT_THAT(Diff(source, copy), testing::Contains("p." + property->GetName()));
      property->SetAny(copy, value);
      EXPECT_THAT(Diff(source, copy), testing::Not(testing::Contains("p." + property->GetName())));
   }
   EXPECT_TRUE(source->_IsEqual(copy, false));
   EXPECT_EQ(copy->GetColor(), Color::Green);
}

TEST(GeneratedData, OptionalFieldsCanBeUnset) {
   const Ref<Article> article = MakeArticle("a");
   // The message depends on the kind of field: an unset string reports something else than an
   // unset int or path. The note is set to "", which must still count as set.
   const struct {
      const char* name;
      Ref<Any> value;
      const char* message;  // of a read while unset
   } cases[] = {
      {"price", new Primitive<int>(3), "optional value not set"},
      {"place", new Primitive<Tavor::PropertyPath>("a.b"), "optional value not set"},
      {"note", new Primitive<std::string>(""), "Not initialized"},
   };
   for (const auto& c : cases) {
      DataProperty* property = GetProperty(article, c.name);
      property->SetAny(article, c.value);
      EXPECT_TRUE(property->IsSet(article)) << c.name;
      property->Unset(article);
      EXPECT_FALSE(property->IsSet(article)) << c.name;
      try {
         // Only price is read as an int; place, a property path, is read with GetString just like
         // note. The casts to void give both branches one type, which int and string results would
         // lack.
         property->GetType() == GetType<int>() ? (void)property->GetInt(article)
                                               : (void)property->GetString(article);
         ADD_FAILURE() << c.name;
      } catch (const Lumarin::NotInitializedException& e) {
         EXPECT_STREQ(e.what(), c.message);
      }
   }
   EXPECT_TRUE(GetProperty(article, "key")->IsSet(article));
}

TEST(GeneratedData, WrongClassesAreRefusedAndChangeNothing) {
   const Ref<Everything> everything = MakeEverything();
   // The object passed as the value is an Everything where an Article belongs. The key is read
   // afterwards to show that the old article is still in place.
   EXPECT_THROW(GetProperty(everything, "article")->SetObject(everything, everything),
                Lumarin::TypeMismatchException);
   EXPECT_EQ(everything->GetArticle()->GetKey(), "k");
   const Ref<Article> article = MakeArticle("a");
   // Here the value is not at fault but the owner: a property of Article is asked to read from an
   // Everything.
   EXPECT_THROW(GetProperty(article, "key")->GetString(everything), Lumarin::TypeMismatchException);
   EXPECT_THROW(GetProperty(article, "colors")->SetObject(article, Ref<Any>(new DataArray<Article>)),
                Lumarin::TypeMismatchException);
}

TEST(GeneratedData, ArraysAreNeverNullAndShared) {
   const Ref<Article> a = MakeArticle("a");
   // Taken before anything touches the parts, so that an array made by IsSet would show as a
   // larger size.
   const unsigned size = a->_GetSize(GetSameSize);
   EXPECT_FALSE(GetProperty(a, "parts")->IsSet(a));
   EXPECT_EQ(a->_GetSize(GetSameSize), size);  // asking made no array

   // The first call makes the array and later calls return the same one. While it is empty the
   // property still counts as unset, and the article equals one that was never asked for its
   // parts. The raw pointer relies on the articles to keep the array alive.
   DataArray<Article>* const parts = a->GetParts();
   EXPECT_TRUE(parts->IsEmpty());
   EXPECT_EQ(a->GetParts(), parts);
   EXPECT_FALSE(GetProperty(a, "parts")->IsSet(a));
   EXPECT_TRUE(a->_IsEqual(MakeArticle("a"), false));

   // Null empties the array for all that hold it; unset leaves it to the others.
   const Ref<Article> b = MakeArticle("b");
   // The setter shares the array and does not copy it, so the part appended through the pointer
   // from a also makes the property of b set.
   b->SetParts(parts);
   parts->Append(MakeArticle("part"));
   EXPECT_TRUE(GetProperty(b, "parts")->IsSet(b));
   GetProperty(b, "parts")->Unset(b);
   EXPECT_NE(b->GetParts(), parts);
   EXPECT_EQ(a->GetParts()->GetLength(), 1);
   // Sharing again sets up the contrast with Unset: b keeps this very array, and the length seen
   // through a drops from 1 to 0.
   b->SetParts(parts);
   b->SetParts(nullptr);
   EXPECT_EQ(b->GetParts(), parts);
   EXPECT_TRUE(a->GetParts()->IsEmpty());
}

TEST(GeneratedData, CopiesAreDeepButShareReferencesAndLinks) {
   const Ref<Everything> source = MakeEverything();
   const Ref<Everything> copy = static_cast<Everything*>(source->_Clone());
   EXPECT_TRUE(copy->_IsEqual(source, false));
   // These two compare pointers, not contents: the contained article is a new object, while the
   // owner is the same reference in both.
   EXPECT_NE(copy->GetArticle(), source->GetArticle());
   EXPECT_EQ(copy->GetOwner(), source->GetOwner());
   copy->GetArticle()->SetKey("changed");
   EXPECT_EQ(source->GetArticle()->GetKey(), "k");

   // Two articles that stand for each other: a copy or a size must not follow their links for ever.
   const Ref<Article> a = MakeArticle("a");
   const Ref<Article> b = MakeArticle("b");
   a->SetSubstitute(b);
   a->GetRelated()->Append(b);
   b->SetSubstitute(a);
   const Ref<Article> copyOfA = static_cast<Article*>(a->_Clone());
   EXPECT_EQ(copyOfA->GetSubstitute(), b);
   // The array of links is copied but its elements are not: the new array holds the same b.
   EXPECT_NE(copyOfA->GetRelated(), a->GetRelated());
   EXPECT_EQ(copyOfA->GetRelated()->GetAt(0), b);
   EXPECT_TRUE(copyOfA->_IsEqual(a, false));
   EXPECT_GT(a->_GetSize(GetSameSize), 0u);
   // Cuts the cycle a, b, a, so that the two articles don't keep each other alive after the test.
   b->SetSubstitute(nullptr);
}

TEST(GeneratedData, PartialEqualityForgivesWhatTheOtherLeavesUnset) {
   const Ref<Article> full = MakeArticle("a");
   full->SetPrice(1);
   full->SetNote("n");
   const Ref<Article> sparse = MakeArticle("a");
   EXPECT_FALSE(full->_IsEqual(sparse, false));
   // The comparison is one-sided. The price 1 and the note "n" are forgiven because the argument
   // leaves them unset; the other way round the argument has them and the sparse article does not,
   // so the result is false.
   EXPECT_TRUE(full->_IsEqual(sparse, true));
   EXPECT_FALSE(sparse->_IsEqual(full, true));
   EXPECT_FALSE(full->_IsEqual(nullptr, true));
   EXPECT_FALSE(full->_IsEqual(Ref<Any>(new Book), true));
}

TEST(GeneratedData, DifferencesNameTheFields) {
   const Ref<Book> a = new Book;
   const Ref<Book> b = new Book;
   EXPECT_THAT(Diff(a, b), IsEmpty());
   b->SetPrice(2);
   b->SetClass("novel");
   b->SetSuccessor(std::string("x"));
   // The order is not that of the setters: class is set before successor but named after it.
   EXPECT_THAT(Diff(a, b), ElementsAre("p.price", "p.successor", "p.class"));
   // Objects of different classes are not compared field by field; the path of the whole object is
   // the one difference.
   EXPECT_THAT(Diff(a, MakeArticle("")), ElementsAre("p"));
}

TEST(GeneratedFault, IsCaughtAsWhatItIsAndAsItsBases) {
   const Ref<SoldOut> fault = new SoldOut("tea", 0);
   EXPECT_THROW(fault->Throw(), SoldOut::Exception);
   EXPECT_THROW(fault->Throw(), Tavor::RuntimeFault::Exception);
   const std::unique_ptr<Lumarin::Exception> kept(fault->CreateException());
   try {
      // Throwing through the base pointer must keep the exception's own class. A plain throw of
      // the dereferenced pointer would slice it to Lumarin::Exception, and the handler below would
      // not match.
      kept->Throw();
   } catch (const Tavor::MethodFault::Exception& e) {
      EXPECT_STREQ(e.what(), "shop.SoldOut");
      EXPECT_EQ(e.GetFault(), fault);
   }
   // Faults differ, but their difference names none of their own fields.
   const Ref<SoldOut> other = new SoldOut("coffee", 0);
   EXPECT_FALSE(fault->_IsEqual(other, false));
   EXPECT_THAT(Diff(fault, other), IsEmpty());
}

// A served counter that notes how it was called.
class ServedCounter : public virtual CashCounter, public Tavor::ManagedObjectImpl {
public:
   int GetLength() override { return 3; }
   // Puts what arrived into the answer: "q", Green and two numbers give "q green 2", while an
   // unset color and null numbers add just " any".
   std::string Ask(const std::string& question, const Optional<Color>& color, Array<int>* numbers) override {
      return question + (color.IsSet() ? color.Get() == Color::Red ? " red" : " green" : " any") +
             (numbers ? " " + std::to_string(numbers->GetLength()) : "");
   }
   void GetArticles(Ref<DataArray<Article>>& result) override { result = articles; }
   bool IsOpen() override { return isOpen; }
   // The call is counted before anything can fail, so a count of 0 proves that the method was
   // never entered. More than one piece throws SoldOut and leaves the result alone.
   void Buy(const std::string& key, int count, Article* wrapping, Ref<Article>& result) override {
      ++calls;
      if (count > 1)
         throw SoldOut::Exception(new SoldOut(key, 1));
      result = wrapping ? wrapping : MakeArticle(key).Get();
   }
   void Close() override { isOpen = false; }

   // Stays null unless a test fills it, which lets the stub show what it makes of a null array.
   Ref<DataArray<Article>> articles;
   bool isOpen = true;
   int calls = 0;
};

// Carries each call straight to a served object.
class DirectAdapter : public Tavor::StubAdapter, public Lumarin::ObjectImpl {
public:
   explicit DirectAdapter(Tavor::ManagedObject* object) : _object(object) {}

   void Invoke(MoRef*, Tavor::ManagedMethod*, RefVector<Any>&, Tavor::RequestContext*, Ref<Any>&) override {
      ADD_FAILURE() << "generated stubs use the _Task forms";
   }
   void Invoke_Task(MoRef*, Tavor::ManagedMethod* method, RefVector<Any>& args, Tavor::RequestContext*,
                    Ref<Any>& result) override {
      method->Dispatch(_object, args, result);
   }
   void StartInvoke(MoRef*, Tavor::ManagedMethod*, RefVector<Any>&, Tavor::RequestContext*,
                    const Tavor::InvokeCompletion&, Ref<Lumarin::System::ScheduledItem>&) override {}
   // Runs the call at once on the caller's thread, and the completion is called before this
   // returns. A failing call throws out of here before reaching the completion.
   void StartInvoke_Task(MoRef*, Tavor::ManagedMethod* method, RefVector<Any>& args, Tavor::RequestContext*,
                         const Tavor::InvokeCompletion& completion,
                         Ref<Lumarin::System::ScheduledItem>&) override {
      Ref<Any> result;
      method->Dispatch(_object, args, result);
      completion(nullptr, nullptr, result);
   }
   void Terminate(const Lumarin::Exception*) override {}
   void Close() override {}
   void GetBindingInfo(const std::type_info&, Ref<Lumarin::System::BindingInfo>&,
                       Ref<Lumarin::System::BindingInfo>&) override {}

private:
   const Ref<Tavor::ManagedObject> _object;
};

class GeneratedManaged : public testing::Test {
protected:
   GeneratedManaged() {
      Ref<Tavor::Stub> created;
      GetMoType<CashCounter>()->CreateStub("c", new DirectAdapter(served), created);
      stub = Lumarin::NarrowToType<CashCounterStub>(created);
   }

   // Initialized before the constructor's body runs, which hands it to the adapter.
   const Ref<ServedCounter> served = new ServedCounter;
   Ref<CashCounterStub> stub;
};

TEST_F(GeneratedManaged, CallsReachTheServedObjectAndComeBack) {
   EXPECT_EQ(stub->_GetType(), GetType<CashCounter>());
   EXPECT_EQ(stub->_GetRef()->ToString(), "shop.CashCounter:c");
   EXPECT_EQ(stub->GetLength(), 3);
   EXPECT_EQ(stub->Ask("q", Color::Green, new Array<int>{1, 2}), "q green 2");
   EXPECT_EQ(stub->Ask("", {}, nullptr), " any");

   Ref<Article> article;
   stub->Buy("tea", 1, nullptr, article);
   EXPECT_EQ(article->GetKey(), "tea");
   EXPECT_THROW(stub->Buy("tea", 2, nullptr, article), SoldOut::Exception);
   EXPECT_EQ(article->GetKey(), "tea");  // a call that fails changes no result

   Ref<DataArray<Article>> articles;
   stub->GetArticles(articles);  // the served object gave null
   ASSERT_TRUE(articles);
   EXPECT_TRUE(articles->IsEmpty());

   EXPECT_TRUE(stub->IsOpen());
   stub->Close();
   EXPECT_FALSE(stub->IsOpen());
}

TEST_F(GeneratedManaged, AsynchronousCallsTellTheirCompletion) {
   Ref<Any> answer;
   Ref<Lumarin::System::ScheduledItem> item;
   // The lambda captures a local by reference, and the answer is read right after the call. Both
   // work because DirectAdapter completes before Buy returns.
   stub->Buy(
      "tea", 1, nullptr,
      [&](Lumarin::System::ScheduledItem*, Lumarin::Exception*, Any* result) { answer = result; }, item);
   EXPECT_EQ(Lumarin::NarrowToType<Article>(answer)->GetKey(), "tea");
}

TEST_F(GeneratedManaged, DispatchRefusesMissingAndWrongArguments) {
   Tavor::ManagedMethod* buy = GetMoType<CashCounter>()->GetMethod("buy");
   const Ref<Any> key = new Primitive<std::string>("tea");
   const Ref<Any> count = new Primitive<int>(1);
   // Each list breaks one rule: no arguments, one too few, a null key, a null count, a string for
   // the count, a string for the wrapping. A null wrapping is allowed, as the good call below
   // shows.
   RefVector<Any> calls[] = {{},
                             {key, count},
                             {nullptr, count, nullptr},
                             {key, nullptr, nullptr},
                             {key, key, nullptr},
                             {key, count, key}};
   for (RefVector<Any>& args : calls) {
      // Starts out filled, so that the check after the throw proves that Dispatch cleared it.
      Ref<Any> result = key;
      EXPECT_THROW(buy->Dispatch(served, args, result), Lumarin::TypeMismatchException);
      EXPECT_FALSE(result);
   }
   EXPECT_EQ(served->calls, 0);

   RefVector<Any> args = {key, count, nullptr};
   Ref<Any> result;
   buy->Dispatch(served, args, result);
   EXPECT_EQ(served->calls, 1);
}

TEST_F(GeneratedManaged, AnObjectOfAnotherTypeIsToldByTheNamesOnTheWire) {
   // The number of arguments is right but all are null, which the book method would refuse as
   // well. The message expected below shows that the object's type is checked first.
   RefVector<Any> args = {nullptr, nullptr, nullptr};
   Ref<Any> result;
   try {
      GetMoType<Till>()->GetMethod("book")->Dispatch(served, args, result);
      ADD_FAILURE();
   } catch (const Lumarin::TypeMismatchException& e) {
      EXPECT_EQ(e.GetMessage(), "Expected Till found CashCounter");
   }
}

TEST(GeneratedDispatch, DemandedArgumentsAreNeverNull) {
   class ServedTill : public virtual Till, public Lumarin::ObjectImpl {
      MoRef* _GetRef() override { return nullptr; }
      void _Unregistered() override {}
      void Book(Article*, MoRef*, Article*) override {}
   };
   // Returns the name of the argument that the fault complains about, or "" if the call went
   // through. A null object raises InvalidArgument here, unlike the null string and int of buy,
   // which raise a type mismatch.
   const auto findMissing = [](RefVector<Any> args) -> std::string {
      try {
         Ref<Any> result;
         GetMoType<Till>()->GetMethod("book")->Dispatch(Ref<Till>(new ServedTill), args, result);
         return "";
      } catch (const Tavor::Fault::InvalidArgument::Exception& e) {
         return static_cast<Tavor::Fault::InvalidArgument*>(e.GetFault())->GetInvalidProperty().Get();
      }
   };
   EXPECT_EQ(findMissing({nullptr, MakeCounterRef("c"), nullptr}), "article");
   EXPECT_EQ(findMissing({MakeArticle("a"), nullptr, nullptr}), "counter");
   // The third argument may be null, so nothing is reported.
   EXPECT_EQ(findMissing({MakeArticle("a"), MakeCounterRef("c"), nullptr}), "");
}

TEST_F(GeneratedManaged, RecordsTellAllThatTheDescriptionSays) {
   Tavor::ManagedObjectType* type = GetMoType<CashCounter>();
   Tavor::ManagedMethod* buy = type->GetMethod("buy");
   // One method record answers differently by the type it is asked for: CashCounter has its own
   // privilege for buy, Counter another.
   EXPECT_EQ(buy->GetPrivilegeId(type), "Shop.BuyHere");
   EXPECT_EQ(buy->GetPrivilegeId(GetMoType<Counter>()), "Shop.Buy");
   RefVector<Tavor::DataObjectType> faults;
   buy->GetFaults(faults);
   EXPECT_THAT(faults, ElementsAre(GetDoType<SoldOut>()));

   Tavor::ManagedMethod* close = type->GetMethod("close");
   EXPECT_TRUE(close->IsTask());
   EXPECT_TRUE(close->IsInternal());
   EXPECT_EQ(close->GetVersion()->GetName(), "shop.version.version2");
   // A task may have no result, and the record then gives null.
   EXPECT_FALSE(close->GetResult());

   const Ref<Article> article = MakeArticle("a");
   DataProperty* code = GetProperty(article, "code");
   EXPECT_TRUE(code->IsSecret());
   EXPECT_EQ(code->GetPrivilegeId(), "Shop.Read");
   EXPECT_EQ(code->GetMsgIdFormat(), "shop.%1");
   EXPECT_TRUE(GetProperty(article, "parts")->IsLinkable());
   // The successor is set as a string, yet its record still tells the type that the string links
   // to.
   EXPECT_EQ(GetProperty(article, "successor")->GetStringLinkType(), GetType<Article>());
}

}  // namespace
}  // namespace Shop
