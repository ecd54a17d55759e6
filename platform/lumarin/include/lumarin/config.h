#pragma once

#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Service {
class Config : public virtual Object {
public:
   class View : public virtual Object {
   public:
      virtual bool GetInt(const std::string& key, int& value) = 0;
      virtual bool GetLong(const std::string& key, long long& value) = 0;
      virtual bool GetBool(const std::string& key, bool& value) = 0;
      virtual bool GetDouble(const std::string& key, double& value) = 0;
      virtual bool GetString(const std::string& key, std::string& value) = 0;
      virtual void SetInt(const std::string& key, int value) = 0;
      virtual void SetLong(const std::string& key, long long value) = 0;
      virtual void SetBool(const std::string& key, bool value) = 0;
      virtual void SetDouble(const std::string& key, double value) = 0;
      virtual void SetString(const std::string& key, const std::string& value) = 0;
      virtual void Remove(const std::string& key) = 0;
      virtual bool GetSection(const std::string& key, Ref<View>& out) = 0;
   };
   virtual void GetView(Ref<View>& out) = 0;                              // the root
   virtual void GetView(const std::string& section, Ref<View>& out) = 0;  // null when there is none
};

class XmlStringConfig : public virtual Config {
public:
   virtual void Load() = 0;  // text into tree
   virtual void Save() = 0;  // tree into text
};

void CreateXmlStringConfig(std::string& text, Ref<XmlStringConfig>& out);
}  // namespace Service

}  // namespace Lumarin
