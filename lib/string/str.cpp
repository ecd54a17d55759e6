#include <tavor/str.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>

#include <tavor/bsd_vsnprintf.h>

#include "string/utf8.h"

namespace {

constexpr char SOURCE[] = "lib/string/str";

// Stops the process. `caller` is where the exported function was called from.
[[noreturn]] void BufferTooSmall(int line, const void* caller) {
   Panic("%s:%d Buffer too small 0x%lx\n", SOURCE, line, reinterpret_cast<unsigned long>(caller));
}

[[noreturn]] void OutOfMemory(int line) {
   Panic("NOT_IMPLEMENTED %s:%d\n", SOURCE, line);
}

size_t Length(const char* s, size_t max) {
   return strnlen(s, max);
}
size_t Length(const wchar_t* s, size_t max) {
   return wcsnlen(s, max);
}

// Puts at most n characters and a NUL behind the first `used` characters of the buffer.
template<class C>
C* Put(C* buf, size_t used, size_t size, const C* src, size_t n, const void* caller) {
   const size_t length = Length(src, std::min(n, size));
   if (used >= size || length >= size - used)
      BufferTooSmall(__LINE__, caller);
   std::memmove(buf + used, src, length * sizeof(C));
   buf[used + length] = 0;
   return buf;
}

template<class C>
C* Copy(C* buf, const C* src, size_t size, const void* caller) {
   return Put(buf, 0, size, src, size, caller);
}

template<class C>
C* Append(C* buf, const C* src, size_t size, size_t n, const void* caller) {
   return Put(buf, Length(buf, size), size, src, n, caller);
}

char* ChangeLetters(char* s, char first, char last) {
   for (char* c = s; *c; c++)
      if (*c >= first && *c <= last)
         *c ^= 'a' ^ 'A';
   return s;
}

typedef int Formatter(char** output, size_t size, const char* format, va_list arguments);

// Formats into a buffer; -1 when the text was cut.
int FormatInto(Formatter* formatter, char* buf, size_t size, const char* format, va_list arguments) {
   char none;
   char* output = size == 0 ? &none : buf;  // a null buffer would ask the formatter for one of its own
   int length = formatter(&output, size, format, arguments);
   if (length >= 0 && static_cast<size_t>(length) < size)
      return length;
   if (size > 0)
      buf[Tavor::WholeUtf8Length(buf, strnlen(buf, size - 1))] = 0;
   return -1;
}

char* FormatNew(size_t* length, const char* format, va_list arguments, bool mustSucceed) {
   char* text = nullptr;
   int result = bsd_vsnprintf(&text, 0, format, arguments);
   if (result < 0) {
      if (mustSucceed)
         OutOfMemory(__LINE__);
      return nullptr;
   }
   if (length)
      *length = result;
   return text;
}

// A stream in memory fails only on errors, while vswprintf says the same to an error and to a short buffer.
wchar_t* FormatNewWide(size_t* length, const wchar_t* format, va_list arguments, bool mustSucceed) {
   wchar_t* text = nullptr;
   size_t written = 0;
   if (std::FILE* stream = open_wmemstream(&text, &written)) {
      const bool done = std::vfwprintf(stream, format, arguments) >= 0;
      if (std::fclose(stream) != 0 || !done) {
         std::free(text);
         text = nullptr;
      }
   }
   if (!text && mustSucceed)
      OutOfMemory(__LINE__);
   if (text && length)
      *length = written;
   return text;
}

}  // namespace

char* Str_Strcpy(char* buf, const char* src, size_t maxSize) {
   return Copy(buf, src, maxSize, __builtin_return_address(0));
}

char* Str_Mbscpy(char* buf, const char* src, size_t maxSize) {
   return Copy(buf, src, maxSize, __builtin_return_address(0));
}

wchar_t* Str_Wcscpy(wchar_t* buf, const wchar_t* src, size_t maxSize) {
   return Copy(buf, src, maxSize, __builtin_return_address(0));
}

char* Str_Strcat(char* buf, const char* src, size_t maxSize) {
   return Append(buf, src, maxSize, maxSize, __builtin_return_address(0));
}

char* Str_Mbscat(char* buf, const char* src, size_t maxSize) {
   return Append(buf, src, maxSize, maxSize, __builtin_return_address(0));
}

