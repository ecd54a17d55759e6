// Message look-up and formatting on one thread and on eight, while a catalogue directory comes and goes, and
// the loading of large catalogues against the bare reading of their lines.

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include <lumarin/app.h>
#include <lumarin/date_time.h>
#include <tavor/locale.h>

#include "compare.h"

namespace {

namespace fs = std::filesystem;

constexpr int THREADS = 8;
constexpr int LOCALES = 50;
constexpr int KEYS = 5000;

void WriteCatalogue(const fs::path& file, int keys) {
   fs::create_directories(file.parent_path());
   std::ofstream out(file);
   out << "signature = \"sIgNaTuRe\"\n";
   // The placeholders fit the arguments in `MeasureThreads`: a string, an integer and a string.
   // Keys run from `message0` to one below `keys`.
   for (int i = 0; i < keys; i++)
      out << "message" << i << " = \"{1} moved {2,I} files to {3}, which is message " << i << "\"\n";
}

void WriteCatalogues(const fs::path& root) {
   fs::create_directories(root);
   // These streams are temporaries, so each file is flushed and closed at the end of its
   // statement, before `InitLocale` runs.
   std::ofstream(root / "defloc.qlcl") << "signature = \"sIgNaTuRe\"\nen = \"en_US\"\nen_US = \"en_US\"\n";
   std::ofstream(root / "iso2psx.qlcl") << "en = \"en_US.UTF-8\"\nen_US = \"en_US.UTF-8\"\n";
   // The 1000 messages match the indices 0 to 999 that `MeasureRate` passes and the keys that
   // `MeasureThreads` builds.
   WriteCatalogue(root / "en/device.qmsg", 1000);
}

// The compiler can't check the arguments against the format. Callers must pass what it names: an
// `int` for `{2,I}`, a pointer to a `DateTime` for `{1,D}`.
std::string Format(Tavor::Locale* locale, const char* format, ...) {
   va_list arguments;
   va_start(arguments, format);
   std::string text = locale->FormatMsg(format, arguments);
   va_end(arguments);
   return text;
}

struct Rate {
   double calls = 0;  // a second
   double share = 0;  // of a processor that each thread got
};

// Runs `call` on this many threads for a while.
Rate MeasureRate(int threads, const std::function<void(int)>& call) {
   std::atomic<bool> done(false);
   std::atomic<long long> calls(0);
   std::atomic<long long> processorTime(0);
   std::vector<std::thread> running;
   const Stopwatch stopwatch;
   for (int i = 0; i < threads; i++) {
      running.emplace_back([&] {
         long long count = 0;
         // The flag is read once per 100 calls, and each thread counts for itself and adds its sum
         // at the end. Otherwise the threads would contend for the counter and the measurement
         // would slow what it measures.
         while (!done)
            for (int k = 0; k < 100; k++)
               call(count++ % 1000);
         calls += count;
         processorTime += static_cast<long long>(GetThreadTime());
      });
   }
   std::this_thread::sleep_for(std::chrono::milliseconds(200));
   done = true;
   for (std::thread& thread : running)
      thread.join();
   // Read after the joins, because the calls that threads finish after `done` are counted too.
   const double seconds = stopwatch.Get();
   // The processor time is taken as nanoseconds. Eight threads that used 1.2e9 in 0.2 s give 1.2 /
   // 0.2 / 8, a share of 0.75.
   return {calls / seconds, processorTime / 1e9 / seconds / threads};
}

// The best of some rounds: other programs only ever lower a rate.
void CompareThreads(const char* name, const std::function<void(int)>& call) {
   // Compares only the rates, so the share that is kept belongs to the fastest round and isn't
   // itself the best one.
   const auto isSlower = [](const Rate& a, const Rate& b) { return a.calls < b.calls; };
   Rate one;
   Rate all;
   for (int round = 0; round < 10; round++) {
      one = std::max(one, MeasureRate(1, call), isSlower);
      all = std::max(all, MeasureRate(THREADS, call), isSlower);
   }
   std::printf("%-22s %5.2f million a second on 1 thread, %5.2f on %d: %.1f times the rate", name,
               one.calls / 1e6, all.calls / 1e6, THREADS, all.calls / one.calls);
   // With too few free processors the rate can't grow eightfold whatever the code does, so the
   // line says when the threads got less than 90%.
   if (all.share < 0.9)
      std::printf(" (the threads got %.0f%% of %d processors)", all.share * 100, THREADS);
   std::printf("\n");
}

void MeasureThreads(const fs::path& root) {
   Lumarin::Ref<Tavor::Locale> locale;
   Tavor::CreateLocale(locale);

   std::vector<std::string> keys;
   // Built beforehand, so that making the strings isn't timed with the look-up.
   for (int i = 0; i < 1000; i++)
      keys.push_back("device.message" + std::to_string(i));
   const Lumarin::System::DateTime time;

   const fs::path extra = root / "extra/";
   WriteCatalogue(extra / "en/extra.qmsg", 100);
   std::atomic<bool> done(false);
   // While the rates are taken, this thread keeps adding and removing a catalogue that none of the
   // keys refer to, so look-ups run against a changing set but their answers stay the same.
   std::thread changer([&] {
      while (!done) {
         Tavor::AddLocaleData(extra, true);
         Tavor::RemoveLocaleData(extra);
         std::this_thread::sleep_for(std::chrono::milliseconds(10));
      }
   });

   CompareThreads("Look-up", [&](int i) { locale->GetMsg(keys[i], ""); });
   CompareThreads("Look-up and formatting", [&](int i) {
      Format(locale, locale->GetMsg(keys[i], "").c_str(), "db-1", i * 1000, "store");
   });
   CompareThreads("Date", [&](int) { Format(locale, "{1,D}", &time); });

   // Must come before the join, or the thread would never end. It uses `done` and `extra` by
   // reference, so it has to be finished before this function returns.
   done = true;
   changer.join();
}

long long ReadLines(const fs::path& directory) {
   long long length = 0;
   std::string line;
   for (const fs::directory_entry& entry : fs::recursive_directory_iterator(directory)) {
      std::ifstream file(entry.path());
      // Directories turn up in the iteration as well; the check keeps them from being read as
      // files.
      while (entry.is_regular_file() && std::getline(file, line))
         length += line.size();
   }
   return length;
}

void MeasureLoading(const fs::path& root) {
   const fs::path directory = root / "many/";
   for (int i = 0; i < LOCALES; i++)
      WriteCatalogue(directory / ("l" + std::to_string(i)) / "many.qmsg", KEYS);
   double reading = 1e9;
   double loading = 1e9;
   for (int round = 0; round < 5; round++) {
      // Reading comes first in each round, so loading finds the files in the system's cache. The
      // removal below is outside the timed part and lets each round load from nothing.
      reading = std::min(reading, MeasureTime(1, [&](int) { ReadLines(directory); }));
      loading = std::min(loading, MeasureTime(1, [&](int) { Tavor::AddLocaleData(directory, true); }));
      Tavor::RemoveLocaleData(directory);
   }
   std::printf("Loading %d locales of %d keys: %.0f ms, %.1f times the bare reading of their lines\n",
               LOCALES, KEYS, loading * 1e3, loading / reading);
}

}  // namespace

int main() {
   std::string folder = fs::temp_directory_path() / "bench-messages-XXXXXX";
   // `mkdtemp` replaces the X's in the string itself, hence the writable buffer. The empty part at
   // the end adds a closing slash.
   const fs::path root = fs::path(mkdtemp(&folder[0])) / "";
   WriteCatalogues(root / "base/");

   Lumarin::Service::GetDefaultLogger()->SetLevelMask(Lumarin::Service::Logger::Error);
   Lumarin::Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   // Has to be set before `InitLocale`, so that it can find the catalogues written above.
   settings->SetString("locale/InstallPath", root / "base/");
   Tavor::InitLocale("");

   MeasureThreads(root);
   MeasureLoading(root);
   fs::remove_all(root);
}
