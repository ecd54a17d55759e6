#include "contextHandler.h"

#include <lumarin/panic.h>

#include <tavor/field.h>
#include "tavor/soap/text.h"

namespace Tavor {
namespace SoapParse {
namespace {

using Lumarin::MessageFormatter;

const char* const SOURCE = "lib/tavor/soap/parse/contextHandler";

std::string Shorten(MessageFormatter::Arg argument) {
   return Excerpt(Lumarin::PrintFormatter::PrintToString(argument));
}

}  // namespace

void Describe(std::string& error, const char* format, MessageFormatter::Arg first,
              MessageFormatter::Arg second, MessageFormatter::Arg third) {
   error += MessageFormatter::ASPrint(format, Shorten(first), Shorten(second), Shorten(third));
}

bool ContextHandler::SetXsiType(const char*, std::string&) {
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

bool ContextHandler::SetChildAttribute(const char*, const char*, const char*, const char*, std::string&) {
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

ContextHandler* ContextHandler::SelectContextHandler(const char* name, const char*, const char*,
                                                     std::string& error) {
   return UnexpectedTagSeen(name, error);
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

Refusal ContextHandler::UnexpectedTagSeen(const char* name, std::string& error) {
   return Refuse(error, "\nUnexpected element tag \"%1\" seen", Quote(name));
}

Refusal ContextHandler::SeenInstead(const char* name, std::string& error) {
   return Refuse(error, "\nElement tag \"%1\" seen in its place: elements must stand in their declared order",
                 Quote(name));
}

void TypedContextHandler::AbortContext(std::string& error) {
   Describe(error, "\nwhile parsing serialized value of type %1", _type->GetName());
}

void TypedContextHandler::SetProperty(DataObject* object, DataProperty* property) {
   Lumarin::Ref<Any> value;
   GetAny(value);
   property->SetAny(object, value);
}

bool ResolveLinks(LinkTable& links, std::string& error) {
   try {
      std::string unknownKey;
      return links.Resolve(&unknownKey) || Refuse(error, "\nUnable to resolve link '%1'", unknownKey);
   } catch (const Lumarin::TypeMismatchException& e) {
      return Refuse(error, "\nLink to an object of the wrong type: %1", e);
   }
}

}  // namespace SoapParse
}  // namespace Tavor
