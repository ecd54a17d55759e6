#pragma once

#include <atomic>
#include <mutex>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace Detail {

// The lock inside a reader/writer-lockable object: many readers or one writer. It doesn't know which threads
// hold it.
//
// A waiting writer keeps new readers out. Writers don't queue in order, and they may pass waiting readers
// some times in a row, which keeps a contended lock busy; then those readers get their turn.
class SharedLock {
public:
   void LockShared();
   void UnlockShared();
   void LockExclusive();
   void UnlockExclusive();

   // Makes a reader the writer, before all threads that wait. False when another reader is doing so.
   bool Upgrade();
   void Downgrade();

private:
   bool TryLockShared();
   void WaitForReaders(unsigned own);
   void Release(unsigned part);
   void AdmitWaitingReaders();

   std::atomic<unsigned> _state{0};
   std::atomic<int> _waitingWriters{0};
   std::mutex _writing;           // the writer's, unless it is an upgraded reader
   int _passes = 0;               // guarded by _writing
   unsigned _waitingReaders = 0;  // these two are guarded by the waiting room
   unsigned _turn = 0;
};

}  // namespace Detail
}  // namespace Lumarin
