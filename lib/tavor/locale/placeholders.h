#pragma once

#include <string>
#include <string_view>

namespace Tavor {

// Copies a message text and puts what `render` returns in the place of each "{...}". "{{" stands for one
// brace. `render` gets the text between the braces without its blanks, and of that the first 255 characters.
//
// False when a "{" has no "}" behind it; `out` then holds the text before it.
template<class Render>
bool FillPlaceholders(std::string_view format, std::string& out, const Render& render) {
   for (;;) {
      const size_t open = format.find('{');
      out += format.substr(0, open);
      if (open == std::string_view::npos)
         return true;
      format.remove_prefix(open + 1);
      if (!format.empty() && format[0] == '{') {
         out += '{';
         format.remove_prefix(1);
         continue;
      }
      const size_t close = format.find('}');
      if (close == std::string_view::npos)
         return false;
      std::string placeholder;
      for (char c : format.substr(0, close))
         if (c != ' ' && placeholder.size() < 255)
            placeholder += c;
      out += render(placeholder);
      format.remove_prefix(close + 1);
   }
}

inline bool IsValueSize(char size) {
   return size && std::string_view("smlx").find(size) != std::string_view::npos;
}

}  // namespace Tavor
