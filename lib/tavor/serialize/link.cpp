/*
 * Resolves string links, which name an object by its key, among the objects below a root. A
 * visitor goes through the tree once and gathers the linkable objects in a map by key and, on
 * demand, the links too. `CreateLinkResolver` keeps such a map for later lookups, while
 * `VerifyLinks` checks the gathered links once the walk is over, since a link may come before its
 * object. Problems go to a handler: its methods word the message, and its `Report` decides what
 * follows, an exception in one class and a log entry with a panic in another.
 */
#include <tavor/link.h>

#include <list>
#include <map>

#include <lumarin/exception.h>
#include <lumarin/format.h>
#include <lumarin/log.h>
#include <lumarin/panic.h>

#include <tavor/field.h>
#include <tavor/printValue.h>
#include <tavor/serialize.h>
#include "visitorBase.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/link";

typedef std::map<std::string, Lumarin::Ref<DataObject>> Linkables;  // by their keys, which clients choose

// A string link, and the field that holds it.
struct FoundLink {
   std::string key;
   DataField* field;
};

// The assertion concerns the type, not the data: a type whose objects are linkable must have a
// property called "key", even if an object leaves it unset.
DataProperty* GetKeyProperty(DataObject* object) {
   DataProperty* property = object->_GetDataType()->GetProperty("key");
   LUMARIN_ASSERT(property != nullptr, "property != __null", SOURCE);
   return property;
}

// The type of the objects that a field links to.
Type* GetLinkedType(DataField* field) {
   // For an array of links, the declared type is that of the array, but what a link leads to has
   // to match the type of its items.
   Type* type = field->GetStringLinkType();
   ArrayType* arrayType = dynamic_cast<ArrayType*>(type);
   return arrayType == nullptr ? type : arrayType->GetItemType();
}

// Gathers the linkable objects below a root, and the string links if somebody wants them.
class FindLinksAndLinkablesVisitor : public SerializationVisitorBase {
public:
   // `links` may be null. The handler, the map and the list belong to the caller and must outlive
   // the visitor.
   FindLinksAndLinkablesVisitor(DataObject* scope, const LinkErrorHandler& handler, Linkables& linkables,
                                std::list<FoundLink>* links)
      : _scope(scope), _handler(handler), _linkables(linkables), _links(links) {}

   // Registers an object if the field that holds it is linkable, and passes over one that comes
   // without a field. An object with an unset or empty key is reported and, should the handler
   // return, left out of the map while the walk goes on.
   void BeginDataObject(Field* field, Any* value) override {
      if (field == nullptr || field->_field == nullptr || !field->_field->IsLinkable())
         return;
      DataObject* object = Lumarin::NarrowToType<DataObject>(value);
      DataProperty* keyProperty = GetKeyProperty(object);
      if (!keyProperty->IsSet(object)) {
         _handler.UnsetKey(_scope, field->_field, object);
         return;
      }
      const std::string key = keyProperty->GetString(object);
      if (key.empty()) {
         _handler.EmptyKey(_scope, field->_field, object);
         return;
      }
      // `emplace` leaves an existing entry alone and returns it, so the first object with a key
      // keeps it. If two objects have the key "a", the second gets the first one back and is
      // reported; an object that is met twice gets itself back and isn't.
      DataObject* registered = _linkables.emplace(key, object).first->second;
      if (registered != object)
         _handler.DuplicateKey(_scope, key, field->_field, object, registered);
   }

   void StringValue(Field* field, const std::string& value) override {
      // Without a list nobody asks for links, so empty ones aren't reported either.
      if (_links == nullptr || field == nullptr || field->_field == nullptr || !field->_field->IsStringLink())
         return;
      if (value.empty())
         _handler.EmptyLink(_scope, field->_field, field->_arrayIndex);
      _links->push_back({value, field->_field});
   }

private:
   // Serves only as context for the handler.
   const Lumarin::Ref<DataObject> _scope;
   const LinkErrorHandler& _handler;
   Linkables& _linkables;
   std::list<FoundLink>* const _links;
};

// Answers lookups from a map that the constructor fills in one walk. It doesn't notice later
// changes to the tree: callers have to announce them with `AddLinkable` and `RemoveLinkable`. The
// handler is held by reference and must outlive the resolver.
class LinkResolverImpl : public virtual LinkResolver, public Lumarin::ObjectImpl {
public:
   LinkResolverImpl(DataObject* root, const LinkErrorHandler& handler) : _scope(root), _handler(handler) {
      // No list of links, as only the linkable objects matter here. If the handler throws during
      // this walk, no resolver comes into being.
      Lumarin::Ref<SerializationVisitor> visitor =
         new FindLinksAndLinkablesVisitor(root, handler, _linkables, nullptr);
      SerializeObj(root, visitor, 0);
   }

