#pragma once

#include <atomic>
#include <condition_variable>
#include <mutex>

namespace Tavor {

// Keeps threads that write long values from filling the memory together: short requests may ask for many such
// values. What links and long paths add to them takes some 200 MB for all threads. A thread that needs more
// waits for its turn while others write.
//
// It also goes on if none of them has got on for a second. They write to a host's view, whose code may need
// what this thread holds.
class TextShare {
public:
   // Waits until there is room for `size` bytes. They are taken until this object is gone.
   explicit TextShare(unsigned long long size);
   ~TextShare();
   TextShare(const TextShare&) = delete;

   // This thread gets on, so others go on waiting for it. For one with a small share nobody waits.
   void NoteProgress() const {
      if (_size > 0)
         ++_progress;
   }

private:
   static const unsigned long long SMALL = 8000000;
   static inline std::atomic<unsigned> _progress{0};
   static inline std::mutex _lock;
   static inline std::condition_variable _changed;
   static inline long long _turn = 0, _lastTurn = 0;             // guarded by _lock
   static inline unsigned long long _taken = 0, _untrimmed = 0;  // guarded by _lock

   const unsigned long long _size;
};

}  // namespace Tavor
