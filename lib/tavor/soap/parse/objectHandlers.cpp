#include "objectHandlers.h"

#include <algorithm>
#include <cstring>

#include <lumarin/exception.h>

#include <tavor/field.h>
#include <tavor/knownCast.h>
#include <tavor/version.h>
#include "tavor/soap/names.h"
#include "valueHandlers.h"

namespace Tavor {
namespace SoapParse {
namespace {

const std::size_t MAX_KNOWN_TYPES = 8;
const int MAX_EXPECTED_LENGTH = 64;

// Handlers wait for the next object in the same place. Where each object stands in another, they would take
// several times as much as the objects: beyond this, none waits.
const long long MAX_WAITING_SLOTS = 1 << 20;

}  // namespace

DataArrayBase& ObjectsInProgress::Get() {
   if (_array == nullptr) {
      _type->CreateArrayInstance(_array);
      _array->Reserve(std::min(_lastLength, MAX_EXPECTED_LENGTH));
   }
   return *_array.Get();
}

Lumarin::Ref<DataArrayBase> ObjectsInProgress::Take() {
   _lastLength = Get().GetLength();
   return std::move(_array);
}

DataObjectContextHandler::DataObjectContextHandler(Version* version, Type* type, bool isArray,
                                                   MissingFields& missingFields,
                                                   TypedContextHandlerFactory* factory)
   : TypedContextHandler(version, type, isArray, missingFields),
     _factory(factory),
     _declaredType(KnownNarrow<DataObjectType>(type)),
     _currentType(_declaredType),
     _array(_declaredType) {}

DataObjectContextHandler::~DataObjectContextHandler() {
   _factory->GetNotes().slotsSize -= _slots.capacity() * sizeof(Slot);
}

bool DataObjectContextHandler::SetXsiType(const char* value, std::string& error) {
   const char* name = GetLocalPart(value);
   if (_declaredType->GetWsdlName() == name)
      return true;
   try {
      DataObjectType* type = KnownCast<DataObjectType>(_factory->ResolveXsiType(_version, name, error));
      if (type == nullptr)
         return Refuse(error, "\nSpecified dynamic type %1 is not a DataObject type.", name);
      _currentType = type;
      if (type->IsA(_declaredType))
         return true;
      return Refuse(error, "\nSpecified dynamic type %1 is not a %2.", name, _declaredType->GetWsdlName());
   } catch (...) {
      return Refuse(error, "\nUnable to find specified dynamic type %1", name);
   }
}

bool DataObjectContextHandler::StartContext(std::string&) {
   PrepareSlots();
   _currentType->CreateInstance(_value);
   _object = static_cast<DataObject*>(_value.Get());
   if (_objectSize == 0)
      _objectSize = _object->_GetSize([](unsigned size) { return size; });
   _factory->GetNotes().objectSize += _objectSize;
   _place = _factory->GetNotes().links.GetPlace();
   if (_isArray)
      _array.Get().CheckedAppend(_value);
   return true;
}

SecretScope DataObjectContextHandler::GetChildScope() const {
   if (!_childScope)
      _childScope = GetScope().Enter(_object, _slots[_next].property);
   return *_childScope;
}

void DataObjectContextHandler::PrepareSlots() {
   _next = 0;
   if (_slotsType == _currentType)
      return;
   _slotsType = _currentType;
   _objectSize = 0;
   const std::size_t capacity = _slots.capacity();
   _slots.clear();
   _slots.reserve(_currentType->GetProperties().size());
   _factory->GetNotes().slotsSize += (_slots.capacity() - capacity) * sizeof(Slot);
   for (const Lumarin::Ref<DataProperty>& property : _currentType->GetProperties())
      _slots.push_back({property, property->GetWsdlName().c_str(), property->IsArray(),
                        property->IsOptional(), property->IsLinkable(), nullptr});
}

void DataObjectContextHandler::StoreProperty() {
   Slot& slot = _slots[_next];
   _reader->SetProperty(_object, slot.property);
   if (slot.isLinkable) {
      Lumarin::Ref<Any> linkable;
      slot.property->GetAny(_object, linkable);
      _factory->GetNotes().links.AddLinkable(linkable);
   }
   if (_factory->GetNotes().slotsSize > MAX_WAITING_SLOTS)
      slot.handler.reset();
   _reader = nullptr;
   _childScope.reset();
   _next++;
}

// Goes past a property that has no element. False when that may not be.
inline bool DataObjectContextHandler::SkipProperty(std::string& error) {
   const Slot& slot = _slots[_next++];
   return slot.isOptional || SkipRequired(slot.property, error);
}

bool DataObjectContextHandler::SkipRequired(DataProperty* property, std::string& error) {
   if (!property->IsVisible(_version)) {
      _missingFields.push_back({property, _object});
      return true;
   }
   return Refuse(error, "\nRequired property %1 is missing from data object of type %2",
                 property->GetWsdlName(), _currentType->GetWsdlName());
}

ContextHandler* DataObjectContextHandler::SelectContextHandler(const char* name, const char*,
                                                               const char* localName, std::string& error) {
   if (_next == _slots.size())
      return Refuse(error, "Tag %1 seen with no more properties expected.", Quote(name));
   if (_reader != nullptr) {
      if (IsSameName(_slots[_next].name, localName)) {
         if (_slots[_next].isArray)
            return _reader;
         return Refuse(error, "\nSingle property %1 provided multiple times", localName);
      }
      StoreProperty();
   }
   while (_next < _slots.size() && !IsSameName(_slots[_next].name, localName))
      if (!SkipProperty(error))
         return SeenInstead(name, error);
   if (_next == _slots.size())
      return UnexpectedTagSeen(name, error);
   Slot& slot = _slots[_next];
   if (slot.handler == nullptr)
      slot.handler = _factory->CreateFieldHandler(this, _version, slot.property, _missingFields);
   _reader = slot.handler.get();
   if (_reader == nullptr) {
      Type* type = slot.property->GetType();
      return Refuse(error, "\nNo handler found to parse field %1 of type %2, kind %3", localName,
                    type->GetWsdlName(), static_cast<int>(type->GetKind()));
   }
   return _reader;
}

bool DataObjectContextHandler::EndContext(std::string& error) {
   if (_reader != nullptr)
      StoreProperty();
   bool isComplete = true;
   while (_next < _slots.size())
      isComplete = SkipProperty(error) && isComplete;
   _factory->GetNotes().links.EndObject(_place);
   if (_isArray) {
      _value = nullptr;
      _currentType = _declaredType;
   }
   return isComplete;
}

void DataObjectContextHandler::AbortContext(std::string& error) {
   if (_reader != nullptr) {
      DataProperty* property = _slots[_next].property;
      Describe(error, "\nwhile parsing property \"%1\" of static type %2\n", property->GetWsdlName(),
               property->GetType()->GetWsdlName());
   }
   Describe(error, "\nwhile parsing serialized DataObject of type %1", _currentType->GetName());
}

void DataObjectContextHandler::GetAny(Lumarin::Ref<Any>& out) {
   if (_isArray) {
      out = _array.Take();
   } else {
      out = std::move(_value);
      _currentType = _declaredType;
   }
}

FaultContextHandler::FaultContextHandler(Version* version, Type* type, bool isArray,
                                         MissingFields& missingFields, TypedContextHandlerFactory* factory)
   : TypedContextHandler(version, type, isArray, missingFields),
     _factory(factory),
     _array(KnownNarrow<DataObjectType>(type)) {}

ContextHandler* FaultContextHandler::SelectContextHandler(const char* name, const char*,
                                                          const char* localName, std::string& error) {
   bool isFault = std::strcmp(localName, "fault") == 0;
   if (!isFault && std::strcmp(localName, "localizedMessage") != 0)
      return UnexpectedTagSeen(name, error);
   std::unique_ptr<TypedContextHandler>& handler = isFault ? _faultHandler : _messageHandler;
   if (handler != nullptr)
      return Refuse(error, "\nmultiple <%1> tags seen", localName);
   if (isFault)
      handler = std::make_unique<DataObjectContextHandler>(_version, GetType<MethodFault>(), false,
                                                           _missingFields, _factory);
   else
      handler.reset(CreateValueContextHandler(_version, GetType<std::string>(), false, _missingFields));
   handler->SetParent(this);
   return handler.get();
}

bool FaultContextHandler::EndContext(std::string& error) {
   if (_faultHandler == nullptr)
      return Refuse(error, "\nrequired <fault> tag not seen");
   Lumarin::Ref<Any> fault;
   _faultHandler->GetAny(fault);
   _value = Lumarin::NarrowToType<MethodFault>(fault);
   if (_messageHandler != nullptr) {
      Lumarin::Ref<Any> message;
      _messageHandler->GetAny(message);
      _value->SetMsg(Lumarin::NarrowToType<Primitive<std::string>>(message)->GetValue());
   }
   if (_isArray) {
      _array.Get().CheckedAppend(_value);
      _value = nullptr;
   }
   _faultHandler.reset();
   _messageHandler.reset();
   return true;
}

void FaultContextHandler::AbortContext(std::string& error) {
   error += "\nwhile processing MethodFault";
}

void FaultContextHandler::GetAny(Lumarin::Ref<Any>& out) {
   if (_isArray)
      out = _array.Take();
   else
      out = _value;
}

AnyContextHandler::AnyContextHandler(Version* version, Type* type, bool isArray, MissingFields& missingFields,
                                     TypedContextHandlerFactory* factory)
   : TypedContextHandler(version, type, isArray, missingFields), _factory(factory) {}

bool AnyContextHandler::SetXsiType(const char* value, std::string& error) {
   const char* name = GetLocalPart(value);
   _xsiType = FindKnownType(name);
   if (_xsiType->type == nullptr)
      _xsiType->type = _type->GetWsdlName() == name ? _type : _factory->ResolveXsiType(_version, name, error);
   return _xsiType->type != nullptr;
}

AnyContextHandler::KnownType* AnyContextHandler::FindKnownType(const char* name) {
   for (KnownType& known : _knownTypes)
      if (IsSameName(known.name.c_str(), name))
         return &known;
   if (_knownTypes.size() == MAX_KNOWN_TYPES)
      _knownTypes.clear();
   _knownTypes.push_back({std::string(name), nullptr, nullptr});
   return &_knownTypes.back();
}

// The type is known when the first attribute comes, or the start.
bool AnyContextHandler::ResolveValueHandler(std::string& error) {
   if (_valueHandler != nullptr)
      return true;
   bool isUntyped = _type->GetKind() == Type::KIND_ANY;
   if (isUntyped && (_xsiType == nullptr || _xsiType->type == _type))
      return Refuse(error, "\nUnable to determine type of Any");
   if (_xsiType == nullptr) {
      _xsiType = FindKnownType("");
      _xsiType->type = _type;
   }
   // Only data objects may be of another type than the declared one.
   Type* type = isUntyped || _type->GetKind() == Type::KIND_DATA_OBJECT ? _xsiType->type : _type;
   _isArrayValue = type->GetKind() == Type::KIND_ARRAY;
   std::unique_ptr<TypedContextHandler>& handler = _xsiType->handler;
   if (handler == nullptr) {
      handler.reset(_factory->CreateTypedContextHandler(_version, type, false, false, _missingFields));
      if (handler == nullptr)
         return Refuse(error, "\nNo ContextHandler available for dynamic type %1", type->GetWsdlName());
      handler->SetParent(this);
   }
   _valueHandler = handler.get();
   return true;
}

bool AnyContextHandler::SetAttribute(const char* name, const char* namespaceUri, const char* localName,
                                     const char* value, std::string& error) {
   if (!ResolveValueHandler(error))
      return false;
   return _isArrayValue || !_valueHandler->UsesAttributes() ||
          _valueHandler->SetAttribute(name, namespaceUri, localName, value, error);
}

bool AnyContextHandler::StartContext(std::string& error) {
   _factory->GetNotes().links.BeginInner();
   return ResolveValueHandler(error) && (_isArrayValue || _valueHandler->StartContext(error));
}

ContextHandler* AnyContextHandler::SelectContextHandler(const char* name, const char* namespaceUri,
                                                        const char* localName, std::string& error) {
   return _isArrayValue ? _valueHandler
                        : _valueHandler->SelectContextHandler(name, namespaceUri, localName, error);
}

bool AnyContextHandler::HandleCharacters(const char* data, int length, std::string& error) {
   return _isArrayValue || _valueHandler->HandleCharacters(data, length, error);
}

bool AnyContextHandler::EndContext(std::string& error) {
   if ((!_isArrayValue && !_valueHandler->EndContext(error)) ||
       !ResolveLinks(_factory->GetNotes().links, error))
      return false;
   _valueHandler->GetAny(_value);
   if (_isArray) {
      _array.Get().Append(_value);
      _value = nullptr;
   }
   _valueHandler = nullptr;
   _xsiType = nullptr;
   return true;
}

void AnyContextHandler::AbortContext(std::string& error) {
   if (!_isArrayValue && _valueHandler != nullptr)
      _valueHandler->AbortContext(error);
   bool isNamed = _xsiType != nullptr && _xsiType->type != nullptr && !_xsiType->name.empty();
   if (isNamed)
      Describe(error, "\nerror parsing Any with xsiType %1", _xsiType->type->GetWsdlName());
   else
      error += "\nerror parsing Any value";
}

void AnyContextHandler::GetAny(Lumarin::Ref<Any>& out) {
   if (_isArray)
      out = _array.Take();
   else
      out = std::move(_value);
}

std::unique_ptr<TypedContextHandler> TypedContextHandlerFactory::CreateFieldHandler(
   const ContextHandler* parent, Version* version, DataField* field, MissingFields& missingFields) {
   Type* type = field->GetType();
   bool isArray = type->GetKind() == Type::KIND_ARRAY;
   Type* itemType = isArray ? KnownNarrow<ArrayType>(type)->GetItemType() : type;
   std::unique_ptr<TypedContextHandler> handler;
   if (field->IsLink() && itemType->GetKind() == Type::KIND_DATA_OBJECT)
      handler.reset(new LinkContextHandler(version, itemType, isArray, missingFields, _notes.links));
   else
      handler.reset(CreateTypedContextHandler(version, type, field->IsStringLink(), false, missingFields));
   if (handler != nullptr)
      handler->SetParent(parent);
   return handler;
}

TypedContextHandler* TypedContextHandlerFactory::CreateTypedContextHandler(Version* version, Type* type, bool,
                                                                           bool isPolymorphic,
                                                                           MissingFields& missingFields) {
   if (isPolymorphic)
      return new AnyContextHandler(version, type, false, missingFields, this);
   bool isArray = type->GetKind() == Type::KIND_ARRAY;
   if (isArray)
      type = KnownNarrow<ArrayType>(type)->GetItemType();
   switch (type->GetKind()) {
      case Type::KIND_ANY: return new AnyContextHandler(version, type, isArray, missingFields, this);
      case Type::KIND_DATA_OBJECT:
         return new DataObjectContextHandler(version, type, isArray, missingFields, this);
      case Type::KIND_FAULT: return new FaultContextHandler(version, type, isArray, missingFields, this);
      default: return CreateValueContextHandler(version, type, isArray, missingFields);
   }
}

Type* TypedContextHandlerFactory::ResolveXsiType(Version* version, const char* name, std::string& error) {
   if (std::strcmp(name, "LocalizedMethodFault") == 0)
      return GetType<MethodFault>();
   if (std::strcmp(name, "anyURI") == 0)
      return GetType<Uri>();
   try {
      return version->GetWsdlType(name);
   } catch (...) {
      return Refuse(error, "\nUnable to find specified dynamic type \"%1\"", name);
   }
}

}  // namespace SoapParse
}  // namespace Tavor
