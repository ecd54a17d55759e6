#pragma once

#include <atomic>
#include <thread>

#include <lumarin/impersonate.h>

// While it lives, the process runs calls as their users. A thread is one session's user, or the process.
class Users {
public:
   Users() { Lumarin::Impersonate::SetImpersonateManager(_manager); }
   Users(const Users&) = delete;
   ~Users() {
      while (_manager->running > 0)  // a thread may have answered, and not yet gone back to the process
         std::this_thread::yield();
      Lumarin::Impersonate::SetImpersonateManager(nullptr);
   }

   static Lumarin::Session* GetCurrent() { return Manager::current; }
   void Refuse(Lumarin::Session* session) { _manager->refused = session; }

private:
   class Manager : public virtual Lumarin::Impersonate::ImpersonateManager, public Lumarin::ObjectImpl {
   public:
      bool IsImpersonatingSession(Lumarin::Session* session) override { return current == session; }
      bool Impersonate(Lumarin::Session* session) override {
         if (current != nullptr || session == refused)
            return false;
         running++;
         current = session;
         return true;
      }
      bool RevertToSelf(Lumarin::Session*) override {
         current = nullptr;
         running--;
         return true;
      }

      static inline thread_local Lumarin::Session* current = nullptr;
      std::atomic<Lumarin::Session*> refused{nullptr};
      std::atomic<int> running{0};  // threads that are some user
   };

   const Lumarin::Ref<Manager> _manager{new Manager()};
};
