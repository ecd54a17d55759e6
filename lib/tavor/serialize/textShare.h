#pragma once

#include <atomic>

namespace Tavor {

// Keeps threads that write long values from filling the memory together: short requests may ask for many such
// values. What links and long paths add to them may take some 200 MB, all threads together. A thread for
// which there is no room waits for its turn while others write.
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
   static inline std::atomic<unsigned> _progress{0};  // of all threads

   const unsigned long long _size;  // 0 for a small share
};

}  // namespace Tavor
