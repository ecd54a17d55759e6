#pragma once

#include <atomic>
#include <memory>

#include <qadel/core/faults.h>
#include <tavor/stub.h>

namespace Tavor {

// Starts an asynchronous call. Its caller has `item` before the completion can run, which may look at it or
// free it. When this throws, no completion comes, and `item` is what it was.
template<class Call, class F>
void StartCall(const Lumarin::Ref<Call>& call, Lumarin::Ref<Lumarin::System::ScheduledItem>& item,
               const F& start) {
   const Lumarin::Ref<Lumarin::System::ScheduledItem> previous = std::exchange(item, call);
   try {
      start();
   } catch (...) {
      if (!call->Abandon())
         return;
      item = previous;
      throw;
   }
}

// An asynchronous call, and its caller's handle. Its outcome and Cancel race for it: the first that claims
// the call completes it, and the other leaves it alone.
//
// SOAP calls don't need this, since an HTTP request ends only once (soapScheduledItem.h).
class PendingCall : public Lumarin::System::ScheduledItemMixin, public Lumarin::ObjectImpl {
public:
   explicit PendingCall(const InvokeCompletion& completion) : _completion(completion) {}

   bool Cancel() override {
      if (!Claim())
         return false;
      Lumarin::System::GetThreadPool()->QueueWork(
         Lumarin::MakeFunctor(this, &PendingCall::CompleteCancelled));
      return true;
   }

   // After a failed start. False when the completion tells how the call ends.
   bool Abandon() {
      if (!Claim())
         return false;
      LetGo();
      return true;
   }

   bool IsClaimed() const { return _isClaimed; }

protected:
   bool Claim() { return !_isClaimed.exchange(true); }

   // Once, after a successful Claim. Either may be null.
   void Complete(MethodFault* fault, Any* result) {
      LetGo();
      const InvokeCompletion completion = std::move(_completion);
      const std::unique_ptr<Lumarin::Exception> error(fault == nullptr ? nullptr : fault->CreateException());
      if (completion.IsSet())
         completion(this, error.get(), result);
   }

   // Releases what the call needs: the caller may keep the handle for long.
   virtual void LetGo() {}

private:
   void CompleteCancelled() { Complete(Lumarin::Ref<MethodFault>(new Fault::RequestCanceled()), nullptr); }

   InvokeCompletion _completion;
   std::atomic<bool> _isClaimed{false};
};

}  // namespace Tavor
