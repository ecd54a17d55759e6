// The browser's requests: who may ask, and which page answers.

#include <tavor/debugBrowseAdapter.h>

#include <climits>

#include <lumarin/setting.h>

#include <qadel/core/faults.h>
#include <tavor/httpUtil.h>
#include <tavor/propertyProvider.h>
#include "hiddenData.h"
#include "pageTexts.h"
#include "pageWriter.h"
#include "postedForm.h"
#include "tavor/serialize/writeRaw.h"
#include "tavor/server/directServer.h"
#include "tavor/values/arrayStep.h"
#include "tavor/watch/valueAtPath.h"
#include "webService.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::NarrowToType;
using Lumarin::Ref;
using Lumarin::Session;
using Lumarin::Writer;
using Lumarin::Http::HTMLEscape;
using Lumarin::Http::Request;
using Lumarin::Http::Response;
using Lumarin::Http::ResponseCode;
using Lumarin::Service::Logger;

// What each byte of a form takes: it is there as it came, as its fields, and as these are read.
const long long HELD_FOR_BYTE = 4;

// What an address asks for. Without an id, only `qadel` counts.
struct PageQuery {
   std::string moid, doPath, method;
   bool qadel = false;
};

PageQuery ParseRequest(const std::string& uri) {
   const std::size_t mark = uri.find('?');
   FormFields keys;
   if (mark != std::string::npos)
      Lumarin::Http::ParseParams(uri.substr(mark + 1), keys);
   const bool qadel = keys.count(MobQadelKey) != 0;
   if (keys.count(MobMoidKey) == 0)
      return {"", "", "", qadel};
   return {keys[MobMoidKey], keys[MobDoPathKey], keys[MobMethodKey], qadel};
}

// The scope of what the path leads to in `value`, the value of `field`. Goes by the values on the way, since
// a subtype may have secrets of its own.
SecretScope FindScope(SecretScope scope, DataField* field, Ref<Any> value, const PropertyPath& path,
                      ItemIndex& items) {
   for (unsigned pos = path.NextPos(0); pos != PropertyPath::NO_POS && value != nullptr && !scope.IsSecret();
        pos = path.NextPos(pos)) {
      Ref<Any> next;
      if (auto* holder = dynamic_cast<DataObject*>(value.Get())) {
         DataProperty* inner =
            path[pos - 1] == '.' ? holder->_GetDataType()->GetProperty(path.GetIdentifier(pos)) : nullptr;
         scope = scope.Enter(holder, inner);
         if (inner != nullptr)
            inner->GetAny(holder, next);
         field = inner;
      } else if (ArrayType* type = GetArrayType(value, field)) {
         const ArrayStep step(path, pos, type->GetItemType());
         const int place = step.IsLength() ? -1 : items.Find(value, step);
         if (place >= 0)
            next = step.GetItem(value, place);
      }
      value = std::move(next);
   }
   return scope;
}

// Null in `value`, with a secret `scope`, for what is not shown: then nothing is looked for, so that no
// address finds out which keys a secret array has. Reads the property once, or a secret could come between
// two reads.
bool FindValue(ManagedObject* object, const PropertyPath& path, SecretScope& scope, Ref<Any>& value) {
   const std::string name = path.GetIdentifier(0);
   ManagedProperty* property = object->_GetRef()->GetMoType()->GetProperty(name);
   scope = scope.Enter(nullptr, property);
   if (scope.IsSecret())
      return true;
   Ref<Any> whole;
   NarrowToType<PropertyProvider>(object)->_FetchPropertyPath(name, whole);
   PathWalks walks;  // round a circle of links, a path may lead through the same array thousands of times
   scope = FindScope(scope, property, whole, path, walks.items);
   return scope.IsSecret() || ExtractValueAtPropertyPath(whole, property, path, value, &walks);
}

