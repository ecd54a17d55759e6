/*
 * Escapes text for XML and passes full buffers on to the writer. Plain bytes and whole characters
 * are gathered into runs, and a run is copied out when a byte needs a replacement. When pieces
 * don't fit, Append in the header leaves them to Overflow, which flushes first and so keeps the
 * order.
 */
#include "xmlBuffer.h"

#include <array>

#include <lumarin/xml.h>

#include "tavor/serialize/writeRaw.h"

namespace Tavor {
namespace {

constexpr const char* GetEntity(char byte) {
   switch (byte) {
      case '<': return "&lt;";
      case '>': return "&gt;";
      case '&': return "&amp;";
      case '\'': return "&apos;";
      case '"': return "&quot;";
      case '\r': return "&#13;";  // parsers would make it a line feed
      default: return nullptr;
   }
}

// The bytes that stand for themselves whatever is around them.
constexpr std::array<bool, 256> IS_PLAIN = [] {
   std::array<bool, 256> isPlain = {};
   for (int byte = ' '; byte < 128; byte++)
      isPlain[byte] = GetEntity(static_cast<char>(byte)) == nullptr;
   return isPlain;
}();

}  // namespace

XmlBuffer& XmlBuffer::operator<<(Escaped escaped) {
   static const char DIGITS[] = "0123456789abcdef";
   const std::string_view text = escaped.text;
   std::size_t begin = 0;  // of what is still to be copied
   for (std::size_t i = 0; i < text.size();) {
      const unsigned char byte = text[i];
      if (IS_PLAIN[byte]) {
         i++;
         continue;
      }
      const char* entity = GetEntity(text[i]);
      // In "a<b" the entity at index 1 gives length 0, so "a" and "&lt;" go out and the next run
      // begins at 2.
      const std::size_t length = entity == nullptr ? Lumarin::Xml::MeasureCharacter(escaped.text, i) : 0;
      i += length;
      if (length == 0) {
         const char code[] = {'%', DIGITS[byte >> 4], DIGITS[byte & 15], '\0'};
         *this << text.substr(begin, i - begin) << (entity == nullptr ? code : entity);
         begin = ++i;
      }
   }
   return *this << text.substr(begin);
}

void XmlBuffer::Flush() {
   // The size is reset before the write begins, so a write that throws isn't repeated by the next
   // flush.
   if (_size > 0)
      WriteRaw(_writer, {_bytes, std::exchange(_size, 0)});
}

void XmlBuffer::Overflow(std::string_view markup) {
   if (markup.size() > CAPACITY - _size)
      Flush();
   // A piece larger than the whole buffer goes straight to the writer, after the flush above.
   if (markup.size() <= CAPACITY)
      Append(markup);
   else
      WriteRaw(_writer, markup);
}

}  // namespace Tavor
