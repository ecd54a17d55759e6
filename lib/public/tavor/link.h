#pragma once

// String links: data objects of one tree that refer to others by key.
//
// A linkable object stands in a field marked linkable and has a text property "key". A string link is a text,
// in a field marked so, that names such a key. The tree in which both stand is the scope.
//
// A field marked `link` is another thing: it holds the object that it leads to. So a copy's links still lead
// into the original tree, and a tree with links that lead back up (a child's `parent`) is never freed,
// whether a host made it or a server sent it. Unset such links before you let go of the tree, or make them
// string links, which hold nothing.

#include <string>
#include <vector>

#include <lumarin/object.h>

#include <tavor/array.h>

namespace TAVOR_PUBLIC Tavor {

class DataField;

// Hears of everything that is wrong with the links of a scope. It may throw; when it returns, work goes on
// without the faulty link. An index of -1 is none.
class LinkErrorHandler {
public:
   virtual void UnsetKey(DataObject* scope, DataField* field, DataObject* linkable) const = 0;
   virtual void EmptyKey(DataObject* scope, DataField* field, DataObject* linkable) const = 0;
   virtual void DuplicateKey(DataObject* scope, const std::string& key, DataField* field,
                             DataObject* linkable, DataObject* registered) const = 0;
   virtual void EmptyLink(DataObject* scope, DataField* field, int index) const = 0;
   virtual void NotFound(DataObject* scope, const std::string& key, int index) const = 0;
   virtual void TypeMismatch(DataObject* scope, Type* expected, DataObject* found, int index) const = 0;

protected:
   ~LinkErrorHandler() {}
};

// Turns each problem into one message. What becomes of it is the derived class's.
class ReportingLinkErrorHandler : public LinkErrorHandler {
public:
   void UnsetKey(DataObject* scope, DataField* field, DataObject* linkable) const override;
   void EmptyKey(DataObject* scope, DataField* field, DataObject* linkable) const override;
   void DuplicateKey(DataObject* scope, const std::string& key, DataField* field, DataObject* linkable,
                     DataObject* registered) const override;
   void EmptyLink(DataObject* scope, DataField* field, int index) const override;
   void NotFound(DataObject* scope, const std::string& key, int index) const override;
   void TypeMismatch(DataObject* scope, Type* expected, DataObject* found, int index) const override;

protected:
   enum Problem { NOT_INITIALIZED, ALREADY_EXISTS, NOT_FOUND, TYPE_MISMATCH };
   ~ReportingLinkErrorHandler() {}

   // `found` is null but for a type mismatch.
   virtual void Report(Problem problem, const std::string& message, DataObject* scope,
                       DataObject* found) const = 0;
};

// Throws `NotInitializedException`, `AlreadyExistsException`, `NotFoundException` or `TypeMismatchException`.
class ThrowLinkErrorHandler : public ReportingLinkErrorHandler {
protected:
   void Report(Problem problem, const std::string& message, DataObject* scope,
               DataObject* found) const override;
};

// Logs the scope and the problem, and stops the process: for data of our own, never for a peer's.
class PanicLinkErrorHandler : public ReportingLinkErrorHandler {
protected:
   void Report(Problem problem, const std::string& message, DataObject* scope,
               DataObject* found) const override;
};

// Finds the linkable objects of a scope by their keys. Look-ups may run side by side while nobody adds or
// removes.
class LinkResolver : public virtual Lumarin::Object {
public:
   // The object must have a key, and no other may have the same. One object may stand in several places.
   virtual void AddLinkable(DataObject* linkable) = 0;
   virtual void RemoveLinkable(DataObject* linkable) = 0;
   // Null, if the handler returns, when no object has the key.
   virtual DataObject* Resolve(const std::string& key) const = 0;
   virtual void Resolve(const Array<std::string>* keys, std::vector<DataObject*>& out) const = 0;
   // For callers that found an object of the wrong type.
   virtual void TypeMismatch(Type* expected, DataObject* found, int index) const = 0;
};

// The handler is kept by reference and must outlive the resolver: not a temporary.
void CreateLinkResolver(DataObject* root, const LinkErrorHandler& handler, Lumarin::Ref<LinkResolver>& out);

// Checks every string link of a tree.
void VerifyLinks(const DataObject* root, const LinkErrorHandler& handler);

}  // namespace Tavor
