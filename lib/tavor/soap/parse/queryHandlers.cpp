#include "queryHandlers.h"

#include <cstring>

#include <lumarin/exception.h>
#include <lumarin/http.h>
#include <lumarin/xml.h>
#include <boost/algorithm/string/split.hpp>

#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/version.h>
#include "valueHandlers.h"

namespace Tavor {
namespace SoapParse {
namespace {

const char XLINK_NAMESPACE[] = "http://www.w3.org/1999/xlink";

// A value that stands in the element's link.
class HrefContextHandler : public TypedContextHandler {
public:
   using TypedContextHandler::TypedContextHandler;

   bool UsesAttributes() override { return true; }

   bool SetAttribute(const char* name, const char* namespaceUri, const char* localName, const char* value,
                     std::string& error) override {
      if (std::strcmp(localName, "href") != 0 || std::strcmp(namespaceUri, XLINK_NAMESPACE) != 0)
         return true;
      return ParseHref(name, value, error);
   }

protected:
   virtual bool ParseHref(const char* name, const std::string& href, std::string& error) = 0;
};

// A text or a URI.
template<class T>
class TextLinkContextHandler : public HrefContextHandler {
public:
   using HrefContextHandler::HrefContextHandler;

   void GetAny(Lumarin::Ref<Any>& out) override {
      if (_isArray)
         out = _array.Take();
      else
         out = new Primitive<T>(std::exchange(_value, T()));
   }

protected:
   void Add(const T& value) {
      if (_isArray)
         _array.Get().Append(value);
      else
         _value = value;
   }

private:
   T _value;
   ArrayInProgress<Array<T>> _array;
};

// The key of an object: "#Type:key".
class QsLinkContextHandler : public TextLinkContextHandler<std::string> {
public:
   using TextLinkContextHandler::TextLinkContextHandler;

protected:
   bool ParseHref(const char*, const std::string& href, std::string& error) override {
      std::size_t hash = href.find('#');
      std::size_t colon = href.rfind(':');
      if (hash == std::string::npos || colon == std::string::npos || colon < hash)
         return Refuse(error, "\nCannot parse \"%1\" as a link value", Quote(href.c_str()));
      Add(Lumarin::Http::URLDecode(href.substr(colon + 1)));
      return true;
   }
};

class QsUriContextHandler : public TextLinkContextHandler<Uri> {
public:
   using TextLinkContextHandler::TextLinkContextHandler;

protected:
   bool ParseHref(const char*, const std::string& href, std::string& error) override {
      try {
         Add(Uri(href));
      } catch (...) {
         return Refuse(error, "\nCannot parse \"%1\" as a Uri value", Quote(href.c_str()));
      }
      return true;
   }
};

// A managed object: "urn:tavor:Type:id:server".
class QsMoRefContextHandler : public HrefContextHandler {
public:
   using HrefContextHandler::HrefContextHandler;

   void GetAny(Lumarin::Ref<Any>& out) override {
      if (_isArray)
         out = _array.Take();
      else
         out = std::move(_value);
   }

   void AbortContext(std::string& error) override {
      Type* type = _value != nullptr           ? _value->GetMoType()
                   : _type == GetType<MoRef>() ? GetType<ManagedObject>()
                                               : _type;
      Describe(error, "\nwhile parsing MoRef for ManagedObject of type %1", type->GetName());
   }

protected:
   bool ParseHref(const char* name, const std::string& href, std::string& error) override {
      if (ParseReference(href, error))
         return true;
      return Refuse(error, "\nError processing attribute \"%1\" with value \"%2\"", name,
                    Quote(href.c_str()));
   }

private:
   bool ParseReference(const std::string& href, std::string& error) {
      std::vector<std::string> parts;
      boost::algorithm::split(parts, href, [](char c) { return c == ':'; });
      if (parts.size() < 2 || parts[0] != "urn" || parts[1] != "tavor")
         return Refuse(error, "\nMoRef href must start with 'urn:tavor'");
      if (parts.size() != 5)
         return Refuse(error, "\nMoRef href has too %1 colons", parts.size() < 5 ? "few" : "many");
      Type* type;
      try {
         type = _version->GetWsdlType(parts[2]);
      } catch (...) {
         return Refuse(error, "\nUnexpected exception");
      }
      if (type->GetKind() != Type::KIND_MANAGED_OBJECT)
         return Refuse(error, "\n\"%1\" does not refer to a ManagedObjectType", parts[2]);
      Lumarin::Ref<MoRef> value(new MoRef(Lumarin::NarrowToType<ManagedObjectType>(type), parts[3],
                                          Lumarin::Optional<std::string>(parts[4])));
      if (_isArray)
         _array.Get().Append(value);
      else
         _value = value;
      return true;
   }

   Lumarin::Ref<MoRef> _value;
   ArrayInProgress<DataArray<MoRef>> _array;
};

}  // namespace

TypedContextHandler* QsTypedContextHandlerFactory::CreateTypedContextHandler(Version* version, Type* type,
                                                                             bool isStringLink,
                                                                             bool isPolymorphic,
                                                                             MissingFields& missingFields) {
   if (!isPolymorphic) {
      bool isArray = type->GetKind() == Type::KIND_ARRAY;
      Type* itemType = isArray ? Lumarin::NarrowToType<ArrayType>(type)->GetItemType() : type;
      switch (itemType->GetKind()) {
         case Type::KIND_URI: return new QsUriContextHandler(version, itemType, isArray, missingFields);
         case Type::KIND_MANAGED_OBJECT:
            return new QsMoRefContextHandler(version, itemType, isArray, missingFields);
         case Type::KIND_STRING:
            if (isStringLink)
               return new QsLinkContextHandler(version, itemType, isArray, missingFields);
            break;
         default: break;
      }
   }
   return TypedContextHandlerFactory::CreateTypedContextHandler(version, type, isStringLink, isPolymorphic,
                                                                missingFields);
}

Type* QsTypedContextHandlerFactory::ResolveXsiType(Version* version, const char* name, std::string& error) {
   if (std::strcmp(name, "Link") == 0)
      return GetType<Uri>();
   if (std::strcmp(name, "ManagedObjectLink") == 0)
      return GetType<MoRef>();
   return TypedContextHandlerFactory::ResolveXsiType(version, name, error);
}

}  // namespace SoapParse
}  // namespace Tavor
