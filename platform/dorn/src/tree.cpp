/*
 * Runs each read, wait and change as one step under _lock: a method locates the path and uses the
 * place before it lets go, as a place holds only until the store changes. Set and Remove tell the
 * listeners in the same step. Replica drives both with the changes of the home tree, in the order
 * given.
 */
#include "tree.h"

namespace Lumarin {
namespace Dorn {

Node Tree::Read(std::string_view path) {
   const std::lock_guard<BriefMutex> lock(_lock);
   const Node* node = _store.Find(_store.Locate(path));
   return node ? *node : Node();
}

Text Tree::ReadDefault(std::string_view path) {
   const std::lock_guard<BriefMutex> lock(_lock);
   return _store.FindDefault(path);
}

Number Tree::GetPublisher(std::string_view path) {
   const std::lock_guard<BriefMutex> lock(_lock);
   const Entry* entry = _store.Locate(path).entry;
   return entry ? entry->publisher : 0;
}

std::string Tree::FindNextChild(std::string_view parent, std::string_view name) {
   const std::lock_guard<BriefMutex> lock(_lock);
   return _store.FindNextChild(parent, name);
}

void Tree::AddWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter) {
   const std::lock_guard<BriefMutex> lock(_lock);
   const Store::Place place = _store.Locate(path);
   const Node* node = _store.Find(place);
   // An unset node counts as "": with known "" the waiter stays, with known "busy" it is woken at
   // once. Checking and adding under one lock lets no change slip in between.
   if (place.IsRemoved() || (node ? *node->text != waiter->known : !waiter->known.empty()))
      waiter->Give(0);
   else
      _listeners.AddWaiter(path, waiter);
}

// Doesn't look at the store: where the array exists, an entry still to be made looks like a
// removed one, and AddWaiter would wake the waiter at once.
void Tree::AddEarlyWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter) {
   const std::lock_guard<BriefMutex> lock(_lock);
   _listeners.AddWaiter(path, waiter);
}

bool Tree::RemoveWaiter(const std::string& path, const std::shared_ptr<Waiter>& waiter) {
   const std::lock_guard<BriefMutex> lock(_lock);
   return _listeners.RemoveWaiter(path, waiter);
}

void Tree::AddWatch(const std::shared_ptr<Watch>& watch) {
   const std::lock_guard<BriefMutex> lock(_lock);
   _listeners.AddWatch(watch);
}

void Tree::RemoveWatch(const std::shared_ptr<Watch>& watch) {
   const std::lock_guard<BriefMutex> lock(_lock);
   _listeners.RemoveWatch(watch);
}

// The change itself is made last, when nothing can fail any more: those that watch must not miss it.
void Tree::Set(const Store::Place& place, const Change& change, Aftermath& aftermath) {
   Nodes::node_type node = Store::MakeNode(place, {change.text, change.author});
   // Whether the node is new must be asked before Put, after which it is there.
   _listeners.NoteSet(change.path, *change.text, !_store.Find(place), aftermath);
   _store.Put(place, std::move(node));
}

// Gives the entry, emptied, when the place is a whole entry. The entry is taken out last, when nothing can
// fail any more.
std::unique_ptr<Entry> Tree::Remove(const Store::Place& place, const std::string& path, int result,
                                    Aftermath& aftermath) {
   // The nodes of a whole entry stay in it while the listeners are told. For a part of an entry or
   // loose nodes, TakeNodes moves them out first.
   const bool isWhole = place.IsWholeEntry();
   Nodes taken = isWhole ? Nodes() : _store.TakeNodes(place);
   Nodes& nodes = isWhole ? place.entry->nodes : taken;
   _listeners.NoteRemoved(path, place.entry ? place.entry->path : std::string_view(), nodes, result,
                          aftermath);
   aftermath.Free(nodes);
   return isWhole ? _store.TakeEntry(place) : nullptr;
}

void Replica::Repeat(const Changes& changes, bool isNews, int result) {
   // Declared before the lock, so it is destroyed after the lock is released.
   Aftermath aftermath;
   const std::lock_guard<BriefMutex> lock(_lock);
   for (const Change& change : changes) {
      // Looked up anew for each change, as the one before may have made or removed the entry.
      const Store::Place place = _store.Locate(change.path);
      if (change.kind == Change::CREATE)
         _store.AddEntry(change.path, change.author);
      else if (change.kind == Change::DECLARE)
         _store.Declare(change.path, change.text);
      else if (place.IsRemoved() || (!place.entry && change.kind == Change::SET && !IsKeepAlive(change.path)))
         continue;  // the home tree has dropped it too
      else if (change.kind == Change::REMOVE)
         Remove(place, change.path, result, aftermath);
      else if (isNews)
         Set(place, change, aftermath);
      else
         _store.Set(place, {change.text, change.author});
      if (IsBelow(change.path, CONNECTIONS)) {
         // Entries ascend by number within an array, so of connections 3 and 7 the last is 7.
         const std::vector<Entry*> connections = _store.ListEntriesBelow(CONNECTIONS);
         _connection = connections.empty() ? 0 : connections.back()->number;
      }
   }
}

void Replica::Lose() {
   Aftermath aftermath;
   const std::lock_guard<BriefMutex> lock(_lock);
   _connection = 0;
   // The arrays stay, so a later wait on an entry that was here is answered as for a removed one.
   _store.Clear();
   _listeners.NoteRemoved("/", "", {}, DORN_TREE_GONE, aftermath);
}

}  // namespace Dorn
}  // namespace Lumarin
