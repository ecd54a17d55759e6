#pragma once

// Gathers the many small pieces of a document, and hands them to a writer in larger ones.
//
//    out << '<' << name << '>' << Escaped{text} << "</" << name << '>';
//    out.Flush();

#include <cstring>
#include <string>
#include <string_view>

#include <lumarin/stream.h>

namespace Tavor {

// Any text, as it can stand between tags or quotes. What XML has no form for (control characters, bytes that
// are no UTF-8) becomes "%" and two hexadecimal digits for each byte.
struct Escaped {
   const std::string& text;
};

class XmlBuffer {
public:
   explicit XmlBuffer(Lumarin::Writer* writer) : _writer(writer) {}
   XmlBuffer(const XmlBuffer&) = delete;

   XmlBuffer& operator<<(std::string_view markup) {
      Append(markup);
      return *this;
   }
   XmlBuffer& operator<<(char markup) { return *this << std::string_view(&markup, 1); }
   XmlBuffer& operator<<(Escaped escaped);

   // The same as `<<` for each piece of markup, with one look at the room that is left.
   template<class... Pieces>
   void Append(const Pieces&... pieces) {
      const std::size_t size = (std::string_view(pieces).size() + ...);
      if (size > CAPACITY - _size) {
         (Overflow(pieces), ...);
         return;
      }
      char* end = _bytes + _size;
      _size += size;
      ((end = Copy(pieces, end)), ...);
   }

   // What is not flushed is never written.
   void Flush();

private:
   static constexpr std::size_t CAPACITY = 8192;

   static char* Copy(std::string_view markup, char* out) {
      if (!markup.empty())  // as most prefixes are
         std::memcpy(out, markup.data(), markup.size());
      return out + markup.size();
   }
   void Overflow(std::string_view markup);

   const Lumarin::Ref<Lumarin::Writer> _writer;
   std::size_t _size = 0;
   char _bytes[CAPACITY];
};

}  // namespace Tavor
