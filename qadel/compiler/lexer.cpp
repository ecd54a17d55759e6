/*
 * Turns the text of a description into tokens in one forward pass. Skipping blanks, which gathers
 * the comment lines above a token, alternates with reading one token at `_at`; the gathered
 * comment goes into that token and is then dropped. Each reader leaves `_at` just behind what it
 * took. Lines are counted in the skipping step alone, which works because no token spans a line
 * break.
 */
#include "lexer.h"

#include <cctype>

namespace Qadel {
namespace {

class Lexer {
public:
   Lexer(const std::string& file, const std::string& text) : _text(text), _position{file, 1} {}

   std::vector<Token> Run() {
      std::vector<Token> tokens;
      do {
         SkipBlanksAndComments();
         tokens.push_back(Next());
         _comment.clear();
      } while (tokens.back().kind != Token::END);
      return tokens;
   }

private:
   char Peek(size_t ahead = 0) const { return _at + ahead < _text.size() ? _text[_at + ahead] : '\0'; }

   void SkipBlanksAndComments() {
      bool isLineEmpty = false;
      for (; _at < _text.size(); ++_at) {
         if (Peek() == '\n') {
            // A second line break with nothing but blanks since the first means an empty line,
            // which cuts the comment above it off from the next token.
            if (isLineEmpty)
               _comment.clear();
            isLineEmpty = true;
            ++_position.line;
         } else if (Peek() == '/' && Peek(1) == '/') {
            const size_t end = std::min(_text.find('\n', _at), _text.size());
            // A comment behind a token on the same line fails this test and is skipped. At the
            // very start of the text no line break has been seen yet, hence the test for 0.
            const bool standsAlone = isLineEmpty || _at == 0;
            if (standsAlone)
               KeepComment(_text.substr(_at + 2, end - _at - 2));
            isLineEmpty = false;
            // One short of the line break, so that the loop's own step lands on it and the line is
            // counted.
            _at = end - 1;
         } else if (!std::isspace(static_cast<unsigned char>(Peek())))
            return;
      }
   }

   void KeepComment(const std::string& line) {
      const size_t last = line.find_last_not_of(" \t\r");
      if (last != std::string::npos && line[last] == '\\')
         throw Error(_position,
                     "a comment must not end in a backslash: in C++ it would swallow the next line");
      _comment += line + "\n";
   }

   Token Next() {
      if (_at >= _text.size())
         return Make(Token::END, "the end of the file");
      if (IsNameCharacter(Peek()))
         return Make(Token::NAME, ReadName());
      if (Peek() == '"')
         return Make(Token::TEXT, ReadText());
      return Make(Token::SYMBOL, std::string(1, _text[_at++]));
   }

   static bool IsNameCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_'; }

   // A dot or `::` joins two parts only if a name character follows directly: `a.b` is one name,
   // while `a.` gives the name `a` and the symbol `.`.
   std::string ReadName() {
      const size_t start = _at;
      while (IsNameCharacter(Peek())) {
         ++_at;
         if (Peek() == '.' && IsNameCharacter(Peek(1)))
            _at += 1;
         else if (Peek() == ':' && Peek(1) == ':' && IsNameCharacter(Peek(2)))
            _at += 2;
      }
      return _text.substr(start, _at - start);
   }

   std::string ReadText() {
      // Whichever comes first decides: a quote ends the text, a backslash or line break is an
      // error, as is reaching the end of the file.
      const size_t end = _text.find_first_of("\"\\\n", _at + 1);
      if (end == std::string::npos || _text[end] != '"')
         throw Error(_position, "a text ends on its line and holds no backslash");
      const std::string text = _text.substr(_at + 1, end - _at - 1);
      _at = end + 1;
      return text;
   }

   Token Make(Token::Kind kind, const std::string& text) const { return {kind, text, _comment, _position}; }

   const std::string& _text;
   size_t _at = 0;
   Position _position;
   std::string _comment;
};

}  // namespace

std::vector<Token> Tokenize(const std::string& file, const std::string& text) {
   return Lexer(file, text).Run();
}

}  // namespace Qadel
