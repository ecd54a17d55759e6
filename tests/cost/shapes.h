#pragma once

// Turns the bytes of an input into markup that may cost far more than it weighs.
//
// What makes such markup is always the same: something repeated, alike but for a counter; one long text that
// others stand below or refer to; depth; products of two lists; a value sent once more with small
// differences. What stands where follows the types' own descriptions, so that a new kind of field needs no
// word here.
//
// Each byte makes one choice, and the same bytes make the same text. So a search keeps what costs much,
// changes a byte, and goes on from there.

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include <tavor/managedType.h>
#include <tavor/version.h>

namespace Test {

class Shapes {
public:
   Shapes(const std::uint8_t* input, std::size_t size) : _input(input, input + size) {}

   // An input that has ended chooses the first.
   int Choose(int count) { return TakeByte() % count; }
   bool IsOneIn(int count) { return Choose(count) == 1; }
   template<class T, std::size_t N>
   const T& ChooseFrom(const T (&all)[N]) {
      return all[Choose(N)];
   }
   // Mostly few, sometimes `most`.
   std::size_t ChooseCount(std::size_t most) {
      return static_cast<std::size_t>(std::exp(TakeByte() / 255.0 * std::log(most + 1.0)) + 1e-9) - 1;
   }

   // The next text is for this version, and hardly longer than `room`.
   void Begin(Tavor::Version* version, std::size_t room) {
      _version = version;
      _room = room;
      _text.clear();
      _keys.clear();
      _open.clear();
      _path.clear();
      _counter = _keyCount = 0;
      _longTexts = 1;
      _longLists = 2;
      _depth = IsOneIn(4) ? Choose(90) : 0;
   }
   std::string End() { return std::move(_text); }

   // The place of the next choice. To go back repeats choices; what the round shows in then differs.
   std::size_t position = 0;
   int round = 0;

   void AddArguments(Tavor::ManagedMethod* method) {
      Lumarin::RefVector<Tavor::DataField> parameters;
      method->GetParameters(parameters);
      for (Tavor::DataField* parameter : parameters)
         AddField(parameter);
   }

   // An element that says its type, as it needs none around it.
   void AddAny(const std::string& tag) {
      // Half of them simple, and of each kind.
      static const std::vector<Tavor::Type*> types = FindTypes({"cost."});
      static const std::vector<Tavor::DataField*> kinds =
         GetFields(Tavor::GetTypeMap()->GetType("cost.EveryKindOfField"));
      Tavor::Type* type = IsOneIn(2) ? kinds[Choose(static_cast<int>(kinds.size()))]->GetType()
                                     : types[Choose(static_cast<int>(types.size()))];
      if (!type->IsVisible(_version))
         type = types[0];
      AddValue(IsOneIn(3) ? type->GetArrayType() : type, tag, true);
   }

   // Elements of no type, as headers and signatures may hold them.
   void AddMarkup(int depth = 0) {
      Repeat(_room / 8, [&] {
         static const char* const NAMES[] = {"x:a", "x:b", "y:a", "a", "x:Reference", "operationID"};
         const std::string name =
            IsOneIn(6) ? std::string(1 + ChooseCount(_room / 3), 'n') : ChooseFrom(NAMES);
         const std::string number = IsOneIn(2) ? std::to_string(_counter) : "";
         AddElement(name + number, MakeAttributes(), [&] {
            if (depth < 60 && IsOneIn(2))
               AddMarkup(depth + 1);
            else if (IsOneIn(2))
               _text += MakeText();
         });
      });
   }

   // For the start tag of an element. The prefixes x and y are taken.
   std::string MakeAttributes() {
      std::string attributes;
      const std::size_t count = IsOneIn(3) ? ChooseCount(_room / 12) : 0, start = position;
      for (std::size_t i = 0; i < count && attributes.size() < _room; i++) {
         static const char* const NAMES[] = {"a", "x:a", "y:a", "xmlns:p"};
         position = start;
         attributes += " " + std::string(ChooseFrom(NAMES)) + std::to_string(i) + "=\"u" + MakeText() + "\"";
      }
      return attributes;
   }

