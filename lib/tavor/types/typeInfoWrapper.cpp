/*
 * Builds type records at run time, in the form that static ones have: plain structs of C strings,
 * pointers and lists with an end mark. Each wrapper copies the texts it is given, holds references
 * to the wrappers it builds on, and keeps a record that points into both. Wrappers are therefore
 * made from the bottom up: types first, then properties and parameters, then methods, and at last
 * data and managed types. A record is good as long as its wrapper lives; only the version names
 * last longer. The Create functions at the end are the way in, and hide the classes behind their
 * interfaces.
 */
#include <mutex>
#include <set>

#include <lumarin/lasting.h>
#include <lumarin/panic.h>

#include <tavor/typeInfoWrapper.h>
#include <tavor/version.h>

namespace Tavor {
namespace {

// The set only grows. Its elements stay at their addresses when others are added, so a pointer to
// a text stays good.
struct VersionNames {
   std::mutex lock;
   std::set<std::string> names;  // guarded by lock
};

// The text of a version's name that stays for ever, since types outlive the wrappers that name it.
const char* InternVersionName(const std::string& name) {
   auto& [lock, names] = Lumarin::GetLasting<VersionNames>();
   const std::lock_guard<std::mutex> guard(lock);
   // For a known name, insert returns the element that is already there, so equal names share one
   // pointer. The text must be taken from the set, not from `name`, which belongs to the caller.
   return names.insert(name).first->c_str();
}

// Hands its argument back, so that it can stand in an initializer list and check a wrapper before
// a later initializer uses it.
template<class Wrapper>
const Lumarin::Ref<Wrapper>& CheckNotNull(const Lumarin::Ref<Wrapper>& wrapper) {
   LUMARIN_ASSERT(wrapper != nullptr, "wrapper != __null", "lib/tavor/types/typeInfoWrapper");
   return wrapper;
}

// A list of records as types read it: it ends with an empty one. The records point into their wrappers.
template<class Record, class Wrapper>
std::vector<Record> ListRecords(const Lumarin::RefVector<Wrapper>& wrappers,
                                Record* (Wrapper::*getRecord)()) {
   std::vector<Record> records;
   // One more than the wrappers, for the end mark: two wrappers give three records.
   records.reserve(wrappers.size() + 1);
   // The structs are copied but not the texts they point to. Whoever keeps the list must therefore
   // keep the wrappers as well, as the classes below do.
   for (const Lumarin::Ref<Wrapper>& wrapper : wrappers)
      records.push_back(*(CheckNotNull(wrapper).Get()->*getRecord)());
   // Value-initialized, so its pointers are null. Lists carry no count, and this is how a reader
   // finds their end.
   records.push_back(Record());
   return records;
}

// A type without a base may come as a null reference or as a wrapper of no type; both give null.
const TypeInfo* GetBaseInfo(const Lumarin::Ref<TypeInfoWrapper>& base) {
   return base == nullptr ? nullptr : base->GetTypeInfo();
}

// The records point into the members that stand before them, so wrappers are neither copied nor changed.
class TypeInfoWrapperImpl : public virtual TypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   TypeInfoWrapperImpl(Type::Kind kind, const std::string& name, const std::string& wsdlName,
                       const std::string& version)
      : _name(name),
        _wsdlName(wsdlName),
        _info{kind, _name.c_str(), _wsdlName.c_str(), InternVersionName(version)} {}
   TypeInfoWrapperImpl(const TypeInfoWrapperImpl&) = delete;

   // The record stays part of the wrapper: the caller must not free it, nor use it once the
   // wrapper is gone.
   TypeInfo* GetTypeInfo() override { return &_info; }

private:
   const std::string _name;
   const std::string _wsdlName;
   TypeInfo _info;
};

// Stands for "no type" where a wrapper is required. CheckNotNull lets it pass, and the record
// built on it gets a null type.
class NullTypeInfoWrapperImpl : public virtual TypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   TypeInfo* GetTypeInfo() override { return nullptr; }
};

class PropertyTypeInfoWrapperImpl : public virtual PropertyTypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   // Members are initialized in the order of their declaration, not of this list. So _type has
   // been checked by the time _info asks it for its record.
   PropertyTypeInfoWrapperImpl(const std::string& name, const std::string& privilegeId,
                               const std::string& msgIdFormat, const Lumarin::Ref<TypeInfoWrapper>& type,
                               int flags, const std::string& version)
      : _name(name),
        _privilegeId(privilegeId),
        _msgIdFormat(msgIdFormat),
        _type(CheckNotNull(type)),
        _info{_name.c_str(), _privilegeId.c_str(),      _msgIdFormat.c_str(), _type->GetTypeInfo(),
              flags,         InternVersionName(version)} {}
   PropertyTypeInfoWrapperImpl(const PropertyTypeInfoWrapperImpl&) = delete;

   PropertyTypeInfo* GetPropertyTypeInfo() override { return &_info; }

