#pragma once

#include "contextHandler.h"

namespace Tavor {
namespace SoapParse {

// Makes the handlers for values in the form of the query service. There, references to managed objects, URIs
// and string links stand in an "href" attribute.
class QsTypedContextHandlerFactory : public TypedContextHandlerFactory {
public:
   using TypedContextHandlerFactory::TypedContextHandlerFactory;

   TypedContextHandler* CreateTypedContextHandler(Version* version, Type* type, bool isStringLink,
                                                  bool isPolymorphic, MissingFields& missingFields) override;
   Type* ResolveXsiType(Version* version, const char* name, std::string& error) override;
};

}  // namespace SoapParse
}  // namespace Tavor
