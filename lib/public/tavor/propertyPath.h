#pragma once

// Paths into values: `a.b`, `a.list[3].name`, `a.list["key"]`.
//
// Identifiers are joined by "."; an item of an array is named by its key, a number or a quoted text in which
// a backslash makes the next character part of the key. Text that breaks this raises the InvalidProperty
// fault.
//
// Paths have an order of their own, in which a path comes before everything below it. Only names that go on
// with a digit stand between: `a`, `a.b`, `a2`, `a[1]`, `ab`.

#include <string>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

class MoRef;
class Type;

class PropertyPath : public std::string {
public:
   PropertyPath() = default;
   PropertyPath(const std::string& text) : std::string(text) {}
   PropertyPath(const char* text) : std::string(text) {}

   // Negative, 0 or positive as this path sorts before, equal to or after `other`.
   int Compare(const PropertyPath& other) const;
   int Compare(const char* other) const;
   int Compare(const std::string& other) const;

   // Whether `prefix` is this path or stands above it.
   bool IsPrefix(const PropertyPath& prefix) const;

   // Components go by the position of their first character; `NO_POS` is "none".
   static constexpr unsigned NO_POS = ~0u;
   unsigned NextPos(unsigned pos) const;
   unsigned LastPos() const;
   std::string GetIdentifier(unsigned pos) const;
   int GetIntKey(unsigned pos) const;
   std::string GetStringKey(unsigned pos) const;

   // The path without its last component. A path of one component has none: InvalidProperty.
   PropertyPath Parent() const;
   // The path up to the component at `pos`, that one included.
   PropertyPath PrefixPath(unsigned pos) const;
   // An upper bound of this path and all that stands below it.
   PropertyPath NextSibling() const;
};

inline bool operator<(const PropertyPath& a, const PropertyPath& b) {
   return a.Compare(b) < 0;
}

class PropertyPathVisitor {
public:
   virtual void PropName(const std::string& name) = 0;
   virtual void StringKey(const std::string& key) = 0;
   virtual void IntKey(int key) = 0;

protected:
   ~PropertyPathVisitor() {}
};

// Calls the visitor for each component in turn. The visitor sees all that stands before the first malformed
// part.
void WalkPropertyPath(const PropertyPath& path, PropertyPathVisitor* visitor);

// Returns when `path` fits `type`; else throws the InvalidProperty fault with a message that says why. With
// `allowLength`, "length" may follow an array.
void CheckPropertyPath(Type* type, const PropertyPath& path, bool allowLength = false);

// Builds a path from a schema such as "a.b[].c" by filling in the keys from left to right.
//
//    PropertyPath path = CheckedPropertyPath("a.b[].c")[3];   // a.b[3].c
class CheckedPropertyPath {
public:
   explicit CheckedPropertyPath(const std::string& schema);

   // Stops the process when the schema does not fit the type.
   static void Validate(Type* type, const std::string& schema);

   // Each throws `InvalidArgumentException` when every key is filled in.
   CheckedPropertyPath& operator[](int key);
   CheckedPropertyPath& operator[](const std::string& key);
   CheckedPropertyPath& operator[](MoRef* reference);

   // Stops the process when a key is missing.
   operator PropertyPath() const;

private:
   CheckedPropertyPath& Fill(const std::string& key);

   std::string _schema;
   unsigned _pos;  // of the next "[]" to fill in
   std::string _path;
};

}  // namespace Tavor
