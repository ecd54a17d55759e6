#pragma once

#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

class Writer : public virtual Object {
public:
   virtual void Write(const char* data, int length) = 0;
   virtual void Close() = 0;
   virtual void Flush() {}
};

class Reader : public virtual Object {
public:
   virtual int Read(char* buffer, int length) = 0;
   virtual void Close() = 0;
};

class StringWriter : public virtual Writer {
public:
   virtual void TakeText(std::string& out) = 0;  // moves the text out; the writer is empty then
};

class BufferedReader : public virtual Object {
public:
   virtual bool ReadLine(std::string& line) = 0;
};

class CountingWriter : public virtual Writer, public ObjectImpl {
public:
   void Write(const char* data, int length) override;
   void Close() override;
   long long GetCount() const;
};

void CreateStringWriter(Ref<StringWriter>& out);
void CreateStringReader(const std::string& text, Ref<Reader>& out);
void CreateWriteReadBuffer(Ref<Writer>& in, Ref<Reader>& out);
void CreateBufferedReader(Reader* source, int bufferSize, Ref<BufferedReader>& out);

}  // namespace Lumarin
