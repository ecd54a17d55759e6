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
#include <vector>

namespace Tavor {

template<class T>
class NameTable {
public:
   NameTable() { Grow(16); }
   NameTable(const NameTable&) = delete;

   // Null for an unknown name.
   T* Find(std::string_view name) const {
      const Entry* entry = FindSlot(*_slots.load(std::memory_order_acquire), name, Hash(name))->load();
      return entry == nullptr ? nullptr : entry->value.load(std::memory_order_acquire);
   }

   // Null takes the name out.
   void Set(std::string_view name, T* value) {
      const std::size_t hash = Hash(name);
      Slot* slot = FindSlot(_generations.back(), name, hash);
      if (Entry* entry = slot->load()) {
         entry->value.store(value, std::memory_order_release);
         return;
      }
      slot->store(&_entries.emplace_back(name, hash, value));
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
      Entry(std::string_view name, std::size_t hash, T* value) : name(name), hash(hash), value(value) {}

      const std::string name;
      const std::size_t hash;
      std::atomic<T*> value;
   };

   // Filled once and never emptied. At least half of the slots of a table are free, so every search ends.
   typedef std::atomic<Entry*> Slot;
   typedef std::vector<Slot> Slots;

   static std::size_t Hash(std::string_view name) { return std::hash<std::string_view>()(name); }

   // The slot that holds the name, or the free one where it belongs.
   template<class AnySlots>
   static auto* FindSlot(AnySlots& slots, std::string_view name, std::size_t hash) {
      for (std::size_t i = hash;; i++) {
         auto& slot = slots[i & (slots.size() - 1)];
         const Entry* entry = slot.load(std::memory_order_acquire);
         if (entry == nullptr || (entry->hash == hash && entry->name == name))
            return &slot;
      }
   }

   void Grow(std::size_t size) {
      Slots& slots = _generations.emplace_back(size);
      for (Entry& entry : _entries)
         FindSlot(slots, entry.name, entry.hash)->store(&entry);
      _slots.store(&slots, std::memory_order_release);
   }

   std::deque<Entry> _entries;
   std::deque<Slots> _generations;
   std::atomic<const Slots*> _slots;  // the last generation
};

}  // namespace Tavor
