#pragma once

#include <string>

#include <lumarin/stream.h>

namespace Tavor {

// Collects the many small pieces of a page, and hands them on in large ones: each write to a response takes a
// lock. What has not been flushed is dropped.
class PageWriter final : public Lumarin::Writer, public Lumarin::ObjectImpl {
public:
   explicit PageWriter(Lumarin::Writer* target) : _target(target) {}

   void Write(const char* data, int length) override {
      if (length > CAPACITY - _length)
         Flush();
      if (length > CAPACITY)
         return _target->Write(data, length);
      std::char_traits<char>::copy(_text + _length, data, length);
      _length += length;
   }
   void Flush() override {
      _target->Write(_text, _length);
      _length = 0;
   }
   void Close() override { Flush(); }

private:
   static const int CAPACITY = 16384;

   const Lumarin::Ref<Lumarin::Writer> _target;
   int _length = 0;
   char _text[CAPACITY];
};

}  // namespace Tavor