class DebugBrowseAdapterImpl : public virtual DebugBrowseAdapter,
                               public WebService,
                               public Lumarin::ObjectImpl {
public:
   DebugBrowseAdapterImpl(Logger* logger, AdapterServer* adapterServer, Version* version,
                          Lumarin::System::ServerSocket* socket, const std::string& path);

   void Init(const Lumarin::RefList<MoRef>& roots, const Authenticate& authenticate, const Logout& logout,
             const LookupObject& lookupObject, const HasRootAccess& hasRootAccess) override;
   void Init(const Lumarin::RefList<MoRef>& roots, const Authenticate& authenticate, const Logout& logout,
             const LookupObject& lookupObject) override;
   void Start() override { Serve(); }
   void Stop() override { StopServing(); }

   void HandleGet(Request* request, Response* response) override;
   void HandlePost(Request* request, Response* response) override;

private:
   // These three have answered the request when they give null or false.
   Ref<Session> FindSession(Request* request, Response* response) const;
   bool Admit(Session* session, Request* request, Response* response) const;
   bool ReadForm(Request* request, Response* response, FormFields& fields) const;

   Ref<ManagedObject> ResolveObject(const std::string& moid) const;  // null for none
   Ref<DebugBrowseRenderer> CreateRenderer(const PageQuery& query, Session* session,
                                           Response* response) const;
   void Invoke(MoRef* target, ManagedMethod* method, const FormFields& fields, DebugBrowseRenderer* renderer,
               Request* request, Response* response);

   // These write the body of a page.
   void RenderStarters(DebugBrowseRenderer* renderer, Writer* out) const;
   void RenderObject(DebugBrowseRenderer* renderer, ManagedObject* object, const std::string& moid,
                     Writer* out, Lumarin::RefMap<std::string, Any>& values) const;
   bool RenderDataObjectPage(DebugBrowseRenderer* renderer, ManagedObject* object, const PageQuery& query,
                             Writer* out) const;

   // Written by `Init` at the latest; requests only read them.
   const Ref<AdapterServer> _adapterServer;
   Lumarin::RefList<MoRef> _roots;
   const Ref<Version> _version;
   Authenticate _authenticate;
   LookupObject _lookupObject;
   HasRootAccess _hasRootAccess;
   Logout _logout;
   bool _displayObjectName = true;
   const std::string _path;
   long long _maxPostRequestSizeKB = 1024;
   const std::string _logoutPath;
   const std::string _logoutFinishPath;
};

DebugBrowseAdapterImpl::DebugBrowseAdapterImpl(Logger* logger, AdapterServer* adapterServer, Version* version,
                                               Lumarin::System::ServerSocket* socket, const std::string& path)
   : WebService(logger, socket),
     _adapterServer(adapterServer),
     _version(version),
     _path(path),
     _logoutPath(path + "/" + MobLogoutSuffix),
     _logoutFinishPath(path + "/" + MobLogoutFinishSuffix) {
   if (adapterServer == nullptr || version == nullptr)
      throw Lumarin::InvalidArgumentException("the browser needs an adapter server and a version");
}

void DebugBrowseAdapterImpl::Init(const Lumarin::RefList<MoRef>& roots, const Authenticate& authenticate,
                                  const Logout& logout, const LookupObject& lookupObject,
                                  const HasRootAccess& hasRootAccess) {
   _authenticate = authenticate;
   _logout = logout;
   _lookupObject = lookupObject;
   _hasRootAccess = hasRootAccess;
   if (roots.empty())
      throw Lumarin::NotInitializedException();
   _roots = roots;

   _displayObjectName = Lumarin::Service::GetBoolSetting("tavor/mob/displayObjectName", true);
   _maxPostRequestSizeKB = Lumarin::Service::GetNumberSetting("tavor/mob/maxPostRequestSizeKB",
                                                              _maxPostRequestSizeKB, 0, LLONG_MAX / 1024);
   LUMARIN_LOG(_logger, Logger::Verbose, "Max POST request size: %1 KB", _maxPostRequestSizeKB);
}

void DebugBrowseAdapterImpl::Init(const Lumarin::RefList<MoRef>& roots, const Authenticate& authenticate,
                                  const Logout& logout, const LookupObject& lookupObject) {
   Init(roots, authenticate, logout, lookupObject,
        RootAccessCheck(_logger, "DebugBrowseAdapterImpl::DefaultHasRootAccess threw exception %1"));
}

Ref<Session> DebugBrowseAdapterImpl::FindSession(Request* request, Response* response) const {
   response->SetHeader("Cache-Control", "no-store");  // pages show what only this person may see
   Ref<Session> session;
   switch (Lumarin::Http::ResolveSession(request, MobCookieName, response, session)) {
      case Lumarin::Http::SessionOutcome::NoRoom:
         response->SendStatus(ResponseCode::ServiceUnavailable);
         return nullptr;
      case Lumarin::Http::SessionOutcome::MustAuthenticate:
         response->RequestAuthentication(MobRealm);
         return nullptr;
      default: return session;
   }
}

bool DebugBrowseAdapterImpl::Admit(Session* session, Request* request, Response* response) const {
   std::string user, password;
   if (_hasRootAccess(session) || (request->GetCredentials(user, password) && _authenticate(user, password)))
      return true;
   response->RequestAuthentication(MobRealm);
   return false;
}

