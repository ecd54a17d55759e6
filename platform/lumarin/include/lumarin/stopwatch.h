#pragma once

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {
namespace System {

// Tells whether something took too long, cheaply enough for hot code: for a threshold of a second or more it
// reads a clock that is good to some milliseconds only. All times are microseconds.
class Stopwatch {
public:
   explicit Stopwatch(long long threshold) : _threshold(threshold), _start(Now()) {}

   // True when more than the threshold has gone by.
   bool Stop() {
      _elapsed = Now() - _start;
      return _elapsed > _threshold;
   }
   long long GetElapsed() const { return _elapsed; }  // until `Stop`

private:
   long long Now() const;

   const long long _threshold;
   const long long _start;
   long long _elapsed = 0;
};

}  // namespace System
}  // namespace Lumarin
