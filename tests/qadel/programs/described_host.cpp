// Serves the objects of a library with random types, and calls all that each version sees of them.

#include <dlfcn.h>

#include <iostream>

#include <lumarin/app.h>
#include <qadel/core/faults.h>
#include <qadel/core/propertyCollector.h>
#include <tavor/catalogue.h>
#include <tavor/diff.h>
#include <tavor/printValue.h>
#include <tavor/propertyCollector.h>
#include <tavor/soapAdapter.h>
#include <tavor/soapStubAdapter.h>

#include "../trial.h"
#include "support/randomValue.h"

using Lumarin::Ref;
using Tavor::Any;
using Test::IsEndless;
using Collector = Tavor::Core::PropertyCollector;

namespace {

// Counts each failure but prints the first 20 only: the post-increment compares the old count, so
// the 21st text finds 20 and stays silent. main turns the count into the exit status.
int sFailures = 0;

void Fail(const std::string& text) {
   if (sFailures++ < 20)
      std::cout << text << std::endl;
}

// The type's name stands in front because two values can print alike and still differ in type.
// Null is handled apart, since a missing answer or change ends up here as well.
std::string Print(Any* value) {
   std::ostringstream out;
   if (!value)
      return "null";
   return value->_GetType()->GetName() + " " +
          Lumarin::PrintFormatter::PrintToString(Tavor::PrintValue(value));
}

// What only the receiver's description tells, an `any` loses: whether a text is a type's name, for instance.
bool ArriveAs(Any* sent, Any* received) {
   // The second case compares no values: two different types with one WSDL name count as a match
   // whatever they hold. It needs both sides, so null against a value stays a mismatch.
   return Tavor::AreEqualAnys(sent, received) ||
          (sent && received && sent->_GetType() != received->_GetType() &&
           sent->_GetType()->GetWsdlName() == received->_GetType()->GetWsdlName());
}

// Whether callers of the version can call the method, and with random values.
bool IsCallable(Tavor::ManagedMethod* method, Tavor::Version* version) {
   // A required parameter that the version can't see makes the method impossible to call. An
   // optional one is no hindrance, as CallAll passes null for it.
   Lumarin::RefVector<Tavor::DataField> fields;
   method->GetParameters(fields);
   for (Tavor::DataField* field : fields)
      if (!field->IsOptional() && !field->IsVisible(version))
         return false;
   // The result joins the parameters so that the check below covers it too. Whether the version
   // sees the result is left to GivesResult.
   if (method->GetResult())
      fields.push_back(method->GetResult());
   return std::none_of(fields.begin(), fields.end(), [](Tavor::DataField* field) {
      // A link needs what it leads to beside it.
      return field->IsLink() || IsEndless(field->GetType());
   });
}

// The client's side of one version. The served objects run in the same process and share the
// Trial, so a round sets answers and faults there directly, while the calls themselves travel over
// the socket.
class Round {
public:
   // ListTypes is static, so it can run here while the members are still being built.
   Round(Trial& trial, Tavor::Version* version, int port, unsigned seed)
      : _trial(trial), _version(version), _values(seed, version, ListTypes(version)) {
      Tavor::CreateSoapStubAdapter("127.0.0.1", port, "/soap", version, _adapter);
   }
   ~Round() { _adapter->Close(); }

