#pragma once

#include <exception>
#include <string>

#include <lumarin/visibility.h>

// Every exception of the platform, and the base of those that programs add.
//
// An exception is a plain value with one text. Clone and Throw keep the most derived class, so an error can
// be caught on one thread by its base class, kept, and thrown again on another as what it was. For that every
// subclass writes LUMARIN_EXCEPTION(itself) in its body.

namespace LUMARIN_PUBLIC Lumarin {

class Exception : public std::exception {
public:
   explicit Exception(const std::string& message);
   const char* what() const noexcept override;
   const std::string& GetMessage() const;

   // A copy on the heap, owned by the caller.
   virtual Exception* Clone() const;

   // Throws a copy.
   [[noreturn]] virtual void Throw() const;

private:
   std::string _message;
};

#define LUMARIN_EXCEPTION(Class)                \
   Lumarin::Exception* Clone() const override { \
      return new Class(*this);                  \
   }                                            \
   [[noreturn]] void Throw() const override {   \
      throw Class(*this);                       \
   }

class TypeMismatchException : public Exception {
public:
   TypeMismatchException() : Exception("Type Mismatch") {}
   explicit TypeMismatchException(const std::string& text) : Exception(text) {}
   LUMARIN_EXCEPTION(TypeMismatchException)
};

class NotFoundException : public Exception {
public:
   NotFoundException() : Exception("Object not found") {}
   explicit NotFoundException(const std::string& name) : Exception("Object not found: " + name) {}
   LUMARIN_EXCEPTION(NotFoundException)
};

class AlreadyExistsException : public Exception {
public:
   AlreadyExistsException() : Exception("Already Exists") {}
   explicit AlreadyExistsException(const std::string& name) : Exception("Already exists: " + name) {}
   LUMARIN_EXCEPTION(AlreadyExistsException)
};

class InvalidArgumentException : public Exception {
public:
   InvalidArgumentException() : Exception("Invalid argument") {}
   explicit InvalidArgumentException(const std::string& text) : Exception("Invalid argument : " + text) {}
   LUMARIN_EXCEPTION(InvalidArgumentException)
};

class NotInitializedException : public Exception {
public:
   NotInitializedException() : Exception("Not initialized") {}
   explicit NotInitializedException(const std::string& text) : Exception(text) {}
   NotInitializedException(const std::string& owner, const std::string& name)
      : Exception("Not initialized: " + owner + " " + name) {}
   LUMARIN_EXCEPTION(NotInitializedException)
};

class NotSupportedException : public Exception {
public:
   NotSupportedException() : Exception("Not Supported") {}
   LUMARIN_EXCEPTION(NotSupportedException)
};

class InvalidStateException : public Exception {
public:
   InvalidStateException() : Exception("Invalid state") {}
   LUMARIN_EXCEPTION(InvalidStateException)
};

class WrongThreadException : public Exception {
public:
   WrongThreadException() : Exception("Wrong Thread") {}
   LUMARIN_EXCEPTION(WrongThreadException)
};

class CanceledException : public Exception {
public:
   CanceledException() : Exception("Operation was canceled") {}
   LUMARIN_EXCEPTION(CanceledException)
};

class TimeoutException : public Exception {
public:
   TimeoutException() : Exception("Operation timed out") {}
   LUMARIN_EXCEPTION(TimeoutException)
};

class InternalErrorException : public Exception {
public:
   explicit InternalErrorException(const std::string& text) : Exception(text) {}
   LUMARIN_EXCEPTION(InternalErrorException)
};

class FileIOException : public Exception {
public:
   explicit FileIOException(const std::string& text) : Exception(text) {}
   LUMARIN_EXCEPTION(FileIOException)
};

class NumberFormatException : public Exception {
public:
   explicit NumberFormatException(const std::string& text) : Exception("Not a number: " + text) {}
   LUMARIN_EXCEPTION(NumberFormatException)

protected:
   struct WholeMessage {
      std::string text;
   };
   explicit NumberFormatException(const WholeMessage& message) : Exception(message.text) {}
};

class NumberRangeException : public NumberFormatException {
public:
   explicit NumberRangeException(const std::string& text)
      : NumberFormatException(WholeMessage{"Number out of range: " + text}) {}
   LUMARIN_EXCEPTION(NumberRangeException)
};

}  // namespace Lumarin
