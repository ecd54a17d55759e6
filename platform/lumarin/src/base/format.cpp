/*
 * Turns values into text and puts them into message templates. A PrintFormatter holds a value
 * together with the function that renders it; FormatInt, FormatLong and FormatDouble exchange that
 * function when another form is wanted. MessageFormatter::Print copies a template to a Writer and
 * lets the arguments render themselves at their places. ASPrint does the same into a string, by
 * way of a writer on the stack.
 */
#include <lumarin/format.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>

#include <lumarin/stream.h>

namespace Lumarin {

namespace {

// Writes into a string of the caller's. It lives on the stack, so a Ref that a renderer takes and drops must
// not delete it.
class LocalStringWriter : public Writer, public ObjectImpl {
public:
   explicit LocalStringWriter(std::string& text) : _text(text) {}

   void Write(const char* data, int length) override {
      if (length > 0)
         _text.append(data, length);
   }
   void Close() override {}
   void FinalDecRef() const override {}

private:
   std::string& _text;
};

void WriteString(Writer* out, const std::string& text) {
   out->Write(text.data(), text.size());
}

// Passes its arguments on to std::to_chars, which ignores the locale. The buffer is enough for a
// 64-bit integer in decimal, at most 20 characters, and for the shortest form of a double, at most
// 24.
template<class... Form>
void WriteNumber(Writer* out, Form... form) {
   char text[32];
   out->Write(text, std::to_chars(text, text + sizeof text, form...).ptr - text);
}

// Writes what is no number in XML Schema's words; false for numbers.
bool WriteIfNotFinite(Writer* out, double value) {
   if (std::isfinite(value))
      return false;
   if (std::isnan(value))
      out->Write("NaN", 3);
   else if (value > 0)
      out->Write("INF", 3);
   else
      out->Write("-INF", 4);
   return true;
}

template<class T>
void WriteShortest(Writer* out, T value) {
   if (!WriteIfNotFinite(out, value))
      WriteNumber(out, value);
}

void RenderFixed(Writer* out, const PrintFormatter::FormatValue& value, const char*) {
   if (!WriteIfNotFinite(out, value.real)) {
      // With a sign, the point and six decimals that makes 317 characters at most.
      char text[320];  // the largest double has 309 digits before the point
      const auto end = std::to_chars(text, text + sizeof text, value.real, std::chars_format::fixed, 6).ptr;
      out->Write(text, end - text);
   }
}

// printf takes no notice of the locale for integers. T is the type that the format names.
template<class T>
void RenderWithPrintf(Writer* out, const PrintFormatter::FormatValue& value, const char* format) {
   char text[64];
   const int length = std::snprintf(text, sizeof text, format, static_cast<T>(value.integer));
   // snprintf returns the length that the whole text would have. For "%100d" that is 100, while
   // only 63 characters and the closing zero are in the buffer, so the text is cut there.
   out->Write(text, std::min<int>(length, sizeof text - 1));
}

}  // namespace

void PrintFormatter::RenderString(Writer* out, const FormatValue& value, const char*) {
   WriteString(out, *static_cast<const std::string*>(value.pointer));
}

// A null text writes nothing, unlike a null object or exception, which shows as "(null)".
void PrintFormatter::RenderText(Writer* out, const FormatValue& value, const char*) {
   if (const auto* text = static_cast<const char*>(value.pointer))
      out->Write(text, std::strlen(text));
}

void PrintFormatter::RenderChar(Writer* out, const FormatValue& value, const char*) {
   const char text = value.integer;
   out->Write(&text, 1);
}

void PrintFormatter::RenderSigned(Writer* out, const FormatValue& value, const char*) {
   WriteNumber(out, value.integer);
}

void PrintFormatter::RenderUnsigned(Writer* out, const FormatValue& value, const char*) {
   // The cast brings back large values that were stored as negative ones: -1 prints as
   // 18446744073709551615.
   WriteNumber(out, static_cast<unsigned long long>(value.integer));
}

void PrintFormatter::RenderFloat(Writer* out, const FormatValue& value, const char*) {
   // The shortest text depends on the type. As a float 0.1f gives 0.1; left as a double it would
   // give 0.10000000149011612.
   WriteShortest(out, static_cast<float>(value.real));
}

void PrintFormatter::RenderDouble(Writer* out, const FormatValue& value, const char*) {
   WriteShortest(out, value.real);
}

void PrintFormatter::RenderException(Writer* out, const FormatValue& value, const char*) {
   const auto* exception = static_cast<const Exception*>(value.pointer);
   exception ? WriteString(out, exception->GetMessage()) : out->Write("(null)", 6);
}

void PrintFormatter::RenderObject(Writer* out, const FormatValue& value, const char*) {
   const auto* object = static_cast<const Object*>(value.pointer);
   object ? WriteString(out, object->ToString()) : out->Write("(null)", 6);
}

// Plain "%d" keeps the renderer that the constructor chose. Another format goes to snprintf when
// the value is printed, so it must hold one conversion for an int: "%05d" makes 00042 of 42.
PrintFormatter PrintFormatter::FormatInt(int value, const char* format) {
   PrintFormatter formatter(value);
   if (std::strcmp(format, "%d") != 0) {
      formatter._render = RenderWithPrintf<int>;
      formatter._argument = format;
   }
   return formatter;
}

PrintFormatter PrintFormatter::FormatLong(long long value, const char* format) {
   PrintFormatter formatter(value);
   // In glibc an L before an integer conversion means long long, which is the type the renderer
   // below passes.
   if (std::strcmp(format, "%Ld") != 0) {
      formatter._render = RenderWithPrintf<long long>;
      formatter._argument = format;
   }
   return formatter;
}

PrintFormatter PrintFormatter::FormatDouble(double value, const char*) {
   PrintFormatter formatter(value);
   // Six decimals follow whatever the format says: 2.5 gives 2.500000.
   formatter._render = RenderFixed;
   return formatter;
}

std::string PrintFormatter::PrintToString(const PrintFormatter& value) {
   return MessageFormatter::ASPrint("%1", value);
}

void MessageFormatter::Print(Writer* out, const char* format, Arg a1, Arg a2, Arg a3, Arg a4, Arg a5, Arg a6,
                             Arg a7, Arg a8, Arg a9) {
   const PrintFormatter* const arguments[] = {&a1, &a2, &a3, &a4, &a5, &a6, &a7, &a8, &a9};
   const char* piece = format;  // what is read and not yet written
   const char* p = format;
   const auto writePiece = [&](const char* end) {
      if (end != piece)
         out->Write(piece, end - piece);
   };
   // Without a further percent sign strchrnul returns the closing zero, not null. That ends the
   // loop with p at the end of the text, where the last piece ends too.
   while (*(p = strchrnul(p, '%'))) {
      // Looking at p[1] is within bounds, since at worst it is the closing zero. One digit counts:
      // "%12" is the first argument followed by a 2.
      if (p[1] >= '1' && p[1] <= '9') {
         writePiece(p);
         arguments[p[1] - '1']->Print(out);
         p += 2;
         piece = p;
      } else if (p[1] == '%') {
         // The piece ends after the first percent sign and the second is skipped, so "100%% of %1"
         // with 5 gives "100% of 5".
         writePiece(p + 1);
         p += 2;
         piece = p;
      } else {
         // Any other percent sign stays in the piece and is written as it stands, as in "50% off".
         ++p;
      }
   }
   writePiece(p);
}

std::string MessageFormatter::ASPrint(const char* format, Arg a1, Arg a2, Arg a3, Arg a4, Arg a5, Arg a6,
                                      Arg a7, Arg a8, Arg a9) {
   std::string text;
   LocalStringWriter writer(text);
   Print(&writer, format, a1, a2, a3, a4, a5, a6, a7, a8, a9);
   return text;
}

}  // namespace Lumarin
