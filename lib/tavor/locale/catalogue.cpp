// Catalogue directories.
//
// A directory holds locale definitions as files, and the messages of each locale in a folder of its name.
// Both kinds of file have lines like
//
//    port.busy = "Port {1,I} is busy"

#include <mutex>

#include <lumarin/string_util.h>
#include <lumarin/system.h>

#include "localeImpl.h"

using Lumarin::Service::Logger;
using Tavor::KeyTable;
using Tavor::ModuleTable;

namespace {

const int BUFFER_SIZE = 32768;

// The files "default.qmsg" and "default.more.qlcl" both belong to the module "default".
std::string GetModule(const std::string& fileName) {
   return fileName.substr(0, fileName.find('.'));
}

// Removes the mark that a catalogue file carries. False when there is none.
bool TakeSignature(KeyTable& table) {
   const auto signature = table.texts.find("signature");
   if (signature == table.texts.end() || signature->second != "sIgNaTuRe")
      return false;
   table.texts.erase(signature);
   return true;
}

bool IsBlankOrComment(const std::string& line) {
   const size_t first = line.find_first_not_of(" \t");
   return first == std::string::npos || line[first] == '#';
}

// Splits a line 'key = "text"'. The text runs to the last quote, so that it may hold quotes itself.
bool SplitEntry(const std::string& line, std::string& key, std::string& text) {
   const size_t equals = line.find('=');
   if (equals == std::string::npos || equals == 0)
      return false;
   const size_t open = line.find('"', equals);
   const size_t close = line.rfind('"');
   if (open == std::string::npos || close <= open)
      return false;
   key = Lumarin::StringUtil::Trim(line.substr(0, equals));
   text = line.substr(open + 1, close - open - 1);
   return true;
}

}  // namespace

void LocaleImpl::AddLocaleData(const std::string& path, bool removable) {
   const Lumarin::Service::HeldLog heldLog;
   std::unique_lock lock(_rwLock);
   Tavor::RemovalRecord* record = nullptr;
   if (removable) {
      RemoveLocaleDataInt(path, false);
      // Kept from the start, so that what an interrupted addition loaded can be removed.
      record = &_removeableExtensionMap[path];
   }

   std::vector<std::string> names;
   const int count = Lumarin::System::File::ListDirectory(path, names);
   for (const std::string& name : names) {
      if (name.find('.') != std::string::npos) {
         AddDefinitionFile(path, name);
         continue;
      }
      const auto found = _localeMap.find(name);
      std::shared_ptr<ModuleTable> modules = found == _localeMap.end() ? nullptr : found->second;
      if (LoadResources(path, name, modules, record ? &(*record)[name] : nullptr)) {
         _localeMap.emplace(name, modules);
         _messageLocales.insert(name);
      }
   }
   if (count <= 0)
      LUMARIN_LOG(_log, Logger::Warning, "No supported locales in directory '%1'.", path);
   else
      LUMARIN_LOG(_log, Logger::Info, "Added locale path %1 to locale map", path);
}

void LocaleImpl::AddDefinitionFile(const std::string& path, const std::string& name) {
   std::shared_ptr<KeyTable> table;
   if (!LoadResourceFile(name, path, table))
      return;
   const std::string module = GetModule(name);
   const bool listsLocales = module == "defloc";
   if (listsLocales && !TakeSignature(*table)) {
      LUMARIN_LOG(_log, Logger::Error, "Invalid locale-definition resource file '%1','%2' - ignored", path,
                  name);
      return;
   }
   _localeResMap.emplace(module, table);
   if (listsLocales) {
      for (const auto& entry : table->texts)
         _dataLocales.emplace(entry.first);
      if (_dataLocales.empty()) {
         LUMARIN_LOG(_log, Logger::Error, "No default locales found in module '%1'.", module);
         throw Tavor::LocaleInitFailedException();
      }
   }
}

// Loads the messages of one locale. `modules` is what the locale has so far, null for a new one.
bool LocaleImpl::LoadResources(const std::string& path, const std::string& locale,
                               std::shared_ptr<ModuleTable>& modules, Tavor::ModuleKeys* record) {
   const std::string directory = path + locale + "/";
   std::vector<std::string> names;
   if (Lumarin::System::File::ListDirectory(directory, names) < 0) {
      LUMARIN_LOG(_log, Logger::Warning, "No files in directory '%1'.", directory);
      return false;
   }
   if (!modules)
      modules = std::make_shared<ModuleTable>();
   for (const std::string& name : names) {
      std::shared_ptr<KeyTable> table;
      if (!LoadResourceFile(name, directory, table))
         continue;
      if (!TakeSignature(*table)) {
         LUMARIN_LOG(_log, Logger::Error, "Invalid resource file '%1' - ignored", directory + name);
         continue;
      }
      const std::string module = GetModule(name);
      MergeResources(*modules, module, directory, table, record ? &(*record)[module] : nullptr);
   }
   if (modules->empty()) {
      LUMARIN_LOG(_log, Logger::Warning, "No valid message files found in directory '%1'.", directory);
      return false;
   }
   return true;
}