   // One is long in each request: more only take its room.
   std::string MakeText() {
      static const char* const UNITS[] = {"k", "&lt;", "\\", "&#34;", ".", "a ", "\xC3\xA9", "%"};
      const std::string number = std::to_string(_counter);
      switch (Choose(10)) {
         case 0: return "";
         case 1:
         case 2: return number + "v" + std::to_string(round);
         case 3: return ChooseFrom(IDS);
         case 4: return Repeated(ChooseFrom(UNITS), ChooseCount(IsFull() ? 3 : 300)) + number;
         case 5:
         case 6:
         case 7:
            if (_longTexts > 0) {
               _longTexts--;
               const std::size_t share = 2 + Choose(6);
               return Repeated(ChooseFrom(UNITS), _room / share);
            }
            return "k" + number;
         default: return "k" + number;
      }
   }

   // A place in a device, often below the last one, and far down in what may stand within itself.
   std::string MakePath(bool leadsToObjects = false) {
      if (!IsOneIn(3) || _path.empty()) {
         _path.clear();
         _pathType = Tavor::GetTypeMap()->GetType("cost.Device");
      }
      for (int parts = 1 + Choose(3); parts > 0; parts--) {
         const std::vector<Tavor::DataField*> fields = GetFields(_pathType);
         if (fields.empty())
            break;
         const auto inner = std::find_if(fields.begin(), fields.end(), [&](Tavor::DataField* field) {
            return !_path.empty() && !field->IsLink() && GetItemType(field->GetType()) == _pathType;
         });
         Tavor::DataField* field =
            inner != fields.end() && IsOneIn(2) ? *inner : fields[Choose(static_cast<int>(fields.size()))];
         Tavor::Type* type = field->IsLink() ? nullptr : field->GetType();
         _path += "." + field->GetName();
         if (dynamic_cast<Tavor::ArrayType*>(type)) {
            type = GetItemType(type);
            const std::vector<Tavor::DataField*> itemFields = GetFields(type);
            if (itemFields.empty() || itemFields[0]->GetName() != "key" ||
                itemFields[0]->GetType()->GetKind() != Tavor::Type::KIND_STRING)
               type = nullptr;
            else
               _path += "[\"" + MakeText() + "\"]";
            if (type == _pathType)
               for (std::size_t depth = ChooseCount(190); depth > 0; depth--)
                  _path += "." + field->GetName() + "[\"a\"]";
         }
         _pathType = type;
      }
      if (!leadsToObjects)
         return _path.substr(1);
      for (Tavor::DataField* field : GetFields(_pathType))
         if (GetItemType(field->GetType())->GetKind() == Tavor::Type::KIND_MANAGED_OBJECT)
            return (_path + "." + field->GetName()).substr(1);
      return "peers";
   }

   // What to report of which objects, and how to come to more of them.
   void AddFilter(const std::string& tag) {
      const auto addPath = [&](const std::string& pathTag, bool leadsToObjects) {
         AddElement(pathTag, "", [&] { _text += MakePath(leadsToObjects); });
      };
      const auto addTraversal = [&] {
         const std::size_t number = _counter;
         _text += "<name>k" + std::to_string(number) + "</name><type>Device</type>";
         addPath("path", true);
         Repeat(3, [&] {
            const std::size_t next = number - std::min(number, _counter);
            _text += "<selectSet><name>k" + std::to_string(next) + "</name></selectSet>";
         });
      };
      AddElement(tag, "", [&] {
         AddElement("propSet", "", [&] {
            _text += "<type>Device</type>";
            Repeat(
               _room / 20, [&] { addPath("pathSet", false); }, 1);
         });
         AddElement("objectSet", "", [&] {
            _text += "<obj type=\"Device\">" + std::string(ChooseFrom(IDS)) + "</obj>";
            Repeat(
               _room / 80, [&] { AddElement("selectSet", " xsi:type=\"TraversalSpec\"", addTraversal); }, 1);
         });
      });
   }

