#pragma once

// Writes the HTML of the browser's pages for one request. One thread uses it at a time, with an activation
// current: references show the names of their objects, and reading those passes the validators.
//
// renderer.cpp has the rows of values, methodPage.cpp the forms and results.

#include <map>
#include <string>

#include <lumarin/http_server.h>
#include <boost/unordered/unordered_flat_set.hpp>

#include <tavor/debugBrowseAdapter.h>
#include "tavor/serialize/secrets.h"

namespace Tavor {

typedef std::map<std::string, std::string> FormFields;

class DebugBrowseRenderer : public Lumarin::ObjectImpl {
public:
   // Where a value stands.
   struct Place {
      MoRef* owner;
      std::string path;  // within the owner, of the data object that holds the value; "" for the owner itself
      bool linksNested;  // data objects get links to pages of their own; else they are embedded
      SecretScope scope;
      bool isLink = false;  // the value stands elsewhere, and is only referred to here
   };

   // With `qadel`, names are those of the descriptions, and nothing is hidden for the version's sake.
   DebugBrowseRenderer(bool qadel, bool displayObjectName, Version* version,
                       const DebugBrowseAdapter::LookupObject& lookupObject, Lumarin::Service::Logger* logger,
                       Lumarin::Session* session, const std::string& path, Lumarin::Http::Response* response);

   bool ShowsInternalNames() const { return _qadel; }
   Version* GetVersion() const { return _version; }
   Lumarin::Session* GetSession() const { return _session; }
   Lumarin::Service::Logger* GetLogger() const { return _logger; }

   // What pages call a type.
   const std::string& GetMappedName(Type* type);
   std::string GetHomeAddress() const;
   std::string GetMethodAddress(const std::string& moId, const std::string& method) const;

   // The rows of the properties, the end of their table, and the table of methods, which stays open. `values`
   // gets what the rows show, by name.
   void RenderManagedObject(ManagedObject* object, Lumarin::Writer* out,
                            Lumarin::RefMap<std::string, Any>& values);
   // A row for each field. `place` has the object's own path and scope.
   void RenderDataObject(DataObject* object, const Place& place, Lumarin::Writer* out);
   // A row for each item, which are data objects.
   void RenderItems(ArrayType* type, DataArrayBase* items, const Place& place, Lumarin::Writer* out);
   void RenderField(const std::string& name, Type* type, Any* value, const Place& place,
                    Lumarin::Writer* out);

   // The form, filled with `posted` or else with samples. Nothing for a null method.
   void RenderMethod(MoRef* target, ManagedMethod* method, const FormFields& posted, Lumarin::Writer* out);
   // What follows the form after a call: its result, which may be null, or its fault.
   void RenderMethodResult(MoRef* target, Any* value, const SecretScope& scope, Lumarin::Writer* out);

   // To be called before a text of this size is written: clients may read slowly, and what is held meanwhile
   // counts.
   void HoldText(std::size_t size);

private:
   typedef std::string Escape(const std::string& text);

   bool IsShown(DataField* field) const { return _qadel || field->IsVisible(_version); }
   template<class T>
   Lumarin::RefVector<T> SelectRows(const Lumarin::RefVector<T>& fields) const;
   const char* GetModeQuery() const;
   std::string GetNameStringFromMORef(MoRef* reference);
   std::string GetSampleArgumentValue(DataField* parameter) const;
   void RenderMethods(MoRef* object, ManagedObjectType* type, Lumarin::Writer* out);

   // These write the content of a cell.
   void RenderValue(const std::string& name, Type* type, Any* value, const Place& place,
                    Lumarin::Writer* out);
   void RenderText(const std::string& text, Escape* escape, Lumarin::Writer* out);
   void RenderPrimitive(Type* type, Any* value, Lumarin::Writer* out);
   void RenderReference(MoRef* reference, Lumarin::Writer* out);
   void RenderPropertyLink(const std::string& name, const Place& place, Lumarin::Writer* out);
   void RenderEmbeddedDataObject(DataObject* object, const Place& place, Lumarin::Writer* out);
   void RenderArrayField(const std::string& name, Type* itemType, Any* value, const Place& place,
                         Lumarin::Writer* out);
   void RenderPrimitiveArray(Type* itemType, Any* value, Lumarin::Writer* out);

   const bool _qadel;
   const bool _displayObjectName;
   const Lumarin::Ref<Version> _version;
   const DebugBrowseAdapter::LookupObject _lookupObject;
   const Lumarin::Ref<Lumarin::Service::Logger> _logger;
   const Lumarin::Ref<Lumarin::Session> _session;
   const std::string _path;
   const Lumarin::Ref<Lumarin::Http::Response> _response;

   std::map<Type*, std::string> _mappedNames;
   // A link to one of these shows the key. Else circles would never end, and meshes only after ages.
   boost::unordered_flat_set<DataObject*> _embedded;
   int _depth = 0;            // of the embedded tables
   long long _heldBytes = 0;  // for the longest text so far
};

}  // namespace Tavor
