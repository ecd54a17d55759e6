#pragma once

#include <stdarg.h>
#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <wchar.h>

// A printf of our own, for C and C++: the same text on every machine, wide strings as UTF-8, and no UTF-8
// character cut in half by a precision. Programs mostly use it through <tavor/str.h>.
//
// It knows the conversions of POSIX printf but %a, positional arguments ("%2$s") and grouping ("%'d")
// included, and besides them D, O and U (long), C and S (wide), and the size prefixes q, Z, I, I32 and I64.
// %p prints upper-case digits without a prefix.
//
// The format decides how the arguments are read, and %n writes through one: never take it from outside.
//
// Any number of threads may call at once, as long as none changes the runtime library's locale meanwhile.

#ifdef __cplusplus
extern "C" {
#endif
#pragma GCC visibility push(default)

// With *output set, writes at most size - 1 bytes and a NUL there, and nothing at all when size is 0. With
// *output null, puts a new buffer there, which the caller frees with free(); size is not used.
//
// Returns the length of the whole text, also of one that was cut, or -1 after an error. A buffer of its own
// is then freed, and *output is null.
//
// Punctuation comes from the runtime library's current locale, or is fixed ("." and no grouping), or is
// given: `grouping` is in the form of lconv, null for none; of `decimalPoint` only the first byte is printed.
int bsd_vsnprintf(char** output, size_t size, const char* format, va_list arguments);
int bsd_vsnprintf_c_locale(char** output, size_t size, const char* format, va_list arguments);
int bsd_vsnprintf_core(char** output, const char* grouping, char thousandsSeparator, const char* decimalPoint,
                       size_t size, const char* format, va_list arguments);

// The wide character of one byte in the current locale, or WEOF.
wint_t bsd_btowc(int c);

// The decimal digits of a value, correctly rounded. Mode 2 gives `digits` significant ones, any other mode
// `digits` behind the decimal point. *point tells how many stand before the decimal point (negative: how many
// zeros follow it first), *end where the trailing zeros begin. Infinity and NaN give "inf", "-inf", "nan" or
// "-nan" and the point 9999. Null when there is no memory, else to be freed with freedtoa.
char* dtoa(double value, int mode, int digits, int* point, int* sign, char** end);
char* ldtoa(long double* value, int mode, int digits, int* point, int* sign, char** end);  // as a double
void freedtoa(char* digits);

// The parts that the formatter is made of.

typedef struct BSDFmt_Buffer {
   bool allocating;  // the buffer is the formatter's own and grows
   bool error;       // it could not grow
   char* buffer;
   size_t capacity;
   size_t length;  // below capacity, so that the NUL fits
} BSDFmt_Buffer;

typedef struct BSDFmt_Piece {
   const char* start;
   size_t length;
} BSDFmt_Piece;

enum { BSDFmt_MaxPieces = 8 };

typedef struct BSDFmt_PieceList {
   BSDFmt_Piece pieces[BSDFmt_MaxPieces];
   int count;
   size_t length;  // of all pieces
} BSDFmt_PieceList;

// Copies the pieces into the buffer, as far as they fit one that can't grow. BSDFmt_SPrint empties the list
// too. 0, or 1 when a growing buffer could not grow.
int BSDFmt_SFVWrite(BSDFmt_Buffer* output, const BSDFmt_PieceList* list);
int BSDFmt_SPrint(BSDFmt_Buffer* output, BSDFmt_PieceList* list);

// Writes an exponent such as "e+05" and returns its length.
int BSDFmt_Exponent(char* output, int exponent, int letter);

// Writes an integer in base 8, 10 or 16 so that it ends before `end`, and returns where it begins. Only base
// 10 is grouped; `octalZero` asks for a leading 0 in base 8.
char* BSDFmt_UJToA(uint64_t value, char* end, int base, bool octalZero, const char* digits, bool group,
                   char separator, const char* grouping);

// A new UTF-8 text of at most `limit` bytes (-1: any number), ended by a NUL; null when there is no memory.
// The wide text needs no NUL when it is longer than the limit.
char* BSDFmt_WCharToUTF8(const wchar_t* text, int limit);

extern const char blanks[16];
extern const char zeroes[16];
extern const char xdigs_lower[16];
extern const char xdigs_upper[16];

#pragma GCC visibility pop
#ifdef __cplusplus
}
#endif