   // Adding the same object again has no effect. A different object with a registered key fails
   // the assertion instead of going to the handler.
   void AddLinkable(DataObject* linkable) override {
      DataObject* registered = _linkables.emplace(GetKey(linkable), linkable).first->second;
      LUMARIN_ASSERT(registered == linkable, "mapped == dobj", SOURCE);
   }

   // Looks the object up by the key it has now, so a key must not change while its object is
   // registered. The last assertion keeps an object from removing another that has the same key.
   void RemoveLinkable(DataObject* linkable) override {
      auto it = _linkables.find(GetKey(linkable));
      LUMARIN_ASSERT(it != _linkables.end(), "it != _linkables.end()", SOURCE);
      LUMARIN_ASSERT(it->second == linkable, "it->second == dobj", SOURCE);
      _linkables.erase(it);
   }

   // Returns null for an unknown key if the handler returns at all. The caller gets a plain
   // pointer and no share in the object. An index of -1 says that the link isn't known to be an
   // item of an array.
   DataObject* Resolve(const std::string& key) const override {
      if (key.empty())
         _handler.EmptyLink(_scope, nullptr, -1);
      auto found = _linkables.find(key);
      if (found != _linkables.end())
         return found->second;
      _handler.NotFound(_scope, key, -1);
      return nullptr;
   }

   // If the handler returns, `out` has one entry for each key, in the same order, with null for
   // those not found. What it held before is dropped.
   void Resolve(const Array<std::string>* keys, std::vector<DataObject*>& out) const override {
      LUMARIN_ASSERT(keys != nullptr, "__null != keys", SOURCE);
      out.clear();
      for (int i = 0; i < keys->GetLength(); i++) {
         out.push_back(Resolve(keys->GetAt(i)));
         if (out.back() == nullptr)
            _handler.NotFound(_scope, keys->GetAt(i), i);
      }
   }

   // For callers that know which type they need: neither `Resolve` checks it.
   void TypeMismatch(Type* expected, DataObject* found, int index) const override {
      _handler.TypeMismatch(_scope, expected, found, index);
   }

private:
   // Here an unset or empty key is the caller's mistake and fails an assertion, whereas the walk
   // in the constructor reports it to the handler.
   static std::string GetKey(DataObject* linkable) {
      DataProperty* property = GetKeyProperty(linkable);
      LUMARIN_ASSERT(property->IsSet(linkable), "property->IsSet(dobj)", SOURCE);
      const std::string key = property->GetString(linkable);
      LUMARIN_ASSERT(!key.empty(), "!key.empty()", SOURCE);
      return key;
   }

   const Lumarin::Ref<DataObject> _scope;
   const LinkErrorHandler& _handler;
   Linkables _linkables;
};

}  // namespace

void CreateLinkResolver(DataObject* root, const LinkErrorHandler& handler, Lumarin::Ref<LinkResolver>& out) {
   out = new LinkResolverImpl(root, handler);
}

void VerifyLinks(const DataObject* root, const LinkErrorHandler& handler) {
   // The walk wants a root that isn't const; the visitor used here only reads it.
   DataObject* scope = const_cast<DataObject*>(root);
   // The map and the list are declared before the visitor, which refers to both, so that they are
   // destroyed after it.
   Linkables linkables;
   std::list<FoundLink> links;
   Lumarin::Ref<SerializationVisitor> visitor =
      new FindLinksAndLinkablesVisitor(scope, handler, linkables, &links);
   SerializeObj(scope, visitor, 0);
   // Only after the walk are all the keys known, so no link can be judged earlier.
   for (const FoundLink& link : links) {
      auto found = linkables.find(link.key);
      if (found == linkables.end()) {
         handler.NotFound(scope, link.key, -1);
         continue;
      }
      // Finding the key isn't enough: the object must also be of the type that the field declares
      // for its links.
      Type* expected = GetLinkedType(link.field);
      if (!found->second->_GetDataType()->IsA(dynamic_cast<DataObjectType*>(expected)))
         handler.TypeMismatch(scope, expected, found->second, -1);
   }
}

