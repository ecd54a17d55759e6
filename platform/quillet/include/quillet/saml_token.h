#pragma once

#include <list>
#include <string>

#include <boost/shared_ptr.hpp>

#include <lumarin/crypto.h>
#include <lumarin/visibility.h>
#include <lumarin/xml.h>

namespace LUMARIN_PUBLIC Quillet {
class SamlToken {  // an interface: a client host, or a test, derives its own
public:
   virtual ~SamlToken() {}
   virtual std::string GetXml() const = 0;
   virtual int GetConfirmationType() const = 0;  // 1 = holder-of-key, 0 = any other
};
boost::shared_ptr<const SamlToken> CreateSamlTokenFromDom(
   Lumarin::Xml::ElementNode* assertion,
   const std::list<Lumarin::Ref<const Lumarin::Crypto::Certificate>>& trusted, long long clockTolerance);
}  // namespace Quillet
