#pragma once

// Faults: data objects that a method returns when it fails.
//
// Inside the process a fault travels as an exception. Every fault class T has its `T::Exception`, derived
// from the exception class of T's base, so that a handler for a general fault catches the special ones too:
//
//    try {
//       stub->Reboot();
//    } catch (const RuntimeFault::Exception& e) {
//       log(e.GetFault()->GetMsg());
//    }

#include <string>

#include <lumarin/exception.h>

#include <qadel/core/base.h>

namespace TAVOR_PUBLIC Tavor {

class MethodFault : public DynamicData {
public:
   // The message is the name of the fault's type.
   class Exception : public Lumarin::Exception {
   public:
      explicit Exception(MethodFault* fault);
      MethodFault* GetFault() const { return _fault; }
      LUMARIN_EXCEPTION(Exception)

   private:
      Lumarin::Ref<MethodFault> _fault;
   };

   MethodFault() = default;
   MethodFault(const MethodFault& other);

   const std::string& GetMsg() const { return _msg; }
   void SetMsg(const std::string& msg) { _msg = msg; }
   MethodFault* GetFaultCause() const { return _faultCause; }
   void SetFaultCause(MethodFault* cause) { _faultCause = cause; }
   // Never null. Setting null empties the array.
   DataArray<LocalizableMessage>* GetFaultMessage() const;
   void SetFaultMessage(DataArray<LocalizableMessage>* messages);

   Type* _GetType() const override;
   DataObjectType* _GetDataType() const override;
   unsigned _GetSize(SizeFn sizeFn) const override;
   Any* _Clone() const override;
   bool _IsEqual(Any* other, bool partial) const override;

   // Throws the fault's own exception class.
   [[noreturn]] virtual void Throw();
   // The same exception, not thrown; the caller owns it.
   virtual Exception* CreateException();

private:
   std::string _msg;  // no property: serializers carry it as a field "msg"
   Lumarin::Ref<MethodFault> _faultCause;
   mutable Lumarin::AtomicRef<DataArray<LocalizableMessage>> _faultMessage;
};

// The faults that any method may raise.
class RuntimeFault : public MethodFault {
public:
   class Exception : public MethodFault::Exception {
   public:
      explicit Exception(RuntimeFault* fault);
      LUMARIN_EXCEPTION(Exception)
   };

   Type* _GetType() const override;
   DataObjectType* _GetDataType() const override;
   unsigned _GetSize(SizeFn sizeFn) const override;
   Any* _Clone() const override;
   [[noreturn]] void Throw() override;
   Exception* CreateException() override;
};

}  // namespace Tavor
