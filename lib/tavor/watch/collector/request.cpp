#include "request.h"

#include <lumarin/string_util.h>
#include "tavor/server/operationId.h"

namespace Tavor {
namespace PropertyCollectorInt {
namespace {

long long ParsePositive(const std::string& text) {
   try {
      if (const long long number = Lumarin::StringUtil::ParseLong(text); number >= 1)
         return number;
   } catch (const Lumarin::NumberFormatException&) {
   }
   ThrowInvalidCollectorVersion();
}

}  // namespace

UpdateVersion UpdateVersion::Parse(const Lumarin::Optional<std::string>& text) {
   if (!text.IsSet() || text.Get().empty())
      return {};
   const std::size_t bar = text.Get().find('_');
   if (bar == std::string::npos)
      return {ParsePositive(text.Get())};
   const std::string base = text.Get().substr(0, bar);
   return {base == "0" ? 0 : ParsePositive(base), ParsePositive(text.Get().substr(bar + 1))};
}

std::string UpdateVersion::ToString() const {
   if (IsTruncated())
      return std::to_string(base) + "_" + std::to_string(truncated);
   return base > 0 ? std::to_string(base) : "";
}

void ThrowInvalidCollectorVersion() {
   throw Core::InvalidCollectorVersion::Exception(new Core::InvalidCollectorVersion());
}

GUReq::GUReq(Activation* activation, const UpdateVersion& from, bool wait, int maxUpdates)
   : _activation(activation),
     _rootForced(activation->_rootForced),
     _opId(Lumarin::Service::GetLogContext(Activation::OP_ID)),
     _from(from),
     _maxUpdates(maxUpdates),
     _wait(wait) {}

void GUReq::Fail(MethodFault* fault) {
   _fault = fault;
   _result = nullptr;
   _done = true;
}

void GUReq::Drop() {
   _done = true;
   _result = nullptr;
   _activation = nullptr;
}

int GUReq::Answer(PublishedAccumulator* setDoneMeter) {
   const Lumarin::Ref<Activation> activation = std::move(_activation);
   const Lumarin::Ref<MethodFault> fault = std::move(_fault);
   const Lumarin::Ref<UpdateSet> result = std::move(_result);
   const int filterCount = result == nullptr ? 0 : result->GetFilterSet()->GetLength();
   if (const Lumarin::Ref<Lumarin::System::ScheduledItem> timer = std::move(_timer))
      timer->Cancel();
   if (activation == nullptr)
      return 0;
   const OperationIdScope operation(_opId);
   try {
      if (fault != nullptr) {
         activation->_response->SetError(fault);
         return 0;
      }
      const ScopedTimerLogger timer(setDoneMeter, "SetDone");
      activation->_response->SetDone(result);
      return filterCount;
   } catch (...) {
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Warning,
                  "PropertyCollectorImpl::ProcessGUReqs: Unhandled exception delivering updates: %1",
                  GetExceptionText());
      return 0;
   }
}

std::string GUReq::ToString() const {
   return Lumarin::MessageFormatter::ASPrint(
      "_done = %1, _baseVersion = %2, _truncatedVersion = %3, _wait = %4, _maxUpdates = %5, _firstTime = %6, "
      "_result.version = %7, len(_result.filterSet) = %8",
      _done, _from.base, _from.truncated, _wait, _maxUpdates, _firstTime,
      _result == nullptr ? "unset" : _result->GetVersion(),
      _result == nullptr ? -1 : _result->GetFilterSet()->GetLength());
}

}  // namespace PropertyCollectorInt
}  // namespace Tavor
