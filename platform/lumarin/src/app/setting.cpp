#include <lumarin/setting.h>

#include <lumarin/app.h>
#include <lumarin/exception.h>

namespace Lumarin {
namespace Service {
namespace {

// `get` is the view's operation for the type.
template<class T>
T GetSetting(const std::string& key, T defaultValue, T least, T most,
             bool (Config::View::*get)(const std::string&, T&)) {
   Ref<Config::View> settings;
   GetApp()->GetConfig()->GetView(settings);
   T value = defaultValue;
   try {
      (settings->*get)(key, value);
      if (value >= least && value <= most)
         return value;
   } catch (const NumberFormatException&) {
   }
   std::string text;
   settings->GetString(key, text);
   LUMARIN_LOG(GetDefaultLogger(), Logger::Error, "%1 out of range: %2, ignoring and using default:%3", key,
               text, defaultValue);
   return defaultValue;
}

}  // namespace

long long GetNumberSetting(const std::string& key, long long defaultValue, long long least, long long most) {
   return GetSetting(key, defaultValue, least, most, &Config::View::GetLong);
}

bool GetBoolSetting(const std::string& key, bool defaultValue) {
   return GetSetting(key, defaultValue, false, true, &Config::View::GetBool);
}

}  // namespace Service
}  // namespace Lumarin
