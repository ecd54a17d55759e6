#include <lumarin/system.h>

#include <limits>

#include <lumarin/lasting.h>

namespace Lumarin {
namespace System {

unsigned GetAllocSize(unsigned size) {
   return size;
}

// The heap adds a word to each block, makes blocks of multiples of 8 bytes and none below 16.
unsigned GetAllocSizeOnHeap(unsigned size) {
   const unsigned LARGEST = std::numeric_limits<unsigned>::max() - 11;
   if (size == 0)
      return 0;
   return size <= 4 ? 16 : (std::min(size, LARGEST) + 11) / 8 * 8;
}

void SystemFactory::CreateMutex(Ref<LockableObject>& out) {
   out = new LockableObjectImpl;
}

void SystemFactory::CreateRWLock(RWLockableObject::LockMode mode, Ref<RWLockableObject>& out) {
   out = new RWLockableObjectImpl(mode);
}

SystemFactory* GetSystemFactory() {
   return &GetLasting<SystemFactory>();
}

}  // namespace System
}  // namespace Lumarin
