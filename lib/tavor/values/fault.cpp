#include <tavor/fault.h>

namespace Tavor {

MethodFault::Exception::Exception(MethodFault* fault)
   : Lumarin::Exception(fault->_GetType()->GetName()), _fault(fault) {}

MethodFault::MethodFault(const MethodFault& other) : DynamicData(other), _msg(other._msg) {
   if (other._faultCause != nullptr)
      _faultCause = static_cast<MethodFault*>(other._faultCause->_Clone());
   if (const DataArray<LocalizableMessage>* messages = other._faultMessage.Get())
      _faultMessage.Exchange(static_cast<DataArray<LocalizableMessage>*>(messages->_Clone()));
}

DataArray<LocalizableMessage>* MethodFault::GetFaultMessage() const {
   if (DataArray<LocalizableMessage>* messages = _faultMessage.Get())
      return messages;
   return _faultMessage.InstallIfNull(new DataArray<LocalizableMessage>());
}

void MethodFault::SetFaultMessage(DataArray<LocalizableMessage>* messages) {
   if (messages != nullptr)
      _faultMessage.Exchange(messages);
   else if (DataArray<LocalizableMessage>* held = _faultMessage.Get())
      held->Clear();
}

Type* MethodFault::_GetType() const {
   return GetType<MethodFault>();
}

DataObjectType* MethodFault::_GetDataType() const {
   return GetDoType<MethodFault>();
}

unsigned MethodFault::_GetSize(SizeFn sizeFn) const {
   unsigned size = sizeFn(sizeof(MethodFault)) + DynamicData::_GetSize(sizeFn) - sizeFn(sizeof(DynamicData)) +
                   sizeFn(GetPrimitiveExtraSize(_msg));
   if (_faultCause != nullptr)
      size += _faultCause->_GetSize(sizeFn);
   if (const DataArray<LocalizableMessage>* messages = _faultMessage.Get())
      size += messages->_GetSize(sizeFn);
   return size;
}

Any* MethodFault::_Clone() const {
   return new MethodFault(*this);
}

bool MethodFault::_IsEqual(Any* other, bool partial) const {
   const MethodFault* that = Lumarin::NarrowToType<MethodFault>(other);
   return that != nullptr && DynamicData::_IsEqual(other, partial) && _msg == that->_msg &&
          AreEqualAnysInt(_faultCause, that->_faultCause, 0, partial) &&
          AreEqualArraysInt(_faultMessage.Get(), that->_faultMessage.Get(), F_ARRAY, partial);
}

void MethodFault::Throw() {
   throw Exception(this);
}

MethodFault::Exception* MethodFault::CreateException() {
   return new Exception(this);
}

RuntimeFault::Exception::Exception(RuntimeFault* fault) : MethodFault::Exception(fault) {}

Type* RuntimeFault::_GetType() const {
   return GetType<RuntimeFault>();
}

DataObjectType* RuntimeFault::_GetDataType() const {
   return GetDoType<RuntimeFault>();
}

unsigned RuntimeFault::_GetSize(SizeFn sizeFn) const {
   return sizeFn(sizeof(RuntimeFault)) + MethodFault::_GetSize(sizeFn) - sizeFn(sizeof(MethodFault));
}

Any* RuntimeFault::_Clone() const {
   return new RuntimeFault(*this);
}

void RuntimeFault::Throw() {
   throw Exception(this);
}

RuntimeFault::Exception* RuntimeFault::CreateException() {
   return new Exception(this);
}

}  // namespace Tavor
