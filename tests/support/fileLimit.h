#pragma once

#include <sys/resource.h>

#include <algorithm>

// How many files the process may open, for as long as this lives; never more than the system allows.
class FileLimit {
public:
   explicit FileLimit(rlim_t most) {
      getrlimit(RLIMIT_NOFILE, &_before);
      const rlimit limit = {std::min(most, _before.rlim_max), _before.rlim_max};
      setrlimit(RLIMIT_NOFILE, &limit);
   }
   FileLimit(const FileLimit&) = delete;
   ~FileLimit() { setrlimit(RLIMIT_NOFILE, &_before); }

private:
   rlimit _before;
};
