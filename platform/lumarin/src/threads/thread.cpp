#include <lumarin/thread.h>

#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <memory>
#include <thread>
#include <typeinfo>
#include <utility>

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>
#include <ext/stdio_filebuf.h>

#include "base/deadline.h"
#include "base/foreign_call.h"
#include "base/panic_hooks.h"
#include "thread_record.h"

namespace Lumarin {

namespace {

#if defined(__SANITIZE_THREAD__) || defined(__SANITIZE_ADDRESS__)
const std::size_t STACK_SIZE = 4 << 20;  // the sanitizers keep data of their own on each stack
#else
const std::size_t STACK_SIZE = 1 << 20;  // many threads must fit into a 32-bit address space
#endif

std::atomic<bool> hasLostServingThreads(false);
std::atomic<bool> hasServingThreads(false);  // started in this process

pthread_key_t GetRecordKey();

// Values ask for their thread while they are released, so the record stays in place until they are gone.
void ReleaseRecord(void* pointer) {
   ThreadRecord* const record = static_cast<ThreadRecord*>(pointer);
   pthread_setspecific(GetRecordKey(), record);
   record->ReleaseValues();
   pthread_setspecific(GetRecordKey(), nullptr);
   delete record;
}

// A pthread key and no thread_local object: exit handlers still ask for their thread.
pthread_key_t GetRecordKey() {
   static const pthread_key_t key = [] {
      pthread_key_t made;
      LUMARIN_ASSERT(pthread_key_create(&made, ReleaseRecord) == 0, "pthread_key_create() == 0",
                     "platform/lumarin/src/threads/thread");
      return made;
   }();
   return key;
}

void AddStateLabels(std::vector<std::string>& labels) {
   for (const auto* describe : GetThreadRecord().states)
      labels.push_back((*describe)());
}

bool StartDetachedThread(void* (*run)(void*), void* argument) {
   pthread_attr_t attributes;
   if (pthread_attr_init(&attributes) != 0)
      return false;
   pthread_attr_setstacksize(&attributes, STACK_SIZE);
   pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
   pthread_t thread;
   const bool isStarted = pthread_create(&thread, &attributes, run, argument) == 0;
   pthread_attr_destroy(&attributes);
   return isStarted;
}

// Gives exit() a second, in a child that lacks serving threads. One of them may have held a lock that exit
// handlers or destructors wait for, and in the child nobody releases it.
//
// exit() begins with the thread_local objects of its thread, so this is one. An exit handler can't be
// registered while the process forks: that takes a lock, which another thread may have held as well.
class ExitLimit {
public:
   ~ExitLimit() {
      // If the child has further threads, perhaps only this one ends. One of them may also wait for input,
      // with the lock of its file held.
      if (_tasksAtFork != 0 && CountTasks() == _tasksAtFork)
         BeginSecond(nullptr);
      const auto beginAgain = [](int wanted, void*) {
         _status = wanted;
         BeginSecond(stdout);
      };
      on_exit(beginAgain, nullptr);
   }

private:
   // First writes that file, or all if it is null: whoever reads them may be slow, and exit() itself writes
   // them too late.
   static void BeginSecond(std::FILE* written) {
      if (hasServingThreads)  // a daemon, which may have much to save
         return;
      std::fflush(written);
      if (WritesToFile(std::cout.rdbuf()))
         std::cout.rdbuf()->pubsync();  // flush() may throw
      std::signal(SIGALRM, [](int) { _exit(_status); });
      sigset_t alarms;
      sigemptyset(&alarms);
      sigaddset(&alarms, SIGALRM);
      pthread_sigmask(SIG_UNBLOCK, &alarms, nullptr);
      alarm(1);
   }

   // Not if the buffer is of a class of the host's: it may wait for a lock too.
   static bool WritesToFile(const std::streambuf* buffer) {
      return buffer && (typeid(*buffer) == typeid(std::filebuf) ||
                        typeid(*buffer) == typeid(__gnu_cxx::stdio_filebuf<char>));
   }

