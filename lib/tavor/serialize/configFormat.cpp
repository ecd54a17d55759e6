/*
 * Stores a value in a configuration view as flat keys, whose paths tell the place in the value,
 * and reads it back. One visitor serves three kinds of walk: without a value it reads, with a
 * value but no share it measures, and with both it writes. Serializing therefore walks the value
 * twice, and the share is made from the measured size before the view is changed. During a walk a
 * stack of paths says where the visitor stands, so each push needs its pop. The tags and the rules
 * for paths are the stored format, which reading and writing must agree on.
 */
#include "configFormat.h"

#include <algorithm>
#include <utility>
#include <vector>

#include <lumarin/exception.h>
#include <lumarin/panic.h>
#include <lumarin/string_util.h>

#include <qadel/core/faults.h>
#include <tavor/field.h>
#include <tavor/printValue.h>
#include <tavor/version.h>
#include "textLimit.h"
#include "textShare.h"
#include "twoWayWalk.h"

namespace Tavor {
namespace {

const char* const SOURCE = "lib/tavor/serialize/configFormat";
const char* const VERSION_KEY = "_tavor_config_serialize_version";

// Half the memory that a key takes, besides its path and its value.
const std::size_t KEY_SIZE = 65;
// Outside links only the part of a path beyond this size is counted: a path of 230 characters adds
// 30, one of 200 adds nothing.
const std::size_t USUAL_PATH_SIZE = 200;

// How the view stores a value: each type as one of the five that views know.
template<class T>
struct Stored;

// The member pointers let Emit and Collect choose the accessor from the type of the value. A type
// without an entry below does not compile there, because the general template has no body.
#define STORED_AS(T, StoredT, Accessor)                                           \
   template<>                                                                     \
   struct Stored<T> {                                                             \
      typedef StoredT Type;                                                       \
      static constexpr auto get = &Lumarin::Service::Config::View::Get##Accessor; \
      static constexpr auto set = &Lumarin::Service::Config::View::Set##Accessor; \
   };
STORED_AS(bool, bool, Bool)
STORED_AS(signed char, int, Int)
STORED_AS(short, int, Int)
STORED_AS(int, int, Int)
STORED_AS(long long, long long, Long)
STORED_AS(float, double, Double)
STORED_AS(double, double, Double)
STORED_AS(std::string, std::string, String)
#undef STORED_AS

std::size_t GetTextSize(const std::string& value) {
   return Lumarin::Service::XmlStringConfig::GetEscapedSize(value);
}
// Takes the numbers and bool too, which convert to double: they add nothing for their value, only
// for their key.
std::size_t GetTextSize(double) {
   return 0;
}

class ConfigSerializeVisitor : public SerializeVisitor, public PropertyObserver {
public:
   // Reads without a value. Measures it without a share, and writes it with one.
   ConfigSerializeVisitor(Any* value, const TextShare* share, Lumarin::Service::Config::View& view,
                          const std::string& root)
      : _serialize(value != nullptr), _share(share), _view(view), _text(value) {
      // The root stays at the bottom of the stack for the visitor's whole life, so a depth of 1
      // means that no value is open.
      PushPath(root);
   }

   unsigned long long GetMeasured() const { return _text.GetSize(); }

   // The path of what the reading walk has looked at last; empty once it has ended.
   const std::string& GetLastPlace() const { return _lastPlace; }

   void Begin(bool serialize, Type** type, bool& set) override {
      CheckAtRoot(serialize);
      ExchangeType(type, set);
   }
   // The empty place tells Read that the walk came to its end, so a later error is not blamed on
   // the key read last.
   void End(bool serialize, Type*) override {
      CheckAtRoot(serialize);
      _lastPlace.clear();
   }

   // Notes the depth at which the outermost link begins; links inside it leave the mark alone. The
   // root keeps the depth at 1 or more, so 0 can stand for no link.
   bool BeginProperty(DataObject*, DataProperty* property) override {
      if (property->IsLink() && _outermostLink == 0)
         _outermostLink = _currentPath.size();
      return true;
   }
   void EndProperty() override {
      // For a link marked at depth 2, properties within its object end at depth 3 or more and
      // change nothing. The mark goes when the walk is back at 2.
      if (_outermostLink == _currentPath.size())
         _outermostLink = 0;
   }

