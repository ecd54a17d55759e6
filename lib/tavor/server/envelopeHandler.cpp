/*
 * Describes one served version to the SOAP layer: the namespace and version URI that reach it, and
 * the server that takes its calls. The constructor refuses arguments with which it couldn't serve.
 */
#include "envelopeHandler.h"

#include <lumarin/exception.h>

namespace Tavor {

using Lumarin::Service::Logger;

// The cast allows a null server, which is refused only afterwards. _directServer has no reference
// of its own and lives by the one in _server.
EnvelopeHandlerImpl::EnvelopeHandlerImpl(Version* version, AdapterServer* server, Logger* logger,
                                         const std::string& serverGuid, bool disabled)
   : _server(server),
     _directServer(dynamic_cast<DirectAdapterServer*>(server)),
     _logger(logger),
     _version(version),
     _serverGuid(serverGuid),
     _disabled(disabled) {
   if (version == nullptr)
      throw Lumarin::NotFoundException("EnvelopeHandlerImpl: _version == NULL");
   if (server == nullptr)
      throw Lumarin::InvalidArgumentException("the adapter server is null");
   if (!GetDoType<RuntimeFault>()->IsVisible(version))
      throw Lumarin::InvalidArgumentException("version " + version->GetName() +
                                              " knows no faults: it must include a core version");
}

bool EnvelopeHandlerImpl::GetSupportedNamespace(std::string& out) {
   out = "urn:" + GetEffectiveNamespace(_version);
   return _version->GetVersionId().empty() || _version->IsLegacy();
}

bool EnvelopeHandlerImpl::GetSupportedVersionUri(std::string& out) {
   if (_version->GetVersionId().empty())
      return false;
   // With the namespace `x` and the version id `2`, this gives `urn:x/2`.
   out = "urn:" + GetEffectiveNamespace(_version) + "/" + _version->GetVersionId();
   return true;
}

}  // namespace Tavor
