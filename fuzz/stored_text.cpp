// Reads any text as a stored value. What can be read can also be copied, printed, written and read again.

#include <cstdlib>

#include <lumarin/exception.h>

#include <tavor/printValue.h>
#include "support/storedText.h"

extern "C" int LLVMFuzzerTestOneInput(const unsigned char* data, std::size_t size) {
   Lumarin::Ref<Tavor::Any> value;
   try {
      value = Test::ReadStored(std::string(data, data + size), nullptr);
   } catch (const Lumarin::Exception&) {
   }
   if (value == nullptr)
      return 0;
   Lumarin::Ref<Tavor::Any> copy(value->_Clone());
   Lumarin::PrintFormatter::PrintToString(Tavor::PrintValue(copy));
   std::string text;
   try {
      text = Test::WriteStored(copy, nullptr);
   } catch (const Lumarin::Exception&) {
      return 0;  // an empty required array can be read but not written
   }
   if (Test::WriteStored(Test::ReadStored(text, nullptr), nullptr) != text)
      std::abort();
   return 0;
}