private:
   const std::string _name;
   const std::string _privilegeId;
   const std::string _msgIdFormat;
   // Keeps alive the record that _info points to.
   const Lumarin::Ref<TypeInfoWrapper> _type;
   PropertyTypeInfo _info;
};

// Describes a parameter, and also the result of a method, which has the same kind of record.
class ParamTypeInfoWrapperImpl : public virtual ParamTypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   ParamTypeInfoWrapperImpl(const std::string& name, const std::string& privilegeId,
                            const Lumarin::Ref<TypeInfoWrapper>& type, int flags, const std::string& version)
      : _name(name),
        _privilegeId(privilegeId),
        _type(CheckNotNull(type)),
        _info{_name.c_str(), _privilegeId.c_str(), _type->GetTypeInfo(), flags, InternVersionName(version)} {}
   ParamTypeInfoWrapperImpl(const ParamTypeInfoWrapperImpl&) = delete;

   ParamTypeInfo* GetParamTypeInfo() override { return &_info; }

private:
   const std::string _name;
   const std::string _privilegeId;
   // Held for the sake of the pointer in _info, which copies of this record in a method's list
   // share.
   const Lumarin::Ref<TypeInfoWrapper> _type;
   ParamTypeInfo _info;
};

class MethodTypeInfoWrapperImpl : public virtual MethodTypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   // The result goes into the record by value, while parameters and faults go in as pointers to
   // lists. Even a method that returns nothing needs a result wrapper, since a null one fails the
   // check; its type may be a wrapper of no type.
   MethodTypeInfoWrapperImpl(const std::string& name, const std::string& wsdlName,
                             const std::string& privilegeId, const Lumarin::Ref<ParamTypeInfoWrapper>& result,
                             const Lumarin::RefVector<ParamTypeInfoWrapper>& params,
                             const Lumarin::RefVector<TypeInfoWrapper>& faults, bool isTask, bool isInternal,
                             const std::string& version)
      : _name(name),
        _wsdlName(wsdlName),
        _privilegeId(privilegeId),
        _result(CheckNotNull(result)),
        _params(params),
        _faults(faults),
        _paramInfos(ListRecords(_params, &ParamTypeInfoWrapper::GetParamTypeInfo)),
        _faultInfos(ListFaults(_faults)),
        _info{_name.c_str(),
              _wsdlName.c_str(),
              _privilegeId.c_str(),
              nullptr,
              *_result->GetParamTypeInfo(),
              _paramInfos.data(),
              _faultInfos.data(),
              isTask,
              isInternal,
              InternVersionName(version)} {}
   MethodTypeInfoWrapperImpl(const MethodTypeInfoWrapperImpl&) = delete;

   MethodTypeInfo* GetMethodTypeInfo() override { return &_info; }

private:
   // Static, as it runs while the object is still being built. Unlike ListRecords it gathers
   // pointers, so the end mark is a null pointer and not an empty record. A fault must have a real
   // type: a wrapper of no type would put a null in the middle, and the list would seem to end
   // there.
   static std::vector<const TypeInfo*> ListFaults(const Lumarin::RefVector<TypeInfoWrapper>& faults) {
      std::vector<const TypeInfo*> infos;
      for (const Lumarin::Ref<TypeInfoWrapper>& fault : faults)
         infos.push_back(CheckNotNull(fault)->GetTypeInfo());
      infos.push_back(nullptr);
      return infos;
   }

   const std::string _name;
   const std::string _wsdlName;
   const std::string _privilegeId;
   // These three own what the lists below point into. They have to stand before the lists, and the
   // lists before _info, because each is built from the ones above it.
   const Lumarin::Ref<ParamTypeInfoWrapper> _result;
   const Lumarin::RefVector<ParamTypeInfoWrapper> _params;
   const Lumarin::RefVector<TypeInfoWrapper> _faults;
   // Const, because a change could move the buffer that _info points to.
   const std::vector<ParamTypeInfo> _paramInfos;
   const std::vector<const TypeInfo*> _faultInfos;
   MethodTypeInfo _info;
};

