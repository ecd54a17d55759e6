#pragma once

#include <string>

#include <lumarin/visibility.h>

// Fatal stops, for states that only a fault in the program can bring about. Input from outside never gets
// here; it throws.
//
// Each stop writes one line to standard error, hands it to the installed log sink, lists what the thread was
// doing (see System::ThreadState) and aborts the process. They may be called by any thread at any time; a
// stop inside a stop aborts at once.

namespace LUMARIN_PUBLIC Lumarin {

// "Assertion failed: EXPRESSION (SOURCE:LINE)"
[[noreturn]] void PanicAssert(const char* expression, const char* source, int line);

// "Not reached (SOURCE:LINE)"
[[noreturn]] void PanicNotReached(const char* source, int line);

[[noreturn]] void PanicExit(const std::string& text);

}  // namespace Lumarin

// Stops unless the condition holds. The text is given, not made from the condition: it is what people search
// for, and stays when the code changes.
#define LUMARIN_ASSERT(condition, text, source) \
   ((condition) ? (void)0 : Lumarin::PanicAssert(text, source, __LINE__))
