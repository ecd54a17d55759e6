#pragma once

#include <string>

#include <lumarin/http_server.h>
#include <lumarin/visibility.h>
#include <lumarin/xml.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace Soap {
class InvalidResponseException : public Exception {
public:
   explicit InvalidResponseException(const std::string& text);
   LUMARIN_EXCEPTION(InvalidResponseException)
};

class BodyHandler : public virtual Object {
public:
   virtual bool GetSupportedNamespace(std::string& out) = 0;
   virtual bool GetSupportedVersionUri(std::string& out) = 0;
   virtual bool IsDisabled() = 0;
};

class SoapRequest : public virtual Object {
public:
   typedef Functor<void, SoapRequest*, Exception*, int> ReadDone;
   virtual bool GetSoapAction(std::string& out) = 0;
   virtual bool GetUserAgent(std::string& out) = 0;
   virtual void ReadBody(char* buffer, int size, const ReadDone& done) = 0;
};

class Reply : public virtual Writer {  // text = content of the SOAP Body
public:
   virtual void EndReply() = 0;
   virtual void BeginFaultReply() = 0;
   virtual void EndFaultReply() = 0;
   virtual void SendFault(int code, const std::string& text, const std::string& detail, Object* unused) = 0;
};

class SoapRequestHandler : public virtual Object {
public:
   virtual void HandleRequest(SoapRequest* request, Reply* reply, Session* session) = 0;
};

class SoapSvc : public virtual Object {
public:
   virtual void SetHandler(SoapRequestHandler* handler) = 0;
   virtual void Start() = 0;
   virtual void Stop() = 0;
};

void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* http, Ref<SoapSvc>& out);
void CreateSoapSvcOnHttp(Service::Logger* logger, Http::HttpSvc* http, const std::string& path,
                         Ref<SoapSvc>& out);
void CreateCgiSoapSvc(Service::Logger* logger, Ref<SoapSvc>& out);
void CreateSoapSvcOnStdio(Service::Logger* logger, Ref<SoapSvc>& out);
void ParseSoapBody(Service::Logger* logger, Reader* reader, Ref<Xml::ElementNode>& call,
                   Ref<Xml::Node>& other, std::string& ns);
}  // namespace Soap

}  // namespace Lumarin
