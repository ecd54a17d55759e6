// The look-up of a served object by name, once in every call, against a plain map behind one mutex.

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include <lumarin/app.h>

#include "compare.h"

using namespace Lumarin;

namespace {

const int ROUNDS = 1000000;

// As large as served objects are, so that their counts don't share a cache line.
class Served : public ObjectImpl {
   char _data[120];
};

class BareRegistry {
public:
   void Register(const std::string& name, Object* object) { _objects[name] = object; }
   void Lookup(const std::string& name, Ref<Object>& out) {
      const std::lock_guard<std::mutex> lock(_lock);
      out = _objects.at(name);
   }

private:
   std::mutex _lock;
   std::map<std::string, Ref<Object>> _objects;
};

}  // namespace

int main() {
   BareRegistry bareRegistry;
   std::vector<std::string> names;
   for (int i = 0; i < 100; ++i) {
      names.push_back("object-" + std::to_string(i));
      const Ref<Object> object(new Served);
      Service::GetApp()->RegisterObject(names[i], object);
      bareRegistry.Register(names[i], object);
   }
   const auto ours = [&](int thread) {
      Ref<Object> found;
      Service::GetApp()->LookupObject(names[thread], found);
   };
   const auto bare = [&](int thread) {
      Ref<Object> found;
      bareRegistry.Lookup(names[thread], found);
   };
   Compare(
      "Look-ups on 1 thread", [&] { return MeasureRate(1, ROUNDS, ours); }, "plain map",
      [&] { return MeasureRate(1, ROUNDS, bare); });
   Compare(
      "Look-ups on 8 threads", [&] { return MeasureRate(8, ROUNDS, ours); }, "plain map",
      [&] { return MeasureRate(8, ROUNDS, bare); });
}
