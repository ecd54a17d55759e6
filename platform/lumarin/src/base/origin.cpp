#include "origin.h"

#include <pthread.h>

#include <atomic>

namespace Lumarin {
namespace {

// On the way to this process, since somebody first asked. To ask the system for its number takes as long as
// to send.
std::atomic<int> forks(0);

}  // namespace

Origin::Origin() : _forks(forks) {
   static const int isRegistered = pthread_atfork(nullptr, nullptr, [] { ++forks; });
   (void)isRegistered;
}

bool Origin::IsForked() const {
   return forks != _forks;
}

}  // namespace Lumarin
