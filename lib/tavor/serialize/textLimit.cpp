/*
 * Raises a value's limit by thirty times the least length that it has in a request, and throws if
 * the text counted so far exceeds even that. The length comes from a visitor that walks the value
 * and writes nothing: begin calls add the closing tag, contents add their own length, and end
 * calls add the opening tag if something stood between. Begin and end calls must pair up, since
 * they share one flag for the innermost element and a stack for the open arrays.
 */
#include "textLimit.h"

#include <cstring>
#include <vector>

#include <lumarin/exception.h>

#include <tavor/array.h>
#include <tavor/field.h>
#include "twoWayWalk.h"

namespace Tavor {
namespace {

// How long a value is in a request, at least. Links are short there.
class RequestMeter : public SerializeVisitor, public PropertyObserver {
public:
   unsigned long long GetSize() const { return _size; }

   void Begin(bool, Type**, bool&) override {}
   void End(bool, Type*) override {}

   bool BeginProperty(DataObject* object, DataProperty* property) override {
      if (!property->IsSet(object))
         return false;
      if (!property->IsLink())
         return true;
      Lumarin::Ref<Any> value;
      property->GetObject(object, value);
      // Counted here by key alone and then refused like an unset property, so that the object
      // behind the link adds nothing.
      CountLinks(property->GetName(), value);
      return false;
   }
   void EndProperty() override {}

   void BeginDataObject(Referrer* referrer, DataObjectType**, bool&) override { BeginElement(referrer); }
   void EndDataObject(Referrer* referrer, DataObjectType*) override { EndElement(referrer); }
   // Items have the name of their field; in an any, they may have any.
   void BeginArray(Referrer* referrer, Type*, int&) override {
      const bool isField = referrer->GetKind() == Referrer::STRUCTURE;
      // An array adds no element itself. Its items look up this length, and a nested array pushes
      // its own.
      _itemNames.push_back(isField ? referrer->GetName().size() : 1);
   }
   void EndArray(Referrer*, Type*) override { _itemNames.pop_back(); }
   void BeginAny(Referrer* referrer, Type** type, bool& set) override {
      BeginElement(referrer);
      // The attribute is no content, so it leaves `_isEmpty` alone.
      if (set)
         _size += std::strlen(" x:type=''") + (*type)->GetWsdlName().size();
   }
   void EndAny(Referrer* referrer, Type*) override { EndElement(referrer); }

   // A bool or a number counts as one character, the least that it can take.
   void Value(Referrer* referrer, bool&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, signed char&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, short&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, int&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, long long&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, float&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, double&, bool&) override { Count(referrer, 1); }
   void Value(Referrer* referrer, std::string& value, bool&) override { Count(referrer, value.size()); }
   void Value(Referrer* referrer, Lumarin::System::DateTime&, bool&) override { Count(referrer, 20); }
   void Value(Referrer* referrer, Uri& value, bool&) override { Count(referrer, value.size()); }
   void Value(Referrer* referrer, Binary& value, bool&) override { Count(referrer, value.size()); }
   void Value(Referrer* referrer, std::string&, std::string& moId, bool&) override {
      Count(referrer, moId.size());
   }
   void ValueLink(Referrer* referrer, std::string&, std::string& key, bool&) override {
      Count(referrer, key.size());
   }
   void ValueSecret(Referrer* referrer, std::string& value, bool&) override { Count(referrer, value.size()); }

private:
   void CountLinks(const std::string& name, Any* value) {
      if (const DataArrayBase* array = dynamic_cast<const DataArrayBase*>(value)) {
         // An array of links becomes one element per item, all under the property's name.
         for (int i = 0; i < array->GetLength(); i++)
            CountLinks(name, array->GetAt(i));
      } else if (DataObject* object = Lumarin::NarrowToType<DataObject>(value)) {
         DataProperty* key = object->_GetDataType()->GetProperty("key");
         Referrer referrer(name);
         // A link to an object without a key still costs an empty element.
         Count(&referrer, key->IsSet(object) ? key->GetString(object).size() : 0);
      }
   }

   void Count(Referrer* referrer, std::size_t length) {
      BeginElement(referrer);
      _size += length;
      _isEmpty = _isEmpty && length == 0;
      EndElement(referrer);
   }

   // What an any holds has no element of its own.
   void BeginElement(Referrer* referrer) {
      if (referrer->GetKind() == Referrer::ANONYMOUS)
         return;
      _size += std::strlen("</>") + GetNameLength(referrer);
      _isEmpty = true;
   }
   void EndElement(Referrer* referrer) {
      if (referrer->GetKind() == Referrer::ANONYMOUS)
         return;
      // With the name "abc" and the value "12345", the total is 6 + 5 + 5 = 16; an empty value
      // stops at the first 6.
      if (!_isEmpty)
         _size += std::strlen("<>") + GetNameLength(referrer);
      // The element around this one now has a child, so it needs both tags.
      _isEmpty = false;
   }
   std::size_t GetNameLength(Referrer* referrer) const {
      // Items carry no name of their own, and `GetName()` asserts on them.
      return referrer->GetKind() == Referrer::ARRAY ? _itemNames.back() : referrer->GetName().size();
   }

   unsigned long long _size = 0;
   bool _isEmpty = false;                // the innermost element, so far: it may be <name/>
   std::vector<std::size_t> _itemNames;  // their lengths, for each open array
};

}  // namespace

void TextLimit::Extend() {
   // The value is walked once; later calls only compare.
   if (!_isExtended) {
      RequestMeter meter;
      SerializeObject(_value, &meter, _version, 1);
      // A request of 1,000 characters adds 30,000 to the limit.
      _most += 30 * meter.GetSize();
      _isExtended = true;
   }
   if (_size > _most)
      throw Lumarin::InvalidArgumentException("a value of type " + _value->_GetType()->GetName() +
                                              " has too much that lies deep, or that links lead to");
}

}  // namespace Tavor
