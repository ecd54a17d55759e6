#pragma once

// What described_host asks of a library with random types, and what their objects tell it.

#include <map>
#include <string>
#include <vector>

#include <tavor/managedObjectImpl.h>

struct Trial {
   std::vector<std::string> ran;  // the operations of the current call
   std::map<Tavor::ManagedMethod*, Lumarin::Ref<Tavor::Any>> answers;
   std::map<Tavor::ManagedMethod*, Lumarin::Ref<Tavor::MethodFault>> faults;
   Lumarin::RefVector<Tavor::ManagedObject> objects;
};

inline Trial* gTrial;

// Runs the method, as every host does, and answers with what the trial wants.
class Served : public Tavor::ManagedObjectImpl {
public:
   using ManagedObjectImpl::ManagedObjectImpl;
   void _Invoke(Tavor::ManagedMethod* method, Lumarin::RefVector<Tavor::Any>& args,
                Lumarin::Ref<Tavor::Any>& result) override {
      {
         Lumarin::System::ScopedReadLock lock(this);
         ManagedObjectImpl::_Invoke(method, args, result);
      }
      if (gTrial->faults[method])
         gTrial->faults[method]->Throw();
      result = gTrial->answers[method];
   }
};

template<class T>
class Host : public virtual T, public Served {
public:
   using Served::Served;
};

// Makes an object, if the type is a managed one.
template<class T>
void Serve() {
   if constexpr (std::is_base_of_v<Tavor::ManagedObject, T>)
      gTrial->objects.push_back(new Host<T>("object-" + std::to_string(gTrial->objects.size())));
}
