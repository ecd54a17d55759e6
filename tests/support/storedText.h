/*
 * Serializes values into an XML configuration held in a string, and reads them back from such a
 * string. Write changes the configuration's view; the string follows when GetText or TakeText
 * saves it. WriteStored and ReadStored do one direction each with a store of their own.
 */
#pragma once

// Values as the text that a stored configuration is: written below the root "v", and read back.

#include <string>

#include <lumarin/config.h>

#include <tavor/configSerialize.h>

namespace Test {

class StoredText {
public:
   // The configuration works on the member, not on the argument, so the caller's string may go
   // away.
   explicit StoredText(const std::string& text = "") : _text(text) {
      Lumarin::Service::CreateXmlStringConfig(_text, _config);
      _config->Load();
      _config->GetView(_view);
   }

   void Write(Tavor::Any* value, Tavor::Version* version) {
      Tavor::SerializeObjectToConfig(value, *_view, "v", true, version);
   }
   Lumarin::Ref<Tavor::Any> Read(Tavor::Version* version, Tavor::ResultFilter* filter = nullptr) {
      Lumarin::Ref<Tavor::Any> value;
      Tavor::DeserializeObjectFromConfig(value, nullptr, *_view, "v", filter, version);
      return value;
   }

   Lumarin::Service::Config::View& GetView() { return *_view; }
   const std::string& GetText() {
      _config->Save();
      return _text;
   }
   // Moves the text out, so this should be the last use of the store.
   std::string TakeText() {
      _config->Save();
      return std::move(_text);
   }

private:
   std::string _text;
   Lumarin::Ref<Lumarin::Service::XmlStringConfig> _config;
   Lumarin::Ref<Lumarin::Service::Config::View> _view;
};

inline std::string WriteStored(Tavor::Any* value, Tavor::Version* version) {
   StoredText store;
   store.Write(value, version);
   return store.TakeText();
}

inline Lumarin::Ref<Tavor::Any> ReadStored(const std::string& text, Tavor::Version* version) {
   return StoredText(text).Read(version);
}

}  // namespace Test
