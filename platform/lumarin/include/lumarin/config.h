#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include <lumarin/object.h>
#include <lumarin/visibility.h>

// Settings: texts by path, read and written as the type that the caller needs.
//
// A path is a list of components with "/" between them; empty components don't count, so "store/x" and
// "//store//x" are one key. A key may have a value and keys below it.
// Views may be used by several threads at once.

namespace LUMARIN_PUBLIC Lumarin {
namespace Service {

class Config : public virtual Object {
public:
   // A tree, or the part of it below a section, with paths from there.
   class View : public virtual Object {
   public:
      // True with the value when the key exists, else false with `value` as it was: preset it with the
      // default. A text that is no value of the type throws NumberFormatException.
      virtual bool GetInt(const std::string& key, int& value) = 0;
      virtual bool GetLong(const std::string& key, long long& value) = 0;
      virtual bool GetBool(const std::string& key, bool& value) = 0;
      virtual bool GetDouble(const std::string& key, double& value) = 0;
      virtual bool GetString(const std::string& key, std::string& value) = 0;

      // Setting replaces a value of any type.
      virtual void SetInt(const std::string& key, int value) = 0;
      virtual void SetLong(const std::string& key, long long value) = 0;
      virtual void SetBool(const std::string& key, bool value) = 0;
      virtual void SetDouble(const std::string& key, double value) = 0;
      virtual void SetString(const std::string& key, std::string value) = 0;

      // Drops the key and all keys below it; "" drops everything.
      virtual void Remove(const std::string& key) = 0;

      // True with the view when a key lies below this one.
      virtual bool GetSection(const std::string& key, Ref<View>& out) = 0;
   };

   virtual void GetView(Ref<View>& out) = 0;                              // the root
   virtual void GetView(const std::string& section, Ref<View>& out) = 0;  // null when there is none
};

// Settings that travel as a text, in this form, without anything between the elements:
//
//    <config><v k="store/name">value</v></config>
//
// Bytes outside 0x20 to 0x7E and each of % < > & " are written as % and two hexadecimal digits.
class XmlStringConfig : public virtual Config {
public:
   // Replaces the tree by what the text says. Throws InvalidArgumentException and keeps the tree when the
   // text has any other form; only blanks and line breaks between elements are allowed, and an empty text is
   // an empty tree.
   virtual void Load() = 0;
   virtual void Save() = 0;  // tree into text

   // How many bytes a key or a value takes in the text.
   static std::size_t GetEscapedSize(std::string_view text);
};

// The tree starts empty. The text is the caller's and outlives it. One with more keys than `mostKeys` is not
// loaded: short keys take ten times the memory of their text.
void CreateXmlStringConfig(std::string& text, Ref<XmlStringConfig>& out,
                           std::size_t mostKeys = std::string::npos);

}  // namespace Service
}  // namespace Lumarin
