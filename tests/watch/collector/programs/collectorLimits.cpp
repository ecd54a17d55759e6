// Puts its two arguments into the settings of the collector's limits, and prints twice what it gets for them.

#include <cstdio>

#include <lumarin/app.h>

#include <tavor/propertyCollector.h>

int main(int, char** arguments) {
   Lumarin::Ref<Lumarin::Service::Config::View> settings;
   Lumarin::Service::GetApp()->GetConfig()->GetView(settings);
   settings->SetString(Tavor::PropertyCollectorSettings::MAX_WAIT_SECONDS_LIMIT, arguments[1]);
   settings->SetString(Tavor::PropertyCollectorSettings::MAX_OBJECTS_LIMIT, arguments[2]);
   for (int i = 0; i < 2; i++) {
      try {
         Tavor::PropertyCollectorConfig config;
         Tavor::GetPropertyCollectorConfig(&config);
         std::printf("%d %d\n", config.maxWaitSecondsLimit, config.maxObjectsLimit);
      } catch (const Lumarin::InvalidArgumentException& e) {
         std::puts(e.what());
      }
      settings->SetInt(Tavor::PropertyCollectorSettings::MAX_OBJECTS_LIMIT, 5);
   }
}
