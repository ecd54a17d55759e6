#pragma once

#include <map>
#include <shared_mutex>
#include <string>

#include <lumarin/config.h>

namespace Lumarin {

// The path of a key of the section, without empty components.
std::string JoinPath(const std::string& section, const std::string& key);

// What the views of one configuration share.
class ConfigTree : public ObjectImpl {
public:
   // Values by path, as JoinPath makes it. The keys below "a" are those that begin with "a/".
   typedef std::map<std::string, std::string> Values;

   bool Get(const std::string& path, std::string& value) const;
   void Set(const std::string& path, std::string value);
   void Remove(const std::string& path);
   bool HasSection(const std::string& path) const;

   // Lends all values to `look`, which must not use the tree.
   template<class F>
   void Look(const F& look) const {
      const std::shared_lock<std::shared_mutex> lock(_lock);
      look(_values);
   }
   void Replace(Values values);

private:
   mutable std::shared_mutex _lock;
   Values _values;  // guarded by _lock
};

// Any configuration is a tree and its views.
class ConfigImpl : public virtual Service::Config, public ObjectImpl {
public:
   void GetView(Ref<View>& out) override;
   void GetView(const std::string& section, Ref<View>& out) override;

protected:
   const Ref<ConfigTree> _tree{new ConfigTree};
};

}  // namespace Lumarin