class DataTypeInfoWrapperImpl : public virtual DataTypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   // The functions come with `functions`; its other fields don't count.
   DataTypeInfoWrapperImpl(const Lumarin::Ref<TypeInfoWrapper>& type,
                           const Lumarin::Ref<TypeInfoWrapper>& base,
                           const Lumarin::RefVector<PropertyTypeInfoWrapper>& properties,
                           const DataTypeInfo& functions)
      : _type(CheckNotNull(type)),
        _base(base),
        _properties(properties),
        _propertyInfos(ListRecords(_properties, &PropertyTypeInfoWrapper::GetPropertyTypeInfo)),
        _info(functions) {
      // `functions` comes with these three fields empty. They can only be filled now that the
      // members they point to exist.
      _info.type = _type->GetTypeInfo();
      _info.base = GetBaseInfo(_base);
      _info.properties = _propertyInfos.data();
   }
   DataTypeInfoWrapperImpl(const DataTypeInfoWrapperImpl&) = delete;

   DataTypeInfo* GetDataTypeInfo() override { return &_info; }

   std::string GetPropertyName(int index) const override {
      // Bounded by the wrappers and not by the records, whose last one is the end mark with a null
      // name, from which no string may be made. With two properties, 0 and 1 give names, while -1
      // and 2 give an empty string.
      bool isProperty = 0 <= index && index < static_cast<int>(_properties.size());
      return isProperty ? _propertyInfos[index].name : std::string();
   }

   int GetNumProperties() const override { return static_cast<int>(_propertyInfos.size()); }

private:
   const Lumarin::Ref<TypeInfoWrapper> _type;
   const Lumarin::Ref<TypeInfoWrapper> _base;  // may be null
   const Lumarin::RefVector<PropertyTypeInfoWrapper> _properties;
   // Copies of the records in _properties, laid side by side because types read them as an array.
   const std::vector<PropertyTypeInfo> _propertyInfos;
   DataTypeInfo _info;
};

class ManagedTypeInfoWrapperImpl : public virtual ManagedTypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   // _methodObjects gets one null slot for each property and each method: three properties and two
   // methods make five. Its size is fixed here, so the pointer in _info stays good while the slots
   // are filled. Unlike the other lists it has no end mark.
   ManagedTypeInfoWrapperImpl(const Lumarin::Ref<TypeInfoWrapper>& type,
                              const Lumarin::Ref<TypeInfoWrapper>& base,
                              const Lumarin::RefVector<PropertyTypeInfoWrapper>& properties,
                              const Lumarin::RefVector<MethodTypeInfoWrapper>& methods,
                              decltype(ManagedTypeInfo::dispatch) dispatch,
                              decltype(ManagedTypeInfo::createStub) createStub)
      : _type(CheckNotNull(type)),
        _base(base),
        _properties(properties),
        _methods(methods),
        _propertyInfos(ListRecords(_properties, &PropertyTypeInfoWrapper::GetPropertyTypeInfo)),
        _methodInfos(ListRecords(_methods, &MethodTypeInfoWrapper::GetMethodTypeInfo)),
        _methodObjects(_properties.size() + _methods.size()),
        _info{_type->GetTypeInfo(), GetBaseInfo(_base), _propertyInfos.data(),
              _methodInfos.data(),  dispatch,           createStub,
              _methodObjects.data()} {}
   ManagedTypeInfoWrapperImpl(const ManagedTypeInfoWrapperImpl&) = delete;

   ManagedTypeInfo* GetManagedTypeInfo() override { return &_info; }

private:
   // The wrappers of the type, the base, the properties and the methods are held as long as this
   // one, since the record and its lists point into them.
   const Lumarin::Ref<TypeInfoWrapper> _type;
   const Lumarin::Ref<TypeInfoWrapper> _base;  // may be null
   const Lumarin::RefVector<PropertyTypeInfoWrapper> _properties;
   const Lumarin::RefVector<MethodTypeInfoWrapper> _methods;
   const std::vector<PropertyTypeInfo> _propertyInfos;
   const std::vector<MethodTypeInfo> _methodInfos;
   std::vector<ManagedMethod*> _methodObjects;  // filled by the type
   ManagedTypeInfo _info;
};

class EnumTypeInfoWrapperImpl : public virtual EnumTypeInfoWrapper, public Lumarin::ObjectImpl {
public:
   // The pointers must lead to the copies in _tags, since the caller's strings may be gone after
   // the call.
   EnumTypeInfoWrapperImpl(const Lumarin::Ref<TypeInfoWrapper>& type, const std::vector<std::string>& tags)
      : _type(CheckNotNull(type)), _tags(tags) {
      // By reference: a copy made for each turn of the loop would die with it and leave its
      // pointer dangling.
      for (const std::string& tag : _tags)
         _tagPointers.push_back(tag.c_str());
      _tagPointers.push_back(nullptr);
      // Comes last, as each push_back may move the buffer. Only after the final one does data()
      // stay put.
      _info = {_type->GetTypeInfo(), _tagPointers.data()};
   }
   EnumTypeInfoWrapperImpl(const EnumTypeInfoWrapperImpl&) = delete;

   EnumTypeInfo* GetEnumTypeInfo() override { return &_info; }

private:
   const Lumarin::Ref<TypeInfoWrapper> _type;
   // Const, so that the texts stay where _tagPointers expects them.
   const std::vector<std::string> _tags;
   std::vector<const char*> _tagPointers;
   EnumTypeInfo _info;
};

}  // namespace

