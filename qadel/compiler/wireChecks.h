#pragma once

#include <map>
#include <string>
#include <vector>

#include "model.h"

namespace Qadel {

// Looks for what peers would stumble over: names that lead to something else in one of the versions, versions
// that can't be told apart, and what a version sees without its type.
class WireChecks {
public:
   // Throws for what is wrong in the file, or with what was added before. It must be resolved.
   void Add(const File& file);

private:
   void AddVersions(const File& file);

   std::vector<const File*> _files;
   std::map<std::string, const Version*> _versions;                       // by what tells them apart
   std::map<const Version*, std::map<std::string, std::string>> _owners;  // of the names that it sees
};

}  // namespace Qadel