   // All answers are made before the first call. CallAll goes before Watch for each object and
   // leaves no fault set, as a fault would be thrown at the property collector too.
   void Run() {
      for (Tavor::ManagedObject* object : _trial.objects)
         if (object->_GetType()->IsVisible(_version))
            Try([&] { Prepare(object); }, object->_GetType()->GetName() + " can't be prepared");
      for (Tavor::ManagedObject* object : _trial.objects)
         if (object->_GetType()->IsVisible(_version)) {
            CallAll(object);
            Watch(object);
         }
   }

private:
   static std::vector<Tavor::Type*> ListTypes(Tavor::Version* version) {
      std::vector<Tavor::Type*> types = {Tavor::GetType<int>(), Tavor::GetType<std::string>()};
      boost::unordered_map<std::string, Tavor::Type*> all;
      Tavor::GetTypeMap()->GetMap(all);
      // The hash map has no dependable order, and the seed picks by position. Sorting by name lets
      // the same seed choose the same types again.
      std::map<std::string, Tavor::Type*> sorted(all.begin(), all.end());
      // rfind with position 0 can match at the very start only, so this leaves out names that
      // begin with "qadel" and keeps those that merely contain it.
      for (const auto& [name, type] : sorted)
         if (type->IsVisible(version) && name.rfind("qadel", 0) != 0 &&
             type->GetKind() != Tavor::Type::KIND_ANY &&
             type->GetKind() != Tavor::Type::KIND_MANAGED_OBJECT && !IsEndless(type))
            types.push_back(type);
      return types;
   }

   static Tavor::ManagedObjectType* TypeOf(Tavor::ManagedObject* object) {
      return Lumarin::NarrowToType<Tavor::ManagedObjectType>(object->_GetType());
   }

   // Turns an exception into a counted failure, so that one broken step doesn't end the round.
   // Method faults are caught first because they carry a message of their own beside what().
   template<class F>
   void Try(const F& step, const std::string& what) {
      try {
         step();
      } catch (const Tavor::MethodFault::Exception& e) {
         Fail(_version->GetName() + ": " + what + ": " + e.what() + " " + e.GetFault()->GetMsg());
      } catch (const std::exception& e) {
         Fail(_version->GetName() + ": " + what + ": " + e.what());
      }
   }

   // The accessors of properties join the methods, so CallAll reads each property like an
   // operation. Prepare uses the same list, which keeps the answers in step with the calls.
   Lumarin::RefVector<Tavor::ManagedMethod> ListMethods(Tavor::ManagedObject* object) {
      Lumarin::RefVector<Tavor::ManagedMethod> methods, visible;
      TypeOf(object)->GetMethods(methods, true);
      Lumarin::RefVector<Tavor::ManagedProperty> properties;
      TypeOf(object)->GetProperties(properties);
      for (Tavor::ManagedProperty* property : properties)
         methods.push_back(property->GetAccessor());
      for (Tavor::ManagedMethod* method : methods)
         if (method->IsVisible(_version) && IsCallable(method, _version))
            visible.push_back(method);
      return visible;
   }

   // Older callers get nothing that has a newer type.
   bool GivesResult(Tavor::ManagedMethod* method) {
      // Without a declared result, only a task has something to give back. A method that fails
      // here gets no answer, and its caller must then receive null.
      return method->GetResult() ? method->GetResult()->IsVisible(_version) : method->IsTask();
   }

   // Answers are keyed by method, not by object. Where objects share a method, the first answer
   // stays, so a later object can't change what an earlier one is expected to give.
   void Prepare(Tavor::ManagedObject* object) {
      for (Tavor::ManagedMethod* method : ListMethods(object))
         if (!_trial.answers.count(method) && GivesResult(method))
            _trial.answers[method] =
               _values.Make(method->IsTask() ? method->GetTaskType() : method->GetResult()->GetType(), 2);
   }

