/*
 * Prints a printf format into the caller's buffer or, when *output is null, into a malloc buffer
 * that the caller receives on success. The public functions differ in where the punctuation comes
 * from, then let a Formatter run once. PrintAll alternates between plain text and directives;
 * Print takes the argument and picks a method, which either hands one finished text to PrintText
 * or collects a Field for PrintField. Both end in Append, which writes to _output, and in Count,
 * which keeps the length of the whole text even when the buffer is full. A step that returns false
 * ends the run with -1.
 */
#include <tavor/bsd_vsnprintf.h>

#include <algorithm>
#include <climits>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <iterator>
#include <memory>

#include "string/decimal_digits.h"
#include "string/grouping.h"
#include "string/printf_directive.h"
#include "string/utf8.h"

namespace {

using Tavor::ArgumentReader;
using Tavor::DecimalDigits;
using Tavor::PRINTF_SIZE_BYTES;
using Tavor::PrintfSize;
typedef Tavor::PrintfDirective Directive;

struct Punctuation {
   const char* grouping;  // null: none
   char thousandsSeparator;
   char decimalPoint;
};

// Punctuation is printed as one byte. Half of a UTF-8 character would spoil the text, so that a locale's
// longer one gives way to the plain character.
char OneByte(const char* text, char plain) {
   // An empty text gives 0, which later stands for no separator or no decimal point.
   return text[0] && text[1] ? plain : text[0];
}

Punctuation CurrentPunctuation() {
   // The grouping pointer stays localeconv's own and may change with the next call of localeconv
   // or setlocale, so it is fetched anew for a directive and not kept.
   const lconv* locale = std::localeconv();
   return {locale->grouping, OneByte(locale->thousands_sep, ' '), OneByte(locale->decimal_point, '.')};
}

// What a directive prints, the filling up to its width aside: a sign or prefix, then parts, each of them some
// zeros and a text.
class Field {
public:
   struct Part {
      size_t zeros;
      // Not copied: it must live until PrintField has run.
      const char* text;
      size_t length;
   };

   void SetSign(char sign) {
      if (sign)
         lead[leadLength++] = sign;
   }

   // Replaces a sign, so it suits unsigned numbers only.
   void SetPrefix(char letter) {
      lead[0] = '0';
      lead[1] = letter;
      leadLength = 2;
   }

   void Add(size_t zeros, const char* text, size_t length) { parts[count++] = {zeros, text, length}; }

   size_t GetLength() const {
      size_t length = leadLength;
      for (int i = 0; i < count; i++)
         length += parts[i].zeros + parts[i].length;
      return length;
   }

   // A sign takes one byte, a hexadecimal prefix two.
   char lead[2];
   int leadLength = 0;
   // PrintFixed and PrintScientific fill all four places, so a further part needs a larger array.
   Part parts[4];
   int count = 0;
};

// Adds the decimal point if something follows it or "#" asks for it.
void AddPoint(Field& field, const Directive& directive, const Punctuation& punctuation, int precision) {
   const bool isShown = (precision > 0 || directive.alternate) && punctuation.decimalPoint;
   // The part points into the caller's Punctuation, which must therefore outlive the field. A
   // point that is not shown still takes up a part, with length 0.
   field.Add(0, &punctuation.decimalPoint, isShown);
}

// Good for a single Run, which uses up _format and _arguments. It holds pointers to the caller's
// format, output and punctuation, so these must outlive it.
class Formatter {
public:
   Formatter(char** output, size_t size, const char* format, va_list arguments,
             const Punctuation* punctuation)
      : _result(output), _format(format), _arguments(format, arguments), _punctuation(punctuation) {
      _output.allocating = !*output;
      _output.error = false;
      _output.buffer = *output;
      _output.capacity = size;
      _output.length = 0;
   }

   int Run();

private:
   Punctuation GetPunctuation() const;
   bool Allocate();
   bool PrintAll();
   bool Print(Directive& directive);
   bool PrintInteger(Directive& directive, long long value, int base, bool isSigned);
   bool PrintReal(Directive& directive, double value);
   bool PrintFixed(const Directive& directive, const DecimalDigits& digits, int precision);
   bool PrintScientific(const Directive& directive, const DecimalDigits& digits, int precision);
   bool PrintNotFinite(Directive& directive, const DecimalDigits& digits);
   bool PrintCharacter(const Directive& directive, unsigned c);
   bool PrintString(const Directive& directive, const void* text);
   void StoreLength(const Directive& directive, void* target) const;
   bool PrintText(const Directive& directive, const char* text, size_t length);
   bool PrintField(const Directive& directive, const Field& field);
   bool Count(size_t length);
   void Append(const char* text, size_t length);
   void AppendPartly(const char* text, size_t length);
   void Fill(const char (&with)[16], size_t length);

