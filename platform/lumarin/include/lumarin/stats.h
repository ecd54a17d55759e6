#pragma once

#include <lumarin/object.h>

namespace LUMARIN_PUBLIC Lumarin {

namespace PerfCounter {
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

class PublishedAccumulator : public ObjectImpl {
public:
   explicit PublishedAccumulator(const std::string& path);
   const std::string& GetPath() const;
   bool IsPublished() const;
   void Record(long long value);
   long long GetCount() const;
   long long GetTotal() const;
};

class AccumulatorMap {
public:
   void Add(const std::string& path, Ref<PublishedAccumulator>& out);
   void Remove(const std::string& path);
   void Find(const std::string& path, Ref<PublishedAccumulator>& out);  // null when absent
};
AccumulatorMap* GetPublishedAccumulatorMap();  // never null
class MeterAccumulator : public PublishedAccumulator {
public:
   explicit MeterAccumulator(const std::string& name);
   void Register();
   void Unregister();
};
}  // namespace PerfCounter

}  // namespace Lumarin
