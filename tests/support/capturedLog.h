#pragma once

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include <lumarin/log.h>

// Keeps what is logged while it lives, as "level name: text". Given a key of the log context, as "level name:
// (key) text" where the thread has a value for it.
class CapturedLog {
public:
   explicit CapturedLog(const std::string& key = "") {
      Lumarin::Service::SetLogSink(
         [key, lines = _lines](int level, const std::string& name, const std::string& text) {
            const bool hasKey = !key.empty() && !Lumarin::Service::GetLogContext(key).empty();
            const std::lock_guard<std::mutex> lock(lines->lock);
            lines->push_back(std::to_string(level) + " " + name + ": " + (hasKey ? "(" + key + ") " : "") +
                             text);
         });
   }
   CapturedLog(const CapturedLog&) = delete;
   ~CapturedLog() { Lumarin::Service::SetLogSink({}); }

   std::vector<std::string> GetLines() const {
      const std::lock_guard<std::mutex> lock(_lines->lock);
      return *_lines;
   }

private:
   struct Lines : std::vector<std::string> {
      std::mutex lock;
   };
   const std::shared_ptr<Lines> _lines = std::make_shared<Lines>();  // threads may still log at the end
};
