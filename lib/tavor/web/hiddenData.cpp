#include "hiddenData.h"

#include <algorithm>
#include <vector>

#include <tavor/fault.h>
#include <tavor/soapSerialize.h>
#include "pageTexts.h"
#include "tavor/serialize/writeRaw.h"
#include "tavor/soap/visitor.h"
#include "tavor/types/kinds.h"

namespace Tavor {
namespace {

using Lumarin::Ref;
using Lumarin::Service::Logger;

// How visitors take a value of a primitive kind.
template<class T>
using Passed =
   std::conditional_t<std::is_arithmetic_v<T>, T,
                      std::conditional_t<std::is_same_v<T, Lumarin::System::DateTime>, T&, const T&>>;

// The SOAP writer, but a secret of any kind is one element with a fixed text.
class DiscreetVisitor : public SoapSerializationVisitor {
public:
   typedef SoapSerializationVisitor Base;

   DiscreetVisitor(Lumarin::Writer* writer, Version* version, const char* rootTag, const SecretScope& scope)
      : Base(writer, version, nullptr, rootTag, F_WRAP_ROOT_FAULT), _containers{{nullptr, scope}} {}

   bool HasMetSecret() const { return _hasMetSecret; }
   std::size_t GetLongestText() const { return _longestText; }

   void BeginDataObject(Field* field, Any* object) override {
      if (Open(field, static_cast<DataObject*>(object)))
         Base::BeginDataObject(field, object);
   }
   void EndDataObject(Field* field) override {
      if (Close())
         Base::EndDataObject(field);
   }
   void BeginArray(Field* field, Any* array) override {
      if (Open(field, nullptr))
         Base::BeginArray(field, array);
   }
   void EndArray(Field* field) override {
      if (Close())
         Base::EndArray(field);
   }
   void BeginFault(Field* field, MethodFault* fault) override {
      if (Open(field, fault))
         Base::BeginFault(field, fault);
   }
   void EndFault(Field* field) override {
      if (Close())
         Base::EndFault(field);
   }

#define TAVOR_DISCREET_VALUE(kind, T, Accessor, Operation)         \
   void Operation##Value(Field* field, Passed<T> value) override { \
      if (!Admit(field, GetScope(field)))                          \
         return;                                                   \
      const std::size_t size = GetPrimitiveExtraSize(value);       \
      _longestText = std::max(_longestText, size);                 \
      Base::Operation##Value(field, value);                        \
   }
   TAVOR_PRIMITIVE_KINDS(TAVOR_DISCREET_VALUE)
#undef TAVOR_DISCREET_VALUE

   void MoRefValue(Field* field, MoRef* value) override {
      if (Admit(field, GetScope(field)))
         Base::MoRefValue(field, value);
   }
   void LinkValue(Field* field, const std::string& key) override {
      if (Admit(field, GetScope(field)))
         Base::LinkValue(field, key);
   }
   void EnumValue(Field* field, EnumType* type, const std::string& tag) override {
      if (Admit(field, GetScope(field)))
         Base::EnumValue(field, type, tag);
   }
   void UnsetValue(Field* field) override {
      if (!_containers.back().scope.IsSecret())
         Base::UnsetValue(field);
   }

private:
   struct Container {
      DataObject* object;  // null for an array, and for the document
      SecretScope scope;
   };

   SecretScope GetScope(Field* field) const {
      const Container& around = _containers.back();
      return around.object == nullptr ? around.scope : around.scope.Enter(around.object, field->_field);
   }

   // False for a secret. Where one begins, the fixed text is written.
   bool Admit(Field* field, const SecretScope& scope) {
      if (scope.IsSecret() && !_containers.back().scope.IsSecret()) {
         _hasMetSecret = true;
         Base::StringValue(field, NOT_SHOWN);
      }
      return !scope.IsSecret();
   }

   bool Open(Field* field, DataObject* object) {
      const SecretScope scope = GetScope(field);
      const bool isShown = Admit(field, scope);
      _containers.push_back({object, scope});
      return isShown;
   }

   bool Close() {
      const bool isShown = !_containers.back().scope.IsSecret();
      _containers.pop_back();
      return isShown;
   }

   std::vector<Container> _containers;
   bool _hasMetSecret = false;
   std::size_t _longestText = 0;
};

// The first time goes nowhere, and shows whether the value can be written. Its text isn't kept for the
// second: it may be long, and the client slow to read it.
void Embed(const char* name, Any* value, const SecretScope& scope, DebugBrowseRenderer* renderer,
           Lumarin::Writer* out) {
   const auto write = [&](Lumarin::Writer* writer) {
      const Ref<DiscreetVisitor> visitor(new DiscreetVisitor(writer, renderer->GetVersion(), name, scope));
      SerializeObj(value, visitor, 0);
      return visitor->GetLongestText();
   };
   try {
      renderer->HoldText(write(Ref<Lumarin::Writer>(new Lumarin::CountingWriter())));
   } catch (const Lumarin::Exception& e) {
      LUMARIN_LOG(renderer->GetLogger(), Logger::Verbose, "%1 is left out of the page's hidden data: %2",
                  name, e);
      return;
   }
   write(out);
}

}  // namespace

void EmbedDataObjectData(Any* value, const SecretScope& scope, DebugBrowseRenderer* renderer,
                         Lumarin::Writer* out) {
   if (value == nullptr)
      return;
   WriteRaw(out, MobIslandOpen);
   Embed(MobIslandDataObjectTag, value, scope, renderer, out);
   WriteRaw(out, MobIslandClose);
}

void EmbedManagedObjectData(const Lumarin::RefMap<std::string, Any>& properties,
                            DebugBrowseRenderer* renderer, Lumarin::Writer* out) {
   if (properties.empty())
      return;
   WriteRaw(out, MobIslandOpen);
   for (const auto& [name, value] : properties)
      Embed(name.c_str(), value, {}, renderer, out);
   WriteRaw(out, MobIslandClose);
}

bool HoldsSecret(Any* value, Version* version) {
   const Ref<Lumarin::CountingWriter> nowhere(new Lumarin::CountingWriter());
   const Ref<DiscreetVisitor> visitor(new DiscreetVisitor(nowhere, version, nullptr, {}));
   SerializeObj(value, visitor, 0);
   return visitor->HasMetSecret();
}

}  // namespace Tavor
