#pragma once

namespace Tavor {

// A double's decimal digits, correctly rounded, without the decimal point.
struct DecimalDigits {
   enum Mode { SIGNIFICANT = 2, AFTER_POINT = 3 };
   enum { NOT_FINITE = 9999 };

   // `count` digits, significant ones or behind the decimal point. A double has no more than `text` holds:
   // what a larger count asks for is all zeros and left out.
   DecimalDigits(double value, Mode mode, int count);

   int length;       // of text
   int significant;  // length without trailing zeros
   int point;        // digits before the decimal point; NOT_FINITE when text is "inf" or "nan"
   bool negative;
   char text[1400];  // 309 digits before the point, 1074 behind it; no leading zeros but for the value 0

private:
   void ReadSignificant(double value, int count);
   void ReadAfterPoint(double value, int count);
};

}  // namespace Tavor
