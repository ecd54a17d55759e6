#include <lumarin/stats.h>

#include <lumarin/exception.h>
#include <lumarin/lasting.h>

namespace Lumarin {
namespace PerfCounter {

PublishedAccumulator::PublishedAccumulator(const std::string& path) : _path(path) {}

const std::string& PublishedAccumulator::GetPath() const {
   return _path;
}

bool PublishedAccumulator::IsPublished() const {
   return _isPublished;
}

void PublishedAccumulator::Record(long long value) {
   _count.fetch_add(1, std::memory_order_relaxed);
   _total.fetch_add(value, std::memory_order_relaxed);
}

long long PublishedAccumulator::GetCount() const {
   return _count.load(std::memory_order_relaxed);
}

long long PublishedAccumulator::GetTotal() const {
   return _total.load(std::memory_order_relaxed);
}

void AccumulatorMap::Add(const std::string& path, Ref<PublishedAccumulator>& out) {
   Ref<PublishedAccumulator> found;
   Find(path, found);
   out = found ? found : Publish(new PublishedAccumulator(path));
}

void AccumulatorMap::Remove(const std::string& path) {
   Unpublish(path, nullptr);
}

void AccumulatorMap::Find(const std::string& path, Ref<PublishedAccumulator>& out) {
   Ref<PublishedAccumulator> found;
   {
      const std::lock_guard<std::mutex> lock(_lock);
      const auto place = _accumulators.find(path);
      if (place != _accumulators.end())
         found = place->second;
   }
   out = found;
}

// Returns what the map now has under that path: the added one, or another that was there before.
Ref<PublishedAccumulator> AccumulatorMap::Publish(PublishedAccumulator* added) {
   const Ref<PublishedAccumulator> held(added);
   const std::lock_guard<std::mutex> lock(_lock);
   const auto [place, isNew] = _accumulators.emplace(added->GetPath(), held);
   if (isNew)
      added->_isPublished = true;
   return place->second;
}

// Takes out the accumulator of that path; if `only` is given, no other one.
void AccumulatorMap::Unpublish(const std::string& path, const PublishedAccumulator* only) {
   Ref<PublishedAccumulator> removed;  // released after the lock
   const std::lock_guard<std::mutex> lock(_lock);
   const auto place = _accumulators.find(path);
   if (place != _accumulators.end() && (!only || place->second == only)) {
      place->second->_isPublished = false;
      removed = std::move(place->second);
      _accumulators.erase(place);
   }
}

AccumulatorMap* GetPublishedAccumulatorMap() {
   return &GetLasting<AccumulatorMap>();
}

MeterAccumulator::MeterAccumulator(const std::string& name) : PublishedAccumulator(name) {}

void MeterAccumulator::Register() {
   if (IsPublished() || GetPublishedAccumulatorMap()->Publish(this) != this)
      throw AlreadyExistsException(GetPath());
}

void MeterAccumulator::Unregister() {
   GetPublishedAccumulatorMap()->Unpublish(GetPath(), this);
}

}  // namespace PerfCounter
}  // namespace Lumarin
