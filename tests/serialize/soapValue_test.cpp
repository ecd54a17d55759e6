#include <gtest/gtest.h>

#include <lumarin/log.h>
#include <lumarin/stream.h>

#include <links.h>
#include <qadel/core/faults.h>
#include <store.h>
#include <tavor/soapDeserialize.h>
#include <tavor/soapSerialize.h>
#include "support/randomValue.h"

namespace Test {
namespace {

using Tavor::GetType;

Tavor::Version* GetVersion() {
   return Tavor::FindVersionByQadelName("store.version.version1");
}

std::vector<Type*> GetTypesOfAny() {
   std::vector<Type*> types = {GetType<bool>(),
                               GetType<signed char>(),
                               GetType<short>(),
                               GetType<int>(),
                               GetType<long long>(),
                               GetType<float>(),
                               GetType<double>(),
                               GetType<std::string>(),
                               GetType<Lumarin::System::DateTime>(),
                               GetType<Tavor::Uri>(),
                               GetType<Tavor::Binary>(),
                               GetType<Store::Mood>(),
                               GetType<Tavor::ManagedObject>(),
                               GetType<Store::Box>(),
                               GetType<Store::BigBox>(),
                               GetType<Store::Full>()};
   for (int i = 0, count = static_cast<int>(types.size()); i < count; i++)
      types.push_back(types[i]->GetArrayType());
   return types;
}

// As the result of a call: its reader works on a parsed document.
Ref<Any> PassByDocument(Any* value) {
   Tavor::ManagedMethod* method = Tavor::GetMoType<Store::Shelf>()->GetMethod("echo");
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   Ref<Lumarin::StringWriter> writer;
   Lumarin::CreateStringWriter(writer);
   Tavor::SerializeSoapResponse(writer, method, GetVersion(), "", logger, value, "");
   Ref<Lumarin::Reader> reader;
   Lumarin::CreateStringReader(writer->ToString(), reader);
   bool isFault;
   Ref<Any> result;
   Tavor::DeserializeSoapResponse(reader, method, GetVersion(), "", logger, isFault, result);
   return result;
}

Ref<Any> PassByStream(Any* value) {
   Ref<Any> result;
   Tavor::DeserializeSoapToObject(Tavor::SerializeObjectToSoap(value, GetVersion()), result, GetVersion(),
                                  nullptr, nullptr);
   return result;
}

TEST(SoapValue, ReadsBackByBothReaders) {
   for (unsigned seed = 0; seed < 300; seed++) {
      RandomValues values(seed, GetVersion(), GetTypesOfAny());
      Ref<Any> value = values.Make(GetType<Any>(), 5);
      for (auto pass : {PassByStream, PassByDocument}) {
         Ref<Any> result = pass(value);
         const std::string text = Tavor::SerializeObjectToSoap(value, GetVersion());
         ASSERT_EQ(Tavor::SerializeObjectToSoap(result, GetVersion()), text) << "seed " << seed;
         ASSERT_TRUE(value->_IsEqual(result, false)) << "seed " << seed << ": " << text;
      }
   }
}

TEST(SoapValue, LinksLeadToTheObjectsOfTheValue) {
   Ref<Net::Node> a = new Net::Node(), b = new Net::Node();
   a->SetKey("a");
   b->SetKey("b");
   Ref<Net::Team> team = new Net::Team();
   team->SetMembers(Tavor::NewDataArray(a.Get(), b.Get()));
   team->SetLeader(b);
   team->SetDeputies(Tavor::NewDataArray(b.Get(), a.Get()));
   Ref<Any> value = PassByDocument(team);
   Net::Team* result = Lumarin::NarrowToType<Net::Team>(value);
   auto members = result->GetMembers();
   EXPECT_EQ(result->GetLeader(), members->GetAt(1));
   EXPECT_EQ(result->GetDeputies()->GetAt(0), members->GetAt(1));
   EXPECT_EQ(result->GetDeputies()->GetAt(1), members->GetAt(0));

   team->SetMembers(Tavor::NewDataArray(a.Get()));
   EXPECT_THROW(PassByDocument(team), Tavor::Fault::SystemError::Exception);
}

}  // namespace
}  // namespace Test
