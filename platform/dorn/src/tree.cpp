#include "tree.h"

namespace Lumarin {
namespace Dorn {

Node Tree::Read(std::string_view path) {
   const std::lock_guard<std::mutex> lock(_lock);
   const Node* node = _store.Find(_store.Locate(path));
   return node ? *node : Node();
}

Text Tree::ReadDefault(std::string_view path) {
   const std::lock_guard<std::mutex> lock(_lock);
   return _store.FindDefault(path);
}

Number Tree::GetPublisher(std::string_view path) {
   const std::lock_guard<std::mutex> lock(_lock);
   const Entry* entry = _store.Locate(path).entry;
   return entry ? entry->publisher : 0;
}

std::string Tree::FindNextChild(std::string_view parent, std::string_view name) {
   const std::lock_guard<std::mutex> lock(_lock);
   return _store.FindNextChild(parent, name);
}

int Tree::Wait(const std::string& path, const std::string& known, const Deadline& deadline) {
   const auto waiter = std::make_shared<Waiter>();
   waiter->known = known;
   std::unique_lock<std::mutex> lock(_lock);
   const Store::Place place = _store.Locate(path);
   const Node* node = _store.Find(place);
   if (place.IsRemoved() || (node ? *node->text != known : !known.empty()))
      return 0;
   _listeners.AddWaiter(path, waiter);
   lock.unlock();
   if (const std::optional<int> result = waiter->Wait(deadline))
      return *result;
   lock.lock();
   if (_listeners.RemoveWaiter(path, waiter))
      return 1;
   lock.unlock();
   return *waiter->Wait(Deadline::ForTimeout(-1));  // it is being woken
}

void Tree::AddWatch(const std::shared_ptr<Watch>& watch) {
   const std::lock_guard<std::mutex> lock(_lock);
   _listeners.AddWatch(watch);
}

void Tree::RemoveWatch(const std::shared_ptr<Watch>& watch) {
   const std::lock_guard<std::mutex> lock(_lock);
   _listeners.RemoveWatch(watch);
}

void Tree::Set(const Store::Place& place, const Change& change, Aftermath& aftermath) {
   _listeners.NoteSet(change.path, *change.text, _store.Set(place, {change.text, change.author}), aftermath);
}

// Gives the entry, emptied, when the place is a whole one.
std::unique_ptr<Entry> Tree::Remove(const Store::Place& place, const std::string& path,
                                    Aftermath& aftermath) {
   std::unique_ptr<Entry> entry = place.IsWholeEntry() ? _store.TakeEntry(place) : nullptr;
   Nodes nodes = entry ? std::exchange(entry->nodes, {}) : _store.TakeNodes(place);
   _listeners.NoteRemoved(path, place.entry ? place.entry->path : std::string_view(), nodes, 0, aftermath);
   aftermath.Free(std::move(nodes));
   return entry;
}

void Replica::Repeat(const Changes& changes, bool isNews) {
   Aftermath aftermath;
   const std::lock_guard<std::mutex> lock(_lock);
   for (const Change& change : changes) {
      const Store::Place place = _store.Locate(change.path);
      if (change.kind == Change::CREATE)
         _store.AddEntry(change.path, change.author);
      else if (change.kind == Change::DECLARE)
         _store.Declare(change.path, change.text);
      else if (place.IsRemoved() || (!place.entry && change.kind == Change::SET && !IsKeepAlive(change.path)))
         continue;  // the home tree has dropped it too
      else if (change.kind == Change::REMOVE)
         Remove(place, change.path, aftermath);
      else if (isNews)
         Set(place, change, aftermath);
      else
         _store.Set(place, {change.text, change.author});
      if (IsBelow(change.path, CONNECTIONS))
         _hasConnectionNode = !_store.ListEntriesBelow(CONNECTIONS).empty();
   }
}

void Replica::Lose() {
   Aftermath aftermath;
   const std::lock_guard<std::mutex> lock(_lock);
   _hasConnectionNode = false;
   _store.Clear();
   _listeners.NoteRemoved("/", "", {}, DORN_TREE_GONE, aftermath);
}

}  // namespace Dorn
}  // namespace Lumarin