   // Calls each method once for its answer, then once for each fault that can be made for this
   // version. A fault is set just before its call and cleared after it.
   void CallAll(Tavor::ManagedObject* object) {
      Ref<Tavor::Stub> stub;
      TypeOf(object)->CreateStub(object->_GetRef()->GetId(), _adapter, stub);
      for (Tavor::ManagedMethod* method : ListMethods(object)) {
         const std::string name = method->GetFullyQualifiedName();
         // Makes new random arguments at each use and empties `ran` first, so that what is counted
         // afterwards belongs to this call alone.
         const auto call = [&] {
            Lumarin::RefVector<Any> args;
            Lumarin::RefVector<Tavor::DataField> parameters;
            method->GetParameters(parameters);
            // A parameter that the version can't see still takes its place as null, because
            // arguments are matched to parameters by position.
            for (Tavor::DataField* parameter : parameters)
               args.push_back(parameter->IsVisible(_version) ? _values.Make(parameter->GetType(), 2)
                                                             : nullptr);
            Ref<Any> result;
            _trial.ran.clear();
            stub->_Invoke_Task(method, args, result);
            return result;
         };
         Try(
            [&] {
               const Ref<Any> result = call();
               // The generated bodies each note their name once. An empty list means that no such
               // body ran, and two entries that the call reached more than one.
               if (_trial.ran.size() != 1)
                  Fail(name + " ran " + std::to_string(_trial.ran.size()) +
                       " operations: " + (_trial.ran.empty() ? "" : _trial.ran.back()));
               // For a method without an answer, operator[] adds a null, which is then what the
               // result is compared with.
               if (!ArriveAs(_trial.answers[method], result))
                  Fail(name + " gave " + Print(result) + " for " + Print(_trial.answers[method]));
            },
            name);
         Lumarin::RefVector<Tavor::DataObjectType> faults;
         method->GetFaults(faults);
         // These two are tried beside the declared faults, so a method that declares none is still
         // tested with faults.
         faults.push_back(Tavor::GetDoType<Tavor::Fault::NotSupported>());
         faults.push_back(Tavor::GetDoType<Tavor::Fault::SystemError>());
         for (Tavor::DataObjectType* type : faults) {
            if (!type->IsVisible(_version) || IsEndless(type))
               continue;
            // Served runs the method's body first and throws this afterwards, before it looks at
            // the answer. The fault must therefore be in place before the call.
            _trial.faults[method] = Lumarin::NarrowToType<Tavor::MethodFault>(_values.Make(type, 1));
            try {
               call();
               Fail(name + " threw nothing");
            } catch (const Tavor::MethodFault::Exception& e) {
               // The types must be identical: a fault that arrives as its base type, or as one
               // that wraps it, is a failure.
               if (e.GetFault()->_GetType() != type)
                  Fail(name + " threw " + e.GetFault()->_GetType()->GetName() + " " + e.GetFault()->GetMsg() +
                       " for " + type->GetName());
            } catch (const std::exception& e) {
               Fail(name + " threw " + e.what() + " for " + type->GetName());
            }
            _trial.faults.clear();
         }
      }
   }

   // Reads the properties a second way. A filter on this one object reports their values in its
   // first update, and these must match the answers that the accessors gave in CallAll.
   void Watch(Tavor::ManagedObject* object) {
      const std::string type = object->_GetType()->GetName();
      Try(
         [&] {
            Ref<Collector> collector(
               new Tavor::Core::PropertyCollectorStub("propertyCollector", _adapter, nullptr));
            Ref<Collector::FilterSpec> spec(new Collector::FilterSpec(
               Tavor::NewDataArray(new Collector::PropertySpec(type, true, nullptr)),
               Tavor::NewDataArray(new Collector::ObjectSpec(object->_GetRef(), false, nullptr)), {}));
            Ref<Tavor::MoRef> filter;
            collector->CreateFilter(spec, false, filter);
            Ref<Collector::UpdateSet> news;
            collector->WaitForUpdates(std::string(), news);
            // One filter with one object gives one entry at each level, hence the fixed zeros.
            Collector::ObjectUpdate* update = news->GetFilterSet()->GetAt(0)->GetObjectSet()->GetAt(0);
            std::map<std::string, Ref<Any>> seen;
            for (int i = 0; i < update->GetChangeSet()->GetLength(); i++)
               seen[update->GetChangeSet()->GetAt(i)->GetName()] = update->GetChangeSet()->GetAt(i)->GetVal();
            Lumarin::RefVector<Tavor::ManagedProperty> properties;
            TypeOf(object)->GetProperties(properties);
            // The conditions are those of ListMethods, as only accessors that passed them were
            // given an answer. A property without a change reads as null from `seen`, which fits
            // an answer that is null.
            for (Tavor::ManagedProperty* property : properties)
               if (property->IsVisible(_version) && IsCallable(property->GetAccessor(), _version) &&
                   !ArriveAs(_trial.answers[property->GetAccessor()], seen[property->GetName()]))
                  Fail(type + "." + property->GetName() + " is watched as " +
                       Print(seen[property->GetName()]) + " for " +
                       Print(_trial.answers[property->GetAccessor()]));
            // The collector on the server outlives this call. A filter left there could come first
            // in the next object's update set, where only entry 0 is read.
            Ref<Tavor::Core::PropertyCollector::Filter> stub(
               new Collector::FilterStub(filter->GetId(), _adapter, nullptr));
            stub->Destroy();
         },
         type + " can't be watched");
   }

