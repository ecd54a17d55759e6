#include "settings.h"

#include <lumarin/app.h>
#include <lumarin/setting.h>

namespace Tavor {
namespace {

using Lumarin::Service::Logger;
using Lumarin::Service::ReadNumberSetting;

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
      ReadNumberSetting("propertyCollector/journalMaxChange", read.journalMaxChange);
      ReadNumberSetting("propertyCollector/journalNumPruneThreshold", read.journalNumPruneThreshold);
      ReadNumberSetting("propertyCollector/journalChangeEntryLimit", read.journalChangeEntryLimit);
      return read;
   }();
   return setting;
}

PropertyProviderSetting& GetPropertyProviderSetting() {
   static PropertyProviderSetting setting = [] {
      PropertyProviderSetting read;
      ReadNumberSetting("propertyProvider/lockWaitWarningThresholdUS", read.lockWaitWarningThreshold);
      ReadNumberSetting("propertyProvider/propFetchWarningThresholdUS", read.propFetchWarningThreshold);
      read.extendedPropStats = Lumarin::Service::GetBoolSetting("lumarin/extendedPropStats", false);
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
