/*
 * Turns templates and values into lines of source code and brings long lines to a width. Fill and
 * FormatComment build whole lines, Join and the case functions make pieces of text, and WrapLines
 * goes over finished text, handing lines beyond MAX_COLUMNS to WrapLine, which cuts where
 * FindBreak says. Nothing is kept between calls. Texts are taken apart with getline, so a last
 * line without a line break gains one.
 */
#include "text.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <sstream>
#include <tuple>

namespace Qadel {
namespace {

bool EndsWith(const std::string& line, size_t end, const std::string& suffix) {
   return end >= suffix.size() && line.compare(end - suffix.size(), suffix.size(), suffix) == 0;
}

// The last blank before the limit that stands behind a comma or an operator, inside as few brackets as
// possible. Else the one behind "="; 0 when there is none.
size_t FindBreak(const std::string& line) {
   bool isText = false;
   int depth = 0;
   // In "F(a, b) + G(c, d)" the blank behind "+" has depth 0 and beats the first comma's at depth
   // 1; the second comma can't win it back. At equal depth the later blank wins.
   int bestDepth = INT_MAX;
   size_t best = 0;
   // The line must be longer than MAX_COLUMNS, so index 110 exists. A blank there still counts:
   // the 110 characters in front of it fit.
   for (size_t i = 1; i <= MAX_COLUMNS; ++i) {
      const char c = line[i];
      if (c == '"' || isText)
         isText = isText != (c == '"');
      else if (c == '(' || c == '{' || c == '<')
         depth += c == '<' ? 2 : 1;  // template arguments stay together
      else if (c == ')' || c == '}' || (c == '>' && line[i - 1] != '-'))
         depth -= c == '>' ? 2 : 1;
      else if (c == ' ' && depth <= bestDepth &&
               (line[i - 1] == ',' || line[i - 1] == '+' || EndsWith(line, i, "&&")))
         std::tie(best, bestDepth) = std::pair(i, depth);
   }
   const size_t assignment = line.find(" = ");
   return best == 0 && assignment != std::string::npos ? assignment + 2 : best;
}

std::string WrapLine(std::string line) {
   const std::string indent(line.find_first_not_of(' '), ' ');
   // A body on one line is opened up instead: "int F() { return 1; }" has body = 7 and size 21, so
   // the 9 characters from 10 on, "return 1;", get their own line.
   const size_t body = line.find(" { ");
   if (EndsWith(line, line.size(), "; }") && body != std::string::npos)
      return line.substr(0, body) + " {\n   " + indent + line.substr(body + 3, line.size() - body - 5) +
             "\n" + indent + "}\n";

   std::string result;
   // The blank at the break is dropped. Without a break the rest stays too long.
   for (size_t end; line.size() > MAX_COLUMNS && (end = FindBreak(line)) != 0;) {
      result += line.substr(0, end) + "\n";
      line = indent + "      " + line.substr(end + 1);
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
      // Stays true for names and blanks alone. Such a line vanishes when its values are empty,
      // while an empty template line is kept.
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
         // Throws for a name without a value. Values aren't searched for further names.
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
   // Empty parts at the front bring no separator, later ones do.
   for (const std::string& part : parts)
      result += (result.empty() ? "" : separator) + part;
   return result;
}

std::string Capitalize(std::string name) {
   // An empty name stays empty: name[0] is then its closing null character.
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
