/*
 * Keeps nodes in ordered maps and finds them in two steps: Locate splits a path into an entry and
 * a key among its nodes, or a key among the loose ones, and the other methods work on that Place.
 * Put and TakeNodes keep the entry's size in step with its nodes. _recent caches the entry found
 * last, so whatever takes entries out must reset it.
 */
#include "store.h"

namespace Lumarin {
namespace Dorn {
namespace {

// What the heap and the maps add to the bytes of paths and texts.
const std::size_t ENTRY_OVERHEAD = 512;
const std::size_t NODE_OVERHEAD = 256;

std::size_t GetNodeWeight(std::string_view key, const Text& text) {
   return NODE_OVERHEAD + key.size() + text->size();
}

}  // namespace

// A change has the whole path but an entry stores just the rest, so this is at or above what Put
// adds: "invoke" at "/devices/cmd/#7/op/" gives 256 + 19 + 6 = 281 here and 256 + 3 + 6 = 265
// there.
std::size_t GetWeight(const Change& change) {
   if (change.kind == Change::CREATE)
      return ENTRY_OVERHEAD + change.path.size();
   return change.text ? GetNodeWeight(change.path, change.text) : 0;
}

Store::Place Store::Locate(std::string_view path) {
   if (_recent && IsBelow(path, _recent->path))
      return {_recent->number, _recent, path.substr(_recent->path.size())};
   // A '#' starts an entry's name only if a known array lies right before it. With the array
   // "/devices/cmd/", "/devices/cmd/#7/op/" gives number 7 and key "op/". Had 7 been removed, the
   // number would stay and the entry be null.
   for (std::size_t at = 0; (at = path.find('#', at + 1)) != std::string_view::npos;) {
      const auto array = _arrays.find(path.substr(0, at));
      if (array == _arrays.end())
         continue;
      const std::string_view name = GetFirstName(path.substr(at));
      if (const Number number = GetEntryNumber(name)) {
         const auto entry = array->second.find(number);
         _recent = entry == array->second.end() ? nullptr : entry->second.get();
         return {number, _recent, path.substr(at + name.size() + 1)};
      }
   }
   return {0, nullptr, path};
}

const Node* Store::Find(const Place& place) {
   // GetNodes takes a null entry to mean the loose nodes, so a removed one must be turned away
   // first.
   if (place.IsRemoved())
      return nullptr;
   const Nodes& nodes = GetNodes(place);
   const auto found = nodes.find(place.key);
   return found == nodes.end() ? nullptr : &found->second;
}

Text Store::FindDefault(std::string_view path) const {
   for (const auto& [pattern, text] : _defaults)
      if (Matches(path, pattern))
         return text;
   return nullptr;
}

std::string Store::FindNextChild(std::string_view parent, std::string_view name) {
   const Place place = Locate(parent);
   if (place.IsRemoved())
      return {};
   std::string next;
   const auto offer = [&](std::string_view rest) {
      const std::string_view child = GetFirstName(rest);
      if (!child.empty() && !IsWildcard(child) && ComesBefore(name, child) &&
          (next.empty() || ComesBefore(child, next)))
         next = child;
   };
   for (const auto& node : RangeBelow(GetNodes(place), place.key))
      offer(std::string_view(node.first).substr(place.key.size()));
   // An array right at `parent` goes on after the number in `name`: of 3 and 7, "#3" leads to 7.
   // In a deeper array the entries share one child name, so its first will do.
   for (const auto& [path, array] : RangeBelow(_arrays, parent)) {
      const auto entry = array.upper_bound(path == parent ? GetEntryNumber(name) : 0);
      if (entry != array.end())
         offer(std::string_view(entry->second->path).substr(parent.size()));
   }
   // A declared pattern shows its ancestors too: below "/devices/", the pattern "/devices/cmd/##/"
   // offers "cmd".
   for (const auto& declared : _defaults)
      for (std::string_view child = declared.first; child != "/"; child = GetParent(child))
         if (Matches(parent, GetParent(child)))
            offer(GetLastName(child));
   return next;
}

std::vector<Entry*> Store::ListEntriesBelow(std::string_view path) {
   std::vector<Entry*> entries;
   for (const auto& array : RangeBelow(_arrays, path))
      for (const auto& entry : array.second)
         entries.push_back(entry.second.get());
   return entries;
}

Changes Store::ListKeepAlives() const {
   Changes changes;
   for (const auto& [path, text] : _defaults)
      if (IsKeepAlive(path))
         changes.push_back({Change::DECLARE, path, text});
   for (const auto& [path, node] : _loose)
      if (IsKeepAlive(path))
         changes.push_back({Change::SET, path, node.text, node.writer});
   return changes;
}

void Store::AddArray(std::string_view path) {
   if (_arrays.find(path) == _arrays.end())
      _arrays.try_emplace(std::string(path));
}

Entry* Store::AddEntry(const std::string& path, Number publisher) {
   const std::string_view array = GetParent(path);
   const Number number = GetEntryNumber(GetLastName(path));
   if (number == 0 || Locate(array).number != 0)
      return nullptr;
   auto made = std::make_unique<Entry>();  // whole before anybody can find it
   made->path = path;
   made->number = number;
   made->publisher = publisher;
   made->size = ENTRY_OVERHEAD + path.size();
   // The place is made by hand, since Locate can't find the entry yet. Set needs just the entry
   // and the key.
   if (array == CONNECTIONS) {
      Set({number, made.get(), ""}, {MakeText(""), publisher});
      Set({number, made.get(), "lastError/"}, {MakeText("0"), publisher});
   }
   AddArray(array);
   const auto [entry, isNew] = _arrays.find(array)->second.try_emplace(number, std::move(made));
   // A number that is taken keeps its entry, and the new one is dropped.
   if (!isNew)
      return nullptr;
   return _recent = entry->second.get();
}

Nodes::node_type Store::MakeNode(const Place& place, const Node& node) {
   Nodes made;
   made.try_emplace(std::string(place.key), node);
   return made.extract(made.begin());
}

void Store::Put(const Place& place, Nodes::node_type made) {
   // Must come before the insert, which empties `made`. If the key was there, the old weight goes
   // off below: "error" in place of "done" at "status/" adds 268 and takes 267.
   if (place.entry)
      place.entry->size += GetNodeWeight(place.key, made.mapped().text);
   const auto put = GetNodes(place).insert(std::move(made));
   if (put.inserted)
      return;
   if (place.entry)
      place.entry->size -= GetNodeWeight(place.key, put.position->second.text);
   put.position->second = put.node.mapped();
}

std::unique_ptr<Entry> Store::TakeEntry(const Place& place) {
   // The entry leaves the store, so the cached pointer would dangle. Its array stays, so Locate
   // then reports the number as removed.
   _recent = nullptr;
   return std::move(_arrays.find(GetParent(place.entry->path))->second.extract(place.number).mapped());
}

Nodes Store::TakeNodes(const Place& place) {
   Nodes& nodes = GetNodes(place);
   Nodes taken;
   for (auto range = RangeBelow(nodes, place.key); range.first != range.last;) {
      if (place.entry)
         place.entry->size -= GetNodeWeight(range.first->first, range.first->second.text);
      // Stepping on before the extraction keeps the iterator valid. The keys come in order, so the
      // end is the right hint.
      taken.insert(taken.end(), nodes.extract(range.first++));
   }
   return taken;
}

void Store::Clear() {
   _recent = nullptr;
   _loose.clear();
   _defaults.clear();
   for (auto& array : _arrays)
      array.second.clear();
}

}  // namespace Dorn
}  // namespace Lumarin