wchar_t* Str_Wcscat(wchar_t* buf, const wchar_t* src, size_t maxSize) {
   return Append(buf, src, maxSize, maxSize, __builtin_return_address(0));
}

char* Str_Strncat(char* buf, size_t bufSize, const char* src, size_t n) {
   return Append(buf, src, bufSize, n, __builtin_return_address(0));
}

wchar_t* Str_Wcsncat(wchar_t* buf, size_t bufSize, const wchar_t* src, size_t n) {
   return Append(buf, src, bufSize, n, __builtin_return_address(0));
}

size_t Str_Strlen(const char* s, size_t maxLen) {
   return strnlen(s, maxLen);
}

char* Str_Strnstr(const char* src, const char* sub, size_t n) {
   return static_cast<char*>(memmem(src, strnlen(src, n), sub, std::strlen(sub)));
}

char* Str_ToLower(char* s) {
   return ChangeLetters(s, 'A', 'Z');
}

char* Str_ToUpper(char* s) {
   return ChangeLetters(s, 'a', 'z');
}

int Str_Vsnprintf(char* buf, size_t size, const char* format, va_list arguments) {
   return FormatInto(bsd_vsnprintf, buf, size, format, arguments);
}

int Str_Vsnwprintf(wchar_t* buf, size_t size, const wchar_t* format, va_list arguments) {
   const int length = std::vswprintf(buf, size, format, arguments);
   if (length >= 0 && static_cast<size_t>(length) < size)
      return length;
   if (size > 0)
      buf[size - 1] = 0;
   return -1;
}

int Str_Snprintf(char* buf, size_t size, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   const int result = Str_Vsnprintf(buf, size, format, arguments);
   va_end(arguments);
   return result;
}

int Str_Snwprintf(wchar_t* buf, size_t size, const wchar_t* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   const int result = Str_Vsnwprintf(buf, size, format, arguments);
   va_end(arguments);
   return result;
}

int Str_Sprintf(char* buf, size_t maxSize, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   const int result = Str_Vsnprintf(buf, maxSize, format, arguments);
   va_end(arguments);
   if (result < 0)
      BufferTooSmall(__LINE__, __builtin_return_address(0));
   return result;
}

int Str_Sprintf_C_Locale(char* buf, size_t maxSize, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   const int result = FormatInto(bsd_vsnprintf_c_locale, buf, maxSize, format, arguments);
   va_end(arguments);
   if (result < 0)
      BufferTooSmall(__LINE__, __builtin_return_address(0));
   return result;
}

int Str_Swprintf(wchar_t* buf, size_t maxSize, const wchar_t* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   const int result = Str_Vsnwprintf(buf, maxSize, format, arguments);
   va_end(arguments);
   if (result < 0)
      BufferTooSmall(__LINE__, __builtin_return_address(0));
   return result;
}

char* Str_Vasprintf(size_t* length, const char* format, va_list arguments) {
   return FormatNew(length, format, arguments, false);
}

char* Str_Asprintf(size_t* length, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char* result = Str_Vasprintf(length, format, arguments);
   va_end(arguments);
   return result;
}

char* Str_SafeVasprintf(size_t* length, const char* format, va_list arguments) {
   return FormatNew(length, format, arguments, true);
}

char* Str_SafeAsprintf(size_t* length, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   char* result = Str_SafeVasprintf(length, format, arguments);
   va_end(arguments);
   return result;
}

wchar_t* Str_Vaswprintf(size_t* length, const wchar_t* format, va_list arguments) {
   return FormatNewWide(length, format, arguments, false);
}

wchar_t* Str_Aswprintf(size_t* length, const wchar_t* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   wchar_t* result = Str_Vaswprintf(length, format, arguments);
   va_end(arguments);
   return result;
}

wchar_t* Str_SafeVaswprintf(size_t* length, const wchar_t* format, va_list arguments) {
   return FormatNewWide(length, format, arguments, true);
}

wchar_t* Str_SafeAswprintf(size_t* length, const wchar_t* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   wchar_t* result = Str_SafeVaswprintf(length, format, arguments);
   va_end(arguments);
   return result;
}
