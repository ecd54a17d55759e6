#include "secret.h"

#include <sys/random.h>

#include <lumarin/panic.h>

namespace Lumarin {

std::string MakeSecret() {
   unsigned char bytes[16];
   if (getrandom(bytes, sizeof bytes, 0) != sizeof bytes)
      PanicExit("The system gives no random numbers");

   static const char digits[] = "0123456789abcdef";
   std::string text;
   text.reserve(36);  // a UUID has four hyphens more
   for (unsigned char byte : bytes) {
      text += digits[byte >> 4];
      text += digits[byte & 15];
   }
   return text;
}

}  // namespace Lumarin
