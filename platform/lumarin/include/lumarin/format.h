#pragma once

#include <lumarin/exception.h>
#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

class Writer;
class PrintFormatter {
public:
   union FormatValue {
      long long integer;
      double real;
      const void* pointer;
   };
   typedef void (*Render)(Writer* out, const FormatValue& value, const char* argument);

   PrintFormatter();  // prints nothing
   PrintFormatter(Render render, const void* value, const char* argument);
   PrintFormatter(const std::string& value);
   PrintFormatter(const char* value);
   PrintFormatter(bool value);
   PrintFormatter(char value);
   PrintFormatter(int value);
   PrintFormatter(unsigned value);
   PrintFormatter(long value);
   PrintFormatter(unsigned long value);
   PrintFormatter(long long value);
   PrintFormatter(unsigned long long value);
   PrintFormatter(float value);
   PrintFormatter(double value);
   PrintFormatter(const Exception& value);
   PrintFormatter(const Exception* value);
   PrintFormatter(const Object* value);
   template<class T>
   PrintFormatter(const Ref<T>& value);
   PrintFormatter(const void*) = delete;  // else any pointer would print as a bool

   static PrintFormatter FormatChar(signed char value, const char* format);
   static PrintFormatter FormatInt(int value, const char* format);
   static PrintFormatter FormatLong(long long value, const char* format);
   static PrintFormatter FormatDouble(double value, const char* format);
   static std::string PrintToString(const PrintFormatter& value);
   void Print(Writer* out) const;
};

class MessageFormatter {
public:
   typedef const PrintFormatter& Arg;
   static void Print(Writer* out, const char* format, Arg = {}, Arg = {}, Arg = {}, Arg = {}, Arg = {},
                     Arg = {}, Arg = {}, Arg = {}, Arg = {});
   static std::string ASPrint(const char* format, Arg = {}, Arg = {}, Arg = {}, Arg = {}, Arg = {}, Arg = {},
                              Arg = {}, Arg = {}, Arg = {});
};

}  // namespace Lumarin
