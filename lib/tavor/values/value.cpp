/*
 * Implements how values are deleted on their last release, and how plain data objects and
 * references compare, measure and copy themselves. FinalDecRef counts for each thread how deep the
 * destructors are nested, and at the limit hands over to DeleteInTurn, so that a long chain of
 * values doesn't exhaust the stack. References are equal when their ids are, and their operators
 * and hash keep to the same rule.
 */
#include <tavor/array.h>

#include <vector>

#include <lumarin/xml.h>

#include <tavor/managedType.h>

namespace Tavor {
namespace {

// A value's destructor releases the values within it. This many destructors run inside each other at most;
// beyond that, values wait in a list until it is their turn.
const int MAX_NESTED_RELEASES = 100;

struct Releases {
   int depth;
   std::vector<const Any*>* waiting;  // the list, while the innermost release works it off
};
// Starts zeroed in each thread: depth 0 and no list.
thread_local Releases sReleases;

// In a chain of 1000 values, 100 destructors nest, the next value is deleted here, and the other
// 899 pass through the list one at a time. The depth stays at the limit meanwhile, so releases
// within these destructors come back here.
void DeleteInTurn(const Any* value, Releases& releases) {
   if (releases.waiting != nullptr) {
      try {
         releases.waiting->push_back(value);
      } catch (const std::bad_alloc&) {
         // Without memory for the list, the value is deleted nested rather than leaked.
         delete value;
      }
      return;
   }
   std::vector<const Any*> waiting;
   releases.waiting = &waiting;
   delete value;
   while (!waiting.empty()) {
      value = waiting.back();
      waiting.pop_back();
      delete value;
   }
   // The list is a local, so the pointer to it must not outlive this call.
   releases.waiting = nullptr;
}

}  // namespace

void Any::FinalDecRef() const {
   Releases& releases = sReleases;
   if (releases.depth == MAX_NESTED_RELEASES) {
      DeleteInTurn(this, releases);
      return;
   }
   releases.depth++;
   delete this;
   releases.depth--;
}

unsigned DataObject::_GetSize(SizeFn sizeFn) const {
   return sizeFn(sizeof(DataObject));
}

bool DataObject::_IsEqual(Any* other, bool) const {
   return other == this || (other != nullptr && other->_GetType() == _GetType());
}

void DataObject::_DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const {
   // The qualified call compares types only, even where a derived class overrides _IsEqual.
   if (!DataObject::_IsEqual(other, false))
      diffSet.modified.push_back(prefix);
}

Uri::Uri(const std::string& text) : std::string(text) {
   Lumarin::Xml::ValidateAnyURI(text);
}

MoRef::MoRef(ManagedObjectType* type, const std::string& id) : _type(type), _id(id) {}

MoRef::MoRef(ManagedObjectType* type, const std::string& id, const Lumarin::Optional<std::string>& serverGuid)
   : _type(type), _id(id), _serverGuid(serverGuid) {}

Type* MoRef::_GetType() const {
   return Tavor::GetType<MoRef>();
}

unsigned MoRef::_GetSize(SizeFn sizeFn) const {
   unsigned size = sizeFn(sizeof(*this)) + sizeFn(GetPrimitiveExtraSize(_id));
   if (_serverGuid.IsSet())
      size += sizeFn(GetPrimitiveExtraSize(_serverGuid.Get()));
   return size;
}

// The copy is the object itself, so a change to one would show in both.
Any* MoRef::_Clone() const {
   return const_cast<MoRef*>(this);
}

bool MoRef::_IsEqual(Any* other, bool) const {
   if (other == this)
      return true;
   const MoRef* that = Lumarin::NarrowOrNull<MoRef>(other);
   // Type and server GUID don't count.
   return that != nullptr && that->_id == _id;
}

void MoRef::_DiffProperties(Any* other, const std::string& prefix, PropertyDiffSet& diffSet) const {
   if (!_IsEqual(other, false))
      diffSet.modified.push_back(prefix);
}

std::string MoRef::ToString() const {
   return _type->GetName() + ":" + _id;
}

bool operator==(const Lumarin::Ref<MoRef>& a, const Lumarin::Ref<MoRef>& b) {
   if (a.Get() == b.Get())
      return true;
   return a.Get() != nullptr && b.Get() != nullptr && a->GetId() == b->GetId();
}

bool operator!=(const Lumarin::Ref<MoRef>& a, const Lumarin::Ref<MoRef>& b) {
   return !(a == b);
}

// Equal references must hash alike, so only the id goes in.
std::size_t hash_value(const Lumarin::Ref<MoRef>& ref) {
   return ref.Get() == nullptr ? 0 : boost::hash<std::string>()(ref->GetId());
}

}  // namespace Tavor
