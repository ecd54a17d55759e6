#include <lumarin/setting.h>

#include <lumarin/app.h>
#include <lumarin/exception.h>
#include <lumarin/string_util.h>

namespace Lumarin {
namespace Service {

int GetPositiveSetting(const std::string& key, int defaultValue) {
   Ref<Config::View> settings;
   GetApp()->GetConfig()->GetView(settings);
   std::string text;
   if (!settings->GetString(key, text))
      return defaultValue;
   try {
      if (const int value = StringUtil::ParseInt(text); value > 0)
         return value;
   } catch (const NumberFormatException&) {
   }
   LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "%1 out of range: %2, ignoring and using default:%3", key,
               text, defaultValue);
   return defaultValue;
}

}  // namespace Service
}  // namespace Lumarin