   // On reading, type comes in as the declared type and goes out as the stored one, which must be
   // the same or derived from it. An object that is not set writes no type, and a missing or empty
   // type name is read as not set. The path is pushed in either case, so EndDataObject must follow
   // in either case.
   void BeginDataObject(Referrer* referrer, DataObjectType** type, bool& set) override {
      Push(referrer);
      if (_serialize) {
         if (set)
            Emit(TypeTag, (*type)->GetName());
         return;
      }
      std::string name;
      set = Collect(TypeTag, name) && !name.empty();
      if (!set)
         return;
      DataObjectType* stored = Lumarin::NarrowToType<DataObjectType>(GetTypeMap()->GetType(name));
      if (!stored->IsA(*type))
         throw Lumarin::TypeMismatchException(name);
      *type = stored;
   }
   void EndDataObject(Referrer*, DataObjectType*) override { Pop(); }

   void BeginArray(Referrer* referrer, Type* itemType, int& length) override {
      Push(referrer);
      const std::string typeName = itemType->GetName() + sArraySuffix;
      if (_serialize) {
         Emit(TypeTag, typeName);
         Emit(ArrayLengthTag, length);
         return;
      }
      std::string storedName;
      bool hasType = Collect(TypeTag, storedName);
      // With neither key the array is empty. A type without a length is reported as missing, a
      // length with no type or another one is a mismatch, and a negative length is refused with
      // its path.
      if (!Collect(ArrayLengthTag, length)) {
         if (hasType)
            FailAsMissing(itemType->GetArrayType(), *referrer);
         length = 0;
      } else if (storedName != typeName) {
         throw Lumarin::TypeMismatchException(typeName);
      } else if (length < 0) {
         throw Lumarin::InvalidArgumentException(_currentPath.back() + '/' + ArrayLengthTag);
      }
   }
   void EndArray(Referrer*, Type*) override { Pop(); }

   // Unlike for a data object, there is no declared type that the stored one must fit.
   void BeginAny(Referrer* referrer, Type** type, bool& set) override {
      Push(referrer);
      ExchangeType(type, set);
   }
   void EndAny(Referrer*, Type*) override { Pop(); }

   void Value(Referrer* referrer, bool& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, signed char& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, short& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, int& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, long long& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, float& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, double& value, bool& set) override { Exchange(referrer, value, set); }
   void Value(Referrer* referrer, std::string& value, bool& set) override { Exchange(referrer, value, set); }

   // Stored as text. On reading, the text made from the old value is overwritten if the key
   // exists, and ignored if it does not, as set is false then.
   void Value(Referrer* referrer, Lumarin::System::DateTime& value, bool& set) override {
      std::string text = value.ToString();
      Exchange(referrer, text, set);
      if (!_serialize && set)
         value = Lumarin::System::DateTime(text);
   }
   void Value(Referrer* referrer, Uri& value, bool& set) override {
      std::string text = value;
      Exchange(referrer, text, set);
      if (!_serialize && set)
         value = Uri(text);
   }
   // Bytes are stored as hexadecimal text. On reading there is nothing to print first, so the text
   // starts empty.
   void Value(Referrer* referrer, Binary& value, bool& set) override {
      std::string text =
         _serialize
            ? Lumarin::PrintFormatter::PrintToString(PrintBytes(value.data(), static_cast<int>(value.size())))
            : std::string();
      Exchange(referrer, text, set);
      if (!_serialize && set)
         Lumarin::StringUtil::ParseBytesFromHexString(text, value);
   }
   void Value(Referrer* referrer, std::string& typeName, std::string& moId, bool& set) override {
      ExchangePair(referrer, typeName, MoIdTag, moId, set);
   }
   void ValueLink(Referrer* referrer, std::string& typeName, std::string& key, bool& set) override {
      ExchangePair(referrer, typeName, LinkKeyTag, key, set);
   }
   void ValueSecret(Referrer* referrer, std::string& value, bool& set) override {
      Value(referrer, value, set);
   }

private:
   // A visitor works in one direction, fixed when it is made. A depth other than 1 here means that
   // a push and a pop did not match.
   void CheckAtRoot(bool serialize) {
      LUMARIN_ASSERT(serialize == _serialize, "serialize == IsSerialize()", SOURCE);
      LUMARIN_ASSERT(_currentPath.size() == 1, "_currentPath.size() == 1", SOURCE);
   }

