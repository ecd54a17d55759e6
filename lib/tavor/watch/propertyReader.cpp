#include "propertyReader.h"

#include <lumarin/panic.h>
#include <lumarin/stats.h>
#include <lumarin/stopwatch.h>
#include <lumarin/thread.h>

#include <qadel/core/faults.h>
#include "pathsBelow.h"
#include "tavor/server/installedServer.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;
using Lumarin::System::Stopwatch;

const char* const SOURCE = "lib/tavor/propertyProvider";

// Where the milliseconds that a property's reads take are added up.
Ref<Lumarin::PerfCounter::PublishedAccumulator> GetTotalTime(ManagedProperty* property) {
   const std::string name = property->GetMoType()->GetName() + "." + property->GetName();
   Ref<Lumarin::PerfCounter::PublishedAccumulator> total;
   Lumarin::PerfCounter::GetPublishedAccumulatorMap()->Add("/PropertyStats/Prop='" + name + "'/TotalTime",
                                                           total);
   return total;
}

// Takes the fault with which a validator refuses a read.
class FetchResponder : public virtual ActivationResponse, public Lumarin::ObjectImpl {
public:
   void SetDone(Any*) override { Lumarin::PanicNotReached(SOURCE, __LINE__); }
   void SetError(MethodFault* fault) override { _fault = fault; }
   Ref<MethodFault> TakeFault() { return std::move(_fault); }

private:
   Ref<MethodFault> _fault;
};

Activation* DemandActivation() {
   Activation* outer = GetCurrentActivation();
   LUMARIN_ASSERT(outer != nullptr, "outerActv != __null", SOURCE);
   return outer;
}

// Shows reads to the server's validators and filters as calls of getters, in the name of the current caller.
// Without a server nobody can say what the caller may see.
class NestedCall {
public:
   explicit NestedCall(MoRef* object) {
      Activation* outer = DemandActivation();
      _activation = new Activation(object, nullptr, {}, outer->_session, outer->_requestContext, _responder,
                                   outer->_version);
   }

   // The fault of a refusal, or null with `value` as the filters want it.
   Ref<MethodFault> Pass(ManagedProperty* property, Ref<Any>& value) {
      if (!_server)
         return new Fault::SystemError("No adapter server is installed");
      _activation->_method = property->GetAccessor();
      if (!_server->ValidateActivation(_activation)) {
         Ref<MethodFault> fault = _responder->TakeFault();
         LUMARIN_ASSERT(fault != nullptr, "it->_fault != __null", SOURCE);
         return fault;
      }
      const Ref<Any> unfiltered = std::move(value);
      _server->FilterResponse(_activation, unfiltered, value);
      return nullptr;
   }

private:
   const Ref<AdapterServer> _server = HoldAdapterServer();
   const Ref<FetchResponder> _responder = new FetchResponder();
   Ref<Activation> _activation;
};

}  // namespace

thread_local FilteredProperties* FilteredProperties::_current = nullptr;

MethodFault* GetKeptFault(const PropValue& kept) {
   MethodFault* fault = dynamic_cast<MethodFault*>(kept.value.Get());
   LUMARIN_ASSERT(fault != nullptr, "f != __null", SOURCE);
   return fault;
}

std::string DescribeCurrentException(const char* unknown) {
   try {
      throw;
   } catch (const std::exception& e) {
      return e.what();
   } catch (...) {
      return unknown;
   }
}

Ref<MethodFault> ReportReadFailure(ManagedProperty* property) {
   const char* format = "Unexpected exception reading property: %1, %2: %3";
   try {
      throw;
   } catch (const Fault::SecurityError::Exception& e) {
      return e.GetFault();
   } catch (const MethodFault::Exception&) {
      format = "Unexpected fault reading property: %1, %2: %3";
   } catch (...) {
   }
   LUMARIN_LOG(GetPropProviderLogger(), Logger::Error, format, property->GetMoType()->GetName(),
               property->GetAccessor()->GetName(), DescribeCurrentException());
   return new Fault::SystemError("unexpected error reading property");
}

void PropertyReader::Lock(const char* operation) {
   Stopwatch wait(_setting.lockWaitWarningThreshold);
   _lock.emplace(_object);
   if (wait.Stop())
      LUMARIN_LOG(GetPropProviderLogger(), Logger::Warning, "%1 took %2 microseconds to lock %3", operation,
                  wait.GetElapsed(), _reference);
}

