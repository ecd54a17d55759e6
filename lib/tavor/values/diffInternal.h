#pragma once

// What the parts of the difference component share.

#include <string>

#include <tavor/diff.h>
#include <tavor/field.h>

namespace Tavor {

// How the values of a field are compared.
inline unsigned GetFieldFlags(DataField* field) {
   return (field->IsArray() ? F_ARRAY : 0) | (field->IsOptional() ? F_OPTIONAL : 0) |
          (field->IsLink() ? F_LINK : 0) | (field->IsStringLink() ? F_STRING_LINK : 0);
}

// Which of the two algorithms answers, for the whole process. Each comparison asks once.
struct DiffSwitches {
   bool walksTypes;        // else the values answer field by field
   bool validatesResults;  // when the values answer, the walk runs too and must agree
};
DiffSwitches GetDiffSwitches();

// Each path repeats the keys above it, so a long key over many items could make more text than any value has.
// A difference whose paths are longer together is one change of the whole.
const std::size_t MOST_PATH_TEXT = 20000000;

// Each appends the difference of two values: as a walk over their types finds it, or as the values answer.
// `flags` are those of the field.
//
// With `wantsUsableKeys`, somebody will look for the items by their paths. An array is one value then if a
// key would not read back, since keys go into paths unescaped, or if two items have the same.
void DiffByWalk(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags, bool wantsUsableKeys,
                PropertyDiffSet& diffSet);
void DiffByFields(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags,
                  bool wantsUsableKeys, PropertyDiffSet& diffSet);

// Whether two lists hold the same paths, in any order. Logs each path that only one of them has.
bool ValidateDiffResults(const std::deque<PropertyPath>& reference, const std::deque<PropertyPath>& candidate,
                         const std::string& label);

}  // namespace Tavor
