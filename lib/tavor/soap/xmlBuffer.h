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
      if (markup.size() > CAPACITY - _size)
         return Overflow(markup);
      if (!markup.empty())  // as most prefixes are
         std::memcpy(_bytes + _size, markup.data(), markup.size());
      _size += markup.size();
      return *this;
   }
   XmlBuffer& operator<<(char markup) { return *this << std::string_view(&markup, 1); }
   XmlBuffer& operator<<(Escaped escaped);

   // What is not flushed is never written.
   void Flush();

private:
   static constexpr std::size_t CAPACITY = 8192;

   XmlBuffer& Overflow(std::string_view markup);

   const Lumarin::Ref<Lumarin::Writer> _writer;
   std::size_t _size = 0;
   char _bytes[CAPACITY];
};

}  // namespace Tavor