   char** const _result;
   const char* _format;
   ArgumentReader _arguments;
   const Punctuation* const _punctuation;  // null: that of the current locale
   BSDFmt_Buffer _output;
   int _length = 0;  // of the whole text, also of what does not fit
};

inline void Formatter::Append(const char* text, size_t length) {
   // Strictly less, so that one byte stays free for the terminator that Run writes. A capacity of
   // 0 always takes the other way.
   if (length < _output.capacity - _output.length) {
      std::memcpy(_output.buffer + _output.length, text, length);
      _output.length += length;
   } else {
      AppendPartly(text, length);
   }
}

// Appends what fits, or all after the buffer has grown. A failure shows in _output.
void Formatter::AppendPartly(const char* text, size_t length) {
   BSDFmt_PieceList list;
   list.pieces[0] = {text, length};
   list.count = 1;
   list.length = length;
   BSDFmt_SPrint(&_output, &list);
}

void Formatter::Fill(const char (&with)[16], size_t length) {
   // A length of 40 goes out as 16, 16 and 8.
   while (length > 0) {
      const size_t piece = std::min(length, sizeof(with));
      Append(with, piece);
      length -= piece;
   }
}

Punctuation Formatter::GetPunctuation() const {
   Punctuation punctuation = _punctuation ? *_punctuation : CurrentPunctuation();
   // Without a separator there is nothing to put between groups, so integers and reals alike then
   // print plain digits.
   if (!punctuation.thousandsSeparator)
      punctuation.grouping = nullptr;
   return punctuation;
}

int Formatter::Run() {
   if (_output.allocating && !Allocate())
      return -1;
   bool done = PrintAll();
   // A caller's size of 0 leaves no room even for the terminator. Otherwise the text is ended
   // after a failure, too.
   if (_output.capacity > 0)
      _output.buffer[_output.length] = 0;
   if (_output.allocating) {
      // *_result is set only on success, so after -1 the caller has nothing to free.
      if (!done) {
         std::free(_output.buffer);
         return -1;
      }
      *_result = _output.buffer;
   }
   return done ? _length : -1;
}

bool Formatter::Allocate() {
   size_t capacity = std::strlen(_format) + 1;
   // A first guess from the format's length, in steps of 64: 70 characters need 71 bytes and get
   // 128. An empty format gets just the byte for its terminator.
   _output.capacity = capacity == 1 ? 1 : (capacity + 63) / 64 * 64;
   _output.buffer = static_cast<char*>(std::malloc(_output.capacity));
   return _output.buffer;
}

bool Formatter::PrintAll() {
   for (;;) {
      const char* end = _format;
      while (*end && *end != '%')
         end++;
      if (end != _format) {
         if (!Count(end - _format))
            return false;
         Append(_format, end - _format);
      }
      // Append returns nothing, so an error from plain text surfaces here or in the next directive
      // that prints.
      if (!*end)
         return !_output.error;
      _format = end + 1;
      Directive directive;
      ReadDirective(_format, _arguments, directive);
      // A conversion of 0 means that the format ended inside the directive. Nothing is printed
      // then, and the next round finds the end.
      if (_arguments.Failed() || (directive.conversion && !Print(directive)))
         return false;
   }
}

bool Formatter::Print(Directive& directive) {
   // The type depends on conversion and size, so the argument is taken before a case below changes
   // either. A letter that is no conversion takes no argument.
   ArgumentReader::Value value = _arguments.Take(GetArgumentType(directive));
   switch (directive.conversion) {
      case 'd':
      case 'i': return PrintInteger(directive, value.integer, 10, true);
      case 'u': return PrintInteger(directive, value.integer, 10, false);
      case 'o': return PrintInteger(directive, value.integer, 8, false);
      case 'x':
      case 'X': return PrintInteger(directive, value.integer, 16, false);
      case 'p':
         // A pointer prints as bare hexadecimal digits, without a prefix even for "#". As its
         // letter is not 'x', they come from xdigs_upper.
         directive.size = PrintfSize::POINTER;
         directive.alternate = false;
         return PrintInteger(directive, reinterpret_cast<uintptr_t>(value.pointer), 16, false);
      case 'e':
      case 'E':
      case 'f':
      case 'F':
      case 'g':
      case 'G': return PrintReal(directive, value.real);
      case 'c': return PrintCharacter(directive, value.integer);
      case 's': return PrintString(directive, value.pointer);
      case 'n': StoreLength(directive, value.pointer); return true;
      // Prints "%%" as a percent sign and an unknown letter as itself, both with the width
      // applied.
      default: return PrintText(directive, &directive.conversion, 1);
   }
}

bool Formatter::PrintInteger(Directive& directive, long long value, int base, bool isSigned) {
   // The argument came sign-extended; its own size says what of it counts.
   int unusedBits = 64 - 8 * PRINTF_SIZE_BYTES[int(directive.size)];
   // Shifting up and down again drops the unused bits. For "%hhu" these are 56: -1 becomes
   // 0xFF00000000000000 and comes back as 255. For "%hhd" 300 keeps its low byte 0x2C and prints
   // 44.
   uint64_t magnitude = static_cast<uint64_t>(value) << unusedBits;
   Field field;
   if (isSigned) {
      value = static_cast<long long>(magnitude) >> unusedBits;
      // Negated as unsigned, since the smallest long long has no positive counterpart in its own
      // type.
      magnitude = value < 0 ? -static_cast<uint64_t>(value) : value;
      field.SetSign(value < 0 ? '-' : directive.sign);
   } else {
      magnitude >>= unusedBits;
   }
   // Zero gets no prefix, as C demands. Base 16 comes with isSigned false, so no sign is lost
   // here.
   if (base == 16 && directive.alternate && magnitude != 0)
      field.SetPrefix(directive.conversion);

   // 64 bits make at most 22 octal digits. The rest is room for separators and, in front of the
   // digits, for the lead copied there below.
   char text[100];
   char* end = text + sizeof(text);
   char* first = end;
   bool octalZero = base == 8 && directive.alternate;
   // Zero with a precision of 0 prints no digits at all. "%#.0o" is the exception, for which C
   // wants a single 0.
   if (magnitude != 0 || directive.precision != 0 || octalZero) {
      const char* digits = directive.conversion == 'x' ? xdigs_lower : xdigs_upper;
      const Punctuation punctuation = directive.group ? GetPunctuation() : Punctuation();
      first = BSDFmt_UJToA(magnitude, end, base, octalZero, digits, punctuation.grouping,
                           punctuation.thousandsSeparator, punctuation.grouping);
   }
   // A precision switches off zero filling: "%05.3d" of 7 gives two blanks and 007.
   if (directive.precision >= 0)
      directive.zero = false;
   const int zeros = std::max<int>(0, directive.precision - (end - first));
   // With no zeros between lead and digits, the two can stand side by side in text and go out as
   // one piece.
   if (zeros == 0 && !directive.zero) {
      first -= field.leadLength;
      std::memcpy(first, field.lead, field.leadLength);
      return PrintText(directive, first, end - first);
   }
   field.Add(zeros, first, end - first);
   return PrintField(directive, field);
}

bool Formatter::PrintReal(Directive& directive, double value) {
   // Sets the bit that makes an ASCII letter lower case, so one comparison covers both 'e' and
   // 'E'.
   const char letter = directive.conversion | 0x20;
   // Stays one below INT_MAX because 'e' adds one for the digit before the point.
   int precision = directive.precision < 0 ? 6 : std::min(directive.precision, INT_MAX - 1);
   if (letter == 'g')
      precision = std::max(precision, 1);
   const DecimalDigits digits(value, letter == 'f' ? DecimalDigits::AFTER_POINT : DecimalDigits::SIGNIFICANT,
                              precision + (letter == 'e'));
   if (digits.point == DecimalDigits::NOT_FINITE)
      return PrintNotFinite(directive, digits);
   bool fixed = letter == 'f';
   if (letter == 'g') {
      // The shorter form, and without trailing zeros unless they are asked for.
      directive.conversion -= 'g' - 'e';
      // The letter is now the 'e' or 'E' that an exponent begins with. As point is the exponent
      // plus 1, this is C's rule of an exponent from -4 to below the precision: 0.0001 has point
      // -3 and stays fixed, while 1000000 has point 7 and, with precision 6, does not.
      fixed = digits.point > -4 && digits.point <= precision;
      const int shown = directive.alternate ? precision : digits.significant;
      // Turns significant digits into places behind the point: 100.5 has 4 of them and point 3,
      // which leaves 1 place. For 100 the difference is 1 - 3 and becomes 0.
      precision = std::max(0, shown - (fixed ? digits.point : 1));
   }
   return fixed ? PrintFixed(directive, digits, precision) : PrintScientific(directive, digits, precision);
}

// "ddd.ddd" with `precision` digits behind the point. Those that `digits` lacks are zeros.
bool Formatter::PrintFixed(const Directive& directive, const DecimalDigits& digits, int precision) {
   const Punctuation punctuation = GetPunctuation();
   Field field;
   field.SetSign(digits.negative ? '-' : directive.sign);

   // A value below 1 has no digits before the point and gets a single 0 instead.
   const int whole = std::clamp(digits.point, 0, digits.length);
   // A double has at most 309 digits before the point, hence at most 308 separators.
   char grouped[2 * 310];
   if (whole == 0) {
      field.Add(0, zeroes, 1);
   } else if (directive.group && punctuation.grouping) {
      char* end = std::end(grouped);
      const char* first =
         Tavor::WriteGrouped(digits.text, whole, end, punctuation.thousandsSeparator, punctuation.grouping);
      field.Add(0, first, end - first);
   } else {
      field.Add(0, digits.text, whole);
   }
   AddPoint(field, directive, punctuation, precision);

   // The digits of a value below 1 begin with the first that is not zero, so places right behind
   // the point may need filling: 0.05 with two places has the text 5 and point -1, which gives one
   // zero and then the 5.
   const int zeros = std::clamp(-digits.point, 0, precision);
   const int shown = std::min(digits.length - whole, precision - zeros);
   field.Add(zeros, digits.text + whole, shown);
   // Needed for a format like "%.1100f": digits end after 1074 places, and 26 zeros make up the
   // rest.
   field.Add(precision - zeros - shown, "", 0);
   return PrintField(directive, field);
}

// "d.ddde+xx" with `precision` digits behind the point.
bool Formatter::PrintScientific(const Directive& directive, const DecimalDigits& digits, int precision) {
   const Punctuation punctuation = GetPunctuation();
   Field field;
   field.SetSign(digits.negative ? '-' : directive.sign);
   field.Add(0, digits.text, 1);
   AddPoint(field, directive, punctuation, precision);
   const int shown = std::min(digits.length - 1, precision);
   field.Add(0, digits.text + 1, shown);
   char exponent[16];
   // Zeros for digits that a large precision lacks go in front of the exponent. With one digit
   // before the point the exponent is point - 1: "%.2e" of 12345 has point 5 and prints 1.23e+04.
   field.Add(precision - shown, exponent, BSDFmt_Exponent(exponent, digits.point - 1, directive.conversion));
   return PrintField(directive, field);
}

bool Formatter::PrintNotFinite(Directive& directive, const DecimalDigits& digits) {
   char text[3];
   // Needs the format's own letter, whose case decides between inf and INF; PrintReal therefore
   // calls this before it changes the letter of a 'g'.
   const bool upper = directive.conversion < 'a';
   std::transform(digits.text, digits.text + 3, text, [upper](char c) { return upper ? c - 'a' + 'A' : c; });
   Field field;
   field.SetSign(digits.negative ? '-' : directive.sign);
   field.Add(0, text, 3);
   // A word is filled up with blanks, even for the "0" flag.
   directive.zero = false;
   return PrintField(directive, field);
}

bool Formatter::PrintCharacter(const Directive& directive, unsigned c) {
   char text[MB_LEN_MAX];
   size_t length = 1;
   text[0] = c;
   // A wide character is converted to the encoding of the current locale. One that has no form
   // there fails the whole call.
   if (directive.size == PrintfSize::LONG) {
      std::mbstate_t state = {};
      length = std::wcrtomb(text, c, &state);
      if (length == size_t(-1))
         return false;
   }
   return PrintText(directive, text, length);
}

bool Formatter::PrintString(const Directive& directive, const void* argument) {
   // Owns a converted wide text until it has been printed, and stays empty for other texts.
   std::unique_ptr<char, decltype(&std::free)> converted(nullptr, std::free);
   const char* text = static_cast<const char*>(argument);
   if (!text) {
      // A precision cuts this text as well.
      text = "(null)";
   } else if (directive.size == PrintfSize::LONG) {
      converted.reset(BSDFmt_WCharToUTF8(static_cast<const wchar_t*>(argument), directive.precision));
      text = converted.get();
      if (!text)
         return false;
   }
   if (directive.precision < 0)
      return PrintText(directive, text, std::strlen(text));
   // With a precision C allows a text without terminator, so strlen would be wrong here.
   return PrintText(directive, text, Tavor::WholeUtf8Length(text, strnlen(text, directive.precision)));
}

void Formatter::StoreLength(const Directive& directive, void* target) const {
   // The count includes text that found no room in the buffer. It is cut to the width of the size:
   // 300 becomes 44 for "%hhn".
   switch (PRINTF_SIZE_BYTES[int(directive.size)]) {
      case 1: *static_cast<signed char*>(target) = _length; break;
      case 2: *static_cast<short*>(target) = _length; break;
      case 4: *static_cast<int*>(target) = _length; break;
      default: *static_cast<long long*>(target) = _length; break;
   }
}

bool Formatter::PrintText(const Directive& directive, const char* text, size_t length) {
   // The common case of nothing to fill does without a Field. The cast holds because ReadDirective
   // turns a negative width into a positive one with left alignment.
   if (length >= static_cast<size_t>(directive.width)) {
      Append(text, length);
      return Count(length) && !_output.error;
   }
   Field field;
   field.Add(0, text, length);
   return PrintField(directive, field);
}

bool Formatter::PrintField(const Directive& directive, const Field& field) {
   const size_t length = field.GetLength();
   // The larger one is taken first because an unsigned difference must not go below 0.
   const size_t fill = std::max<size_t>(length, directive.width) - length;
   // Counted before anything is written, so that a huge width fails at once instead of filling the
   // buffer.
   if (!Count(length + fill))
      return false;
   if (!directive.left && !directive.zero)
      Fill(blanks, fill);
   // Blanks go in front of the sign or prefix, zeros behind it: "%06.1f" of -2.5 gives -002.5.
   // Left alignment wins over zeros.
   Append(field.lead, field.leadLength);
   if (!directive.left && directive.zero)
      Fill(zeroes, fill);
   for (int i = 0; i < field.count; i++) {
      Fill(zeroes, field.parts[i].zeros);
      Append(field.parts[i].text, field.parts[i].length);
   }
   if (directive.left)
      Fill(blanks, fill);
   return !_output.error;
}

// Adds to the length of the whole text, which must stay an int.
bool Formatter::Count(size_t length) {
   // The sum stays below INT_MAX, so the difference here is at least 1 and the cast is harmless.
   if (length >= size_t(INT_MAX - _length))
      return false;
   _length += length;
   return true;
}

}  // namespace

