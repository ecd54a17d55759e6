/*
 * Makes references and parts in one call for the value tests, and clones a value without losing
 * its static type.
 */
#pragma once

#include <lumarin/object.h>

#include <hall.h>
#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/moRef.h>

namespace Test {

using Lumarin::Ref;
using Tavor::DataArray;
using Tavor::MoRef;
using Tavor::NewDataArray;

inline MoRef* NewRef(const std::string& id) {
   return new MoRef(Tavor::GetMoType<Tavor::ManagedObject>(), id);
}

inline Part* NewPart(const std::string& key, const Lumarin::Optional<std::string>& label = {}) {
   Part* part = new Part();
   part->SetKey(key);
   part->SetLabel(label);
   return part;
}

template<class T>
T* CloneOf(const Ref<T>& value) {
   // A clone has the class of its source, so the cast holds; value must not be null.
   return static_cast<T*>(value->_Clone());
}

}  // namespace Test
