/*
 * Carries a message and can be copied through a pointer: Clone returns a heap copy that the caller
 * must delete, and Throw throws a copy.
 */
#include <lumarin/exception.h>

namespace Lumarin {

Exception::Exception(const std::string& message) : _message(message) {}

const char* Exception::what() const noexcept {
   return _message.c_str();
}

const std::string& Exception::GetMessage() const {
   return _message;
}

Exception* Exception::Clone() const {
   return new Exception(*this);
}

void Exception::Throw() const {
   throw Exception(*this);
}

}  // namespace Lumarin
