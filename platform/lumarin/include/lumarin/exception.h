#pragma once

#include <exception>
#include <string>

#include <lumarin/visibility.h>

namespace LUMARIN_PUBLIC Lumarin {

class Exception : public std::exception {
public:
   explicit Exception(const std::string& message);
   const char* what() const noexcept override;
   const std::string& GetMessage() const;
   virtual Exception* Clone() const;
   [[noreturn]] virtual void Throw() const;
};
#define LUMARIN_EXCEPTION(Class)                \
   Lumarin::Exception* Clone() const override { \
      return new Class(*this);                  \
   }                                            \
   [[noreturn]] void Throw() const override {   \
      throw Class(*this);                       \
   }

}  // namespace Lumarin
