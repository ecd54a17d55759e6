/*
 * Estimates how much memory a value takes, in one of two ways. By default the value adds up its
 * own size through `_GetSize`; if the setting or `SetUseSizingVisitor` says so, `SizingVisitor`
 * walks through it and adds fixed amounts instead. The choice is kept for the whole process in
 * `sUseSizingVisitor`.
 */
#include <tavor/size.h>

#include <atomic>

#include <lumarin/setting.h>
#include <lumarin/system.h>

#include <tavor/serializeVisitor.h>

namespace Tavor {
namespace {

// Adds up a fixed amount for each item of a value, and the room that texts and bytes take.
class SizingVisitor : public SerializeVisitor {
public:
   unsigned GetSize() const { return _size; }

   void Begin(bool, Type**, bool&) override {}
   void End(bool, Type*) override {}
   // An object that isn't set still counts 4 for itself, and the flag then keeps its fields from
   // adding anything. A set object with an int and an unset string comes to 4 + 8 + 4 = 16.
   void BeginDataObject(Referrer*, DataObjectType**, bool& set) override {
      _size += 4;
      _isInUnsetObject = !set;
   }
   void EndDataObject(Referrer*, DataObjectType*) override { _isInUnsetObject = false; }
   void BeginArray(Referrer*, Type*, int&) override { _size += 4; }
   void EndArray(Referrer*, Type*) override {}
   void BeginAny(Referrer*, Type**, bool&) override {}
   void EndAny(Referrer*, Type*) override {}

   void Value(Referrer*, bool&, bool&) override { Add(2); }
   void Value(Referrer*, signed char&, bool&) override { Add(2); }
   void Value(Referrer*, short&, bool&) override { Add(4); }
   void Value(Referrer*, int&, bool&) override { Add(8); }
   void Value(Referrer*, long long&, bool&) override { Add(12); }
   void Value(Referrer*, float&, bool&) override { Add(8); }
   void Value(Referrer*, double&, bool&) override { Add(12); }
   void Value(Referrer*, std::string& value, bool& set) override { Add(4, value, set); }
   void Value(Referrer*, Lumarin::System::DateTime&, bool& set) override { Add(set ? 48 : 0); }
   void Value(Referrer*, Uri& value, bool& set) override { Add(8, value, set); }
   void Value(Referrer*, Binary& value, bool& set) override { Add(16, value, set); }
   // Of a reference, just the second text adds to the fixed 20; an unset one adds nothing.
   void Value(Referrer*, std::string&, std::string& moId, bool& set) override {
      if (set)
         Add(20, moId, set);
   }
   // A link counts the same however long its texts are.
   void ValueLink(Referrer*, std::string&, std::string&, bool& set) override { Add(set ? 4 : 0); }
   void ValueSecret(Referrer* referrer, std::string& value, bool& set) override {
      Value(referrer, value, set);
   }

private:
   // The other `Add` ends here too, so this one test covers all single values.
   void Add(unsigned size) { _size += _isInUnsetObject ? 0 : size; }

   template<class T>
   void Add(unsigned size, const T& value, bool set) {
      // The text is looked at only if it is set; otherwise the fixed part counts alone.
      Add(size + (set ? GetPrimitiveExtraSize(value) : 0));
   }

   unsigned _size = 0;
   bool _isInUnsetObject = false;
};

enum { NOT_READ_YET = -1, OFF = 0, ON = 1 };
std::atomic<int> sUseSizingVisitor(NOT_READ_YET);

bool UsesSizingVisitor() {
   // The setting is read at the first estimate and not again, so later changes to it have no
   // effect. If `SetUseSizingVisitor` was called before, it isn't read at all.
   if (sUseSizingVisitor == NOT_READ_YET) {
      const bool use = Lumarin::Service::GetBoolSetting("tavor/useSizingVisitor", false);
      sUseSizingVisitor = use ? ON : OFF;
   }
   return sUseSizingVisitor == ON;
}

}  // namespace

unsigned EstimateAnySize(Any* value, bool onHeap) {
   if (value == nullptr)
      return 0;
   if (UsesSizingVisitor()) {
      // `onHeap` makes no difference on this way.
      SizingVisitor visitor;
      SerializeObject(value, &visitor, nullptr, 1);
      return visitor.GetSize();
   }
   return value->_GetSize(onHeap ? Lumarin::System::GetAllocSizeOnHeap : Lumarin::System::GetAllocSize);
}

void SetUseSizingVisitor(bool use) {
   sUseSizingVisitor = use ? ON : OFF;
}

}  // namespace Tavor
