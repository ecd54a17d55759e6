/*
 * Tests the services and the object registry of the process-wide app, and the accumulators
 * published by path. The registry and the accumulator map outlive a single test, so the tests take
 * out the names they put in.
 */
#include <lumarin/app.h>

#include <gtest/gtest.h>

#include <lumarin/session.h>
#include <lumarin/stats.h>

using namespace Lumarin;
using namespace Lumarin::PerfCounter;

TEST(App, GivesTheServicesOfTheProcess) {
   Service::App* const app = Service::GetApp();
   EXPECT_EQ(app->GetLogger(), Service::GetDefaultLogger());
   EXPECT_EQ(app->GetThreadPool(), System::GetThreadPool());
   EXPECT_EQ(app->GetSessionManager(), GetSessionManager());
   Ref<Service::Config::View> settings;
   app->GetConfig()->GetView(settings);
   settings->SetInt("apptest/limit", 5);
   // A view of "apptest" reaches the same value by the rest of the path.
   app->GetConfig()->GetView("apptest", settings);
   int limit = 0;
   EXPECT_TRUE(settings->GetInt("limit", limit));
   EXPECT_EQ(limit, 5);
}

TEST(App, FindsRegisteredObjects) {
   Service::App* const app = Service::GetApp();
   const Ref<ObjectImpl> object(new ObjectImpl), other(new ObjectImpl);
   // Starts out non-null to show that a failed lookup leaves it alone.
   Ref<Object> found(other);
   EXPECT_THROW(app->LookupObject("it", found), NotFoundException);
   EXPECT_EQ(found, other);
   app->RegisterObject("it", object);
   EXPECT_THROW(app->RegisterObject("it", other), AlreadyExistsException);
   app->LookupObject("it", found);
   EXPECT_EQ(found, object);

   Ref<ObjectImpl> narrowed;
   Service::LookupObject("it", narrowed);
   EXPECT_EQ(narrowed, object);
   // The object exists but is a plain ObjectImpl, so the error differs from that for an unknown
   // name.
   Ref<PublishedAccumulator> mismatched;
   EXPECT_THROW(Service::LookupObject("it", mismatched), TypeMismatchException);

   // These references must go first, or the count below could not come down to the one held by
   // `object`. The repeated call shows that an unknown name is no error.
   found = nullptr;
   narrowed = nullptr;
   app->UnregisterObject("it");
   app->UnregisterObject("it");
   EXPECT_EQ(object->GetRefCount(), 1);
}

TEST(Stats, AccumulatorsArePublishedByPath) {
   AccumulatorMap* const map = GetPublishedAccumulatorMap();
   Ref<PublishedAccumulator> first, second;
   map->Add("/a", first);
   // Adding a path that is taken hands back the accumulator already there.
   map->Add("/a", second);
   EXPECT_EQ(first, second);
   EXPECT_TRUE(first->IsPublished());
   first->Record(5);
   first->Record(-2);
   EXPECT_EQ(first->GetCount(), 2);
   EXPECT_EQ(first->GetTotal(), 3);
   map->Remove("/a");
   map->Remove("/a");
   EXPECT_FALSE(first->IsPublished());
   // Unlike the failed LookupObject above, a failed Find clears its result.
   map->Find("/a", second);
   EXPECT_FALSE(second);
}

TEST(Stats, MetersPublishThemselves) {
   const Ref<MeterAccumulator> meter(new MeterAccumulator("/meter")), rival(new MeterAccumulator("/meter"));
   meter->Register();
   EXPECT_THROW(rival->Register(), AlreadyExistsException);
   EXPECT_THROW(meter->Register(), AlreadyExistsException);
   // The rival was never registered, so this must not remove the meter that holds the path; the
   // Add below still finds that one.
   rival->Unregister();
   Ref<PublishedAccumulator> found;
   GetPublishedAccumulatorMap()->Add("/meter", found);
   EXPECT_EQ(found, meter);
   meter->Unregister();
   EXPECT_FALSE(meter->IsPublished());
   // Succeeds now because the path is free again.
   rival->Register();
   rival->Unregister();
}
