/*
 * Puts what the provider of a rack answers into one line of text, so that tests can compare
 * strings. Watch registers for paths and starts from version 0; Changes then tells what came after
 * the last answer and moves _version on, so its result depends on the calls before it. Contents
 * and Fetch read directly and leave that state alone.
 */
#pragma once

// A watched rack, and what its provider says as short texts.

#include <qadel/core/faults.h>
#include "rackFixture.h"

namespace Test {

inline void Join(std::string& text, const std::string& more) {
   text += (text.empty() ? "" : ", ") + more;
}

inline void JoinMissing(std::string& text, DataArray<MissingProperty>* missing) {
   for (int i = 0; i < missing->GetLength(); i++) {
      MethodFault* fault = missing->GetAt(i)->GetFault();
      auto error = dynamic_cast<Fault::SystemError*>(fault);
      // A SystemError is told by its reason, since tests look for the message; other faults are
      // shown by Brief.
      Join(text, missing->GetAt(i)->GetPath() + " lacks: " + (error ? error->GetReason() : Brief(fault)));
   }
}

inline Layout* NewLayout(const std::string& name, DataArray<Port>* ports = nullptr) {
   Layout* setup = new Layout();
   setup->SetName(name);
   setup->SetPorts(ports);
   return setup;
}

class ProviderTest : public WatchTest {
protected:
   explicit ProviderTest(bool deferred = false) : _rack(new ServedRack("rack-1", deferred)) {}

   // Registers, and gives the first answer.
   std::string Watch(const PropertySet& paths, bool nested = false) {
      // Ends an earlier registration, so that a test can call Watch again with other paths.
      // Version 0 makes the first answer a full one.
      _rack->_UnregisterChangeListener(_listener);
      _paths = paths;
      _nested = nested;
      _version = 0;
      _rack->_RegisterChangeListener(_listener, _paths);
      return Changes();
   }

   // Since the last answer.
   std::string Changes(bool partial = true) {
      Ref<DataArray<Change>> changes;
      Ref<DataArray<MissingProperty>> missing;
      const long long since = _version;
      _version = _rack->_GetChanges(since, _paths, _nested, partial, changes, missing);
      // Without news the version stays and both results are null; with news at least one of them
      // is set.
      EXPECT_EQ(_version == since, !changes && !missing);
      std::string text;
      for (int i = 0; changes && i < changes->GetLength(); i++) {
         Change* change = changes->GetAt(i);
         const std::string& op = GetEnumType<Change::Op>()->GetTag(static_cast<int>(change->GetOp()));
         Join(text, op + " " + change->GetName() + " " + Brief(change->GetVal()));
      }
      if (missing)
         JoinMissing(text, missing);
      return text;
   }

   std::string Contents(const PropertySet& paths) {
      Ref<Core::PropertyCollector::ObjectContent> content;
      _rack->_RetrieveContents(paths, content);
      EXPECT_EQ(content->GetObj(), _rack->_GetRef());
      std::string text;
      for (int i = 0; i < content->GetPropSet()->GetLength(); i++) {
         DynamicProperty* property = content->GetPropSet()->GetAt(i);
         Join(text, property->GetName() + " " + Brief(property->GetVal()));
      }
      JoinMissing(text, content->GetMissingSet());
      return text;
   }

   std::string Fetch(const PropertyPath& path) {
      Ref<Any> value;
      return _rack->_FetchPropertyPath(path, value) ? Brief(value) : "false";
   }

   void FailReading(const std::string& name, const std::function<void()>& fail) {
      // Copies the name and the action, as the hook runs long after this call. It replaces the
      // previous hook, so only one property fails at a time.
      _rack->onRead = [=](const std::string& read) { read == name ? fail() : void(); };
   }

   const Ref<ServedRack> _rack;
   const Ref<Listener> _listener = new Listener();
   PropertySet _paths;
   bool _nested = false;
   long long _version = 0;
};

}  // namespace Test
