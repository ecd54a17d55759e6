/*
 * Keeps settings as text in one flat, sorted map from slash-separated paths to values; views read
 * and write it relative to a section. A typed getter joins section and key, copies the text under
 * a shared lock and parses it afterwards; a typed setter prints the value and stores the text.
 * Sections are not stored: one exists while some path lies below it.
 */
#include "config_tree.h"

#include <mutex>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/string_util.h>

namespace Lumarin {

// Empty parts of the key vanish: section "a" and key "/b//c/" give "a/b/c". A key without any part
// gives the section itself.
std::string JoinPath(const std::string& section, const std::string& key) {
   std::string path;
   path.reserve(section.size() + 1 + key.size());
   path = section;
   for (std::size_t begin = 0; begin < key.size();) {
      const std::size_t end = std::min(key.find('/', begin), key.size());
      if (end > begin)
         path.append(path.empty() ? "" : "/").append(key, begin, end - begin);
      begin = end + 1;
   }
   return path;
}

namespace {

// The slash keeps siblings apart: "a/" fits "a/b" but not "ab". The empty path gives an empty
// prefix, which fits every path.
std::string GetPrefixBelow(const std::string& path) {
   return path.empty() ? "" : path + "/";
}

bool ParseBool(const std::string& text) {
   if (text == "true" || text == "1")
      return true;
   if (text == "false" || text == "0")
      return false;
   throw NumberFormatException(text);
}

class ViewImpl : public Service::Config::View, public ObjectImpl {
public:
   ViewImpl(ConfigTree* tree, const std::string& section) : _tree(tree), _section(section) {}

   bool GetInt(const std::string& key, int& value) override { return Get(key, value, StringUtil::ParseInt); }
   bool GetLong(const std::string& key, long long& value) override {
      return Get(key, value, StringUtil::ParseLong);
   }
   bool GetBool(const std::string& key, bool& value) override { return Get(key, value, ParseBool); }
   bool GetDouble(const std::string& key, double& value) override {
      return Get(key, value, StringUtil::ParseDouble);
   }
   bool GetString(const std::string& key, std::string& value) override {
      return _tree->Get(JoinPath(_section, key), value);
   }

   void SetInt(const std::string& key, int value) override { Set(key, value); }
   void SetLong(const std::string& key, long long value) override { Set(key, value); }
   void SetBool(const std::string& key, bool value) override { Set(key, value); }
   void SetDouble(const std::string& key, double value) override { Set(key, value); }
   void SetString(const std::string& key, std::string value) override {
      _tree->Set(JoinPath(_section, key), std::move(value));
   }

   void Remove(const std::string& key) override { _tree->Remove(JoinPath(_section, key)); }
   bool GetSection(const std::string& key, Ref<View>& out) override {
      const std::string path = JoinPath(_section, key);
      if (!_tree->HasSection(path))
         return false;
      out = new ViewImpl(_tree, path);
      return true;
   }

private:
   // A missing key gives false and a malformed text throws; `value` stays as it was in both cases.
   template<class T>
   bool Get(const std::string& key, T& value, T (*parse)(const std::string&)) {
      std::string text;
      if (!GetString(key, text))
         return false;
      value = parse(text);
      return true;
   }
   void Set(const std::string& key, const PrintFormatter& value) {
      SetString(key, PrintFormatter::PrintToString(value));
   }

   const Ref<ConfigTree> _tree;
   const std::string _section;
};

}  // namespace

bool ConfigTree::Get(const std::string& path, std::string& value) const {
   const std::shared_lock<std::shared_mutex> lock(_lock);
   const auto found = _values.find(path);
   if (found == _values.end())
      return false;
   value = found->second;
   return true;
}

void ConfigTree::Set(const std::string& path, std::string value) {
   const std::lock_guard<std::shared_mutex> lock(_lock);
   _values[path] = std::move(value);
}

void ConfigTree::Remove(const std::string& path) {
   const std::string prefix = GetPrefixBelow(path);
   const std::lock_guard<std::shared_mutex> lock(_lock);
   // The path itself lacks the prefix's slash, so the range below would miss it. With an empty
   // path that range is the whole tree.
   _values.erase(path);
   const auto begin = _values.lower_bound(prefix);
   auto end = begin;
   while (end != _values.end() && StringUtil::StartsWith(end->first, prefix))
      ++end;
   _values.erase(begin, end);
}

bool ConfigTree::HasSection(const std::string& path) const {
   const std::string prefix = GetPrefixBelow(path);
   const std::shared_lock<std::shared_mutex> lock(_lock);
   // The first path not before the prefix decides, as any that start with it come first from
   // there. A value at the path itself makes no section.
   const auto found = _values.lower_bound(prefix);
   return found != _values.end() && StringUtil::StartsWith(found->first, prefix);
}

void ConfigTree::Replace(Values values) {
   const std::lock_guard<std::shared_mutex> lock(_lock);
   // The old values leave with the parameter, which outlives the lock, so nobody waits while they
   // are freed.
   _values.swap(values);
}

void ConfigImpl::GetView(Ref<View>& out) {
   out = new ViewImpl(_tree, "");
}

void ConfigImpl::GetView(const std::string& section, Ref<View>& out) {
   Ref<View> root, found;
   GetView(root);
   // When there is no such section, `found` stays null and so `out` becomes null.
   root->GetSection(section, found);
   out = found;
}

}  // namespace Lumarin
