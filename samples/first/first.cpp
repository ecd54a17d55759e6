// Fills a data object through its class, and reads it as the library does: by its type's descriptors.

#include <iostream>

#include <device.h>
#include <tavor/field.h>

int main() {
   const Lumarin::Ref<Device::Description> device = new Device::Description;
   device->SetName("switch-7");
   device->SetPorts(48);

   Tavor::DataObjectType* type = device->_GetDataType();
   std::cout << type->GetName() << "\n";
   for (const Lumarin::Ref<Tavor::DataProperty>& property : type->GetProperties()) {
      std::cout << "   " << property->GetName() << (property->IsSet(device) ? "" : " (not set)") << "\n";
   }
}
