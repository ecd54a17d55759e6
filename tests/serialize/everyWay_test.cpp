// Random values of every type, written and read back in every way that there is.

#include <map>

#include <gmock/gmock.h>

#include <lumarin/exception.h>

#include <links.h>
#include <tavor/diff.h>
#include <tavor/dornAdapter.h>
#include <tavor/managedObjectImpl.h>
#include <tavor/simpleText.h>
#include "passBySoap.h"
#include "support/dornTrees.h"
#include "support/dynamicTypes.h"
#include "support/longRun.h"
#include "support/randomValue.h"
#include "support/storedText.h"

namespace Test {
namespace {

using namespace Tavor;

// Made at run time, with fields of the kinds that refer to others.
void CreateCrateType() {
   const DynamicTypes types("store.", "store.version.version1");
   types.CreateDataType(
      "Crate", {types.DescribeProperty("key", GetType<std::string>()),
                types.DescribeProperty("node", GetType<Net::Node>(), F_OPTIONAL | F_LINKABLE),
                types.DescribeProperty("nodes", GetType<Net::Node>(), F_ARRAY | F_OPTIONAL | F_LINKABLE),
                types.DescribeProperty("first", GetType<Net::Node>(), F_OPTIONAL | F_LINK),
                types.DescribeProperty("best", GetType<Net::Node>(), F_ARRAY | F_OPTIONAL | F_LINK),
                types.DescribeProperty("content", GetType<Any>(), F_OPTIONAL)});
}

// Over SOAP, names and paths in an any become texts.
std::vector<Type*> GetTypesOfAny(Version* version, bool withNames) {
   boost::unordered_map<std::string, Type*> registered;
   GetTypeMap()->GetMap(registered);
   std::vector<Type*> types;
   for (const auto& [name, type] : std::map<std::string, Type*>(registered.begin(), registered.end())) {
      const Type::Kind kind = type->GetKind();
      const bool isName = Type::KIND_TYPE_NAME <= kind && kind <= Type::KIND_PROPERTY_PATH;
      if ((isName && !withNames) || kind == Type::KIND_ANY || kind == Type::KIND_ARRAY ||
          !type->IsVisible(version))
         continue;
      if (auto dataType = dynamic_cast<DataObjectType*>(type)) {
         try {
            Ref<Any> instance;
            dataType->CreateInstance(instance);
         } catch (const Lumarin::TypeMismatchException&) {
            continue;  // abstract
         }
      }
      types.push_back(type);
      types.push_back(type->GetArrayType());
   }
   return types;
}

class Shelf : public virtual Store::Shelf, public ManagedObjectImpl {
public:
   Shelf() : ManagedObjectImpl("shelf") {}
   void GetBoxes(Ref<DataArray<Store::Box>>&) override {}
   void Find(const std::string&, const Lumarin::Optional<bool>&, Ref<Store::Box>&) override {}
   void Echo(Any* value, Ref<Any>& result) override { result = value; }
};

// Calls a method that gives its argument back.
class Database {
public:
   Database() {
      CreateDefaultAdapterServer(_server);
      _server->RegisterManagedObject(_shelf);
      CreateDornServerAdapter(Lumarin::Service::GetDefaultLogger(), _server, _svc, "/store/", _host);
      _host->Start();
      CreateDornStubAdapter(Lumarin::Service::GetDefaultLogger(), _svc, "/store/", _client);
   }
   ~Database() {
      _client->Close();
      _host->Stop();
      _server->UnregisterManagedObject(_shelf);
   }

   Ref<Any> Pass(Any* value) {
      Ref<Any> result;
      Ref<Store::ShelfStub>(new Store::ShelfStub("shelf", _client, nullptr))->Echo(value, result);
      return result;
   }

private:
   const Ref<Lumarin::Dorn::DornSvc> _svc = ConnectHere(MakeTreeName(), "host");
   const Ref<Shelf> _shelf = new Shelf();
   Ref<AdapterServer> _server;
   Ref<DornServerAdapter> _host;
   Ref<StubAdapter> _client;
};

// Fails unless each object that was linkable or linked to is one again, wherever it stands. Each any has
// objects of its own, but for those within another.
class Twins {
public:
   explicit Twins(bool areInAny = false) : _areInAny(areInAny) {}

