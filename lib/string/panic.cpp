/*
 * Formats a printf-style message into a local buffer and passes it to Lumarin::PanicExit.
 */
#include <string>

#include <lumarin/panic.h>
#include <tavor/str.h>

void Panic(const char* format, ...) {
   char text[1024];
   va_list arguments;
   va_start(arguments, format);
   Str_Vsnprintf(text, sizeof(text), format, arguments);
   va_end(arguments);
   Lumarin::PanicExit(text);
}
