#include "text.h"

#include <algorithm>
#include <cctype>
#include <sstream>

namespace Qadel {
namespace {

constexpr size_t MAX_COLUMNS = 110;

// Where a line can be broken, and how far the rest is indented.
struct Break {
   size_t position = 0;
   size_t indent = 0;
};

bool EndsWith(const std::string& line, size_t end, const std::string& suffix) {
   return end >= suffix.size() && line.compare(end - suffix.size(), suffix.size(), suffix) == 0;
}

// The last good place before the limit, outside as many brackets as possible.
Break FindBreak(const std::string& line, bool isContinued) {
   const size_t start = line.find_first_not_of(' ');
   const bool isReturn = line.compare(start, 7, "return ") == 0;
   std::vector<size_t> columns = {isContinued ? start
                                              : start + (isReturn ? 7 : 3)};  // behind each open bracket
   size_t bestDepth = std::string::npos;
   bool isText = false;
   Break best;
   for (size_t i = start; i < std::min(line.size(), MAX_COLUMNS); ++i) {
      const char c = line[i];
      if (c == '"')
         isText = !isText;
      else if (isText)
         continue;
      else if (c == '(' || c == '{')
         columns.push_back(i + 1);
      else if ((c == ')' || c == '}') && columns.size() > 1)
         columns.pop_back();
      else if (c == ' ' && columns.size() <= bestDepth &&
               (EndsWith(line, i, ",") || EndsWith(line, i, " &&") || EndsWith(line, i, " +"))) {
         best = {i, columns.back()};
         bestDepth = columns.size();
      }
   }
   return best;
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
      if (!isOnlyNames || filled.find_first_not_of(' ') != std::string::npos)
         result += filled + "\n";
   }
   return result;
}

std::string WrapLines(const std::string& text) {
   std::string result;
   std::istringstream lines(text);
   for (std::string line; std::getline(lines, line);) {
      const bool isComment = line.find("//") != std::string::npos;
      for (bool isContinued = false; line.size() > MAX_COLUMNS && !isComment; isContinued = true) {
         const Break where = FindBreak(line, isContinued);
         if (where.position == 0)
            break;
         result += line.substr(0, where.position) + "\n";
         line = std::string(where.indent, ' ') + line.substr(where.position + 1);
      }
      result += line + "\n";
   }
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