void PropertyReader::CallGetter(ManagedProperty* property, Ref<Any>& out) {
   Ref<Lumarin::PerfCounter::PublishedAccumulator> total;
   std::optional<Lumarin::PerfCounter::ScopedTime> time;
   if (_setting.extendedPropStats) {
      total = GetTotalTime(property);
      time.emplace(total, 1000);
   }
   const Lumarin::System::ThreadState state([this, property] {
      return "getting property " + property->GetName() + " for " + _reference->ToString();
   });
   Stopwatch duration(_setting.propFetchWarningThreshold);
   Lumarin::RefVector<Any> noArguments;
   property->GetAccessor()->Invoke(_object, noArguments, out);
   if (duration.Stop())
      LUMARIN_LOG(GetPropProviderLogger(), Logger::Warning,
                  "It took %1 microseconds to get property %2 for %3", duration.GetElapsed(),
                  property->GetName(), _reference);
}

bool PropertyReader::Add(const PropertyPath& path, const PropValueSet& kept) {
   const std::string_view top = GetTopLevelName(path);
   const std::string part(top.size() < path.size() ? top : "");
   const std::string& name = top.size() < path.size() ? part : path;
   PropInfo& record = _records.emplace_back();
   record.property = _reference->GetMoType()->GetProperty(name);
   if (!record.property)
      record.fault = new Core::InvalidProperty(path);
   else if (const auto found = kept.empty() ? kept.end() : kept.find(name); found == kept.end())
      return false;
   else if (found->second.isFault)
      record.fault = GetKeptFault(found->second);
   else
      record.value = found->second.value;
   record.isFetched = true;
   return true;
}

void PropertyReader::FetchPropertyValues(PropValueSet* read) {
   for (auto record = _records.begin(); record != _records.end(); ++record) {
      if (record->isFetched)
         continue;
      Fetch(*record);
      if (read && !record->fault)
         (*read)[record->property->GetName()].value = record->value;
      for (auto later = record + 1; later != _records.end(); ++later)
         if (later->property == record->property) {
            later->value = record->value;
            later->fault = record->fault;
            later->isFetched = true;
         }
   }
}

void PropertyReader::Fetch(PropInfo& record) {
   LUMARIN_ASSERT(IsLocked(), "it->_fetched || doFetch", SOURCE);
   LUMARIN_LOG(GetPropProviderLogger(), Logger::Trace, "FetchPropertyValues: %1, %2", _reference,
               record.property->GetAccessor()->GetName());
   record.isFetched = true;
   try {
      CallGetter(record.property, record.value);
   } catch (...) {
      record.value = nullptr;
      record.fault = ReportReadFailure(record.property);
   }
}

void PropertyReader::ValidateAndFilterProperties() {
   DemandActivation();
   if (IsAdapterServerOpen())
      return;
   NestedCall call(_reference);
   for (auto record = _records.begin(); record != _records.end(); ++record) {
      if (!record->property || record->isValidated)
         continue;
      const Ref<Any> own = record->value;
      try {
         if (Ref<MethodFault> refusal = call.Pass(record->property, record->value))
            record->fault = refusal;
         record->isFiltered = record->value != own;
         if (record->isFiltered)
            FilteredProperties::Note(record->property);
      } catch (...) {
         LUMARIN_LOG(GetPropProviderLogger(), Logger::Error,
                     "Unexpected fault validating or filtering property: %1::%2: %3",
                     record->property->GetMoType()->GetName(), record->property->GetName(),
                     DescribeCurrentException());
         record->fault = new Fault::SystemError("unexpected error validating or filtering property");
      }
      for (auto later = record + 1; later != _records.end(); ++later)
         if (later->property == record->property) {
            later->value = record->value;
            later->fault = record->fault;
            later->isFiltered = record->isFiltered;
            later->isValidated = true;
         }
   }
}

void PropertyReader::ValidateAndFilter(ManagedProperty* property, Ref<Any>& value) {
   if (const Ref<MethodFault> refusal = NestedCall(_reference).Pass(property, value))
      refusal->Throw();
}

}  // namespace Tavor