// Reads one file. False when it is no catalogue file or can't be opened; lines that can't be read are
// skipped.
bool LocaleImpl::LoadResourceFile(const std::string& name, const std::string& directory,
                                  std::shared_ptr<KeyTable>& out) {
   if (!Lumarin::StringUtil::EndsWith(name, ".qmsg") && !Lumarin::StringUtil::EndsWith(name, ".qlcl"))
      return false;
   const std::string path = directory + name;
   Lumarin::Ref<Lumarin::Reader> file;
   try {
      Lumarin::System::GetSystemFactory()->CreateFileReader(path, file);
   } catch (const Lumarin::FileIOException&) {
      return false;
   }
   Lumarin::Ref<Lumarin::BufferedReader> lines;
   Lumarin::CreateBufferedReader(file, BUFFER_SIZE, lines);

   out = std::make_shared<KeyTable>();
   out->keys = _keyHash;
   std::string line;
   std::string pending;
   std::string key;
   std::string text;
   for (int number = 1; lines->ReadLine(line); number++) {
      pending += line;
      if (!pending.empty() && pending.back() == '\\') {
         pending.pop_back();
         continue;
      }
      if (IsBlankOrComment(pending)) {
         // Nothing to keep.
      } else if (!SplitEntry(pending, key, text)) {
         LUMARIN_LOG(_log, Logger::Warning, "'%1', line %2: Invalid message '%3'", path, number, pending);
      } else if (!out->texts.emplace(*_keyHash->insert(key).first, text).second) {
         LUMARIN_LOG(_log, Logger::Warning, "Duplicate key '%1' in file '%2', only first one is used", key,
                     path);
      }
      pending.clear();
   }
   if (!pending.empty())
      LUMARIN_LOG(_log, Logger::Warning, "Escaped newline at end of file '%1'; message ignored", path);
   return true;
}

// Adds the texts that the module lacks, and notes their keys.
void LocaleImpl::MergeResources(ModuleTable& modules, const std::string& module, const std::string& directory,
                                const std::shared_ptr<KeyTable>& table,
                                std::unordered_set<std::string_view>* newKeys) {
   const auto [existing, isNew] = modules.emplace(module, table);
   for (const auto& [key, text] : table->texts) {
      if (!isNew && !existing->second->texts.emplace(key, text).second) {
         LUMARIN_LOG(_log, Logger::Warning,
                     "Key '%1' in module '%2' under '%3' was previously defined; ignored", std::string(key),
                     module, directory);
      } else if (newKeys) {
         newKeys->insert(key);
      }
   }
}

void LocaleImpl::RemoveLocaleData(const std::string& path) {
   const Lumarin::Service::HeldLog heldLog;
   std::unique_lock lock(_rwLock);
   RemoveLocaleDataInt(path, true);
}

// Takes out the keys that the directory brought. Tables stay, also empty ones: locale objects use them.
void LocaleImpl::RemoveLocaleDataInt(const std::string& path, bool warnIfUnknown) {
   const auto record = _removeableExtensionMap.find(path);
   if (record == _removeableExtensionMap.end()) {
      if (warnIfUnknown)
         LUMARIN_LOG(_log, Logger::Warning, "Locale directory '%1' cannot be removed", path);
      return;
   }
   for (const auto& [locale, modules] : record->second) {
      LUMARIN_LOG(_log, Logger::Trace, "Removing locale '%1' for locale path '%2'", locale, path);
      const auto loaded = _localeMap.find(locale);
      for (const auto& [module, keys] : modules) {
         LUMARIN_LOG(_log, Logger::Trace, "Removing module '%1' in locale '%2' for locale path '%3'", module,
                     locale, path);
         if (loaded == _localeMap.end())
            continue;
         const auto table = loaded->second->find(module);
         if (table == loaded->second->end())
            continue;
         for (std::string_view key : keys)
            table->second->texts.erase(key);
      }
   }
   _removeableExtensionMap.erase(record);
   LUMARIN_LOG(_log, Logger::Info, "Removed locale path %1 from locale map", path);
}
