#include "textShare.h"

#include <algorithm>
#include <chrono>

#include <malloc.h>

#include "textLimit.h"

namespace Tavor {

TextShare::TextShare(unsigned long long size) : _size(size > SMALL ? size : 0) {
   if (_size == 0)
      return;
   std::unique_lock<std::mutex> lock(_lock);
   const long long turn = _lastTurn++;
   const auto hasRoom = [&] { return turn <= _turn && (_taken == 0 || _taken + _size <= TextLimit::FREE); };
   unsigned progress;
   do
      progress = _progress;
   while (!_changed.wait_for(lock, std::chrono::seconds(1), hasRoom) && _progress != progress);
   ++_progress;  // so that none of the others goes on for the same reason
   _turn = std::max(_turn, turn + 1);
   _taken += _size;
   _untrimmed += _size;
   const bool keepsMuch = _untrimmed > TextLimit::FREE / 2;
   if (keepsMuch)
      _untrimmed = 0;
   lock.unlock();
   _changed.notify_all();
   if (keepsMuch)
      malloc_trim(0);  // each thread keeps what it has freed
}

TextShare::~TextShare() {
   if (_size == 0)
      return;
   const std::lock_guard<std::mutex> lock(_lock);
   _taken -= _size;
   _changed.notify_all();
}

}  // namespace Tavor
