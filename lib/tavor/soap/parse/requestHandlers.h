#pragma once

// Handlers of a request: envelope, header, body and call.

#include <map>
#include <memory>
#include <string>

#include <boost/function.hpp>

#include <tavor/managedType.h>
#include <tavor/moRef.h>
#include <tavor/requestContext.h>
#include <tavor/version.h>

#include "messageHandler.h"

namespace Tavor {
namespace SoapParse {

// What a request says. The handlers fill it in while the request arrives.
struct ParsedRequest {
   // The text of the "versionURI" header element, by its namespace.
   std::map<std::string, std::string> versionUris;
   // Gets the header elements that hold a text.
   Lumarin::Ref<RequestContext> requestContext;
   // Something in the header belongs to WS-Security.
   bool wssSeen = false;
   // Of the element that names the method. When it is known, `selectVersion` is called: it sets `version`, or
   // returns false to end the parse.
   std::string bodyNamespace;
   boost::function<bool()> selectVersion;
   Lumarin::Ref<Version> version;
   // The method called, or the getter of the property fetched.
   Lumarin::Ref<ManagedMethod> method;
   // The method's name was sent without "_Task".
   bool plainName = false;
   Lumarin::Ref<MoRef> moRef;
   // One for each parameter; null for one left out.
   Lumarin::RefVector<Any> arguments;
   // Of the arguments. Code that hands these on calls `notes.links.Keep()`.
   DocumentNotes notes;
};

// The root of a request.
class RequestContextHandler : public MessageContextHandler {
public:
   explicit RequestContextHandler(ParsedRequest& request);
   ~RequestContextHandler() override;

   void AbortContext(std::string& error) override;

private:
   struct Parts;

   ContextHandler* GetHeaderHandler() override;
   ContextHandler* GetBodyHandler() override;

   ParsedRequest& _request;
   const std::unique_ptr<Parts> _parts;
};

}  // namespace SoapParse
}  // namespace Tavor
