#pragma once

#include <algorithm>
#include <climits>
#include <cstdarg>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <iterator>
#include <memory>
#include <new>
#include <utility>

// What a printf format asks for, directive by directive, and the arguments in the order in which it uses
// them.

namespace Tavor {

enum class PrintfSize : unsigned char { INT, CHAR, SHORT, LONG, LONG_LONG, MAX, POINTER };
inline constexpr int PRINTF_SIZE_BYTES[] = {sizeof(int),       sizeof(char),     sizeof(short), sizeof(long),
                                            sizeof(long long), sizeof(intmax_t), sizeof(size_t)};

// One "%" and what follows it. Letters of older printfs stand as their modern spelling: 'D' as "ld".
struct PrintfDirective {
   bool alternate = false;
   bool left = false;
   bool zero = false;
   bool group = false;
   char sign = 0;  // '+' or ' ', what positive numbers begin with
   PrintfSize size = PrintfSize::INT;
   char conversion = 0;  // 0 at the end of the format
   int width = 0;
   int precision = -1;
};

enum class ArgumentType : unsigned char { NONE, INT, LONG_LONG, DOUBLE, LONG_DOUBLE, POINTER };

inline ArgumentType GetArgumentType(const PrintfDirective& directive) {
   switch (directive.conversion) {
      case 'd':
      case 'i':
      case 'o':
      case 'u':
      case 'x':
      case 'X':
         return PRINTF_SIZE_BYTES[int(directive.size)] > int(sizeof(int)) ? ArgumentType::LONG_LONG
                                                                          : ArgumentType::INT;
      case 'c': return ArgumentType::INT;
      case 'e':
      case 'E':
      case 'f':
      case 'F':
      case 'g':
      case 'G':
         return directive.size == PrintfSize::LONG_LONG ? ArgumentType::LONG_DOUBLE : ArgumentType::DOUBLE;
      case 'n':
      case 'p':
      case 's': return ArgumentType::POINTER;
      default: return ArgumentType::NONE;
   }
}

// Reads digits. What is too large for an int is INT_MAX.
inline int ReadNumber(const char*& format) {
   int number = 0;
   for (; *format >= '0' && *format <= '9'; format++)
      if (__builtin_mul_overflow(number, 10, &number) ||
          __builtin_add_overflow(number, *format - '0', &number))
         number = INT_MAX;
   return number;
}

// Reads the argument of a "*" or a "*2$".
template<class Arguments>
int ReadStar(const char*& format, Arguments& arguments) {
   const char* behindNumber = format;
   int position = ReadNumber(behindNumber);
   if (position == 0 || *behindNumber != '$')
      return arguments.TakeInt();
   format = behindNumber + 1;
   unsigned next = arguments.GoTo(position);
   int value = arguments.TakeInt();
   arguments.GoTo(next);
   return value;
}

// Reads a directive from behind its "%" to behind its letter. Flags, numbers and prefixes may come in any
// order.
template<class Arguments>
void ReadDirective(const char*& format, Arguments& arguments, PrintfDirective& directive) {
   for (;;) {
      char c = *format++;
      switch (c) {
         case '#': directive.alternate = true; break;
         case '\'': directive.group = true; break;
         case '-': directive.left = true; break;
         case '+': directive.sign = '+'; break;
         case ' ': directive.sign = directive.sign ? directive.sign : ' '; break;
         case '0': directive.zero = true; break;
         case '*':
            directive.width = ReadStar(format, arguments);
            if (directive.width < 0) {
               directive.left = true;
               directive.width = directive.width == INT_MIN ? INT_MAX : -directive.width;
            }
            break;
         case '.':
            if (*format == '*')
               directive.precision = std::max(-1, ReadStar(++format, arguments));
            else
               directive.precision = ReadNumber(format);
            break;
         case 'h':
            directive.size = directive.size == PrintfSize::SHORT ? PrintfSize::CHAR : PrintfSize::SHORT;
            break;
         case 'l':
            directive.size = directive.size == PrintfSize::LONG ? PrintfSize::LONG_LONG : PrintfSize::LONG;
            break;
         case 'L':
         case 'q': directive.size = PrintfSize::LONG_LONG; break;
         case 'j': directive.size = PrintfSize::MAX; break;
         case 't':
         case 'z':
         case 'Z': directive.size = PrintfSize::POINTER; break;
         case 'I':
            if (std::strncmp(format, "64", 2) == 0) {
               directive.size = PrintfSize::LONG_LONG;
               format += 2;
            } else if (std::strncmp(format, "32", 2) == 0) {
               directive.size = PrintfSize::INT;
               format += 2;
            } else {
               directive.size = PrintfSize::POINTER;
            }
            break;
         case 'C':
         case 'D':
         case 'O':
         case 'S':
         case 'U':
            directive.size = PrintfSize::LONG;
            directive.conversion = c - 'A' + 'a';
            return;
         case '\0': format--; return;
         default:
            if (c < '1' || c > '9') {
               directive.conversion = c;
               return;
            }
            format--;
            int number = ReadNumber(format);
            if (*format == '$') {
               format++;
               arguments.GoTo(number);
            } else {
               directive.width = number;
            }
      }
   }
}

// The arguments in the caller's order. The first directive that names one by its number ("%2$s") has all of
// them read into a table, since a va_list can only be read forwards and with each argument's type known.
class ArgumentReader {
public:
   union Value {
      long long integer;
      double real;
      void* pointer;
   };