// The reader works on copies of the va_list, so the caller's own is not moved on.
int bsd_vsnprintf(char** output, size_t size, const char* format, va_list arguments) {
   return Formatter(output, size, format, arguments, nullptr).Run();
}

int bsd_vsnprintf_c_locale(char** output, size_t size, const char* format, va_list arguments) {
   // With a null grouping the "'" flag has no effect.
   const Punctuation punctuation = {nullptr, ',', '.'};
   return Formatter(output, size, format, arguments, &punctuation).Run();
}

int bsd_vsnprintf_core(char** output, const char* grouping, char thousandsSeparator, const char* decimalPoint,
                       size_t size, const char* format, va_list arguments) {
   // Just the first byte of decimalPoint counts. The struct must live until Run is done, as the
   // Formatter keeps only a pointer to it.
   const Punctuation punctuation = {grouping, thousandsSeparator, *decimalPoint};
   return Formatter(output, size, format, arguments, &punctuation).Run();
}

// Gives WEOF for a byte that is no whole character by itself in the current locale.
wint_t bsd_btowc(int c) {
   if (c == EOF)
      return WEOF;
   char byte = c;
   wchar_t wide;
   std::mbstate_t state = {};
   size_t length = std::mbrtowc(&wide, &byte, 1, &state);
   // The length is 0 for the zero byte and 1 for other characters. The values for an error or an
   // incomplete character are huge as a size_t.
   return length <= 1 ? wide : WEOF;
}
