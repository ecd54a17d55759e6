// MessageFormatter::Print against snprintf, which writes the same text. Above 1 we are faster.

#include <algorithm>
#include <cstdio>
#include <string>

#include <lumarin/format.h>
#include <lumarin/stream.h>

#include "compare.h"

namespace {

using Lumarin::MessageFormatter;
using Lumarin::Writer;

const std::string TAG = "propSet";
const std::string ID = "device-22";

// A writer like those behind a response: it appends to a buffer that is already there.
class Buffer : public Writer, public Lumarin::ObjectImpl {
public:
   void Write(const char* data, int length) override { text.append(data, length); }
   void Close() override {}
   std::string text;
};

// The text must stay below 512 characters, because `snprintf` returns the full length even when it
// cuts the text. The arguments go through C varargs, so strings have to come as `c_str()`. Copying
// from the local array to the writer counts as part of the C way.
template<class... A>
void PrintWithC(Writer* out, const char* format, A... arguments) {
   char text[512];
   out->Write(text, std::snprintf(text, sizeof text, format, arguments...));
}

// Plain function pointers are enough, as the lambdas below capture nothing and use only constants.
struct Case {
   const char* name;
   void (*print)(Writer*);
   void (*printWithC)(Writer*);
};

const Case CASES[] = {
   {"end tag", [](Writer* out) { MessageFormatter::Print(out, "</%1>", TAG); },
    [](Writer* out) { PrintWithC(out, "</%s>", TAG.c_str()); }},
   {"element",
    [](Writer* out) { MessageFormatter::Print(out, "<%1 type=\"%2\">%3</%1>", TAG, "Folder", ID); },
    [](Writer* out) {
       // `TAG` is passed twice because each `%s` takes the next argument, while `%1` above can be
       // repeated.
       PrintWithC(out, "<%s type=\"%s\">%s</%s>", TAG.c_str(), "Folder", ID.c_str(), TAG.c_str());
    }},
   {"integer", [](Writer* out) { MessageFormatter::Print(out, "%1", 1234567); },
    [](Writer* out) { PrintWithC(out, "%d", 1234567); }},
   {"double",
    [](Writer* out) {
       MessageFormatter::Print(out, "%1", Lumarin::PrintFormatter::FormatDouble(1234.5678, "%lf"));
    },
    [](Writer* out) { PrintWithC(out, "%lf", 1234.5678); }},
   {"log line",
    [](Writer* out) {
       MessageFormatter::Print(out, "%1: %2 objects for %3 in %4 us", ID, 17, TAG, 1234567890123LL);
    },
    [](Writer* out) {
       // The last number doesn't fit into 32 bits, hence `LL` and `%lld`.
       PrintWithC(out, "%s: %d objects for %s in %lld us", ID.c_str(), 17, TAG.c_str(), 1234567890123LL);
    }},
};

double MeasureNanoseconds(void (*print)(Writer*), Buffer& buffer) {
   return MeasureTime(20000, [&](int) {
      // Clearing a string keeps its memory in practice, so later calls write into a buffer that is
      // large enough. The text of the last call stays there for the comparison in `main`.
      buffer.text.clear();
      print(&buffer);
   });
}

}  // namespace

int main() {
   std::printf("%-10s %9s %12s %7s\n", "text", "Print ns", "snprintf ns", "faster");
   for (const Case& c : CASES) {
      Buffer ours;
      Buffer theirs;
      double best = 1e9;
      double bestWithC = 1e9;
      // The two take turns, so that a busy machine disturbs both; the best time is the undisturbed one.
      for (int i = 0; i < 50; ++i) {
         best = std::min(best, MeasureNanoseconds(c.print, ours));
         bestWithC = std::min(bestWithC, MeasureNanoseconds(c.printWithC, theirs));
      }
      // Times mean something only if both ways wrote the same text, so a difference ends the run
      // with an error code.
      if (ours.text != theirs.text) {
         std::printf("%s differs: %s, %s\n", c.name, ours.text.c_str(), theirs.text.c_str());
         return 1;
      }
      // The time of `snprintf` is divided by ours: 120 against 60 prints as 2.00.
      std::printf("%-10s %9.1f %12.1f %7.2f\n", c.name, best, bestWithC, bestWithC / best);
   }
}
