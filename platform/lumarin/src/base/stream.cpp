/*
 * Provides streams in memory, a writer that only counts, and a reader that cuts another reader's
 * bytes into lines. CreateWriteReadBuffer joins a StringWriterImpl and a TextReader into a pipe:
 * the reader takes the writer's whole text each time its own runs out. Nothing here locks, so
 * threads that share a stream must take turns.
 */
#include <lumarin/stream.h>

#include <algorithm>
#include <cstring>

namespace Lumarin {

namespace {

class StringWriterImpl : public StringWriter, public ObjectImpl {
public:
   StringWriterImpl() { _text.reserve(4096); }

   void Write(const char* data, int length) override {
      if (length > 0)
         _text.append(data, length);
   }
   void Close() override {}
   std::string ToString() const override { return _text; }

   void TakeText(std::string& out) override {
      out.clear();
      // The strings change places without a copy. The writer goes on with the caller's old buffer,
      // so a pipe can use the same two again and again.
      out.swap(_text);
   }

private:
   std::string _text;
};

// Yields a text, then what the source holds each time the text runs out.
// Once it has told the end it stays there.
class TextReader : public Reader, public ObjectImpl {
public:
   TextReader(const std::string& text, StringWriter* source) : _text(text), _source(source) {}

   int Read(char* buffer, int length) override {
      if (_position == _text.size() && _source) {
         _source->TakeText(_text);
         _position = 0;
      }
      if (_position == _text.size()) {
         // This drops the source too. A pipe that is empty for the moment counts as ended, and
         // what is written later is not read.
         Close();
         return -1;
      }
      // A length of 0 or less copies nothing and returns 0, which is not the end.
      const std::size_t count = std::min<std::size_t>(std::max(length, 0), _text.size() - _position);
      std::memcpy(buffer, _text.data() + _position, count);
      _position += count;
      return count;
   }
   void Close() override {
      _position = _text.size();
      _source = nullptr;
   }

private:
   std::string _text;
   std::size_t _position = 0;
   Ref<StringWriter> _source;  // null for a plain text, and at the end
};

class BufferedReaderImpl : public BufferedReader, public ObjectImpl {
public:
   // At least one byte, since Fill would ask forever if a reader answered 0 for an empty buffer.
   BufferedReaderImpl(Reader* source, int bufferSize) : _source(source), _buffer(std::max(bufferSize, 1)) {}

   bool ReadLine(std::string& line) override {
      line.clear();
      while (_begin != _end || Fill()) {
         const char* begin = _buffer.data() + _begin;
         const auto* lineEnd = static_cast<const char*>(std::memchr(begin, '\n', _end - _begin));
         // A line may span several fills: with a buffer of 4, "abcdef\n" arrives as "abcd" and
         // "ef".
         line.append(begin, lineEnd ? lineEnd - begin : _end - _begin);
         if (lineEnd) {
            _begin += lineEnd - begin + 1;
            // Looking at the line and not at the buffer also finds a '\r' that came with the fill
            // before.
            if (!line.empty() && line.back() == '\r')
               line.pop_back();
            return true;
         }
         _begin = _end;
      }
      // A last line without a '\n' still counts, while a '\n' at the very end adds no empty line:
      // "a\nb" and "a\nb\n" both give two.
      return !line.empty();
   }

private:
   bool Fill() {
      int count = 0;
      // 0 means nothing yet, so the source is asked again; below 0 is the end.
      while (count == 0)
         count = _source->Read(_buffer.data(), _buffer.size());
      _begin = 0;
      _end = std::max(count, 0);
      return count > 0;
   }

   const Ref<Reader> _source;
   std::vector<char> _buffer;
   std::size_t _begin = 0;  // what is read and not yet given out
   std::size_t _end = 0;
};

}  // namespace

void CountingWriter::Write(const char*, int length) {
   _count += std::max(length, 0);
}

void CountingWriter::Close() {}

long long CountingWriter::GetCount() const {
   return _count;
}

void CreateStringWriter(Ref<StringWriter>& out) {
   out = new StringWriterImpl;
}

void CreateStringReader(const std::string& text, Ref<Reader>& out) {
   out = new TextReader(text, nullptr);
}

void CreateWriteReadBuffer(Ref<Writer>& in, Ref<Reader>& out) {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   // The reader starts with an empty text, so its first Read already turns to the writer.
   out = new TextReader("", writer);
   in = writer;
}

void CreateBufferedReader(Reader* source, int bufferSize, Ref<BufferedReader>& out) {
   out = new BufferedReaderImpl(source, bufferSize);
}

}  // namespace Lumarin
