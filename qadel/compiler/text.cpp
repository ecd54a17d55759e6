#include "text.h"

#include <algorithm>
#include <cctype>
#include <sstream>

namespace Qadel {
namespace {

bool EndsWith(const std::string& line, size_t end, const std::string& suffix) {
   return end >= suffix.size() && line.compare(end - suffix.size(), suffix.size(), suffix) == 0;
}

// Where to break a line, and what then lies open: the column behind each open bracket, the innermost last.
struct Break {
   size_t position = 0;
   size_t depth = std::string::npos;
   std::vector<size_t> columns;
};

// The last good place before the limit, inside as few brackets as possible. Right behind a bracket is the
// last resort, except for lists: there it comes first.
Break FindBreak(const std::string& line, std::vector<size_t> columns) {
   bool isText = false;
   Break best;
   for (size_t i = line.find_first_not_of(' '); i < std::min(line.size(), MAX_COLUMNS); ++i) {
      const char c = line[i];
      const size_t depth = columns.size();
      if (c == '"') {
         isText = !isText;
      } else if (isText) {
         continue;
      } else if (c == '<' && line[i - 1] != ' ') {
         columns.insert(columns.end(), 2, i + 1);  // twice, so that template arguments stay together
      } else if (c == '>' && line[i - 1] != '-' && depth > 2) {
         columns.resize(depth - 2);
      } else if (c == '(' || c == '{') {
         const bool isList = EndsWith(line, i, " = ");
         columns.push_back(depth == 1 ? columns[0] : columns.back() + 3);
         if (depth + !isList < best.depth)
            best = {i + 1, depth + !isList, columns};
         if (!isList)
            columns.back() = i + 1;
      } else if ((c == ')' || c == '}') && depth > 1) {
         columns.pop_back();
      } else if (c == ' ' && depth <= best.depth &&
                 (EndsWith(line, i, ",") || (depth == 1 && EndsWith(line, i, " +")) ||
                  EndsWith(line, i, " &&") || (EndsWith(line, i, " =") && line[i + 1] == '"'))) {
         best = {i, depth, columns};
      }
   }
   return best;
}

std::string WrapLine(std::string line) {
   const size_t indent = line.find_first_not_of(' ');
   const size_t body = line.find(" { ");
   if (EndsWith(line, line.size(), "; }") && body != std::string::npos)
      return line.substr(0, body) + " {\n" + std::string(indent + 3, ' ') +
             line.substr(body + 3, line.size() - body - 5) + "\n" + std::string(indent, ' ') + "}\n";

   const bool isReturn = line.compare(indent, 7, "return ") == 0;
   std::vector<size_t> columns = {indent + (isReturn ? 7 : 3)};
   std::string result;
   while (line.size() > MAX_COLUMNS) {
      const Break where = FindBreak(line, columns);
      if (where.position == 0)
         break;
      columns = where.columns;
      result += line.substr(0, where.position) + "\n";
      line = std::string(columns.back(), ' ') + line.substr(line.find_first_not_of(' ', where.position));
   }
   return result + line + "\n";
}

bool IsNameCharacter(char c) {
   return std::isalnum(static_cast<unsigned char>(c)) || c == '_';
}

}  // namespace

std::string Fill(const std::string& text, const std::map<std::string, std::string>& values) {
   std::string result;
   std::istringstream lines(text[0] == '\n' ? text.substr(1) : text);
   for (std::string line; std::getline(lines, line);) {
      std::string filled;
      bool isOnlyNames = line.find('$') != std::string::npos;
      for (size_t i = 0; i < line.size();) {
         if (line[i] != '$') {
            isOnlyNames = isOnlyNames && line[i] == ' ';
            filled += line[i++];
            continue;
         }
         const size_t start = ++i;
         while (i < line.size() && IsNameCharacter(line[i]))
            ++i;
         filled += values.at(line.substr(start, i - start));
      }
      if (isOnlyNames && filled.find_first_not_of(' ') == std::string::npos)
         continue;
      result += filled + (isOnlyNames && filled.back() == '\n' ? "" : "\n");
   }
   return result;
}

std::string WrapLines(const std::string& text) {
   std::string result;
   std::istringstream lines(text);
   for (std::string line; std::getline(lines, line);)
      result +=
         line.size() > MAX_COLUMNS && line.find("//") == std::string::npos ? WrapLine(line) : line + "\n";
   return result;
}

std::string Join(const std::vector<std::string>& parts, const std::string& separator) {
   std::string result;
   for (const std::string& part : parts)
      result += (result.empty() ? "" : separator) + part;
   return result;
}

std::string Capitalize(std::string name) {
   name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
   return name;
}

std::string ToUpper(std::string name) {
   std::transform(name.begin(), name.end(), name.begin(),
                  [](unsigned char c) { return static_cast<char>(std::toupper(c)); });
   return name;
}

std::string FormatComment(const std::string& comment, const std::string& indent) {
   std::string result;
   std::istringstream lines(comment);
   for (std::string line; std::getline(lines, line);)
      result += indent + "//" + line + "\n";
   return result;
}

}  // namespace Qadel
