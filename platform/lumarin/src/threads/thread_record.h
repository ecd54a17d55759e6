#pragma once

#include <functional>
#include <list>
#include <map>
#include <string>
#include <vector>

#include <lumarin/thread.h>

namespace Lumarin {

// What the platform keeps for a thread, also for one that the host has started. It is made when the thread
// first needs it, and goes after the thread has ended. The main thread's stays until the process is gone.
struct ThreadRecord {
   // One hold of a reader/writer lock. The latest stands last.
   struct LockHold {
      const void* lock;
      bool isWrite;
   };

   // Releases the thread's own values, as at its end.
   void ReleaseValues();

   System::Thread thread;
   std::map<std::string, std::string> logContext;
   std::vector<const std::function<std::string()>*> states;  // the outermost first
   std::vector<LockHold> lockHolds;
   std::list<Functor<void>> workWhenUnlocked;  // the earliest first
   bool runsWorkWhenUnlocked = false;
};

ThreadRecord& GetThreadRecord();

// Starts a detached thread, which inherits the caller's signal mask. Throws InternalErrorException when the
// system has no room for one.
void StartThread(Functor<void> run);

// The same for a thread that serves the whole process, as the pool's do. False when there is no room.
bool StartServingThread(void* (*run)(void*), void* argument);

// Whether this process was forked from one with serving threads. They stayed behind, so work that is queued
// for them is never done here.
bool HasLostServingThreads();

// Makes that true in children that are forked from now on. Comes before a serving thread that is started in
// another way.
void NoteServingThread();

}  // namespace Lumarin
