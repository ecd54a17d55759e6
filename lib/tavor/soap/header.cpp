// The request context as the header of a SOAP message.

#include <cstdio>
#include <set>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/lock.h>
#include <lumarin/panic.h>
#include <quillet/saml_token.h>

#include <tavor/requestContext.h>
#include <tavor/soapSerialize.h>
#include <tavor/version.h>
#include "tavor/serialize/writeRaw.h"
#include "wsSecurityNames.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/soapUtil";

bool IsNameCharacter(unsigned char c, bool isFirst) {
   if (c >= 128 || c == '_' || ('A' <= c && c <= 'Z') || ('a' <= c && c <= 'z'))
      return true;
   return !isFirst && (c == '-' || c == '.' || ('0' <= c && c <= '9'));
}

// Keys become the names of elements: any other text would become part of the header.
void CheckElementName(const std::string& name) {
   bool isName = !name.empty();
   for (std::size_t i = 0; i < name.size(); i++)
      isName = isName && IsNameCharacter(name[i], i == 0);
   if (!isName)
      throw Lumarin::InvalidArgumentException("request context key " + name);
}

// 2014-03-07T09:05:01.042Z
std::string FormatTimestamp(long long utcTime) {
   const Lumarin::System::DateTime time = Lumarin::System::DateTimeFromUtc(utcTime);
   char text[64];
   std::snprintf(text, sizeof text, "%02d%02d-%02d-%02dT%02d:%02d:%02d.%03d", time.century,
                 time.yearOfCentury, time.month, time.day, time.hour, time.minute, time.second,
                 time.microsecond / 1000);
   return text + time.ToShortStringBias();
}

std::string FormatSecurity(const AuthnInfo& info) {
   std::string text = Lumarin::MessageFormatter::ASPrint(
      "<wsse:Security xmlns:wsse=\"%1\" xmlns:wsse11=\"%2\" xmlns:wsu=\"%3\">", WsSecurity::WSSE,
      WsSecurity::WSSE11, WsSecurity::WSU);
   text += info.token->GetXml();
   if (info.signingKey != nullptr) {
      const long long lifetime =
         info.requestLifetime == 0 ? RequestContext::DEFAULT_REQUEST_LIFETIME_SECONDS : info.requestLifetime;
      const long long now = Lumarin::System::GetUtcDateTime().GetUtcTime();
      text += "<wsu:Timestamp><wsu:Created>" + FormatTimestamp(now) + "</wsu:Created><wsu:Expires>" +
              FormatTimestamp(now + lifetime * 1000000) + "</wsu:Expires></wsu:Timestamp>";
   }
   return text + "</wsse:Security>";
}

}  // namespace

void SerializeRequestContextToSoap(RequestContext* context, Version* version, Lumarin::Writer* writer) {
   LUMARIN_ASSERT(context != nullptr, "context != __null", SOURCE);
   Lumarin::System::ScopedLock lock(context);
   std::set<std::string> keys;
   context->GetObjectKeysNoLock(keys);
   const AuthnInfo& info = context->GetAuthnInfoNoLock();
   if (keys.empty() && !info.token)
      return;
   for (const std::string& key : keys)
      CheckElementName(key);

   WriteRaw(writer, "<soapenv:Header>\n");
   for (const std::string& key : keys) {
      Lumarin::Ref<Any> value;
      context->LookupObjectNoLock(key, value);
      LUMARIN_ASSERT(value != nullptr, "obj != __null", SOURCE);
      Lumarin::Ref<SerializationVisitor> visitor;
      CreateSoapSerializationVisitor(writer, version, nullptr, key.c_str(), F_WRAP_ROOT_FAULT, visitor);
      SerializeObj(value, visitor, 0);
   }
   if (info.token)
      WriteRaw(writer, FormatSecurity(info));
   WriteRaw(writer, "\n</soapenv:Header>\n");
}

}  // namespace Tavor
