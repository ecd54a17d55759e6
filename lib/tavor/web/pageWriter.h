#pragma once

#include "tavor/soap/xmlBuffer.h"

namespace Tavor {

// Gathers the many small pieces of a page, since each write to a response takes a lock. What is not flushed
// is never written.
class PageWriter final : public Lumarin::Writer, public Lumarin::ObjectImpl {
public:
   explicit PageWriter(Lumarin::Writer* target) : _buffer(target) {}

   void Write(const char* data, int length) override { _buffer << std::string_view(data, length); }
   void Flush() override { _buffer.Flush(); }
   void Close() override { Flush(); }

private:
   XmlBuffer _buffer;
};

}  // namespace Tavor