   // Each entry is the full path, so a pop needs no cutting. From the root cfg come /cfg, then
   // /cfg/disks, then /cfg/disks/e[3]. An empty component repeats the path, which keeps the pops
   // in step.
   void PushPath(const std::string& component) {
      std::string path = _currentPath.empty() ? std::string() : _currentPath.back();
      if (!component.empty() && component[0] != '/')
         path += '/';
      _currentPath.push_back(path + component);
   }

   static std::string GetComponent(Referrer* referrer) {
      switch (referrer->GetKind()) {
         case Referrer::ANONYMOUS: return std::string();
         case Referrer::ARRAY:
            return std::string(ArrayElemTag) + '[' + std::to_string(referrer->GetIndex()) + ']';
         case Referrer::STRUCTURE: return referrer->GetName();
      }
      Lumarin::PanicNotReached(SOURCE, __LINE__);
   }

   void Push(Referrer* referrer) { PushPath(GetComponent(referrer)); }
   // Takes the last place back from /cfg/host/port to /cfg/host when that object ends, so an error
   // raised next names the object and not its last key.
   void Pop() {
      _lastPlace = std::move(_currentPath.back());
      _currentPath.pop_back();
   }

   // Writes the key if there is a share, and otherwise counts what it would take. For the place
   // /cfg/host and the key _type the path has 9 + 1 + 5 = 15 characters. Inside a link, a text
   // with an escaped size of 4 then counts 65 + 15 + 4 = 84; outside links the same key counts
   // nothing.
   template<class T>
   void Emit(const std::string& key, T value) {
      const std::string& place = _currentPath.back();
      const std::size_t pathSize = place.size() + 1 + key.size();
      if (_share != nullptr) {
         std::string path;
         path.reserve(pathSize);  // there may be millions
         path.append(place).append(1, '/').append(key);
         (_view.*Stored<T>::set)(path, std::move(value));
         _share->NoteProgress();
      } else if (_outermostLink != 0) {
         _text.Count(KEY_SIZE + pathSize + GetTextSize(value));
      } else if (pathSize > USUAL_PATH_SIZE) {
         _text.Count(pathSize - USUAL_PATH_SIZE);
      }
   }
   // Notes the place before it looks, so that an error can name a key that is missing. In that
   // case value is left as it was. The cast takes the wider stored type back to the caller's, such
   // as int to short.
   template<class T>
   bool Collect(const std::string& key, T& value) {
      typename Stored<T>::Type stored = {};
      _lastPlace = _currentPath.back() + '/' + key;
      if (!(_view.*Stored<T>::get)(_lastPlace, stored))
         return false;
      value = static_cast<T>(std::move(stored));
      return true;
   }

   // Writes the value if it is set, and takes it away then, or reads it.
   template<class T>
   void Exchange(Referrer* referrer, T& value, bool& set) {
      // A plain value pushes no path but becomes a key below the current one: /cfg/port for the
      // member port. One without a name would have an empty key, so it is stored as /cfg/_value.
      const std::string name = referrer->GetKind() == Referrer::ANONYMOUS ? ValueTag : GetComponent(referrer);
      if (!_serialize)
         set = Collect(name, value);
      else if (set)
         Emit(name, std::move(value));
   }

   void ExchangeType(Type** type, bool& set) {
      if (_serialize) {
         if (set)
            Emit(TypeTag, (*type)->GetName());
         return;
      }
      std::string name;
      set = Collect(TypeTag, name);
      if (set)
         *type = GetTypeMap()->GetType(name);
   }

   // A type name and a text that belong together: half of it is nothing.
   void ExchangePair(Referrer* referrer, std::string& typeName, const char* tag, std::string& text,
                     bool& set) {
      Push(referrer);
      if (!_serialize) {
         // If _type is there and the second key is not, the type name that was already read is
         // cleared again, so the caller does not see half a pair.
         set = Collect(TypeTag, typeName) && Collect(tag, text);
         if (!set) {
            typeName.clear();
            text.clear();
         }
      } else if (set) {
         Emit(TypeTag, typeName);
         Emit(tag, text);
      }
      Pop();
   }

