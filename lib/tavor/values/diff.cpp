// Where differences are asked for: any two values, and the values of a managed property.

#include <tavor/diff.h>

#include <map>

#include <lumarin/exception.h>
#include <lumarin/log.h>

#include <qadel/core/faults.h>
#include <tavor/managedType.h>
#include <tavor/printValue.h>
#include "diffInternal.h"
#include "tavor/types/fitsType.h"

namespace Tavor {
namespace {

void SummarizeIfHuge(const std::string& prefix, PropertyDiffSet& diffSet) {
   std::size_t text = 0;
   for (const auto* paths : {&diffSet.added, &diffSet.deleted, &diffSet.modified})
      for (const PropertyPath& path : *paths)
         text += path.size();
   if (text > MOST_PATH_TEXT)
      diffSet = {{}, {}, {prefix}};
}

// Runs the algorithms that the switches ask for. The answer replaces `diffSet`.
void DiffValues(Any* oldValue, Any* newValue, const std::string& prefix, unsigned flags, bool wantsUsableKeys,
                const char* mismatchMessage, PropertyDiffSet& diffSet) {
   const DiffSwitches switches = GetDiffSwitches();
   PropertyDiffSet byWalk, byFields;
   if (switches.walksTypes || switches.validatesResults)
      DiffByWalk(oldValue, newValue, prefix, flags, wantsUsableKeys, byWalk);
   if (!switches.walksTypes)
      DiffByFields(oldValue, newValue, prefix, flags, wantsUsableKeys, byFields);
   SummarizeIfHuge(prefix, byWalk);
   SummarizeIfHuge(prefix, byFields);
   if (!switches.walksTypes && switches.validatesResults) {
      bool agrees = ValidateDiffResults(byWalk.added, byFields.added, "added");
      agrees = ValidateDiffResults(byWalk.deleted, byFields.deleted, "deleted") && agrees;
      agrees = ValidateDiffResults(byWalk.modified, byFields.modified, "modified") && agrees;
      if (!agrees)
         LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Lumarin::Service::Logger::Error, mismatchMessage,
                     PrintValue(oldValue), PrintValue(newValue));
   }
   std::swap(diffSet, switches.walksTypes ? byWalk : byFields);
}

// The flags for a value that is no field's own.
unsigned GetValueFlags(const Any* value) {
   return value->_GetType()->GetKind() == Type::KIND_ARRAY ? F_ARRAY : 0;
}

[[noreturn]] void RefuseBasePath(const PropertyPath& path) {
   Lumarin::Ref<Fault::InvalidArgument> fault =
      new Fault::InvalidArgument(Lumarin::Optional<PropertyPath>(path));
   throw Fault::InvalidArgument::Exception(fault);
}

// The type of the part of a property that `path` names.
Type* GetTypeAtPath(ManagedProperty* property, const PropertyPath& path) {
   if (path.empty() || path.GetIdentifier(0) != property->GetName())
      RefuseBasePath(path);
   Type* type = property->GetType();
   for (unsigned pos = path.NextPos(0); pos != PropertyPath::NO_POS; pos = path.NextPos(pos)) {
      if (path[pos - 1] == '.') {
         DataProperty* part =
            Lumarin::NarrowToType<DataObjectType>(type)->GetProperty(path.GetIdentifier(pos));
         if (part == nullptr)
            RefuseBasePath(path.PrefixPath(pos));
         type = part->GetType();
         continue;
      }
      if (type->GetKind() != Type::KIND_ARRAY)
         RefuseBasePath(path.PrefixPath(pos));
      type = Lumarin::NarrowToType<ArrayType>(type)->GetItemType();
      DataObjectType* itemType = dynamic_cast<DataObjectType*>(type);
      if (itemType != nullptr && itemType->GetProperty("key") == nullptr)
         RefuseBasePath(path.PrefixPath(pos));
   }
   return type;
}

}  // namespace

bool ValidateDiffResults(const std::deque<PropertyPath>& reference, const std::deque<PropertyPath>& candidate,
                         const std::string& label) {
   Lumarin::Service::Logger* logger = Lumarin::Service::GetDefaultLogger();
   std::map<std::string, int> counts;
   for (const PropertyPath& path : reference)
      counts[path]++;
   bool isSame = true;
   for (const PropertyPath& path : candidate) {
      auto found = counts.find(path);
      if (found == counts.end()) {
         isSame = false;
         LUMARIN_LOG(logger, Lumarin::Service::Logger::Error, "> (%1) %2", label, path);
      } else if (--found->second == 0) {
         counts.erase(found);
      }
   }
   for (const auto& [path, count] : counts) {
      isSame = false;
      for (int i = 0; i < count; i++)
         LUMARIN_LOG(logger, Lumarin::Service::Logger::Error, "< (%1) %2", label, path);
   }
   return isSame;
}

void DiffAnys(const std::string& prefix, const Any* oldValue, const Any* newValue, PropertyDiffSet& diffSet) {
   PropertyDiffSet result;
   if (oldValue != newValue) {
      if (oldValue == nullptr || newValue == nullptr || oldValue->_GetType() != newValue->_GetType())
         result.modified.push_back(prefix);
      else
         DiffValues(const_cast<Any*>(oldValue), const_cast<Any*>(newValue), prefix, GetValueFlags(oldValue),
                    false, "DiffAnys returns different results:\noldObj: \n%1\nnewObj: \n%2", result);
   }
   std::swap(diffSet, result);
}

void DiffManagedProperty(ManagedProperty* property, Any* oldValue, Any* newValue,
                         std::deque<PropertyPath>& added, std::deque<PropertyPath>& deleted,
                         std::deque<PropertyPath>& modified, const PropertyPath* basePath) {
   added.clear();
   deleted.clear();
   modified.clear();
   if (oldValue == nullptr && newValue == nullptr)
      return;
   if (oldValue == nullptr || newValue == nullptr) {
      modified.push_back(property->GetName());
      return;
   }

   Type* type = basePath == nullptr ? property->GetType() : GetTypeAtPath(property, *basePath);
   for (Any* value : {oldValue, newValue})
      if (!FitsType(value->_GetType(), type))
         throw Lumarin::TypeMismatchException(value->_GetType()->GetName());
   if (oldValue->_GetType() != newValue->_GetType()) {
      modified.push_back(property->GetName());
      return;
   }

   const PropertyPath path = basePath == nullptr ? PropertyPath(property->GetName()) : *basePath;
   const bool isWholeProperty = path.NextPos(0) == PropertyPath::NO_POS;
   PropertyDiffSet diffSet;
   DiffValues(oldValue, newValue, path, isWholeProperty ? GetFieldFlags(property) : GetValueFlags(oldValue),
              true, "DiffManagedProperty returns different results:\noldProperty: \n%1\nnewProperty: \n%2",
              diffSet);
   added.swap(diffSet.added);
   deleted.swap(diffSet.deleted);
   modified.swap(diffSet.modified);
}

}  // namespace Tavor
