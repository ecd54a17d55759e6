#pragma once

#include <string>
#include <vector>

#include "error.h"

namespace Qadel {

struct Token {
   enum Kind { NAME, TEXT, SYMBOL, END };

   Kind kind;
   std::string text;     // of a TEXT without its quotes
   std::string comment;  // the // lines right above the token, without the slashes
   Position position;
};

// Splits a description into tokens; the last one is END. A name may have several parts:
// qadel.version.version1, Tavor::Core. A comment followed by an empty line belongs to no token.
std::vector<Token> Tokenize(const std::string& file, const std::string& text);

}  // namespace Qadel
