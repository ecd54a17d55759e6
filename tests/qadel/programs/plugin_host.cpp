// Loads the libraries that it is given, lets go of them, and makes an object of a type of each. It is a
// program of its own because types can't be added once one was looked up.

#include <dlfcn.h>

#include <iostream>
#include <vector>

#include <tavor/any.h>
#include <tavor/type.h>

int main(int argc, char** argv) {
   std::vector<void*> libraries;
   for (int i = 1; i < argc; i++) {
      libraries.push_back(dlopen(argv[i], RTLD_NOW | RTLD_GLOBAL));
      if (libraries.back() == nullptr) {
         std::cout << dlerror() << "\n";
         return 1;
      }
   }
   for (void* library : libraries)
      dlclose(library);
   for (const char* name : {"ports.Port", "firmware.Image"}) {
      Lumarin::Ref<Tavor::Any> object;
      Lumarin::NarrowToType<Tavor::DataObjectType>(Tavor::GetTypeMap()->GetType(name))
         ->CreateInstance(object);
      std::cout << object->_GetType()->GetName() << "\n";
   }
}
