#pragma once

// The root of all values, and of structured ones.
//
// A value is whatever the library stores, sends or compares: data objects, faults, references to managed
// objects, boxed primitives, arrays. Values take no locks: readers may share one while nobody changes it.

#include <string>

#include <lumarin/object.h>

#include <tavor/visibility.h>

namespace TAVOR_PUBLIC Tavor {

class DataObjectType;
class Type;
struct PropertyDiffSet;

// The memory that an allocation of `size` bytes takes.
typedef unsigned (*SizeFn)(unsigned size);

class Any : public Lumarin::ObjectImpl {
public:
   // Values come in great numbers, so their references are counted the cheap way. Releasing one takes little
   // stack, however long the chains of values in it are.
   void IncRef() const final {
      if (CountUp())
         FirstIncRef();
   }
   void DecRef() const final {
      if (CountDown())
         FinalDecRef();
   }
   void FinalDecRef() const final;

   virtual Type* _GetType() const = 0;
   // The memory that the value takes, by estimate.
   virtual unsigned _GetSize(SizeFn sizeFn) const = 0;
   // A deep copy that nobody holds yet: put it into a `Lumarin::Ref` at once. Values that never change (boxed
   // primitives, references to managed objects) give themselves.
   virtual Any* _Clone() const = 0;
   // With `partial`, an optional field that `other` leaves unset counts as equal; an empty array is unset.
   virtual bool _IsEqual(Any* other, bool partial) const = 0;
   // Appends the paths at and below `prefix` at which `other` differs.
   virtual void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const = 0;
};

class DataObject : public Any {
public:
   unsigned _GetSize(SizeFn sizeFn) const override;
   bool _IsEqual(Any* other, bool partial) const override;
   void _DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const override;
   virtual DataObjectType* _GetDataType() const = 0;
};

}  // namespace Tavor
