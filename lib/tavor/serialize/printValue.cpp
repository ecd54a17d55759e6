/*
 * Makes values and bytes printable as arguments of the message formatter. `PrintValue` and
 * `PrintBytes` only pack a function, a pointer and a number; the text is made when the formatter
 * calls the function, so the data must live until then. To cut the text of a value at its limit, a
 * writer in between counts the characters and throws when there are too many.
 */
#include <tavor/printValue.h>

#include <cstdint>

#include <lumarin/exception.h>
#include <lumarin/stream.h>

#include <tavor/simpleText.h>

namespace Tavor {
namespace {

// Ends a rendering that has written enough.
class StopVisiting {};

// Passes on as many characters as the limit allows, then throws.
class ThrowingTruncatingWriter : public virtual Lumarin::Writer, public Lumarin::ObjectImpl {
public:
   ThrowingTruncatingWriter(Lumarin::Writer* out, int limit) : _out(out), _limit(limit), _written(0) {}

   // With a limit of 10 and 8 characters written, a piece of 5 has room for 2: these go out, then
   // the exception ends the rendering. A text of exactly 10 passes without one.
   void Write(const char* data, int length) override {
      int room = _limit - _written;
      if (length > room) {
         if (room > 0)
            _out->Write(data, room);
         throw StopVisiting();
      }
      if (length > 0) {
         _out->Write(data, length);
         _written += length;
      }
   }
   void Close() override { _out->Close(); }

private:
   const Lumarin::Ref<Lumarin::Writer> _out;
   const int _limit;
   int _written;
};

// The formatter hands its argument on as a pointer. Here that is a number in disguise, made by
// `ToArgument`, and must never be dereferenced.
int ToNumber(const char* argument) {
   return static_cast<int>(reinterpret_cast<std::intptr_t>(argument));
}

const char* ToArgument(int number) {
   return reinterpret_cast<const char*>(static_cast<std::intptr_t>(number));
}

}  // namespace

void SerializeFormatter::Format(Lumarin::Writer* out, const Lumarin::PrintFormatter::FormatValue& value,
                                const char* argument) {
   Any* any = const_cast<Any*>(static_cast<const Any*>(value.pointer));
   if (any == nullptr) {
      out->Write("(null)", 6);
      return;
   }
   int limit = ToNumber(argument);
   // A limit of -1 stands for none.
   Lumarin::Ref<Lumarin::Writer> target = limit == -1 ? out : new ThrowingTruncatingWriter(out, limit);
   try {
      // Two levels are needed: the message about a fault goes through the same limited writer and
      // may itself exceed the limit, so `StopVisiting` is caught outside.
      try {
         FormatObject(target, any, F_HIDE_SECRETS);
      } catch (const Lumarin::Exception& e) {
         Lumarin::MessageFormatter::Print(target, "\nFormat Fault %1", e);
      }
   } catch (const StopVisiting&) {
   }
}

void ByteArrayFormatter::Format(Lumarin::Writer* out, const Lumarin::PrintFormatter::FormatValue& value,
                                const char* argument) {
   static const char DIGITS[] = "0123456789abcdef";
   const unsigned char* bytes = static_cast<const unsigned char*>(value.pointer);
   int count = ToNumber(argument);
   for (int i = 0; i < count; i++) {
      const char text[] = {DIGITS[bytes[i] >> 4], DIGITS[bytes[i] & 15], ' '};
      // A space follows each fourth byte except at the end: five bytes from 1 to 5 give `01020304
      // 05`, and the first four alone give `01020304`.
      bool endsGroup = i % 4 == 3 && i + 1 < count;
      out->Write(text, endsGroup ? 3 : 2);
   }
}

Lumarin::PrintFormatter PrintValue(const Any* value, int limit) {
   return Lumarin::PrintFormatter(&SerializeFormatter::Format, value, ToArgument(limit));
}

Lumarin::PrintFormatter PrintBytes(const unsigned char* bytes, int count) {
   return Lumarin::PrintFormatter(&ByteArrayFormatter::Format, bytes, ToArgument(count));
}

}  // namespace Tavor