   ArgumentReader(const char* format, va_list arguments) : _format(format) {
      va_copy(_first, arguments);
      va_copy(_rest, arguments);
   }

   ~ArgumentReader() {
      va_end(_first);
      va_end(_rest);
   }

   // Goes on with the argument of that number, from 1, and returns the one that was next.
   unsigned GoTo(unsigned position) {
      if (!_table)
         ReadTable();
      return std::exchange(_next, position);
   }

   int TakeInt() { return Take(ArgumentType::INT).integer; }

   Value Take(ArgumentType type) {
      if (type == ArgumentType::NONE)
         return {};
      unsigned position = _next++;
      if (!_table)
         return Read(type);
      return position < _tableSize ? _table[position] : Value{};
   }

   // The format names more arguments than can be read.
   bool Failed() const { return _failed; }

private:
   // Stands for the arguments while the format is searched for their types.
   struct TypeTable {
      unsigned GoTo(unsigned position) { return std::exchange(next, position); }

      int TakeInt() {
         Add(ArgumentType::INT);
         return 0;
      }

      void Add(ArgumentType type) {
         if (next <= NL_ARGMAX) {
            for (; highest < next; highest++)
               types[highest + 1] = ArgumentType::INT;  // what no directive names
            types[next] = type;
         }
         highest = std::max(highest, next);
         next++;
      }

      ArgumentType types[NL_ARGMAX + 1];  // up to the highest
      unsigned next = 1;
      unsigned highest = 0;
   };

   void ReadTable() {
      TypeTable found;
      const char* format = _format;
      while ((format = std::strchr(format, '%'))) {
         format++;
         PrintfDirective directive;
         ReadDirective(format, found, directive);
         const ArgumentType type = GetArgumentType(directive);
         if (type != ArgumentType::NONE)
            found.Add(type);
      }
      _table = _few;
      if (found.highest >= std::size(_few)) {
         _many.reset(found.highest > NL_ARGMAX ? nullptr : new (std::nothrow) Value[found.highest + 1]);
         _table = _many.get();
      }
      if (!_table) {
         _failed = true;
         _table = _few;
         return;
      }
      _tableSize = found.highest + 1;
      va_end(_rest);
      va_copy(_rest, _first);
      for (unsigned i = 1; i < _tableSize; i++)
         _table[i] = Read(found.types[i]);
   }

   Value Read(ArgumentType type) {
      Value value = {};
      switch (type) {
         case ArgumentType::NONE: break;
         case ArgumentType::INT: value.integer = va_arg(_rest, int); break;
         case ArgumentType::LONG_LONG: value.integer = va_arg(_rest, long long); break;
         case ArgumentType::DOUBLE: value.real = va_arg(_rest, double); break;
         case ArgumentType::LONG_DOUBLE: value.real = va_arg(_rest, long double); break;
         case ArgumentType::POINTER: value.pointer = va_arg(_rest, void*); break;
      }
      return value;
   }

   const char* const _format;
   va_list _first;
   va_list _rest;
   unsigned _next = 1;
   bool _failed = false;
   unsigned _tableSize = 0;
   Value* _table = nullptr;
   Value _few[8];
   std::unique_ptr<Value[]> _many;
};

}  // namespace Tavor
