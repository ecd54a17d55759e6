#include "dornWire.h"

#include <atomic>
#include <mutex>

#include <lumarin/config.h>

#include <tavor/array.h>
#include <tavor/managedType.h>
#include <tavor/size.h>
#include "tavor/serialize/configFormat.h"
#include "tavor/serialize/secrets.h"
#include "tavor/values/throwFault.h"

namespace Tavor {
namespace {

using Lumarin::NarrowToType;
using Lumarin::Ref;

// As many as a request over SOAP may have elements.
const std::size_t MOST_ARGUMENT_KEYS = 500000;
const std::size_t LARGE = 1 << 20;  // bytes

// A configuration tree over a text.
struct StoredText {
   explicit StoredText(std::string& text, std::size_t mostKeys = std::string::npos) {
      Lumarin::Service::CreateXmlStringConfig(text, config, mostKeys);
      config->GetView(view);
   }

   Ref<Lumarin::Service::XmlStringConfig> config;
   Ref<Lumarin::Service::Config::View> view;
};

// A tree takes ten times the memory of its text or value, so large ones take turns: four at once, of which
// one may be huge.
std::unique_lock<std::mutex> TakeTurn(std::size_t size) {
   static std::mutex turns[4];
   static std::atomic<unsigned> next{0};
   if (size <= LARGE)
      return {};
   return std::unique_lock<std::mutex>(turns[size > 8 * LARGE ? 0 : next++ % std::size(turns)]);
}

// An argument may come from a stranger: a short text must not become a large value, nor take much memory
// while it is read.
void ReadText(std::string text, bool isArgument, Ref<Any>& out) {
   const std::unique_lock<std::mutex> turn = TakeTurn(isArgument ? text.size() : 0);
   StoredText stored(text, isArgument ? MOST_ARGUMENT_KEYS : std::string::npos);
   stored.config->Load();
   std::string().swap(text);
   DeserializeSentValue(out, *stored.view, WalkLimits(isArgument ? 0 : WalkLimits::MAX_ABSENT_ITEMS));
}

// These take turns too, since a short message may ask for hundreds of large results.
std::string WriteText(Any* value) {
   const std::unique_lock<std::mutex> turn = TakeTurn(EstimateAnySize(value, false));
   std::string text;
   StoredText stored(text);
   SerializeObjectToConfig(value, *stored.view, "/", nullptr);
   stored.config->Save();
   return text;
}

bool IsArray(DataField* field) {
   return field->GetType()->GetKind() == Type::KIND_ARRAY;
}

// For a field that has no value.
void CheckOptional(const std::string& path, DataField* field) {
   if (!field->IsOptional())
      throw Lumarin::NotInitializedException(field->GetType()->GetName(), path);
}

void CheckTags(const std::string& path, Type* itemType, Any* array) {
   try {
      Ref<Array<std::string>> tags;
      NarrowToType<EnumType>(itemType)->EnumArrayToStringArray(array, tags);
   } catch (const Lumarin::InvalidArgumentException&) {
      throw Lumarin::NotInitializedException(itemType->GetName(), path);
   }
}

}  // namespace

void DornWire::PutMoRef(const std::string& path, Any* value) {
   if (MoRef* reference = NarrowToType<MoRef>(value))
      (*this)[path] = reference->GetMoType()->GetName() + ':' + reference->GetId();
}

void DornWire::GetMoRef(const std::string& path, Ref<MoRef>& out) {
   out = nullptr;
   const std::string text = (*this)[path];
   if (text.empty() && !IsSet(path))
      return;
   const std::size_t colon = text.find(':');
   if (colon == std::string::npos)
      ThrowInvalidRequest("");
   const std::string typeName = text.substr(0, colon);
   try {
      out =
         new MoRef(NarrowToType<ManagedObjectType>(GetTypeMap()->GetType(typeName)), text.substr(colon + 1));
   } catch (const Lumarin::TypeMismatchException&) {
      ThrowInvalidType(typeName);
   }
}

void DornWire::PutField(const std::string& path, Type*, Any* value) {
   // The error is logged, and the text has its secrets in the clear.
   if (const int result = Dorn_Set(*this, path.c_str(), WriteText(value)); result < 0)
      throw DornSetError(path, NOT_SHOWN, result);
}

void DornWire::GetField(const std::string& path, Type*, Ref<Any>& out) {
   ReadText((*this)[path], false, out);
}

bool DornWire::CanPutField(const std::string& path, DataField* field, Any* value) {
   if (value != nullptr && !IsArray(field))
      return true;
   if (value != nullptr && !NarrowToType<Collection>(value)->IsEmpty()) {
      Type* itemType = NarrowToType<ArrayType>(field->GetType())->GetItemType();
      if (itemType->GetKind() == Type::KIND_ENUM)
         CheckTags(path, itemType, value);
      return true;
   }
   CheckOptional(path, field);
   return false;
}

bool DornWire::CanGetField(const std::string& path, DataField* field) {
   if (IsSet(path))
      return true;
   CheckOptional(path, field);
   return false;
}

void DornWire::PutNamed(DataField* field, Any* value) {
   const std::string key = '#' + field->GetName();
   if (CanPutField(key, field, value))
      PutField(key, field->GetType(), value);
}

// A text may also hold no value, though no wire writes such a text.
void DornWire::GetNamed(DataField* field, bool isArgument, Ref<Any>& out) {
   const std::string key = '#' + field->GetName();
   Ref<Any> value;
   std::string text = (*this)[key];
   if (!text.empty() || CanGetField(key, field))
      ReadText(std::move(text), isArgument, value);
   const auto* array = IsArray(field) ? dynamic_cast<Collection*>(value.Get()) : nullptr;
   if (value == nullptr || (array != nullptr && array->IsEmpty()))
      CheckOptional(key, field);
   if (value == nullptr && IsArray(field))
      NarrowToType<ArrayType>(field->GetType())->CreateInstance(value);
   out = std::move(value);
}

void DornWire::PutFault(const std::string& entry, MethodFault* fault) {
   (*this)[entry + "status"] = "error";
   (*this)[entry + "status/error/type"] = fault->_GetType()->GetName();
   const DornCurrentPath data(*this, entry + "status/error/data/");
   PutField("#fault", fault->_GetType(), fault);
}

}  // namespace Tavor
