#pragma once

// Filter specs, compiled for one API version, so that a graph can follow them without looking at the specs
// again: which objects are the roots, what is reported of each type, and which ways lead on from it.
//
// Rules take no lock, and they grow while a graph runs: one thread and one graph use them at a time.

#include <lumarin/object.h>

#include <qadel/core/propertyCollector.h>
#include <tavor/array.h>
#include <tavor/version.h>

// Exported for tests and benchmarks; no host sees this header.
namespace TAVOR_PUBLIC Tavor {
namespace PropertyProviderGraph {

class Rules : public Lumarin::ObjectImpl {
public:
   typedef Core::PropertyCollector::FilterSpec FilterSpec;

   // A null version sees everything. With `ignoreSkip`, nothing counts as skipped.
   //
   // Specs that make no sense throw the fault `InvalidArgument` (names of traversals), `InvalidType` (no type
   // of managed objects) or `InvalidProperty` (paths); an unknown type throws `TypeMismatchException`.
   Rules(Version* version, DataArray<FilterSpec>* specs, bool ignoreSkip);
   ~Rules() override;

   Version* GetVersion() const;
   // Whether every root and every traversal is skipped, so that nothing is ever reported.
   bool IsAllSkipped() const;
};

}  // namespace PropertyProviderGraph
}  // namespace Tavor
