#include <gtest/gtest.h>

#include <lumarin/stream.h>

namespace Lumarin {

namespace {

std::string ReadAll(Reader* reader) {
   std::string text;
   char buffer[3];
   for (int count; (count = reader->Read(buffer, sizeof buffer)) >= 0;)
      text.append(buffer, count);
   EXPECT_LT(reader->Read(buffer, sizeof buffer), 0);
   return text;
}

TEST(StringWriter, KeepsTheTextUntilItIsTaken) {
   Ref<StringWriter> writer;
   CreateStringWriter(writer);
   writer->Write("a\0b", 3);
   writer->Write("x", -1);
   EXPECT_EQ(writer->ToString(), std::string("a\0b", 3));
   std::string text = "old";
   writer->TakeText(text);
   EXPECT_EQ(text, std::string("a\0b", 3));
   EXPECT_EQ(writer->ToString(), "");
}

TEST(StringReader, ReadsToTheEndOrUntilItIsClosed) {
   Ref<Reader> reader;
   CreateStringReader("1234567", reader);
   EXPECT_EQ(ReadAll(reader), "1234567");
   CreateStringReader("1234567", reader);
   reader->Close();
   reader->Close();
   EXPECT_EQ(ReadAll(reader), "");
}

TEST(WriteReadBuffer, YieldsWhatWasWrittenBeforeTheRead) {
   Ref<Writer> in;
   Ref<Reader> out;
   CreateWriteReadBuffer(in, out);
   in->Write("abcd", 4);
   char buffer[4];
   EXPECT_EQ(out->Read(buffer, 2), 2);
   in->Write("ef", 2);
   EXPECT_EQ(ReadAll(out), "cdef");
   in->Write("late", 4);
   EXPECT_EQ(ReadAll(out), "");
}

// Gives a byte at a time, and now and then nothing.
class SlowReader : public Reader, public ObjectImpl {
public:
   explicit SlowReader(const std::string& text) { CreateStringReader(text, _text); }
   int Read(char* buffer, int) override {
      _hasNothing = !_hasNothing;
      return _hasNothing ? 0 : _text->Read(buffer, 1);
   }
   void Close() override {}

private:
   Ref<Reader> _text;
   bool _hasNothing = false;
};

TEST(BufferedReader, GivesLinesWithoutTheirTerminators) {
   for (const int bufferSize : {0, 1, 4, 100}) {
      Ref<BufferedReader> reader;
      CreateBufferedReader(Ref<Reader>(new SlowReader("first\r\n\nthird\rx\nlast")), bufferSize, reader);
      std::string line;
      for (const char* expected : {"first", "", "third\rx", "last"}) {
         ASSERT_TRUE(reader->ReadLine(line));
         EXPECT_EQ(line, expected);
      }
      EXPECT_FALSE(reader->ReadLine(line));
      EXPECT_FALSE(reader->ReadLine(line));
   }
}

}  // namespace

}  // namespace Lumarin
