#include "contextHandler.h"

#include <lumarin/format.h>
#include <lumarin/panic.h>

#include <tavor/field.h>

namespace Tavor {
namespace SoapParse {
namespace {

const char* const SOURCE = "lib/tavor/soapParse/contextHandler";

}  // namespace

bool ContextHandler::SetXsiType(const char*, std::string&) {
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

bool ContextHandler::SetChildAttribute(const char*, const char*, const char*, const char*, std::string&) {
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

ContextHandler* ContextHandler::SelectContextHandler(const char* name, const char*, const char*,
                                                     std::string& error) {
   UnexpectedTagSeen(name, error);
   return nullptr;
}

bool ContextHandler::SetAttribute(const char*, const char*, const char*, const char*, std::string&) {
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

bool ContextHandler::StartContext(std::string&) {
   return true;
}

bool ContextHandler::HandleCharacters(const char*, int, std::string&) {
   return true;
}

void ContextHandler::AbortContext(std::string&) {}

bool ContextHandler::EndContext(std::string&) {
   return true;
}

void ContextHandler::UnexpectedTagSeen(const char* name, std::string& error) {
   error += Lumarin::MessageFormatter::ASPrint("\nUnexpected element tag \"%1\" seen", name);
}

void TypedContextHandler::AbortContext(std::string& error) {
   error +=
      Lumarin::MessageFormatter::ASPrint("\nwhile parsing serialized value of type %1", _type->GetName());
}

void TypedContextHandler::SetProperty(DataObject* object, DataProperty* property) {
   Lumarin::Ref<Any> value;
   GetAny(value);
   property->SetAny(object, value);
}

}  // namespace SoapParse
}  // namespace Tavor
