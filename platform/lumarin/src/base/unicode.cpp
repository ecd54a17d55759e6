#include "unicode.h"

#include <lumarin/system.h>

namespace Lumarin {

namespace {

typedef char32_t CodePoint;

CodePoint ReplaceUnsound(CodePoint point, CodePoint least) {
   const bool isSurrogate = point >= 0xD800 && point <= 0xDFFF;
   return point < least || isSurrogate || point > 0x10FFFF ? REPLACEMENT : point;
}

// How a first byte tells the length of its sequence, and the least value that needs that length.
struct Form {
   unsigned char mask, lead;
   int following;
   CodePoint least;
};
const Form FORMS[] = {
   {0x80, 0x00, 0, 0}, {0xE0, 0xC0, 1, 0x80}, {0xF0, 0xE0, 2, 0x800}, {0xF8, 0xF0, 3, 0x10000}};

void AppendCodePoint(std::string& text, CodePoint point) {
   const Form* form = FORMS;
   while (form->following < 3 && point >= form[1].least)
      ++form;
   text += static_cast<char>(form->lead | point >> 6 * form->following);
   for (int rest = form->following - 1; rest >= 0; --rest)
      text += static_cast<char>(0x80 | (point >> 6 * rest & 0x3F));
}

}  // namespace

CodePoint ReadCodePoint(const std::string& text, std::size_t& position) {
   const unsigned char first = text[position++];
   for (const Form& form : FORMS) {
      if ((first & form.mask) != form.lead)
         continue;
      CodePoint point = first & ~form.mask;
      for (int i = 0; i < form.following; ++i) {
         if (position == text.size() || (text[position] & 0xC0) != 0x80)
            return REPLACEMENT;
         point = point << 6 | (text[position++] & 0x3F);
      }
      return ReplaceUnsound(point, form.least);
   }
   return REPLACEMENT;
}

namespace System {

std::wstring UTF8ToUTF16(const std::string& text) {
   std::wstring wide;
   wide.reserve(text.size());
   for (std::size_t position = 0; position < text.size();)
      wide += static_cast<wchar_t>(ReadCodePoint(text, position));
   return wide;
}

std::string UTF16ToUTF8(const std::wstring& text) {
   std::string narrow;
   narrow.reserve(text.size());
   for (const wchar_t point : text)
      AppendCodePoint(narrow, ReplaceUnsound(point, 0));
   return narrow;
}

}  // namespace System
}  // namespace Lumarin