   // The threads and a constant, which an emulator makes larger. 0 if the system doesn't tell.
   static nlink_t CountTasks() {
      struct stat tasks;
      return stat("/proc/self/task", &tasks) == 0 ? tasks.st_nlink : 0;
   }

   static inline volatile std::sig_atomic_t _status = EXIT_FAILURE;  // until exit() tells the real one
   const nlink_t _tasksAtFork = CountTasks();
};

}  // namespace

ThreadRecord& GetThreadRecord() {
   void* record = pthread_getspecific(GetRecordKey());
   if (!record) {
      record = new ThreadRecord;
      pthread_setspecific(GetRecordKey(), record);
   }
   return *static_cast<ThreadRecord*>(record);
}

void ThreadRecord::ReleaseValues() {
   // A value's destructor may set another value. What is still there after the last round goes with the
   // record.
   for (int round = 0; round < PTHREAD_DESTRUCTOR_ITERATIONS && !thread._values.empty(); ++round)
      std::exchange(thread._values, {});
}

void StartThread(Functor<void> run) {
   std::unique_ptr<Functor<void>> handedOver(new Functor<void>(std::move(run)));
   const auto callOnce = [](void* functor) -> void* {
      const std::unique_ptr<Functor<void>> own(static_cast<Functor<void>*>(functor));
      CallForeign("Unhandled exception in a thread: %1", *own);
      return nullptr;
   };
   if (!StartDetachedThread(callOnce, handedOver.get()))
      throw InternalErrorException("The system has no room for another thread");
   handedOver.release();
}

bool StartServingThread(void* (*run)(void*), void* argument) {
   NoteServingThread();
   hasServingThreads = true;
   return StartDetachedThread(run, argument);
}

bool HasLostServingThreads() {
   return hasLostServingThreads;
}

void NoteServingThread() {
   static const int isRegistered = pthread_atfork(nullptr, nullptr, [] {
      hasLostServingThreads = true;
      hasServingThreads = false;
#ifndef __SANITIZE_THREAD__  // it may wait for ever in a child that takes memory, as this does
      thread_local const ExitLimit limit;
#endif
   });
   (void)isRegistered;
}

namespace System {

int ReserveTlsKey() {
   static std::atomic<int> lastKey(0);
   return ++lastKey;
}

// Nothing to give back: keys are not used again. Exit handlers call this when their thread may be gone.
void ReleaseTlsKey(int) {}

Object* Thread::GetTls(int key) {
   const auto found = _values.find(key);
   return found == _values.end() ? nullptr : found->second.Get();
}

void Thread::SetTls(int key, Object* value) {
   Ref<Object> held(value);
   std::swap(_values[key], held);
   // The old value is released here, with the new one in place: its destructor may call back.
}

void Thread::Sleep(long long duration) {
   const Deadline end = Deadline::After(duration);
   while (const long long rest = end.GetRest())
      std::this_thread::sleep_for(std::chrono::microseconds(std::min(rest, Deadline::LONGEST_SLEEP)));
}

Thread* GetThisThread() {
   return &GetThreadRecord().thread;
}

ThreadState::ThreadState(const std::string& text) : ThreadState([text] { return text; }) {}

ThreadState::ThreadState(std::function<std::string()> describe) : _describe(std::move(describe)) {
   GetThreadRecord().states.push_back(&_describe);
   if (panicStateHook == nullptr)  // all threads read it
      panicStateHook = AddStateLabels;
}

ThreadState::~ThreadState() {
   GetThreadRecord().states.pop_back();
}

Object* ScheduledItemMixin::GetData() {
   return _data;
}

void ScheduledItemMixin::SetData(Object* data) {
   _data = data;
}

CancellableItem::CancellableItem(const Functor<bool>& cancel) : cancelFn(cancel) {}

bool CancellableItem::Cancel() {
   return cancelFn();
}

}  // namespace System
}  // namespace Lumarin
