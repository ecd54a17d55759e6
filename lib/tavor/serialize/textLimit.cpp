#include "textLimit.h"

#include <lumarin/exception.h>

#include <tavor/field.h>
#include "visitorBase.h"

namespace Tavor {
namespace {

// How long a value is in a request, at least. Links are short there.
class RequestMeter : public SerializationVisitorBase {
public:
   static unsigned long long Measure(Any* value) {
      const Lumarin::Ref<RequestMeter> meter(new RequestMeter());
      try {
         SerializeObj(value, meter, 0);
      } catch (const Lumarin::Exception&) {
         // It may lack what the version doesn't know.
      }
      return meter->_size;
   }

   void BeginDataObject(Field* field, Any*) override {
      _size += GetNameLength(field) + 3;
      _isEmpty = true;
   }
   void EndDataObject(Field* field) override {
      if (!_isEmpty)
         _size += GetNameLength(field) + 2;
      _isEmpty = false;
   }
   void SimpleValue(Field* field, std::size_t length) override {
      BeginDataObject(field, nullptr);
      _size += length;
      _isEmpty = length == 0;
      EndDataObject(field);
   }

private:
   static std::size_t GetNameLength(Field* field) {
      return field && field->_field ? field->_field->GetName().size() : 1;
   }

   unsigned long long _size = 0;
   bool _isEmpty = false;  // the innermost element, so far: it may be <name/>
};

}  // namespace

void TextLimit::Extend() {
   if (!_isExtended)
      _most += 30 * RequestMeter::Measure(_value);
   _isExtended = true;
   if (_size > _most)
      throw Lumarin::InvalidArgumentException("a value of type " + _value->_GetType()->GetName() +
                                              " has too much that lies deep, or that links lead to");
}

}  // namespace Tavor
