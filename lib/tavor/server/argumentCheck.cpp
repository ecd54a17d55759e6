/*
 * Checks a call's arguments, with all that they hold, before the method gets them. Each parameter
 * has its own ArgumentCheck: Run works off a list of pending values, and Take judges each part and
 * queues it if it is new. Dynamic properties met on the way are gathered, and LeadIntoCircle
 * searches them at the end.
 */
#include "argumentCheck.h"

#include <vector>

#include <boost/unordered/unordered_flat_map.hpp>
#include <boost/unordered/unordered_flat_set.hpp>

#include <qadel/core/faults.h>
#include "tavor/values/parts.h"

namespace Tavor {
namespace {

// Whether what the values hold or link to leads round in a circle.
bool LeadIntoCircle(const std::vector<Any*>& values) {
   struct Step {
      Any* value;
      bool isLast;  // all that the value leads to has been seen
   };
   std::vector<Step> steps;
   for (Any* value : values)
      steps.push_back({value, false});
   // A value that is absent is unseen, true is on the path being followed, and false is finished.
   // With A to B to A, A is met again while true: a circle. With A to B and C, and B to C, C is
   // false when met again, so sharing alone is no circle.
   boost::unordered_flat_map<Any*, bool> isOpen;  // from the first step of a value to its last
   while (!steps.empty()) {
      const auto [value, isLast] = steps.back();
      steps.pop_back();
      const auto [entry, isNew] = isOpen.emplace(value, true);
      if (isLast) {
         entry->second = false;
      } else if (isNew) {
         // Goes onto the stack beneath its parts, so it comes up again only when all of them are
         // finished.
         steps.push_back({value, true});
         ForEachPart(value, [&](DataField*, Any* part) {
            if (part != nullptr)
               steps.push_back({part, false});
         });
      } else if (entry->second) {
         return true;
      }
   }
   return false;
}

// Links may lead as far as they like: each value is looked at once, and takes no call frame.
class ArgumentCheck {
public:
   ArgumentCheck(DataField* parameter, Version* version) : _parameter(parameter), _version(version) {}

   void Run(Any* argument) {
      Take(_parameter, argument);
      std::vector<Any*> dynamicProperties;
      while (!_pending.empty()) {
         Any* const value = _pending.back();
         _pending.pop_back();
         if (KnownCast<DynamicProperty>(value) != nullptr)
            dynamicProperties.push_back(value);
         ForEachPart(value, [this](DataField* field, Any* part) { Take(field, part); });
      }
      if (LeadIntoCircle(dynamicProperties))
         Refuse("links lead round in a circle through a dynamicProperty");
   }

private:
   void Take(DataField* field, Any* value) {
      // A null field stands for an array's item. Refusing null items here also means that the last
      // branch below has a field to ask.
      if (field == nullptr && value == nullptr)
         Refuse("an item of an array has no value");
      const auto* array = field != nullptr && field->IsArray() ? KnownCast<Collection>(value) : nullptr;
      if (value != nullptr && (array == nullptr || !array->IsEmpty())) {
         // Primitive values are not followed and don't get into _seen. The others are queued once,
         // which is what ends the walk when links form a circle.
         if (!IsPrimitiveKind(value->_GetType()->GetKind()) && _seen.insert(value).second)
            _pending.push_back(value);
      } else if (!field->IsOptional() && (_version == nullptr || field->IsVisible(_version))) {
         Refuse(field->GetName() + " is required and has no value");
      }
   }

   [[noreturn]] void Refuse(const std::string& reason) const {
      const Lumarin::Ref<Fault::InvalidArgument> fault(
         new Fault::InvalidArgument(PropertyPath(_parameter->GetName())));
      fault->SetMsg("Invalid argument " + _parameter->GetName() + ": " + reason);
      throw Fault::InvalidArgument::Exception(fault);
   }

   DataField* const _parameter;
   Version* const _version;
   std::vector<Any*> _pending;
   boost::unordered_flat_set<Any*> _seen;
};

}  // namespace

void CheckArguments(ManagedMethod* method, const Lumarin::RefVector<Any>& arguments, Version* version) {
   Lumarin::RefVector<DataField> parameters;
   method->GetParameters(parameters);
   // A fresh check for each parameter forgets what was seen, so a value shared by two arguments is
   // walked twice. The first parameter that fails ends it all.
   for (std::size_t i = 0; i < parameters.size(); i++)
      ArgumentCheck(parameters[i], version).Run(arguments[i]);
}

}  // namespace Tavor