   const bool _serialize;
   const TextShare* const _share;
   Lumarin::Service::Config::View& _view;
   std::vector<std::string> _currentPath;  // the innermost last; the root path alone outside a value
   std::string _lastPlace;
   std::size_t _outermostLink = 0;  // the length of _currentPath where it stands; 0 outside links
   TextLimit _text;                 // what links and long paths add
};

// Walks with a visitor that has no value and so reads. An error about a value that is not set is
// thrown again as the same type, with the place added, so handlers for that type still work.
void Read(Lumarin::Ref<Any>& result, Lumarin::Service::Config::View& view, const std::string& root,
          ResultFilter* filter, Version* version, const WalkLimits& limits) {
   ConfigSerializeVisitor visitor(nullptr, nullptr, view, root);
   try {
      DeserializeObject(result, &visitor, filter, version, limits);
   } catch (const Lumarin::NotInitializedException& e) {
      // With no place to add, the exception goes on unchanged.
      if (visitor.GetLastPlace().empty())
         throw;
      // Spaces at the end are cut before the place is added. For a message of nothing but spaces
      // the search gives npos, and npos + 1 wraps to 0, which leaves an empty text.
      const std::string& message = e.GetMessage();
      throw Lumarin::NotInitializedException(message.substr(0, message.find_last_not_of(' ') + 1) + " at " +
                                             visitor.GetLastPlace());
   }
}

}  // namespace

// These names are part of the stored data: after a change to one of them, values written earlier
// can no longer be read.
const char* const TypeTag = "_type";
const char* const ArrayLengthTag = "_length";
const char* const ArrayElemTag = "e";
const char* const MoIdTag = "moid";
const char* const LinkKeyTag = "_key";
const char* const ValueTag = "_value";

void SerializeObjectToConfig(Any* value, Lumarin::Service::Config::View& view, const std::string& root,
                             bool clear, Version* version) {
   // Without a share this walk only counts and leaves the view alone. It must use the same value
   // and version as the writing walk, or the measure would not fit what is written.
   ConfigSerializeVisitor measuring(value, nullptr, view, root);
   SerializeObject(value, &measuring, version);
   // Comes before the first change to the view, so an exception up to here leaves the old contents
   // in place.
   const TextShare share(measuring.GetMeasured());
   // Without this, old keys that the new value does not write stay behind: a member that is no
   // longer set would be read back with its old value.
   if (clear)
      view.Remove(root);
   // The key does not depend on root, so a view holds one version for all the values in it.
   // Written after the removal, it cannot be lost if root takes in the whole view.
   if (version != nullptr)
      view.SetString(VERSION_KEY, version->ToString());
   try {
      ConfigSerializeVisitor writing(value, &share, view, root);
      SerializeObject(value, &writing, version);
   } catch (...) {  // no memory is left: half a value would be read as a whole one
      // This also takes away what stood under root before the call, even where clear is false.
      view.Remove(root);
      throw;
   }
}

void SerializeObjectToConfig(Any* value, Lumarin::Service::Config::View& view, const std::string& root,
                             Version* version) {
   SerializeObjectToConfig(value, view, root, false, version);
}

void DeserializeObjectFromConfig(Lumarin::Ref<Any>& result, Type*, Lumarin::Service::Config::View& view,
                                 const std::string& root, ResultFilter* filter, Version* version) {
   // A version stored in the view takes precedence over the caller's, which serves only when there
   // is none. The type parameter is not used, as the stored type names decide.
   std::string versionName;
   if (view.GetString(VERSION_KEY, versionName))
      version = GetVersionMap()->GetVersion(versionName);
   Read(result, view, root, filter, version, WalkLimits());
}

// Reads a value under the limits that the caller sets, where DeserializeObjectFromConfig uses the
// default ones. The sender may not choose the version: a view that names one is refused before
// anything of the value is read.
void DeserializeSentValue(Lumarin::Ref<Any>& result, Lumarin::Service::Config::View& view,
                          const WalkLimits& limits) {
   std::string versionName;
   if (view.GetString(VERSION_KEY, versionName))
      throw Fault::InvalidArgument::Exception(new Fault::InvalidArgument());
   Read(result, view, "/", nullptr, nullptr, limits);
}

}  // namespace Tavor
