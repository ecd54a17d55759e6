#include "settings.h"

#include <lumarin/setting.h>

namespace Tavor {

using Lumarin::Service::Logger;
using Lumarin::Service::MakeLastingLogger;
using Lumarin::Service::ReadNumberSetting;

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
   static Logger* const logger = MakeLastingLogger("PropertyJournal");
   return logger;
}

Logger* GetPropProviderLogger() {
   static Logger* const logger = MakeLastingLogger("PropertyProvider");
   return logger;
}

}  // namespace Tavor
