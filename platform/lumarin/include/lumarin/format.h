#pragma once

#include <lumarin/exception.h>
#include <lumarin/object.h>

// Text from values, for messages, pages and the wire.
//
// A message is a format with "%1" to "%9" where its arguments go:
//
//    MessageFormatter::Print(writer, "<%1 id=\"%2\">", tag, id);
//
// An argument may stand in any place and any number of times; one that is not given prints nothing. "%%" is a
// "%", and a "%" before anything else stays, as in width="100%". What is inserted is not looked at again, so
// arguments may hold any text. A text from outside must never be the format itself: a "%1" in it would stand
// for an argument.
//
// Printing goes piece by piece straight to the writer and allocates nothing. Numbers do not depend on any
// locale. All of it may be used by several threads at once.

namespace LUMARIN_PUBLIC Lumarin {

class Writer;

// One argument. It points to its value, which must outlive it.
//
// Texts print as they are, bools as "true" and "false", floating-point numbers in the shortest form that
// reads back to the same value, exceptions as their message, objects as their ToString. A null text prints
// nothing, a null object or exception "(null)".
class PrintFormatter {
public:
   union FormatValue {
      long long integer;
      double real;
      const void* pointer;
   };
   // Prints a value of somebody's own. Both slots are passed on as they are; argument need not be a text.
   typedef void (*Render)(Writer* out, const FormatValue& value, const char* argument);

   PrintFormatter() : _render(nullptr) {}  // prints nothing
   PrintFormatter(Render render, const void* value, const char* argument)
      : _render(render), _argument(argument) {
      _value.pointer = value;
   }
   PrintFormatter(const std::string& value) : _render(RenderString) { _value.pointer = &value; }
   PrintFormatter(const char* value) : _render(RenderText) { _value.pointer = value; }
   PrintFormatter(bool value) : _render(RenderText) { _value.pointer = value ? "true" : "false"; }
   PrintFormatter(char value) : _render(RenderChar) { _value.integer = value; }
   PrintFormatter(int value) : _render(RenderSigned) { _value.integer = value; }
   PrintFormatter(unsigned value) : _render(RenderSigned) { _value.integer = value; }
   PrintFormatter(long value) : _render(RenderSigned) { _value.integer = value; }
   PrintFormatter(unsigned long value) : _render(RenderUnsigned) { _value.integer = value; }
   PrintFormatter(long long value) : _render(RenderSigned) { _value.integer = value; }
   PrintFormatter(unsigned long long value) : _render(RenderUnsigned) { _value.integer = value; }
   PrintFormatter(float value) : _render(RenderFloat) { _value.real = value; }
   PrintFormatter(double value) : _render(RenderDouble) { _value.real = value; }
   PrintFormatter(const Exception& value) : PrintFormatter(&value) {}
   PrintFormatter(const Exception* value) : _render(RenderException) { _value.pointer = value; }
   PrintFormatter(const Object* value) : _render(RenderObject) { _value.pointer = value; }
   template<class T>
   PrintFormatter(const Ref<T>& value) : PrintFormatter(static_cast<const Object*>(value.Get())) {}
   PrintFormatter(const void*) = delete;  // else any pointer would print as a bool

   // Numbers as printf writes them: "%d", "%hd" or "%02x" for an int, "%Ld" or "%Lx" for a long long. A
   // double's format is always "%lf": six decimals, whatever the size of the number.
   static PrintFormatter FormatChar(signed char value, const char* format) {
      return FormatInt(value, format);
   }
   static PrintFormatter FormatInt(int value, const char* format);
   static PrintFormatter FormatLong(long long value, const char* format);
   static PrintFormatter FormatDouble(double value, const char* format);

   static std::string PrintToString(const PrintFormatter& value);
   void Print(Writer* out) const {
      if (_render)
         _render(out, _value, _argument);
   }

private:
   static void RenderString(Writer* out, const FormatValue& value, const char* argument);
   static void RenderText(Writer* out, const FormatValue& value, const char* argument);
   static void RenderChar(Writer* out, const FormatValue& value, const char* argument);
   static void RenderSigned(Writer* out, const FormatValue& value, const char* argument);
   static void RenderUnsigned(Writer* out, const FormatValue& value, const char* argument);
   static void RenderFloat(Writer* out, const FormatValue& value, const char* argument);
   static void RenderDouble(Writer* out, const FormatValue& value, const char* argument);
   static void RenderException(Writer* out, const FormatValue& value, const char* argument);
   static void RenderObject(Writer* out, const FormatValue& value, const char* argument);

   Render _render;
   FormatValue _value;
   const char* _argument = nullptr;
};

class MessageFormatter {
public:
   typedef const PrintFormatter& Arg;
   static void Print(Writer* out, const char* format, Arg = {}, Arg = {}, Arg = {}, Arg = {}, Arg = {},
                     Arg = {}, Arg = {}, Arg = {}, Arg = {});

   // The same as a string.
   static std::string ASPrint(const char* format, Arg = {}, Arg = {}, Arg = {}, Arg = {}, Arg = {}, Arg = {},
                              Arg = {}, Arg = {}, Arg = {});
};

}  // namespace Lumarin
