// Messages with numbered placeholders.

#include <cstdlib>

#include "localeImpl.h"
#include "placeholders.h"

using Lumarin::Service::Logger;
using Lumarin::System::DateTime;

namespace {

// Positions count from 1. The table in FormatMsg has one element more, and element 0 stays empty
// for placeholders without a valid position.
const int MAX_POSITION = 9;

struct MessageArg {
   bool isNamed = false;
   char type = 'C';
   LocaleImpl::HdFormat size = 'l';
   std::string text;
};

// 0 when the placeholder names no argument.
int ReadPosition(const std::string& placeholder) {
   // The conversion stops at the first character that is no digit, so "2,I,s" gives 2. Text
   // without a number gives 0 by itself, and "12" is out of range.
   const long position = std::strtol(placeholder.c_str(), nullptr, 10);
   return position >= 1 && position <= MAX_POSITION ? position : 0;
}

// Reads "1,I,s". Types and sizes may be written out: "1,Int,short".
void ReadTypeAndSize(const std::string& placeholder, MessageArg& argument) {
   // Resets what an earlier placeholder for the same position has set: the last one decides on
   // type and size, and all of them show the same text.
   argument.isNamed = true;
   argument.type = 'C';
   argument.size = 'l';
   const size_t typeComma = placeholder.find(',');
   if (typeComma == std::string::npos)
      return;
   // With nothing behind the comma, as in "1,", this reads the terminating null, which FormatMsg
   // then treats as an unknown type.
   argument.type = placeholder.c_str()[typeComma + 1];
   const size_t sizeComma = placeholder.find(',', typeComma + 1);
   // An unknown size is ignored and leaves 'l'.
   if (sizeComma != std::string::npos && Tavor::IsValueSize(placeholder.c_str()[sizeComma + 1]))
      argument.size = placeholder[sizeComma + 1];
}

}  // namespace

// Works in two passes, because placeholders may come in any order while the argument list can only
// be read from front to back. For "{2,I} of {1}" the first pass notes the types, then the text and
// the int are fetched in that order, and the second pass puts them in their places.
std::string LocaleImpl::FormatMsg(const char* format, va_list arguments) {
   MessageArg table[MAX_POSITION + 1];
   int highest = 0;
   std::string result;
   const auto read = [&](const std::string& placeholder) {
      if (const int position = ReadPosition(placeholder)) {
         ReadTypeAndSize(placeholder, table[position]);
         highest = std::max(highest, position);
      } else {
         LUMARIN_LOG(_log, Logger::Warning, "Invalid argument number in '{%1}' in format %2", placeholder,
                     format);
      }
      // The first pass only collects; its output is thrown away.
      return "";
   };
   if (!Tavor::FillPlaceholders(format, result, read)) {
      LUMARIN_LOG(_log, Logger::Warning, "Unbalanced '{' in format specification in %1", format);
      return format;
   }

   for (int position = 1; position <= highest; position++) {
      MessageArg& argument = table[position];
      if (!argument.isNamed) {
         // A gap in the numbering still takes one argument, as an int: "{1} {3}" reads and drops
         // the second before it gets to the third.
         va_arg(arguments, int);
         continue;
      }
      // The caller must pass exactly the type that the letter stands for here, as va_arg cannot
      // check it. Null pointers for 'C', 'D' and 'T' leave the text empty.
      switch (argument.type) {
         case 'C':
            if (const char* text = va_arg(arguments, const char*))
               argument.text = text;
            break;
         case 'I': argument.text = FormatNumber(va_arg(arguments, int), argument.size); break;
         case 'L': argument.text = FormatLongNumber(va_arg(arguments, long long), argument.size); break;
         case 'F': argument.text = FormatDecimal(va_arg(arguments, double), argument.size); break;
         case 'D':
            if (const DateTime* value = va_arg(arguments, const DateTime*))
               argument.text = FormatDate(*value, argument.size);
            break;
         case 'T':
            if (const DateTime* value = va_arg(arguments, const DateTime*))
               argument.text = FormatTime(*value, argument.size);
            break;
         default: {
            const int skipped = va_arg(arguments, int);
            LUMARIN_LOG(_log, Logger::Warning,
                        "Invalid format parameter %1 in format %2. Arg#%3 (%4) skipped.",
                        std::string(argument.type != 0, argument.type), format, position,
                        Lumarin::PrintFormatter::FormatInt(skipped, "0x%x"));
         }
      }
   }

   // FillPlaceholders appends, so the text of the first pass has to go. Braces within an
   // argument's text are not read as placeholders.
   result.clear();
   Tavor::FillPlaceholders(format, result, [&table](const std::string& placeholder) {
      return table[ReadPosition(placeholder)].text;
   });
   return result;
}
