// printWatchSettings [KEY VALUE]...
//
// Prints what journals and providers make of these settings, which a process reads only once.

#include <iostream>

#include <lumarin/app.h>

#include "../../../lib/tavor/watch/settings.h"

int main(int argc, char** argv) {
   Lumarin::Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   for (int i = 1; i + 1 < argc; i += 2)
      settings->SetString(argv[i], argv[i + 1]);

   const Tavor::PropertyJournalSetting& journal = Tavor::GetPropertyJournalSetting();
   const Tavor::PropertyProviderSetting& provider = Tavor::GetPropertyProviderSetting();
   std::cout << journal.journalMaxChange << ' ' << journal.journalNumPruneThreshold << ' '
             << journal.journalChangeEntryLimit << ' ' << provider.lockWaitWarningThreshold << ' '
             << provider.propFetchWarningThreshold << ' ' << provider.extendedPropStats << '\n';
}
