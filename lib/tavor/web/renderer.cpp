#include "renderer.h"

#include <algorithm>

#include <tavor/knownCast.h>
#include <tavor/propertyProvider.h>
#include <tavor/simpleText.h>
#include "pageTexts.h"
#include "tavor/serialize/valueDepth.h"
#include "tavor/serialize/writeRaw.h"
#include "tavor/server/ownText.h"
#include "tavor/types/kinds.h"
#include "tavor/watch/valueAtPath.h"

namespace Tavor {
namespace {

using Lumarin::MessageFormatter;
using Lumarin::NarrowToType;
using Lumarin::Ref;
using Lumarin::Writer;
using Lumarin::Http::HTMLEscape;
using Lumarin::Http::HTMLEscapePreserveWhitespace;
using Lumarin::Http::URLEncode;
using Lumarin::Service::Logger;

// A chain of links is embedded this far, which leaves room for the values within the last.
const int MAX_LINK_DEPTH = MAX_VALUE_DEPTH / 2;

// What is escaped of a long text at once.
const std::size_t PIECE = 8192;

// An argument of a format that writes itself when its turn comes, so that no cell is built in memory first.
template<class Render>
Lumarin::PrintFormatter Cell(const Render& render) {
   const auto print = [](Writer*, const Lumarin::PrintFormatter::FormatValue& value, const char*) {
      (*static_cast<const Render*>(value.pointer))();
   };
   return Lumarin::PrintFormatter(print, &render, nullptr);
}

bool IsObjectKind(Type* type) {
   return type->GetKind() == Type::KIND_DATA_OBJECT || type->GetKind() == Type::KIND_FAULT;
}

std::string JoinPath(const std::string& path, const std::string& name) {
   return path.empty() ? name : path + "." + name;
}

// For a quoted text of a script that stands in an address, in an attribute.
std::string EscapeForScript(const std::string& text) {
   std::string escaped;
   for (const char c : text) {
      const bool isLetterOrDigit = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
      if (isLetterOrDigit || std::string_view("._:/[]-").find(c) != std::string_view::npos)
         escaped += c;
      else
         escaped += "\\x" + Lumarin::PrintFormatter::PrintToString(
                               Lumarin::PrintFormatter::FormatInt(static_cast<unsigned char>(c), "%02x"));
   }
   return escaped;
}

// The field "key" of the items. Paths go by what the array itself says that it holds.
DataProperty* FindKeyField(Type* itemType, Any* array) {
   auto* held = dynamic_cast<DataObjectType*>(NarrowToType<ArrayType>(array->_GetType())->GetItemType());
   return held && held->GetProperty("key") ? NarrowToType<DataObjectType>(itemType)->GetProperty("key")
                                           : nullptr;
}

// ports[3] or ports["uplink"]; "" for an item that no path names.
std::string GetItemName(const std::string& array, DataProperty* key, DataObject* item) {
   if (item == nullptr || !key->IsSet(item))
      return "";
   const Type::Kind kind = key->GetType()->GetKind();
   if (kind == Type::KIND_INT)
      return array + "[" + std::to_string(key->GetInt(item)) + "]";
   if (kind == Type::KIND_STRING)
      return PropertyPath(CheckedPropertyPath(array + "[]")[key->GetString(item)]);
   Ref<Any> reference;
   if (kind == Type::KIND_MANAGED_OBJECT)
      key->GetObject(item, reference);
   if (reference == nullptr)
      return "";
   return PropertyPath(CheckedPropertyPath(array + "[]")[NarrowToType<MoRef>(reference)]);
}

// What the type cell says: the value's own type for what is embedded or referred to, else the declared one.
Type* GetShownType(Type* type, Any* value, const DebugBrowseRenderer::Place& place) {
   if (value == nullptr || place.scope.IsSecret() || place.isLink)
      return type;
   if (type->GetKind() == Type::KIND_ANY || (IsObjectKind(type) && !place.linksNested))
      type = value->_GetType();
   return type->GetKind() == Type::KIND_MANAGED_OBJECT ? NarrowToType<MoRef>(value)->GetMoType() : type;
}

}  // namespace

DebugBrowseRenderer::DebugBrowseRenderer(bool qadel, bool displayObjectName, Version* version,
                                         const DebugBrowseAdapter::LookupObject& lookupObject, Logger* logger,
                                         Lumarin::Session* session, const std::string& path,
                                         Lumarin::Http::Response* response)
   : _qadel(qadel),
     _displayObjectName(displayObjectName),
     _version(version),
     _lookupObject(lookupObject),
     _logger(logger),
     _session(session),
     _path(path),
     _response(response) {}

const std::string& DebugBrowseRenderer::GetMappedName(Type* type) {
   std::string& name = _mappedNames[type];
   if (_qadel || !name.empty())
      return _qadel ? type->GetName() : name;
   try {
      const bool isArray = type->GetKind() == Type::KIND_ARRAY;
      if (isArray)
         type = NarrowToType<ArrayType>(type)->GetItemType();
      const bool isManaged = type->GetKind() == Type::KIND_MANAGED_OBJECT;
      name = (isManaged ? "ManagedObjectReference:" : "") + type->GetWsdlName() + (isArray ? "[]" : "");
   } catch (const Lumarin::Exception&) {
      LUMARIN_LOG(_logger, Logger::Verbose, "Caught in GetMappedName for type: %1", type->GetName());
      name = type->GetName();
   }
   return name;
}

const char* DebugBrowseRenderer::GetModeQuery() const {
   return _qadel ? MobQadelQuery : "";
}

std::string DebugBrowseRenderer::GetHomeAddress() const {
   return _qadel ? _path + "/?qadel=1" : _path;
}

std::string DebugBrowseRenderer::GetMethodAddress(const std::string& moId, const std::string& method) const {
   return MessageFormatter::ASPrint(MobMethodAddress, _path, URLEncode(moId), URLEncode(method),
                                    GetModeQuery());
}

// " (name)", or nothing when the object has none that this person may read.
std::string DebugBrowseRenderer::GetNameStringFromMORef(MoRef* reference) {
   static const std::string NAME = "name";
   const char* failure = "Caught in in GetNameStringFromMORef while resolving moid: %1";
   try {
      Ref<ManagedObject> object;
      if (!_displayObjectName || !_lookupObject(reference->GetId(), object) || object == nullptr)
         return "";
      failure = "Caught in in GetNameStringFromMORef while getting name: %1";
      ManagedProperty* property = object->_GetRef()->GetMoType()->GetProperty(NAME);
      Ref<Any> name;
      if (property != nullptr && !property->IsSecret())
         KnownNarrow<PropertyProvider>(object.Get())->_FetchPropertyPath(NAME, name);
      if (auto* text = Lumarin::NarrowOrNull<Primitive<std::string>>(name.Get()))
         return " (" + text->GetValue() + ")";
   } catch (const Lumarin::Exception&) {
      LUMARIN_LOG(_logger, Logger::Verbose, failure, reference->GetId());
   }
   return "";
}

// Internal names keep the order of the description; the others are sorted.
template<class T>
Lumarin::RefVector<T> DebugBrowseRenderer::SelectRows(const Lumarin::RefVector<T>& fields) const {
   Lumarin::RefVector<T> rows;
   std::copy_if(fields.begin(), fields.end(), std::back_inserter(rows),
                [this](T* field) { return IsShown(field); });
   if (!_qadel)
      std::sort(rows.begin(), rows.end(), [](T* a, T* b) { return a->GetName() < b->GetName(); });
   return rows;
}

void DebugBrowseRenderer::RenderManagedObject(ManagedObject* object, Writer* out,
                                              Lumarin::RefMap<std::string, Any>& values) {
   ManagedObjectType* type = NarrowToType<ManagedObjectType>(object->_GetType());
   PropertyProvider* provider = NarrowToType<PropertyProvider>(object);
   Lumarin::RefVector<ManagedProperty> properties;
   type->GetProperties(properties);
   for (ManagedProperty* property : SelectRows(properties)) {
      const std::string& name = property->GetName();
      const Place place = {object->_GetRef(), "", true, SecretScope().Enter(nullptr, property),
                           property->IsLink()};
      Ref<Any> value;
      if (place.scope.IsSecret()) {
         value = new Primitive<std::string>(NOT_SHOWN);
      } else {
         Ref<Core::PropertyCollector::ObjectContent> content;
         provider->_RetrieveContents({PropertyPath(name)}, content);
         if (!content->GetPropSet()->IsEmpty())
            value = content->GetPropSet()->GetAt(0)->GetVal();
      }
      values[name] = value;
      if (const long long size = GetOwnTextSize(value))
         _response->AddHeldBytes(size);
      RenderField(name, property->GetType(), value, place, out);
   }
   WriteRaw(out, MobTableEnd);
   WriteRaw(out, MobLineBreak);
   RenderMethods(object->_GetRef(), type, out);
}

void DebugBrowseRenderer::RenderMethods(MoRef* object, ManagedObjectType* type, Writer* out) {
   Lumarin::RefVector<ManagedMethod> methods;
   type->GetMethods(methods, true);
   std::map<std::string, ManagedMethod*> shown;
   for (ManagedMethod* method : methods)
      if (_qadel || (method->IsVisible(_version) && !method->IsInternal()))
         shown[method->GetName()] = method;

   WriteRaw(out, MobMethodsTableHead);
   const std::string id = EscapeForScript(object->GetId());
   for (const auto& [name, method] : shown) {
      DataField* result = method->GetResult();
      const std::string link = MessageFormatter::ASPrint(MobMethodLink, _path, id, name, _qadel,
                                                         _qadel ? name : method->GetWsdlName());
      MessageFormatter::Print(out, MobMethodRow, result ? GetMappedName(result->GetType()) : MobVoid, link);
   }
}

void DebugBrowseRenderer::RenderDataObject(DataObject* object, const Place& place, Writer* out) {
   Place inner = place;
   for (DataProperty* property : SelectRows(object->_GetDataType()->GetProperties())) {
      Ref<Any> value;
      property->GetAny(object, value);
      inner.scope = place.scope.Enter(object, property);
      inner.isLink = property->IsLink();
      Type* type = property->GetType();
      std::string label = property->GetName();
      if (_qadel && inner.isLink) {
         label = MessageFormatter::ASPrint(MobDataObjectLink, type->GetName(), label);
         type = GetType<std::string>();
      }
      RenderField(label, type, value, inner, out);
   }
}

void DebugBrowseRenderer::RenderItems(ArrayType* type, DataArrayBase* items, const Place& place,
                                      Writer* out) {
   for (int i = 0; i < items->GetLength(); i++) {
      DataObject* item = NarrowToType<DataObject>(items->GetAt(i));
      RenderField("[" + std::to_string(i) + "]", item ? item->_GetType() : type->GetItemType(), item,
                  {place.owner, place.path, false, place.scope}, out);
   }
}

void DebugBrowseRenderer::RenderField(const std::string& name, Type* type, Any* value, const Place& place,
                                      Writer* out) {
   MessageFormatter::Print(out, MobPropertyRow, GetMappedName(GetShownType(type, value, place)), name,
                           Cell([&] { RenderValue(name, type, value, place, out); }));
}

void DebugBrowseRenderer::RenderValue(const std::string& name, Type* type, Any* value, const Place& place,
                                      Writer* out) {
   if (place.scope.IsSecret())
      return WriteRaw(out, NOT_SHOWN);
   if (value == nullptr)
      return WriteRaw(out, MobUnset);
   // A provider gives the keys of links, where data objects have their targets.
   if (type->GetKind() == Type::KIND_ANY || place.isLink)
      type = value->_GetType();

   if (type->GetKind() == Type::KIND_MANAGED_OBJECT)
      return RenderReference(NarrowToType<MoRef>(value), out);
   if (type->GetKind() == Type::KIND_ARRAY)
      return RenderArrayField(name, NarrowToType<ArrayType>(type)->GetItemType(), value, place, out);
   if (!IsObjectKind(type))
      return RenderPrimitive(type, value, out);

   DataObject* object = NarrowToType<DataObject>(value);
   if (place.isLink && (place.linksNested || _qadel || _embedded.count(object) || _depth >= MAX_LINK_DEPTH)) {
      std::string key;
      GetLinkKey(object, key);
      RenderPrimitive(GetType<std::string>(), Ref<Any>(new Primitive<std::string>(key)), out);
   } else if (place.linksNested) {
      RenderPropertyLink(name, place, out);
   } else {
      RenderEmbeddedDataObject(object, place, out);
   }
}

void DebugBrowseRenderer::HoldText(std::size_t size) {
   const long long held = size > PIECE ? 2 * size : 0;  // the text, and what it was made of
   if (held > _heldBytes)
      _response->AddHeldBytes(held - std::exchange(_heldBytes, held));
}

// Holds no escaped copy of a long text.
void DebugBrowseRenderer::RenderText(const std::string& text, Escape* escape, Writer* out) {
   if (text.size() <= PIECE)
      return WriteRaw(out, escape(text));
   HoldText(text.size());
   for (std::size_t start = 0, end; start < text.size(); start = end) {
      end = std::min(start + PIECE, text.size());
      if (text[end] == ' ' && text[end - 1] != ' ' && text[end - 1] != '\n')
         end--;  // a single blank would begin the next piece, and pass for an indentation
      WriteRaw(out, escape(text.substr(start, end - start)));
   }
}

void DebugBrowseRenderer::RenderPrimitive(Type* type, Any* value, Writer* out) {
   Ref<Any> tag;  // the values of an enumeration that is made at run time are plain ints
   if (type->GetKind() == Type::KIND_ENUM && value->_GetType()->GetKind() != Type::KIND_ENUM)
      value = tag = new Primitive<std::string>(NarrowToType<EnumType>(type)->EnumToString(value));
   const bool isString = type->GetKind() == Type::KIND_STRING;
   RenderText(FormatObject(value, 0), isString ? HTMLEscapePreserveWhitespace : HTMLEscape, out);
}

void DebugBrowseRenderer::RenderReference(MoRef* reference, Writer* out) {
   const std::string& id = reference->GetId();
   MessageFormatter::Print(out, MobObjectLink, _path, URLEncode(id), HTMLEscape(id),
                           Cell([&] { RenderText(GetNameStringFromMORef(reference), HTMLEscape, out); }),
                           GetModeQuery());
}

void DebugBrowseRenderer::RenderPropertyLink(const std::string& name, const Place& place, Writer* out) {
   MessageFormatter::Print(out, MobPropertyLink, _path, URLEncode(place.owner->GetId()),
                           Cell([&] { RenderText(JoinPath(place.path, name), URLEncode, out); }),
                           Cell([&] { RenderText(name, HTMLEscape, out); }), GetModeQuery());
}

// Nothing within gets a link, so no path is kept.
void DebugBrowseRenderer::RenderEmbeddedDataObject(DataObject* object, const Place& place, Writer* out) {
   const ValueDepth level(_depth);
   _embedded.insert(object);
   WriteRaw(out, MobEmbeddedDataObjectTable);
   RenderDataObject(object, {place.owner, "", false, place.scope}, out);
   WriteRaw(out, MobTableEnd);
}

void DebugBrowseRenderer::RenderArrayField(const std::string& name, Type* itemType, Any* value,
                                           const Place& place, Writer* out) {
   if (NarrowToType<Collection>(value)->IsEmpty())
      return;
   if (IsPrimitiveKind(itemType->GetKind()))
      return RenderPrimitiveArray(itemType, value, out);
   const bool hasItemPages = place.linksNested && !place.isLink && IsObjectKind(itemType);
   DataProperty* key = hasItemPages ? FindKeyField(itemType, value) : nullptr;
   if (hasItemPages && key == nullptr)
      return RenderPropertyLink(name, place, out);

   const ValueDepth level(_depth);  // an array of any values may hold itself
   const bool namesItems = key != nullptr && !IsSecretField(key);
   const bool showsTypes = place.linksNested && itemType->GetKind() != Type::KIND_MANAGED_OBJECT;
   const DataArrayBase* items = NarrowToType<DataArrayBase>(value);
   Place itemPlace = place;
   WriteRaw(out, MobCleanTable);
   for (int i = 0; i < items->GetLength(); i++) {
      Any* item = items->GetAt(i);
      const std::string itemName = namesItems ? GetItemName(name, key, NarrowToType<DataObject>(item)) : "";
      itemPlace.linksNested = place.isLink ? place.linksNested : !itemName.empty();
      const auto render = [&] { RenderValue(itemName, itemType, item, itemPlace, out); };
      if (showsTypes)
         MessageFormatter::Print(
            out, MobCleanKeyedRow, Cell(render),
            GetMappedName(item ? GetShownType(item->_GetType(), item, itemPlace) : itemType));
      else
         MessageFormatter::Print(out, MobCleanRow, Cell(render));
   }
   WriteRaw(out, MobTableEnd);
}

void DebugBrowseRenderer::RenderPrimitiveArray(Type* itemType, Any* value, Writer* out) {
   if (itemType->GetKind() == Type::KIND_ENUM) {
      Ref<Array<std::string>> tags;
      NarrowToType<EnumType>(itemType)->EnumArrayToStringArray(value, tags);
      return RenderPrimitiveArray(GetType<std::string>(), tags, out);
   }
   WriteRaw(out, MobCleanTable);
   VisitPrimitiveKind(itemType->GetKind(), [&](auto row) {
      typedef typename decltype(row)::Value T;
      const Array<T>* items = NarrowToType<Array<T>>(value);
      for (int i = 0; i < items->GetLength(); i++) {
         if constexpr (std::is_same_v<T, std::string>) {  // as `RenderPrimitive` does, in less time
            MessageFormatter::Print(
               out, MobCleanRow,
               Cell([&] { RenderText('"' + items->GetAt(i) + '"', HTMLEscapePreserveWhitespace, out); }));
         } else {
            const Ref<Any> item(new Primitive<T>(items->GetAt(i)));
            MessageFormatter::Print(out, MobCleanRow, Cell([&] { RenderPrimitive(itemType, item, out); }));
         }
      }
   });
   WriteRaw(out, MobTableEnd);
}

}  // namespace Tavor
