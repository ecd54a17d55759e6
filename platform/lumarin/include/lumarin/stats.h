#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include <lumarin/date_time.h>
#include <lumarin/object.h>
#include <lumarin/visibility.h>

// Numbers about the running process, for those who watch it. Recording is cheap enough for hot code, and any
// thread may do it.

namespace LUMARIN_PUBLIC Lumarin {
namespace PerfCounter {

// Receives the numbers of a provider, in groups that may lie in each other.
class LwStatsBuilder {
public:
   virtual void BeginGroup(const std::string& name) = 0;
   virtual void Add(const std::string& name, long long value) = 0;
   virtual void EndGroup() = 0;

protected:
   ~LwStatsBuilder() {}
};

class LwStatsProvider : public virtual Object {
public:
   virtual void GetStats(LwStatsBuilder& builder) = 0;
};

// Counts samples and adds them up, under a path by which others find it.
class PublishedAccumulator : public ObjectImpl {
public:
   explicit PublishedAccumulator(const std::string& path);
   const std::string& GetPath() const;
   bool IsPublished() const;  // while it is in the map

   void Record(long long value);
   long long GetCount() const;
   long long GetTotal() const;

private:
   friend class AccumulatorMap;

   const std::string _path;
   std::atomic<bool> _isPublished{false};
   std::atomic<long long> _count{0};
   std::atomic<long long> _total{0};
};

// Records how long it lived. `unit` is the number of microseconds that count as one. The accumulator may be
// null.
class ScopedTime {
public:
   explicit ScopedTime(PublishedAccumulator* accumulator, int unit = 1)
      : _accumulator(accumulator), _unit(unit), _start(System::GetMonotonicTime()) {}
   ScopedTime(const ScopedTime&) = delete;
   ~ScopedTime() {
      if (_accumulator)
         _accumulator->Record(Get() / _unit);
   }

   long long Get() const { return System::GetMonotonicTime() - _start; }  // microseconds until now

private:
   PublishedAccumulator* const _accumulator;
   const int _unit;
   const long long _start;
};

// The published accumulators by path.
class AccumulatorMap {
public:
   // The accumulator of that path, a new one when there is none.
   void Add(const std::string& path, Ref<PublishedAccumulator>& out);
   void Remove(const std::string& path);
   void Find(const std::string& path, Ref<PublishedAccumulator>& out);  // null when there is none

private:
   friend class MeterAccumulator;
   Ref<PublishedAccumulator> Publish(PublishedAccumulator* added);
   void Unpublish(const std::string& path, const PublishedAccumulator* only);

   std::mutex _lock;
   // Each by its own path, which is kept once. Guarded by _lock.
   std::map<std::string_view, Ref<PublishedAccumulator>> _accumulators;
};
AccumulatorMap* GetPublishedAccumulatorMap();  // never null

// An accumulator that its owner publishes itself.
class MeterAccumulator : public PublishedAccumulator {
public:
   explicit MeterAccumulator(const std::string& name);
   void Register();    // throws AlreadyExistsException when the name is taken
   void Unregister();  // leaves another accumulator of that name alone
};

}  // namespace PerfCounter
}  // namespace Lumarin
