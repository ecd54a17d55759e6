#pragma once

#include <stdarg.h>
#include <stddef.h>
#include <wchar.h>

// Bounded string functions, for C and C++.
//
// Sizes count bytes, or wide characters in the functions on wchar_t, and include the terminating NUL. No
// function writes behind the size that it was given. What does not fit stops the process with a message that
// names the caller, or is cut and reported as -1: see each group. A cut text is ended by a NUL and never ends
// inside a UTF-8 character.
//
// Formats are those of <tavor/bsd_vsnprintf.h>; wide formats those of the runtime library. Compilers check
// only the letters of the standard. Any number of threads may call.

#ifdef __cplusplus
extern "C" {
#define TAVOR_NORETURN [[noreturn]]
#else
#define TAVOR_NORETURN _Noreturn
#endif
#define TAVOR_PRINTF(text, first) __attribute__((format(printf, text, first)))
#pragma GCC visibility push(default)

// Ends the process with a message of at most 1023 bytes.
TAVOR_NORETURN void Panic(const char* format, ...) TAVOR_PRINTF(1, 2);

// Copy and append. They return the buffer. When the result does not fit, nothing is written and the process
// stops. Str_Strncat and Str_Wcsncat append at most n characters.
char* Str_Strcpy(char* buf, const char* src, size_t maxSize);
char* Str_Mbscpy(char* buf, const char* src, size_t maxSize);
wchar_t* Str_Wcscpy(wchar_t* buf, const wchar_t* src, size_t maxSize);
char* Str_Strcat(char* buf, const char* src, size_t maxSize);
char* Str_Mbscat(char* buf, const char* src, size_t maxSize);
wchar_t* Str_Wcscat(wchar_t* buf, const wchar_t* src, size_t maxSize);
char* Str_Strncat(char* buf, size_t bufSize, const char* src, size_t n);
wchar_t* Str_Wcsncat(wchar_t* buf, size_t bufSize, const wchar_t* src, size_t n);

// The length of a text of which at most maxLen bytes are read.
size_t Str_Strlen(const char* s, size_t maxLen);

// Where `sub` first lies wholly within the first n bytes of `src`, or null.
char* Str_Strnstr(const char* src, const char* sub, size_t n);

// Change ASCII letters in place and return the text.
char* Str_ToLower(char* s);
char* Str_ToUpper(char* s);

// Format into a buffer and return the length of the text. A text that does not fit is cut and gives -1, as
// does an error.
int Str_Vsnprintf(char* buf, size_t size, const char* format, va_list arguments);
int Str_Snprintf(char* buf, size_t size, const char* format, ...) TAVOR_PRINTF(3, 4);
int Str_Vsnwprintf(wchar_t* buf, size_t size, const wchar_t* format, va_list arguments);
int Str_Snwprintf(wchar_t* buf, size_t size, const wchar_t* format, ...);

// The same for texts that must fit: the process stops in place of the -1. Str_Sprintf_C_Locale writes "." as
// the decimal point in every locale.
int Str_Sprintf(char* buf, size_t maxSize, const char* format, ...) TAVOR_PRINTF(3, 4);
int Str_Sprintf_C_Locale(char* buf, size_t maxSize, const char* format, ...) TAVOR_PRINTF(3, 4);
int Str_Swprintf(wchar_t* buf, size_t maxSize, const wchar_t* format, ...);

// Format into a new buffer, which the caller frees with free(). `length`, unless null, receives the length.
// An error gives null, or stops the process in the functions with "Safe" in their names.
char* Str_Vasprintf(size_t* length, const char* format, va_list arguments);
char* Str_Asprintf(size_t* length, const char* format, ...) TAVOR_PRINTF(2, 3);
char* Str_SafeVasprintf(size_t* length, const char* format, va_list arguments);
char* Str_SafeAsprintf(size_t* length, const char* format, ...) TAVOR_PRINTF(2, 3);
wchar_t* Str_Vaswprintf(size_t* length, const wchar_t* format, va_list arguments);
wchar_t* Str_Aswprintf(size_t* length, const wchar_t* format, ...);
wchar_t* Str_SafeVaswprintf(size_t* length, const wchar_t* format, va_list arguments);
wchar_t* Str_SafeAswprintf(size_t* length, const wchar_t* format, ...);

#pragma GCC visibility pop
#undef TAVOR_PRINTF
#undef TAVOR_NORETURN
#ifdef __cplusplus
}
#endif