Ref<ManagedObject> DebugBrowseAdapterImpl::ResolveObject(const std::string& moid) const {
   try {
      Ref<ManagedObject> object;
      return _lookupObject(moid, object) ? object : nullptr;
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(_logger, Logger::Verbose, "Exception in ResolveObject for moid: %1 : %2", moid, e);
      return nullptr;
   }
}

Ref<DebugBrowseRenderer> DebugBrowseAdapterImpl::CreateRenderer(const PageQuery& query, Session* session,
                                                                Response* response) const {
   return new DebugBrowseRenderer(query.qadel, _displayObjectName, _version, _lookupObject, _logger, session,
                                  _path, response);
}

void DebugBrowseAdapterImpl::HandleGet(Request* request, Response* response) {
   const std::string& uri = request->GetUri();
   if (uri == _logoutFinishPath)
      return HttpUtil::GenerateLogoutConfirmationPage(_logger, request, response, true);
   const Ref<Session> session = FindSession(request, response);
   if (session == nullptr)
      return;
   WebCall call(session, _version);
   if (uri == _logoutPath) {
      _logout(session);
      return response->Redirect(_logoutFinishPath);
   }
   if (!Admit(session, request, response))
      return;

   const PageQuery query = ParseRequest(uri);
   const Ref<MethodFault> refusal = call.BecomeUser();
   Ref<ManagedObject> object;
   if (refusal == nullptr && !query.moid.empty()) {
      object = ResolveObject(query.moid);
      if (object == nullptr)
         return response->SendStatus(ResponseCode::NotFound);
      response->SetContentType(MobContentType, "");
   }

   const Ref<DebugBrowseRenderer> renderer = CreateRenderer(query, session, response);
   const Ref<PageWriter> page(new PageWriter(response));
   WriteRaw(page, MobPageHead);
   if (refusal != nullptr) {
      renderer->RenderMethodResult(nullptr, refusal, {}, page);
   } else if (object == nullptr) {
      RenderStarters(renderer, page);
   } else if (!query.method.empty()) {
      MoRef* target = object->_GetRef();
      renderer->RenderMethod(target, target->GetMoType()->GetMethod(query.method), {}, page);
   } else if (query.doPath.empty()) {
      Lumarin::RefMap<std::string, Any> values;
      RenderObject(renderer, object, query.moid, page, values);
      if (!query.qadel)
         EmbedManagedObjectData(values, renderer, page);
   } else if (!RenderDataObjectPage(renderer, object, query, page)) {
      page->Flush();
      return response->SendStatus(ResponseCode::InternalServerError);
   }
   WriteRaw(page, MobPageTail);
   page->Flush();
   response->Finish();
}

void DebugBrowseAdapterImpl::RenderStarters(DebugBrowseRenderer* renderer, Writer* out) const {
   Lumarin::RefMap<std::string, Any> values;
   for (MoRef* root : _roots) {
      const Ref<ManagedObject> object = ResolveObject(root->GetId());
      if (object == nullptr) {
         LUMARIN_LOG(_logger, Logger::Verbose, "The root %1 is gone", root->GetId());
         continue;
      }
      const std::string& id = object->_GetRef()->GetId();
      LUMARIN_LOG(_logger, Logger::Verbose, "MO %1: typeName: %2, homeUrl: %3", id,
                  renderer->GetMappedName(object->_GetType()), renderer->GetHomeAddress());
      RenderObject(renderer, object, id, out, values);
      WriteRaw(out, MobLineBreak);
   }
   if (!renderer->ShowsInternalNames())
      EmbedManagedObjectData(values, renderer, out);
}

void DebugBrowseAdapterImpl::RenderObject(DebugBrowseRenderer* renderer, ManagedObject* object,
                                          const std::string& moid, Writer* out,
                                          Lumarin::RefMap<std::string, Any>& values) const {
   MessageFormatter::Print(out, MobObjectHeader, renderer->GetHomeAddress(), _path,
                           renderer->GetMappedName(object->_GetType()), HTMLEscape(moid));
   renderer->RenderManagedObject(object, out, values);
   WriteRaw(out, MobTableEnd);
}

