#pragma once

#include <lumarin/object.h>

// Where text goes and where it comes from.
//
// Formatters, serializers and parsers know only Writer and Reader; sockets, files and strings stand behind
// them. Unless a class says more, one thread at a time uses a stream.

namespace LUMARIN_PUBLIC Lumarin {

class Writer : public virtual Object {
public:
   virtual void Write(const char* data, int length) = 0;
   virtual void Close() = 0;
   virtual void Flush() {}
};

class Reader : public virtual Object {
public:
   // Returns the number of bytes read, 0 when there is nothing this time, or a negative number at the end
   // and ever after. Callers ask again at once after a 0, so a reader waits until it has a byte.
   virtual int Read(char* buffer, int length) = 0;

   // May come more than once, and after the end.
   virtual void Close() = 0;
};

// Collects text in memory. ToString gives all that was written so far.
class StringWriter : public virtual Writer {
public:
   virtual void TakeText(std::string& out) = 0;  // moves the text out; the writer is empty then
};

class BufferedReader : public virtual Object {
public:
   // Gives the next line without its "\n" or "\r\n"; false when there is none.
   // The last line needs no terminator.
   virtual bool ReadLine(std::string& line) = 0;
};

// Drops the text and counts its bytes.
class CountingWriter : public virtual Writer, public ObjectImpl {
public:
   void Write(const char* data, int length) override;
   void Close() override;
   long long GetCount() const;

private:
   long long _count = 0;
};

void CreateStringWriter(Ref<StringWriter>& out);
void CreateStringReader(const std::string& text, Ref<Reader>& out);

// A buffer with two ends. The reader yields what was written before it asks, then the end.
void CreateWriteReadBuffer(Ref<Writer>& in, Ref<Reader>& out);

void CreateBufferedReader(Reader* source, int bufferSize, Ref<BufferedReader>& out);

}  // namespace Lumarin
