#include <algorithm>
#include <array>
#include <string_view>

#include <lumarin/exception.h>

#include "base/long_text.h"
#include "config_tree.h"

namespace Lumarin {
namespace Service {

namespace {

const std::string_view BEGIN = "<config>";
const std::string_view END = "</config>";
const std::string_view BEFORE_KEY = "<v k=\"";
const std::string_view BEFORE_VALUE = "\">";
const std::string_view AFTER_VALUE = "</v>";
const std::string_view DIGITS = "0123456789ABCDEF";

// The bytes that stand for themselves.
constexpr auto IS_PLAIN = [] {
   std::array<bool, 256> isPlain = {};
   for (unsigned char c = 0x20; c <= 0x7E; ++c)
      isPlain[c] = std::string_view("%<>&\"").find(c) == std::string_view::npos;
   return isPlain;
}();

// Moves those from the front of `text` to the end of `out`.
void MovePlain(std::string_view& text, std::string& out) {
   const std::size_t count =
      std::find_if(text.begin(), text.end(), [](unsigned char c) { return !IS_PLAIN[c]; }) - text.begin();
   out.append(text.data(), count);
   text.remove_prefix(count);
}

void AppendEscaped(std::string& out, std::string_view text) {
   for (MovePlain(text, out); !text.empty(); MovePlain(text, out)) {
      const unsigned char byte = text[0];
      out += {'%', DIGITS[byte >> 4], DIGITS[byte & 15]};
      text.remove_prefix(1);
   }
}

// Reads the text form from one end to the other. The text comes from another process, so whatever has not
// exactly that form is refused.
class ConfigReader {
public:
   ConfigReader(std::string_view text, std::size_t mostKeys) : _rest(text), _mostKeys(mostKeys) {}

   ConfigTree::Values Read() {
      ConfigTree::Values values;
      Expect(BEGIN);
      SkipBlanks();
      while (Accept(BEFORE_KEY)) {
         const std::string path = ReadEscaped();
         Expect(BEFORE_VALUE);
         std::string value = ReadEscaped();
         Expect(AFTER_VALUE);
         Require(path == JoinPath("", path), "key is not a plain path");
         Require(values.emplace(path, std::move(value)).second, "key stands twice");
         Require(values.size() <= _mostKeys, "too many keys");
         SkipBlanks();
      }
      Expect(END);
      Require(_rest.empty(), "text after the end");
      return values;
   }

private:
   void Require(bool isSound, const char* fault) const {
      if (!isSound) {
         throw InvalidArgumentException(std::string("configuration text: ") + fault + " before \"" +
                                        std::string(_rest.substr(0, 20)) + "\"");
      }
   }
   bool Accept(std::string_view expected) {
      if (_rest.substr(0, expected.size()) != expected)
         return false;
      _rest.remove_prefix(expected.size());
      return true;
   }
   void Expect(std::string_view expected) { Require(Accept(expected), "unknown form"); }
   void SkipBlanks() { _rest.remove_prefix(std::min(_rest.find_first_not_of(" \t\r\n"), _rest.size())); }

   // Up to the first byte that can't stand in a key or value as it is.
   std::string ReadEscaped() {
      std::string read;
      for (MovePlain(_rest, read); Accept("%"); MovePlain(_rest, read)) {
         const int high = ReadDigit();
         read += static_cast<char>(high << 4 | ReadDigit());
      }
      return read;
   }
   int ReadDigit() {
      const std::size_t digit = _rest.empty() ? std::string_view::npos : DIGITS.find(_rest[0]);
      Require(digit != std::string_view::npos, "bad escape");
      _rest.remove_prefix(1);
      return digit;
   }

   std::string_view _rest;
   const std::size_t _mostKeys;
};

class XmlStringConfigImpl : public XmlStringConfig, public ConfigImpl {
public:
   XmlStringConfigImpl(std::string& text, std::size_t mostKeys) : _text(text), _mostKeys(mostKeys) {}

   void Load() override {
      _tree->Replace(_text.empty() ? ConfigTree::Values() : ConfigReader(_text, _mostKeys).Read());
   }

   void Save() override {
      _tree->Look([this](const ConfigTree::Values& values) { Write(values); });
   }

private:
   void Write(const ConfigTree::Values& values) {
      std::size_t size = BEGIN.size() + END.size();
      for (const auto& [path, value] : values)
         size += BEFORE_KEY.size() + GetEscapedSize(path) + BEFORE_VALUE.size() + GetEscapedSize(value) +
                 AFTER_VALUE.size();
      std::string text;
      ReserveText(text, size);
      text += BEGIN;
      for (const auto& [path, value] : values) {
         text += BEFORE_KEY;
         AppendEscaped(text, path);
         text += BEFORE_VALUE;
         AppendEscaped(text, value);
         text += AFTER_VALUE;
      }
      _text = std::move(text.append(END));
   }

   std::string& _text;
   const std::size_t _mostKeys;
};

}  // namespace

std::size_t XmlStringConfig::GetEscapedSize(std::string_view text) {
   return text.size() +
          2 * std::count_if(text.begin(), text.end(), [](unsigned char c) { return !IS_PLAIN[c]; });
}

void CreateXmlStringConfig(std::string& text, Ref<XmlStringConfig>& out, std::size_t mostKeys) {
   out = new XmlStringConfigImpl(text, mostKeys);
}

}  // namespace Service
}  // namespace Lumarin