// False when the path leads to no data object, nor to an array of them.
bool DebugBrowseAdapterImpl::RenderDataObjectPage(DebugBrowseRenderer* renderer, ManagedObject* object,
                                                  const PageQuery& query, Writer* out) const try {
   DebugBrowseRenderer::Place place = {object->_GetRef(), query.doPath, true, {}};
   Ref<Any> value;
   if (!FindValue(object, query.doPath, place.scope, value))
      return false;
   MessageFormatter::Print(out, MobDataObjectHeader, renderer->GetHomeAddress(), _path,
                           value ? renderer->GetMappedName(value->_GetType()) : "", HTMLEscape(query.moid),
                           HTMLEscape(query.doPath));
   if (place.scope.IsSecret())
      renderer->RenderField("", GetType<Any>(), nullptr, place, out);
   else if (auto* arrayType = value ? dynamic_cast<ArrayType*>(value->_GetType()) : nullptr)
      renderer->RenderItems(arrayType, NarrowToType<DataArrayBase>(value), place, out);
   else if (value != nullptr)
      renderer->RenderDataObject(NarrowToType<DataObject>(value), place, out);
   WriteRaw(out, MobTableEnd);
   if (!query.qadel)
      EmbedDataObjectData(value, place.scope, renderer, out);
   return true;
} catch (const Lumarin::TypeMismatchException&) {
   return false;
}

bool DebugBrowseAdapterImpl::ReadForm(Request* request, Response* response, FormFields& fields) const {
   std::string body;
   char chunk[8192];
   for (int count; (count = request->Read(chunk, sizeof chunk)) >= 0;) {
      body.append(chunk, count);
      response->AddHeldBytes(HELD_FOR_BYTE * count);
      if (static_cast<long long>(body.size()) > _maxPostRequestSizeKB * 1024) {
         response->SendStatus(ResponseCode::BadRequest);
         return false;
      }
   }
   Lumarin::Http::ParseParams(body, fields);
   return true;
}

void DebugBrowseAdapterImpl::HandlePost(Request* request, Response* response) {
   const Ref<Session> session = FindSession(request, response);
   if (session == nullptr)
      return;
   const WebCall call(session, _version);
   if (!Admit(session, request, response))
      return;
   const PageQuery query = ParseRequest(request->GetUri());
   const Ref<ManagedObject> object = ResolveObject(query.moid);
   ManagedMethod* method = object ? object->_GetRef()->GetMoType()->GetMethod(query.method) : nullptr;
   if (method == nullptr)
      return response->SendStatus(ResponseCode::NotFound);
   FormFields fields;
   if (!ReadForm(request, response, fields))
      return;

   // Another site can make the browser post a form, but it can't know the nonce.
   const Ref<DebugBrowseRenderer> renderer = CreateRenderer(query, session, response);
   const std::string& nonce = fields[MobNonceField];
   if (nonce.empty() || nonce != session->GetSessionNonce()) {
      response->SetContentType(MobPlainContentType, "");
      return response->SendStatus(
         {403, MobForbiddenReason},
         MessageFormatter::ASPrint(MobForbiddenPage, renderer->GetMethodAddress(query.moid, query.method)));
   }
   Invoke(object->_GetRef(), method, fields, renderer, request, response);
}

void DebugBrowseAdapterImpl::Invoke(MoRef* target, ManagedMethod* method, const FormFields& fields,
                                    DebugBrowseRenderer* renderer, Request* request, Response* response) {
   const Ref<DebugActivationResponse> answer(
      new DebugActivationResponse(target, method, response, renderer, fields));
   Ref<MethodFault> fault;
   LinkTable links;
   try {
      const Ref<Activation> activation(new Activation(target, method, answer->ReadArguments(links),
                                                      renderer->GetSession(), nullptr, answer, _version));
      const ActivationScope noActivation(nullptr);  // validators find the thread as over SOAP
      bool isAdmitted = true;
      if (auto* directServer = dynamic_cast<DirectAdapterServer*>(_adapterServer.Get()))
         isAdmitted = directServer->InvokeHere(activation);
      else
         _adapterServer->Invoke_Task(activation);
      if (isAdmitted)  // else no host will ever open a circle among them
         links.Keep();
      return;
   } catch (const MethodFault::Exception& e) {
      fault = e.GetFault();
   } catch (const Lumarin::Exception& e) {
      fault = new Fault::SystemError(e.GetMessage());
   }
   if (request->GetVersion() >= 0x110)
      response->SetChunked();
   answer->SetError(fault);
}

}  // namespace

void CreateDebugBrowseAdapter(Logger* logger, AdapterServer* adapterServer,
                              Lumarin::System::ServerSocket* socket, Version* version,
                              const std::string& path, Ref<DebugBrowseAdapter>& out) {
   out = new DebugBrowseAdapterImpl(logger, adapterServer, version, socket, path);
}

}  // namespace Tavor