   static constexpr const char* IDS[] = {"device", "lazy", "list", "n1", "n2"};

private:
   struct OpenObject {
      Tavor::Type* type;
      std::size_t position;  // of its choices
   };

   std::uint8_t TakeByte() { return position < _input.size() ? _input[position++] : 0; }
   bool IsFull() const { return _text.size() > _room; }

   static std::string Repeated(const std::string& unit, std::size_t length) {
      std::string text;
      while (text.size() < length)
         text += unit;
      return text;
   }

   static std::vector<Tavor::Type*> FindTypes(const std::vector<std::string>& prefixes) {
      boost::unordered_map<std::string, Tavor::Type*> all;
      Tavor::GetTypeMap()->GetMap(all);
      const std::map<std::string, Tavor::Type*> sorted(all.begin(), all.end());
      std::vector<Tavor::Type*> found;
      for (const auto& [name, type] : sorted)
         if (std::any_of(prefixes.begin(), prefixes.end(), [&name = name](const std::string& prefix) {
                return prefix.empty() ? name.find('.') == std::string::npos : name.rfind(prefix, 0) == 0;
             }))
            found.push_back(type);
      return found;
   }

   static std::vector<Tavor::DataField*> GetFields(Tavor::Type* type) {
      std::vector<Tavor::DataField*> fields;
      if (auto* objectType = dynamic_cast<Tavor::DataObjectType*>(type)) {
         for (Tavor::DataProperty* property : objectType->GetProperties())
            if (property->GetName().rfind("dynamic", 0) != 0)  // what every object has, and nobody uses
               fields.push_back(property);
      } else if (auto* managedType = dynamic_cast<Tavor::ManagedObjectType*>(type)) {
         Lumarin::RefVector<Tavor::ManagedProperty> properties;
         managedType->GetProperties(properties);
         fields.assign(properties.begin(), properties.end());
      }
      return fields;
   }

   static Tavor::Type* GetItemType(Tavor::Type* type) {
      auto* array = dynamic_cast<Tavor::ArrayType*>(type);
      return array ? array->GetItemType() : type;
   }

   template<class Content>
   void AddElement(const std::string& tag, const std::string& attributes, const Content& addContent) {
      _text += "<" + tag + attributes + ">";
      const std::size_t start = _text.size();
      addContent();
      if (_text.size() == start)
         _text.insert(start - 1, "/");
      else
         _text += "</" + tag + ">";
   }

   // Most lists have items that are alike but for the counter.
   template<class Item>
   void Repeat(std::size_t most, const Item& addItem, std::size_t least = 0) {
      const std::size_t count = least + (IsFull() ? 0 : ChooseCount(_longLists > 0 ? most : 4));
      _longLists -= count > 20;
      const bool areAlike = !IsOneIn(4);
      const std::size_t start = position, outerCounter = _counter;
      std::size_t end = position;
      for (_counter = 0; _counter < count && (_counter < least || !IsFull()); _counter++) {
         if (areAlike || _counter > 4)
            position = start;
         const std::size_t own = _counter;
         addItem();
         _counter = own;
         end = std::max(end, position);
      }
      position = end;
      _counter = outerCounter;
   }

