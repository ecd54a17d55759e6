#pragma once

#include <string>

#include <lumarin/log.h>
#include <lumarin/soap.h>

#include <tavor/server.h>
#include <tavor/version.h>
#include "directServer.h"

namespace Tavor {

// One served version: how requests name it, and which server gets its calls.
class EnvelopeHandlerImpl : public virtual Lumarin::Soap::BodyHandler, public Lumarin::ObjectImpl {
public:
   // Throws `NotFoundException` for a null version; `InvalidArgumentException` for a null server, and for a
   // version in which no request could be refused.
   EnvelopeHandlerImpl(Version* version, AdapterServer* server, Lumarin::Service::Logger* logger,
                       const std::string& serverGuid, bool disabled);

   // Fills in the namespace in any case. True when requests reach the version by it alone: versions with an
   // id are reached by their URI, legacy ones both ways.
   bool GetSupportedNamespace(std::string& out) override;
   bool GetSupportedVersionUri(std::string& out) override;
   bool IsDisabled() override { return _disabled; }

   AdapterServer* GetServer() const { return _server; }
   DirectAdapterServer* GetDirectServer() const { return _directServer; }  // null when it is none
   Lumarin::Service::Logger* GetLogger() const { return _logger; }
   Version* GetVersion() const { return _version; }
   const std::string& GetServerGuid() const { return _serverGuid; }

private:
   const Lumarin::Ref<AdapterServer> _server;
   DirectAdapterServer* const _directServer;
   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
   const Lumarin::Ref<Version> _version;
   const std::string _serverGuid;
   const bool _disabled;
};

}  // namespace Tavor
