#pragma once

// A map from names to objects that any thread may read while one changes it.
//
// Readers take no lock and write to no memory, so that look-ups scale with the processors. Whoever owns the
// table lets one thread at a time change it.
//
// A reader may stand on anything that it once could reach, so nothing of that is freed before the table is.
// Each table of slots that has become too small is half as large as the next: together they take no more room
// than the last one.

#include <atomic>
#include <cstddef>
#include <deque>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Tavor {

// A name to look up. Made once, it serves any number of tables.
struct NameKey {
   NameKey(std::string_view text) : text(text), hash(std::hash<std::string_view>()(text)) {}
   NameKey(const std::string& text) : NameKey(std::string_view(text)) {}

   const std::string_view text;
   const std::size_t hash;
};

template<class T>
class NameTable {
public:
   NameTable() { Grow(16); }
   NameTable(const NameTable&) = delete;

   // Null for an unknown name.
   T* Find(const NameKey& name) const {
      const Entry* entry = Search(*_slots.load(std::memory_order_acquire), name).second;
      return entry == nullptr ? nullptr : entry->value.load(std::memory_order_acquire);
   }

   // Null takes the name out.
   void Set(const NameKey& name, T* value) {
      const auto [slot, entry] = Search(_generations.back(), name);
      if (entry != nullptr) {
         entry->value.store(value, std::memory_order_release);
         return;
      }
      slot->store(&_entries.emplace_back(name, value));
      if (_entries.size() * 2 > _generations.back().size())
         Grow(_generations.back().size() * 2);
   }

   // For the thread that may change the table.
   template<class Visitor>
   void ForEach(Visitor&& visit) const {
      for (const Entry& entry : _entries)
         if (T* value = entry.value.load())
            visit(entry.name, value);
   }

private:
   struct Entry {
      Entry(const NameKey& key, T* value) : name(key.text), hash(key.hash), value(value) {}

      const std::string name;
      const std::size_t hash;
      std::atomic<T*> value;
   };

   // Filled once and never emptied. At least half of the slots of a table are free, so every search ends.
   typedef std::atomic<Entry*> Slot;
   typedef std::vector<Slot> Slots;

   // The slot that holds the name, with its entry; or the free one where the name belongs, with null. The
   // slot may be taken for another name as soon as this returns.
   template<class AnySlots>
   static auto Search(AnySlots& slots, const NameKey& key) {
      for (std::size_t i = key.hash;; i++) {
         auto& slot = slots[i & (slots.size() - 1)];
         Entry* entry = slot.load(std::memory_order_acquire);
         if (entry == nullptr || (entry->hash == key.hash && entry->name == key.text))
            return std::make_pair(&slot, entry);
      }
   }

   void Grow(std::size_t size) {
      Slots& slots = _generations.emplace_back(size);
      for (Entry& entry : _entries)
         Search(slots, entry.name).first->store(&entry);
      _slots.store(&slots, std::memory_order_release);
   }

   std::deque<Entry> _entries;
   std::deque<Slots> _generations;
   std::atomic<const Slots*> _slots;  // the last generation
};

}  // namespace Tavor