// Like the methods below, this words the message and picks the kind of problem, and leaves the
// consequence to `Report`. If that returns, the caller goes on.
void ReportingLinkErrorHandler::UnsetKey(DataObject* scope, DataField* field, DataObject* linkable) const {
   Report(NOT_INITIALIZED,
          Lumarin::MessageFormatter::ASPrint("Unset key in linkable %1 referenced by field %2 (wsdl name %3)",
                                             linkable->_GetDataType()->GetName(), field->GetName(),
                                             field->GetWsdlName()),
          scope, nullptr);
}

void ReportingLinkErrorHandler::EmptyKey(DataObject* scope, DataField* field, DataObject* linkable) const {
   Report(NOT_INITIALIZED,
          Lumarin::MessageFormatter::ASPrint("Empty key in linkable %1 referenced by field %2 (wsdl name %3)",
                                             linkable->_GetDataType()->GetName(), field->GetName(),
                                             field->GetWsdlName()),
          scope, nullptr);
}

// The message describes the object that came second. The one that already has the key is ignored.
void ReportingLinkErrorHandler::DuplicateKey(DataObject* scope, const std::string& key, DataField* field,
                                             DataObject* linkable, DataObject*) const {
   Report(ALREADY_EXISTS,
          Lumarin::MessageFormatter::ASPrint(
             "Duplicate key '%1' in linkable %2 referenced by field %3 (wsdl name %4)", key,
             linkable->_GetDataType()->GetName(), field->GetName(), field->GetWsdlName()),
          scope, nullptr);
}

// Field and index may each be unknown, as null and -1, which makes four forms. Index 2 gives
// `Empty link at 2` without a field, and with a field called disk a text that starts with `Empty
// link in field disk[2]`.
void ReportingLinkErrorHandler::EmptyLink(DataObject* scope, DataField* field, int index) const {
   using Lumarin::MessageFormatter;
   std::string message;
   if (field == nullptr)
      message = index == -1 ? "Empty link" : MessageFormatter::ASPrint("Empty link at %1", index);
   else if (index == -1)
      message =
         MessageFormatter::ASPrint("Empty link in field %1 (wsdl name %2, data type %3)", field->GetName(),
                                   field->GetWsdlName(), field->GetStringLinkType()->GetName());
   else
      message = MessageFormatter::ASPrint("Empty link in field %1[%2] (wsdl name %3, data type %4)",
                                          field->GetName(), index, field->GetWsdlName(),
                                          field->GetStringLinkType()->GetName());
   Report(NOT_INITIALIZED, message, scope, nullptr);
}

void ReportingLinkErrorHandler::NotFound(DataObject* scope, const std::string& key, int index) const {
   using Lumarin::MessageFormatter;
   Report(NOT_FOUND,
          index == -1
             ? MessageFormatter::ASPrint("Unable to resolve link '%1'", key)
             : MessageFormatter::ASPrint("Unable to resolve link '%1' at array index %2", key, index),
          scope, nullptr);
}

// Alone among these methods, it hands the object found to `Report`, which lets the panicking
// handler log it. The index isn't used.
void ReportingLinkErrorHandler::TypeMismatch(DataObject* scope, Type* expected, DataObject* found,
                                             int) const {
   Report(TYPE_MISMATCH,
          Lumarin::MessageFormatter::ASPrint("Type mis-match when resolving link. Expected %1 found %2",
                                             expected->GetName(), found->_GetDataType()->GetName()),
          scope, found);
}

// Each kind of problem has its own exception. With this handler a walk or a check therefore ends
// at the first problem.
void ThrowLinkErrorHandler::Report(Problem problem, const std::string& message, DataObject*,
                                   DataObject*) const {
   switch (problem) {
      case NOT_INITIALIZED: throw Lumarin::NotInitializedException(message);
      case ALREADY_EXISTS: throw Lumarin::AlreadyExistsException(message);
      case NOT_FOUND: throw Lumarin::NotFoundException(message);
      case TYPE_MISMATCH: throw Lumarin::TypeMismatchException(message);
   }
}

// Logs everything before it panics, since nothing runs afterwards. `PrintValue` leaves secrets out
// of both dumps.
void PanicLinkErrorHandler::Report(Problem, const std::string& message, DataObject* scope,
                                   DataObject* found) const {
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   LUMARIN_LOG(logger, Lumarin::Service::Logger::Dump, "Link resolution scope:\n%1", PrintValue(scope));
   if (found != nullptr)
      LUMARIN_LOG(logger, Lumarin::Service::Logger::Dump, "Linkable:\n%1", PrintValue(found));
   LUMARIN_LOG(logger, Lumarin::Service::Logger::Dump, "%1", message);
   Lumarin::PanicNotReached(SOURCE, __LINE__);
}

}  // namespace Tavor
