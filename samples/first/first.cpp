// Fills a data object through its class, and reads it as the library does: by its type, found by name.

#include <iostream>

#include <device.h>
#include <tavor/field.h>

int main() {
   const Lumarin::Ref<Device::Description> device = new Device::Description;
   device->SetName("switch-7");
   device->SetPorts(48);

   Tavor::Type* found = Tavor::GetTypeMap()->GetType("device.Description");
   Tavor::DataObjectType* type = Lumarin::NarrowToType<Tavor::DataObjectType>(found);
   std::cout << type->GetName() << "\n";
   for (const Lumarin::Ref<Tavor::DataProperty>& property : type->GetProperties())
      std::cout << "   " << property->GetName() << (property->IsSet(device) ? "" : " (not set)") << "\n";
}