   void AddField(Tavor::DataField* field) {
      const std::string& tag = field->GetWsdlName();
      Tavor::Type* type = field->GetType();
      const auto addOne = [&](Tavor::Type* itemType) {
         if (field->IsLink())
            AddElement(tag, "", [&] { _text += ChooseLink(itemType); });
         else
            AddValue(itemType, tag, false);
      };
      _isLinkable = field->IsLinkable();
      if (auto* array = dynamic_cast<Tavor::ArrayType*>(type)) {
         // On the way down, a short list leaves room for what stands deep.
         Tavor::Type* itemType = array->GetItemType();
         const bool leadsOn = _depth > 0 && !field->IsLink() && FindOpen(itemType) != _open.rend();
         Repeat(
            leadsOn ? 2 : _room / 6, [&] { addOne(itemType); }, leadsOn || !field->IsOptional());
      } else {
         addOne(type);
      }
   }

   // The key of an object that stands near.
   std::string ChooseLink(Tavor::Type* type) {
      const std::vector<std::string>& keys = _keys[type];
      if (keys.empty() || IsOneIn(20))
         return MakeText();
      const std::size_t last = keys.size() - 1;  // an object's own key, mostly
      const std::size_t near[] = {last - std::min<std::size_t>(last, 1 + Choose(2)), last, 0,
                                  _counter % keys.size()};
      return keys[ChooseFrom(near)];
   }

   void AddValue(Tavor::Type* type, const std::string& tag, bool saysType) {
      const std::string& wireName = type->GetWsdlName();
      const auto says = [&](const std::string& name) { return saysType ? " xsi:type=\"" + name + "\"" : ""; };
      switch (type->GetKind()) {
         case Tavor::Type::KIND_ANY: return AddAny(tag);
         case Tavor::Type::KIND_DATA_OBJECT: return AddObject(type, tag, saysType);
         case Tavor::Type::KIND_FAULT:
            return AddElement(tag, says("LocalizedMethodFault"), [&] {
               AddObject(type, "fault", true);
               AddElement("localizedMessage", "", [&] { _text += MakeText(); });
            });
         case Tavor::Type::KIND_MANAGED_OBJECT: {
            std::string id = MakeText();  // as for strings: a long one can become an id by one other choice
            if (id.size() < 20) {
               const char* served = ChooseFrom(IDS);
               if (_counter < 10)  // a long list names others, too
                  id = served;
            }
            return AddElement(tag, says("ManagedObjectReference") + " type=\"Device\"", [&] { _text += id; });
         }
         case Tavor::Type::KIND_ARRAY: {
            Tavor::Type* itemType = dynamic_cast<Tavor::ArrayType*>(type)->GetItemType();
            return AddElement(tag, says(wireName), [&] {
               Repeat(_room / 6, [&] { AddValue(itemType, itemType->GetWsdlName(), false); });
            });
         }
         case Tavor::Type::KIND_ENUM:
            return AddElement(tag, says(wireName),
                              [&] { _text += MakeTag(dynamic_cast<Tavor::EnumType*>(type)); });
         default:
            return AddElement(tag, says("xsd:" + wireName), [&] { _text += MakeSimple(type->GetKind()); });
      }
   }

   std::string MakeTag(Tavor::EnumType* type) {
      std::vector<std::string> tags;
      type->GetEnumTags(tags);
      return tags[(Choose(static_cast<int>(tags.size())) + round) % tags.size()];
   }

   std::string MakeSimple(Tavor::Type::Kind kind) {
      static const char* const TYPE_NAMES[] = {"Device", "Device", "Device", "ManagedObject"};
      switch (kind) {
         case Tavor::Type::KIND_BOOLEAN: return Choose(2) ? "true" : "false";
         case Tavor::Type::KIND_DATE_TIME: return "2013-03-05T14:07:09Z";
         case Tavor::Type::KIND_BINARY: return Repeated("AAAA", MakeText().size());
         case Tavor::Type::KIND_TYPE_NAME: return IsOneIn(8) ? MakeText() : ChooseFrom(TYPE_NAMES);
         case Tavor::Type::KIND_METHOD_NAME: return IsOneIn(2) ? MakeText() : "Echo";
         case Tavor::Type::KIND_PROPERTY_PATH: return IsOneIn(8) ? MakeText() : MakePath();
         case Tavor::Type::KIND_STRING:
         case Tavor::Type::KIND_URI: return MakeText();
         default: return std::to_string((_counter + round) % 100);
      }
   }

