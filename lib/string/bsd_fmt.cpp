#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

#include <tavor/bsd_vsnprintf.h>
#include <tavor/convert_utf.h>

#include "string/grouping.h"

static_assert(sizeof(wchar_t) == sizeof(uint32_t), "wide characters are UTF-32");

const char blanks[16] = {' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' ', ' '};
const char zeroes[16] = {'0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0', '0'};
const char xdigs_lower[16] = {'0', '1', '2', '3', '4', '5', '6', '7', '8', '9', 'a', 'b', 'c', 'd', 'e', 'f'};
const char xdigs_upper[16] = {'0', '1', '2', '3', '4', '5', '6', '7', '8', '9', 'A', 'B', 'C', 'D', 'E', 'F'};

namespace {

// Makes room for `needed` bytes. The capacity grows to a multiple of itself.
bool Grow(BSDFmt_Buffer* output, size_t needed) {
   if (needed <= output->capacity)
      return true;
   size_t factor = (needed - 1) / output->capacity + 1;
   size_t capacity;
   char* buffer = __builtin_mul_overflow(output->capacity, factor, &capacity)
                     ? nullptr
                     : static_cast<char*>(std::realloc(output->buffer, capacity));
   if (!buffer) {
      output->error = true;
      return false;
   }
   output->buffer = buffer;
   output->capacity = capacity;
   return true;
}

// The numbers 00 to 99 as text, so that a division gives two digits.
struct Pairs {
   constexpr Pairs() {
      for (int i = 0; i < 100; i++) {
         text[2 * i] = '0' + i / 10;
         text[2 * i + 1] = '0' + i % 10;
      }
   }
   char text[200] = {};
};
constexpr Pairs PAIRS;

char* WriteDecimal(uint64_t value, char* end) {
   // On 32 bits this loop costs a library call for each turn, and most values never enter it.
   while (value > ULONG_MAX) {
      end -= 2;
      std::memcpy(end, PAIRS.text + 2 * (value % 100), 2);
      value /= 100;
   }
   unsigned long rest = value;
   while (rest >= 100) {
      end -= 2;
      std::memcpy(end, PAIRS.text + 2 * (rest % 100), 2);
      rest /= 100;
   }
   if (rest >= 10) {
      end -= 2;
      std::memcpy(end, PAIRS.text + 2 * rest, 2);
   } else {
      *--end = '0' + rest;
   }
   return end;
}

char* WriteBits(uint64_t value, char* end, int bits, const char* digits) {
   do {
      *--end = digits[value & ((1 << bits) - 1)];
      value >>= bits;
   } while (value > 0);
   return end;
}

}  // namespace

int BSDFmt_SFVWrite(BSDFmt_Buffer* output, const BSDFmt_PieceList* list) {
   if (output->allocating && !Grow(output, output->length + list->length + 1))
      return 1;
   size_t room = output->capacity == 0 ? 0 : output->capacity - 1 - output->length;
   for (int i = 0; i < list->count && room > 0; i++) {
      size_t length = std::min(list->pieces[i].length, room);
      std::memcpy(output->buffer + output->length, list->pieces[i].start, length);
      output->length += length;
      room -= length;
   }
   return 0;
}

int BSDFmt_SPrint(BSDFmt_Buffer* output, BSDFmt_PieceList* list) {
   int failed = list->length == 0 ? 0 : BSDFmt_SFVWrite(output, list);
   list->count = 0;
   list->length = 0;
   return failed;
}

int BSDFmt_Exponent(char* output, int exponent, int letter) {
   char digits[16];
   char* end = digits + sizeof(digits);
   char* first = WriteDecimal(exponent < 0 ? -static_cast<uint64_t>(exponent) : exponent, end);
   if (end - first < 2)
      *--first = '0';
   output[0] = letter;
   output[1] = exponent < 0 ? '-' : '+';
   std::memcpy(output + 2, first, end - first);
   return 2 + (end - first);
}

char* BSDFmt_UJToA(uint64_t value, char* end, int base, bool octalZero, const char* digits, bool group,
                   char separator, const char* grouping) {
   if (base == 16)
      return WriteBits(value, end, 4, digits);
   if (base == 8) {
      char* first = WriteBits(value, end, 3, xdigs_lower);
      if (octalZero && *first != '0')
         *--first = '0';
      return first;
   }
   if (!group || !grouping)
      return WriteDecimal(value, end);
   char plain[20];
   char* plainEnd = plain + sizeof(plain);
   char* first = WriteDecimal(value, plainEnd);
   return Tavor::WriteGrouped(first, plainEnd - first, end, separator, grouping);
}

char* BSDFmt_WCharToUTF8(const wchar_t* text, int limit) {
   // Each wide character gives at least one byte, so that none behind the limit needs to be read.
   size_t length = limit < 0 ? wcslen(text) : wcsnlen(text, limit);
   size_t room = length * 4;
   if (limit >= 0)
      room = std::min<size_t>(room, limit);
   uint8_t* result = static_cast<uint8_t*>(std::malloc(room + 1));
   if (!result)
      return nullptr;
   const uint32_t* source = reinterpret_cast<const uint32_t*>(text);
   uint8_t* end = result;
   ConvertUTF32toUTF8(&source, source + length, &end, result + room, ConvertUTF_Lenient);
   *end = 0;
   return reinterpret_cast<char*>(result);
}
