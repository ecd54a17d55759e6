/*
 * Test helper that replaces the log sink while it lives and collects the lines under a lock.
 */
#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include <lumarin/log.h>

// Keeps what is logged while it lives, as "level name: text".
class CapturedLog {
public:
   CapturedLog() {
      Lumarin::Service::SetLogSink([this](int level, const std::string& name, const std::string& text) {
         const std::lock_guard<std::mutex> lock(_lock);
         _lines.push_back(std::to_string(level) + " " + name + ": " + text);
      });
   }
   // Sets an empty sink before the fields go, since the old one refers to this object.
   ~CapturedLog() { Lumarin::Service::SetLogSink({}); }

   std::vector<std::string> GetLines() {
      const std::lock_guard<std::mutex> lock(_lock);
      return _lines;
   }

private:
   std::mutex _lock;
   std::vector<std::string> _lines;
};