   std::vector<OpenObject>::reverse_iterator FindOpen(Tavor::Type* type) {
      return std::find_if(_open.rbegin(), _open.rend(),
                          [type](const OpenObject& object) { return object.type == type; });
   }

   // An object within one of its type may look like that one, which again holds one: so values become deep.
   void AddObject(Tavor::Type* declared, const std::string& tag, bool saysType) {
      Tavor::DataObjectType* type = ChooseSubtype(dynamic_cast<Tavor::DataObjectType*>(declared));
      const auto outer = FindOpen(type);
      const std::size_t next = position;
      const bool looksLikeOuter = _depth > 0 && outer != _open.rend();
      if (looksLikeOuter) {
         position = outer->position;
         _depth--;
      }
      _open.push_back({type, position});
      AddElement(tag, saysType || type != declared ? " xsi:type=\"" + type->GetWsdlName() + "\"" : "",
                 [&] { AddFields(type); });
      _open.pop_back();
      if (looksLikeOuter)
         position = next;
   }

   Tavor::DataObjectType* ChooseSubtype(Tavor::DataObjectType* declared) {
      static std::map<Tavor::Type*, std::vector<Tavor::DataObjectType*>> subtypes;
      const auto [found, isNew] = subtypes.try_emplace(declared);
      std::vector<Tavor::DataObjectType*>& choices = found->second;
      if (isNew)
         for (Tavor::Type* type : FindTypes({"cost.", "qadel.query.", "qadel.fault."}))
            if (auto* objectType = dynamic_cast<Tavor::DataObjectType*>(type);
                objectType && objectType->IsA(declared))
               choices.push_back(objectType);
      Tavor::DataObjectType* type =
         choices.empty() ? declared : choices[Choose(static_cast<int>(choices.size()))];
      return type->IsVisible(_version) ? type : declared;
   }

   void AddFields(Tavor::DataObjectType* type) {
      const bool isLinkable = _isLinkable;
      const int share = Choose(4);  // of the optional fields
      for (Tavor::DataField* property : GetFields(type)) {
         const bool isWanted =
            !property->IsOptional() || (!IsFull() && _open.size() < 100 && (share == 3 || Choose(4) < share));
         if (!isWanted || !property->IsVisible(_version))
            continue;
         if (property->GetName() == "key")
            AddKey(type, property->GetType()->GetKind(), isLinkable);
         else
            AddField(property);
      }
   }

   // Mostly one that no other object has.
   void AddKey(Tavor::Type* type, Tavor::Type::Kind kind, bool isLinkable) {
      const std::string number = std::to_string(_keyCount++);
      const bool isText = kind == Tavor::Type::KIND_STRING,
                 isObject = kind == Tavor::Type::KIND_MANAGED_OBJECT;
      const std::string key = isText && IsOneIn(3) ? MakeText() : isText || isObject ? "k" + number : number;
      if (isLinkable)
         _keys[type].push_back(key);
      AddElement("key", isObject ? " type=\"Device\"" : "", [&] { _text += key; });
   }

   const std::vector<std::uint8_t> _input;
   Tavor::Version* _version = nullptr;
   std::size_t _room = 0;
   std::string _text;
   std::map<Tavor::Type*, std::vector<std::string>> _keys;  // of the objects so far that links may lead to
   bool _isLinkable = false;                                // what comes next
   std::vector<OpenObject> _open;
   std::string _path;  // the last, with a dot in front
   Tavor::Type* _pathType = nullptr;
   std::size_t _counter = 0;  // of the innermost list's items
   std::size_t _keyCount = 0;
   std::size_t _depth = 0;              // how many more objects may look like the one around them
   int _longTexts = 0, _longLists = 0;  // that the text may still get
};

}  // namespace Test