   void Compare(Any* value, Any* result) { Compare(value, result, false); }

private:
   void ComparePart(bool isAny, Any* part, Any* twin, bool isShared) {
      if (isAny && !_areInAny)
         Twins(true).Compare(part, twin);
      else
         Compare(part, twin, isShared && !isAny);
   }

   void Compare(Any* value, Any* result, bool isShared) {
      if (const auto* array = dynamic_cast<const DataArrayBase*>(value)) {
         const bool holdsAnys = dynamic_cast<const DataArray<Any>*>(value) != nullptr;
         for (int i = 0; i < array->GetLength(); i++)
            ComparePart(holdsAnys, array->GetAt(i), Lumarin::NarrowToType<DataArrayBase>(result)->GetAt(i),
                        isShared);
         return;
      }
      auto* object = dynamic_cast<DataObject*>(value);
      if (object == nullptr)
         return;
      if (isShared) {
         const auto [known, isNew] = _twins.emplace(value, result);
         EXPECT_EQ(known->second, result) << value->_GetType()->GetName();
         if (!isNew)
            return;
      }
      for (const Ref<DataProperty>& property : object->_GetDataType()->GetProperties()) {
         const Type::Kind kind = property->GetType()->GetKind();
         if (IsPrimitiveKind(kind) || !property->IsSet(object))
            continue;
         Ref<Any> part, twin;
         property->GetObject(object, part);
         property->GetObject(Lumarin::NarrowToType<DataObject>(result), twin);
         ComparePart(kind == Type::KIND_ANY || kind == Type::KIND_FAULT, part, twin,
                     property->IsLinkable() || property->IsLink());
      }
   }

   const bool _areInAny;
   std::map<Any*, Any*> _twins;
};

// Fails when it is refused without a reason.
bool CanBeStored(Any* value, bool lacksKey) {
   try {
      WriteStored(value, nullptr);
      EXPECT_FALSE(lacksKey);
      return true;
   } catch (const Lumarin::NotInitializedException& e) {
      EXPECT_TRUE(lacksKey) << e.what();
   } catch (const Lumarin::InvalidArgumentException& e) {
      EXPECT_THAT(e.what(), testing::HasSubstr("too much that lies deep, or that links lead to"));
   }
   return false;
}

TEST(EveryWay, RandomValuesReadBack) {
   CreateCrateType();
   Database database;
   const auto store = [](Version* version) {
      return [=](Any* value) { return ReadStored(WriteStored(value, version), nullptr); };
   };
   const auto writeStored = [](Any* value) { return WriteStored(value, nullptr); };
   const auto writeSoap = [](Any* value) { return SerializeObjectToSoap(value, GetVersion()); };
   const struct {
      const char* name;
      std::function<Ref<Any>(Any*)> pass;
      std::function<std::string(Any*)> write;
      bool isSoap;  // a link is a key there; elsewhere it is the object, which may stand nowhere else
   } ways[] = {{"store", store(nullptr), writeStored, false},
               {"store of a version", store(GetVersion()), writeStored, false},
               {"database", [&](Any* value) { return database.Pass(value); }, writeStored, false},
               {"SOAP stream", PassByStream, writeSoap, true},
               {"SOAP document", PassByDocument, writeSoap, true}};

   RunWithSeeds(600, [&](unsigned seed) {
      const Links links = seed % 2 ? Links::BY_KEY : Links::ANYWHERE;
      const std::vector<Type*> types = GetTypesOfAny(GetVersion(), links == Links::ANYWHERE);
      ASSERT_GT(types.size(), 90u);
      RandomValues values(seed, GetVersion(), types, links);
      const Ref<Any> value = values.Make(seed % 3 ? GetType<Any>() : types[seed / 3 % types.size()], 5);
      const bool isStorable = CanBeStored(value, values.LacksKey());
      for (const auto& way : ways) {
         SCOPED_TRACE(way.name);
         if (way.isSoap ? links == Links::ANYWHERE : !isStorable)
            continue;
         const Ref<Any> result = way.pass(value);
         EXPECT_EQ(way.write(result), way.write(value));
         EXPECT_TRUE(AreEqualAnys(value, result));
         if (links == Links::BY_KEY) {
            EXPECT_EQ(FormatObject(result, 0), FormatObject(value, 0));
         }
         Twins().Compare(value, result);
      }
   });
}

}  // namespace
}  // namespace Test
