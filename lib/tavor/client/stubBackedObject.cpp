#include <tavor/stubBackedObject.h>

#include <tavor/managedObjectImpl.h>
#include <tavor/moRef.h>

namespace Tavor {
namespace {

class StubBackedManagedObjectImpl : public DynamicPropertyProviderMixin,
                                    public InvokeMixin,
                                    public Lumarin::System::RWLockableObjectImpl {
public:
   StubBackedManagedObjectImpl(const std::string& moId, Stub* stub)
      : DynamicPropertyProviderMixin(moId), _type(stub->_GetRef()->GetMoType()), _stub(stub) {}

   Type* _GetType() override { return _type; }

   void _Invoke(ManagedMethod* method, Lumarin::RefVector<Any>& args, Lumarin::Ref<Any>& result) override {
      _stub->_Invoke_Task(method, args, result);
   }

private:
   ManagedObjectType* const _type;
   const Lumarin::Ref<Stub> _stub;
};

}  // namespace

void CreateStubBackedManagedObject(const std::string& moId, Stub* stub, Lumarin::Ref<ManagedObject>& out) {
   if (stub == nullptr)
      throw Lumarin::InvalidArgumentException("stub");
   out = new StubBackedManagedObjectImpl(moId, stub);
}

}  // namespace Tavor
