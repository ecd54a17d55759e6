#pragma once

// The nodes of a tree. It knows no locks, listeners or rights: see Tree and HomeTree for those.
//
// Entries come and go, so each keeps the nodes below it. All other nodes are called "loose". What must stay
// true:
//
// - A path in which an entry was once made is an array for ever. A number there that has no entry stands for
//   an entry that was removed. So removed entries leave no trace of their own.
// - No array lies inside an entry.

#include <map>
#include <memory>

#include <boost/intrusive/list.hpp>

#include "change.h"

namespace Lumarin {
namespace Dorn {

class Channel;

struct Node {
   Text text;
   Number writer = 0;
};
template<class T>
using ByPath = std::map<std::string, T, std::less<>>;
typedef ByPath<Node> Nodes;

struct Entry {
   typedef boost::intrusive::list_member_hook<boost::intrusive::link_mode<boost::intrusive::auto_unlink>>
      Hook;

   std::string path;
   Number number = 0;
   Number publisher = 0;
   Nodes nodes;           // by the rest of their paths
   std::size_t size = 0;  // about the memory that it takes

   // The rest is the HomeTree's.
   std::size_t charge = 0;   // what the publisher's quota pays for it: the most that `size` ever was
   bool isAnswered = false;  // the tree's own process has set its status
   bool hasLine = false;     // a thread of the guest awaits the answer at `line`; the entry goes with it
   std::weak_ptr<Channel> line;
   long long toldAt = 0;  // how much the owner's channel had queued when it was last told of the entry
   long long expiry = 0;
   Hook byPublisher;
   Hook byExpiry;
   Hook byQuota;
};
template<Entry::Hook Entry::*HOOK>
using EntryList = boost::intrusive::list<Entry, boost::intrusive::member_hook<Entry, Entry::Hook, HOOK>,
                                         boost::intrusive::constant_time_size<false>>;

// About the memory that a change adds, at most.
std::size_t GetWeight(const Change& change);

class Store {
public:
   // Where a path leads. Valid until the path or the store changes.
   struct Place {
      Number number = 0;       // of the entry that the path lies in; 0 for a loose node
      Entry* entry = nullptr;  // null when that was removed
      std::string_view key;    // among the entry's nodes, or the loose ones

      bool IsRemoved() const { return number != 0 && !entry; }
      bool IsWholeEntry() const { return entry && key.empty(); }
   };
   Place Locate(std::string_view path);
   const Node* Find(const Place& place);  // null when unset
   Text FindDefault(std::string_view path) const;
   bool IsDeclared(const std::string& pattern) const { return _defaults.count(pattern) != 0; }

   // The name that follows `name` among the children of `parent`; "" at the end.
   std::string FindNextChild(std::string_view parent, std::string_view name);
   std::vector<Entry*> ListEntriesBelow(std::string_view path);
   Changes ListKeepAlives() const;  // their defaults and values

   void AddArray(std::string_view path);
   // Null when no new entry can be made there. The entry of a connection comes with its nodes.
   Entry* AddEntry(const std::string& path, Number publisher);
   void Set(const Place& place, const Node& node) { Put(place, MakeNode(place, node)); }
   // The same in two steps, of which only the first needs memory.
   static Nodes::node_type MakeNode(const Place& place, const Node& node);
   void Put(const Place& place, Nodes::node_type made);
   void Declare(const std::string& pattern, const Text& text) { _defaults[pattern] = text; }

   std::unique_ptr<Entry> TakeEntry(const Place& place);
   Nodes TakeNodes(const Place& place);  // the one there and those below, by their keys
   void Clear();                         // but for the arrays

private:
   typedef std::map<Number, std::unique_ptr<Entry>> Array;

   Nodes& GetNodes(const Place& place) { return place.entry ? place.entry->nodes : _loose; }

   Nodes _loose;
   ByPath<Array> _arrays;
   ByPath<Text> _defaults;
   Entry* _recent = nullptr;  // the next path mostly lies in the same entry
};

// The part of a map by paths that lies at or below `top`, for a loop.
template<class Map>
auto RangeBelow(Map& map, std::string_view top) {
   struct Range {
      decltype(map.begin()) first, last;
      auto begin() const { return first; }
      auto end() const { return last; }
   };
   Range range{map.lower_bound(top), {}};
   for (range.last = range.first; range.last != map.end() && IsBelow(range.last->first, top);)
      ++range.last;
   return range;
}

}  // namespace Dorn
}  // namespace Lumarin