void CreateTypeInfoWrapper(Type::Kind kind, const std::string& name, const std::string& wsdlName,
                           const std::string& version, Lumarin::Ref<TypeInfoWrapper>& out) {
   out = new TypeInfoWrapperImpl(kind, name, wsdlName, version);
}

// Describes a type that exists already. Its names and version text are copied, so the wrapper
// doesn't refer to the type itself. A null type becomes a wrapper of no type, which can be passed
// on where a null reference would fail the check.
void CreateTypeInfoWrapper(Type* type, Lumarin::Ref<TypeInfoWrapper>& out) {
   if (type == nullptr)
      out = new NullTypeInfoWrapperImpl();
   else
      CreateTypeInfoWrapper(type->GetKind(), type->GetName(), type->GetWsdlName(),
                            type->GetVersion()->ToString(), out);
}

// `type` must not be null; for a property without a type, pass a wrapper made from a null type.
// The same goes for parameters.
void CreatePropertyTypeInfoWrapper(const std::string& name, const std::string& privilegeId,
                                   const std::string& msgIdFormat, const Lumarin::Ref<TypeInfoWrapper>& type,
                                   int flags, const std::string& version,
                                   Lumarin::Ref<PropertyTypeInfoWrapper>& out) {
   out = new PropertyTypeInfoWrapperImpl(name, privilegeId, msgIdFormat, type, flags, version);
}

void CreateParamTypeInfoWrapper(const std::string& name, const std::string& privilegeId,
                                const Lumarin::Ref<TypeInfoWrapper>& type, int flags,
                                const std::string& version, Lumarin::Ref<ParamTypeInfoWrapper>& out) {
   out = new ParamTypeInfoWrapperImpl(name, privilegeId, type, flags, version);
}

// Null references among `params` or `faults` fail the check, but both lists may be empty: the
// record then points to a list with only the end mark.
void CreateMethodTypeInfoWrapper(const std::string& name, const std::string& wsdlName,
                                 const std::string& privilegeId,
                                 const Lumarin::Ref<ParamTypeInfoWrapper>& result,
                                 const Lumarin::RefVector<ParamTypeInfoWrapper>& params,
                                 const Lumarin::RefVector<TypeInfoWrapper>& faults, bool isTask,
                                 bool isInternal, const std::string& version,
                                 Lumarin::Ref<MethodTypeInfoWrapper>& out) {
   out = new MethodTypeInfoWrapperImpl(name, wsdlName, privilegeId, result, params, faults, isTask,
                                       isInternal, version);
}

// `base` may be null, `type` may not. The functions go into the record as they are.
void CreateDataTypeInfoWrapper(const Lumarin::Ref<TypeInfoWrapper>& type,
                               const Lumarin::Ref<TypeInfoWrapper>& base,
                               const Lumarin::RefVector<PropertyTypeInfoWrapper>& properties,
                               decltype(DataTypeInfo::get) get, decltype(DataTypeInfo::set) set,
                               decltype(DataTypeInfo::isSet) isSet, decltype(DataTypeInfo::unset) unset,
                               decltype(DataTypeInfo::create) create,
                               decltype(DataTypeInfo::createArray) createArray,
                               Lumarin::Ref<DataTypeInfoWrapper>& out) {
   // The leading nulls are the fields that the constructor fills from the wrappers. The functions
   // follow in the order in which the record declares them, so a new field there has to be matched
   // here.
   out = new DataTypeInfoWrapperImpl(
      type, base, properties, {nullptr, nullptr, nullptr, get, set, isSet, unset, create, createArray});
}

// As with data types, only `base` may be null among the wrappers.
void CreateManagedTypeInfoWrapper(const Lumarin::Ref<TypeInfoWrapper>& type,
                                  const Lumarin::Ref<TypeInfoWrapper>& base,
                                  const Lumarin::RefVector<PropertyTypeInfoWrapper>& properties,
                                  const Lumarin::RefVector<MethodTypeInfoWrapper>& methods,
                                  decltype(ManagedTypeInfo::dispatch) dispatch,
                                  decltype(ManagedTypeInfo::createStub) createStub,
                                  Lumarin::Ref<ManagedTypeInfoWrapper>& out) {
   out = new ManagedTypeInfoWrapperImpl(type, base, properties, methods, dispatch, createStub);
}

// The tags keep their order in the record, and none at all gives a list with just the null at its
// end.
void CreateEnumTypeInfoWrapper(const Lumarin::Ref<TypeInfoWrapper>& type,
                               const std::vector<std::string>& tags, Lumarin::Ref<EnumTypeInfoWrapper>& out) {
   out = new EnumTypeInfoWrapperImpl(type, tags);
}

}  // namespace Tavor
