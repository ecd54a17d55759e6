#pragma once

#include <string>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

[[noreturn]] void PanicAssert(const char* expression, const char* source, int line);
[[noreturn]] void PanicNotReached(const char* source, int line);
[[noreturn]] void PanicExit(const std::string& text);

}  // namespace Lumarin
#define LUMARIN_ASSERT(condition, text, source) \
   ((condition) ? (void)0 : Lumarin::PanicAssert(text, source, __LINE__))
