#include "settings.h"

#include <type_traits>

#include <lumarin/app.h>
#include <lumarin/exception.h>

namespace Tavor {
namespace {

using Lumarin::Service::Logger;

template<class T>
void ReadSetting(const char* key, T& value) {
   Lumarin::Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   try {
      if constexpr (std::is_same_v<T, bool>)
         settings->GetBool(key, value);
      else
         settings->GetLong(key, value);
   } catch (const Lumarin::NumberFormatException& e) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error, "Ignoring setting %1: %2", key, e);
   }
}

Logger* MakeLogger(const char* name) {
   Lumarin::Ref<Logger> logger;
   Lumarin::Service::GetDefaultLogger()->CreateChildLogger(name, logger);
   logger->IncRef();  // for ever
   return logger;
}

}  // namespace

PropertyJournalSetting& GetPropertyJournalSetting() {
   static PropertyJournalSetting setting = [] {
      PropertyJournalSetting read;
      ReadSetting("propertyCollector/journalMaxChange", read.journalMaxChange);
      ReadSetting("propertyCollector/journalNumPruneThreshold", read.journalNumPruneThreshold);
      ReadSetting("propertyCollector/journalChangeEntryLimit", read.journalChangeEntryLimit);
      return read;
   }();
   return setting;
}

PropertyProviderSetting& GetPropertyProviderSetting() {
   static PropertyProviderSetting setting = [] {
      PropertyProviderSetting read;
      ReadSetting("propertyProvider/lockWaitWarningThresholdUS", read.lockWaitWarningThreshold);
      ReadSetting("propertyProvider/propFetchWarningThresholdUS", read.propFetchWarningThreshold);
      ReadSetting("lumarin/extendedPropStats", read.extendedPropStats);
      return read;
   }();
   return setting;
}

Logger* GetPropertyJournalLogger() {
   static Logger* const logger = MakeLogger("PropertyJournal");
   return logger;
}

Logger* GetPropProviderLogger() {
   static Logger* const logger = MakeLogger("PropertyProvider");
   return logger;
}

}  // namespace Tavor
