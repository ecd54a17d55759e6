#pragma once

// The settings and loggers of journals and providers; propertyJournal.h and managedObjectImpl.h list the
// keys.
//
// Each is read or made on first use, by whichever thread. A setting that is no value of its type is logged
// and keeps its default. Tests may change the settings while no other thread works with objects.

#include <lumarin/log.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

struct PropertyJournalSetting {
   long long journalMaxChange = 8192;
   long long journalNumPruneThreshold = 1024;
   long long journalChangeEntryLimit = 15;
};
PropertyJournalSetting& GetPropertyJournalSetting();

struct PropertyProviderSetting {
   long long lockWaitWarningThreshold = 10000000;  // microseconds, both
   long long propFetchWarningThreshold = 10000000;
   bool extendedPropStats = false;
};
PropertyProviderSetting& GetPropertyProviderSetting();

Lumarin::Service::Logger* GetPropertyJournalLogger();
Lumarin::Service::Logger* GetPropProviderLogger();

}  // namespace Tavor