   Trial& _trial;
   Tavor::Version* const _version;
   Test::RandomValues _values;
   Ref<Tavor::StubAdapter> _adapter;
};

}  // namespace

// The try block spans the whole function, so an exception during the set-up also ends in a printed
// line and status 1.
int main(int, char** argv) try {
   Lumarin::Service::GetDefaultLogger()->SetLevelMask(Lumarin::Service::Logger::Error);
   // RTLD_NOW resolves all functions at once, so a missing one is reported here and not in the
   // middle of a call. The library stays open to the end, since the code of the served objects
   // lives in it.
   void* library = dlopen(argv[1], RTLD_NOW | RTLD_GLOBAL);
   if (!library) {
      std::cout << dlerror() << "\n";
      return 1;
   }
   Trial trial;
   // The library exports Serve as extern "C", so it can be found by its plain name. It sets gTrial
   // and fills trial.objects, which the registration below needs.
   reinterpret_cast<void (*)(Trial&)>(dlsym(library, "Serve"))(trial);
   Ref<Tavor::AdapterServer> server;
   Tavor::CreateDefaultAdapterServer(server);
   Tavor::SetAdapterServer(server);
   for (Tavor::ManagedObject* object : trial.objects)
      server->RegisterManagedObject(object);
   Ref<Collector> collector;
   Tavor::CreatePropertyCollector("propertyCollector", server, collector);
   server->RegisterManagedObject(collector);
   Ref<Lumarin::System::ServerSocket> socket;
   // Port 0 lets the system choose a free one, so hosts that run side by side don't collide. The
   // rounds ask the socket for the number.
   Lumarin::System::CreateServerSocket("127.0.0.1", 0, socket);
   Ref<Tavor::SoapAdapter> adapter;
   Tavor::CreateSoapAdapter(Lumarin::Service::GetDefaultLogger(), server, socket, "/soap", adapter);
   std::vector<Tavor::Version*> versions;
   // Any of the three may be absent, because the test takes out lines that qadelc refuses, and
   // those can declare a version.
   for (int i = 1; i <= 3; i++)
      try {
         versions.push_back(Tavor::FindVersionByQadelName("nasty.version.version" + std::to_string(i)));
      } catch (const Lumarin::NotFoundException&) {
      }
   for (Tavor::Version* version : versions)
      adapter->AddVersion(version, Tavor::SoapAdapter::ENABLED, Lumarin::Service::GetDefaultLogger());
   adapter->Start();
   for (Tavor::Version* version : versions) {
      // Prepare keeps answers that exist, and those of the last version may have types that this
      // one can't see.
      trial.answers.clear();
      // The Round is a temporary, so its adapter is closed at the end of this statement, before
      // the next version starts and before the server stops.
      Round(trial, version, socket->GetPort(), 1).Run();
   }
   adapter->Stop();
   return sFailures != 0;
} catch (const std::exception& e) {
   std::cout << "failed: " << e.what() << "\n";
   return 1;
}
