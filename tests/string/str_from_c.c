#include <stdlib.h>
#include <string.h>

#include <tavor/bsd_vsnprintf.h>
#include <tavor/convert_utf.h>
#include <tavor/str.h>

#define CHECK(condition) \
   if (!(condition))     \
   return __LINE__

int StringFunctionsWorkFromC(void);

/* The line of the first check that fails, or 0. */
int StringFunctionsWorkFromC(void) {
   char text[16];
   CHECK(strcmp(Str_Strcpy(text, "count", sizeof(text)), "count") == 0);
   CHECK(Str_Sprintf(text, sizeof(text), "%s %d", "line", 7) == 6);
   CHECK(strcmp(text, "line 7") == 0);

   size_t length;
   char* allocated = Str_Asprintf(&length, "%5.1f", 2.25);
   CHECK(length == 5 && strcmp(allocated, "  2.2") == 0);
   free(allocated);

   CHECK(BSDFmt_Exponent(text, -5, 'e') == 4 && memcmp(text, "e-05", 4) == 0);
   CHECK(xdigs_upper[10] == 'A' && xdigs_lower[15] == 'f' && blanks[15] == ' ' && zeroes[0] == '0');

   const uint8_t euro[] = {0xE2, 0x82, 0xAC};
   CHECK(isLegalUTF8Sequence(euro, euro + sizeof(euro)));
   return 0;
}
