#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/long_text.h"
#include "path.h"

namespace Lumarin {
namespace Dorn {

// A node's value; null while it is unset. It is shared, so that no long value is copied under a tree's lock.
typedef std::shared_ptr<const std::string> Text;

inline Text MakeText(std::string_view text) {
   const auto made = std::make_shared<std::string>();
   ReserveText(*made, text.size());
   *made = text;
   return made;
}

// One step of a transaction. The numbers of the kinds go over the socket.
struct Change {
   enum Kind : std::uint8_t {
      CREATE = 1,  // an entry; the path ends in its number
      SET = 2,
      REMOVE = 3,  // an entry, numbered or keyed, with all below it
      DECLARE = 4  // a default; the path may be a pattern
   };

   Kind kind;
   std::string path;
   Text text = nullptr;  // of SET and DECLARE, where it is never null
   Number author = 0;    // the connection that made the change; the commit fills it in
};
typedef std::vector<Change> Changes;

}  // namespace Dorn
}  // namespace Lumarin
