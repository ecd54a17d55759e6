/*
 * Connects the service interface to a DornDb: it keeps callbacks for path patterns and tells which
 * user or socket is behind a connection. Paths are resolved against "/" first, so a watch is found
 * again under its plain form. The registry holds one watch for each pattern and hands it to the
 * tree as well. Service and registries each have a reference to the same DornDb, which the service
 * closes when it is destroyed.
 */
#include <lumarin/dorn_svc.h>

#include <unordered_map>

#include <lumarin/exception.h>

#include "db.h"

namespace Lumarin {
namespace Dorn {
namespace {

class DornCallbackRegistryImpl : public virtual DornCallbackRegistry, public ObjectImpl {
public:
   explicit DornCallbackRegistryImpl(DornDb* db) : _db(db) {}

   void RegisterCallback(const std::string& pattern, int mode,
                         const Functor<void, DornUpdateInfo*>& callback) override {
      std::string plain;
      if (Resolve("/", pattern.c_str(), plain) < 0 || !callback.IsSet())
         throw InvalidArgumentException(pattern);
      if (IsKeepAlive(plain))
         _db->Refresh(plain);  // a guest hears of these only when it has asked
      Replace(plain, std::make_shared<Watch>(plain, callback, mode == NEW_ONLY));
   }

   void UnregisterCallback(const std::string& pattern) override {
      std::string plain;
      if (Resolve("/", pattern.c_str(), plain) == 0)
         Replace(plain, nullptr);
   }

   std::string GetUpdateConnection(const std::string& path) override {
      std::string plain;
      // The result is empty when the path can't be resolved or refreshed, and also when the writer
      // below is 0.
      if (Resolve("/", path.c_str(), plain) < 0 || _db->Refresh(plain) < 0)
         return {};
      const Number writer = _db->GetTree().Read(plain).writer;
      return writer ? MakeEntryPath(CONNECTIONS, writer) : std::string();
   }

private:
   // The tree gets to know a watch before this registry does, and forgets it later. The old callback is
   // released without a lock.
   void Replace(const std::string& pattern, std::shared_ptr<Watch> watch) {
      if (watch)
         _db->GetTree().AddWatch(watch);
      {
         const std::lock_guard<std::mutex> lock(_lock);
         const auto slot = _watches.try_emplace(pattern).first;
         // After the swap `watch` holds the old one, if there was one. Registering B over A leaves
         // B in the slot and A to be removed from the tree. Unregistering puts null in the slot,
         // which is then erased.
         slot->second.swap(watch);
         if (!slot->second)
            _watches.erase(slot);
      }
      if (watch)
         _db->GetTree().RemoveWatch(watch);
   }

   const Ref<DornDb> _db;
   std::mutex _lock;
   std::unordered_map<std::string, std::shared_ptr<Watch>> _watches;  // guarded by _lock
};

class DornSvcImpl : public virtual DornSvc, public ObjectImpl {
public:
   explicit DornSvcImpl(DornDb* db) : _db(db) {}
   ~DornSvcImpl() override { _db->Close(); }

   DornDb* GetDb() override { return _db; }
   void GetCallbackRegistry(Ref<DornCallbackRegistry>& out) override {
      out = new DornCallbackRegistryImpl(_db);
   }

   void GetBindingInfo(const std::string& path, const std::type_info& kind, Ref<System::BindingInfo>& first,
                       Ref<System::BindingInfo>& second) override {
      // Cleared first, so that the early returns below leave both null, as does a kind that
      // matches neither test.
      first = second = nullptr;
      std::string plain;
      if (Resolve("/", path.c_str(), plain) < 0)
         return;
      // A connection that is not known any more has no user. It must not get this one's.
      const std::optional<Identity> identity = _db->Identify(GetConnectionNumber(plain));
      if (!identity)
         return;
      if (kind == typeid(Sentrin::SentrinBindingInfo) && !identity->userName.empty())
         first = new Sentrin::SentrinBindingInfo(identity->userName);
      // One object serves as both here; for a user binding only `first` is set.
      if (kind == typeid(System::NamedPipeBindingInfo) && !identity->socketPath.empty())
         first = second = new System::NamedPipeBindingInfo(identity->socketPath);
   }

   void NoteConnection(const std::string&) override {}
   void CloseConnection(const std::string&) override {}

private:
   const Ref<DornDb> _db;
};

}  // namespace

Ref<DornSvc> MakeSvc(DornDb* db) {
   return new DornSvcImpl(db);
}

}  // namespace Dorn
}  // namespace Lumarin
