/*
 * Collects writes in a list and hands it to the connection in one piece at the commit. Reads look
 * in that list first, then in the answer to the last call, and then in the connection's tree,
 * which is refreshed before unless the context is async. A write outside a transaction opens one
 * and commits it at once. Waits and calls sleep on a waiter that they put into the tree.
 */
#include "context.h"

using namespace Lumarin::Dorn;

namespace {

const unsigned int LONGEST_WAIT_MS = 1000;  // between two calls of the wait function

}  // namespace

int DornCtx::Begin() {
   return std::exchange(_isInTransaction, true) ? DORN_BAD_ARGUMENT : 0;
}

int DornCtx::End(bool commit) {
   // The context is emptied before anything can fail, so a refused commit leaves no changes behind
   // for the next transaction.
   Changes changes = std::exchange(_changes, {});
   _removals.clear();
   const bool wasInTransaction = std::exchange(_isInTransaction, false);
   if (!commit)
      return 0;
   if (!wasInTransaction)
      return DORN_BAD_ARGUMENT;
   if (changes.empty())
      return Refresh("/");
   return isAsync ? _db->Post(std::move(changes)) : _db->Commit(std::move(changes));
}

int DornCtx::Write(Change change) {
   if (!_answer.empty() && change.path == _answer.back().path)
      return 0;  // the entry has gone with its answer
   if (change.kind == Change::REMOVE)
      _removals.push_back(_changes.size());
   if (_changes.empty() && _isInTransaction)
      _changes.reserve(8);
   _changes.push_back(std::move(change));
   // End insists on an open transaction, so the flag is raised even for a single write, which is
   // then committed alone.
   return std::exchange(_isInTransaction, true) ? 0 : End(true);
}

int DornCtx::AddEntry(const std::string& array, std::string& entry) {
   Number number = 0;
   if (const int result = _db->Reserve(array, isAsync, number); result < 0)
      return result;
   entry = MakeEntryPath(array, number);
   return entry.size() >= DORN_PATH_SIZE ? DORN_PATH_TOO_LONG : Write({Change::CREATE, entry});
}

// Whether this transaction removes the node for good, or removes it after its change number `since`. Only a
// keyed entry can be written again after its removal.
bool DornCtx::IsRemovedHere(const std::string& path, std::size_t since) const {
   // If change 0 removes a keyed entry and change 1 sets a node below it, that node counts as
   // removed for `since` 0 but not for `since` 1. With a numbered entry it is removed for both.
   for (const std::size_t place : _removals) {
      const std::string& removed = _changes[place].path;
      if (IsBelow(path, removed) && (place >= since || GetEntryNumber(GetLastName(removed)) != 0))
         return true;
   }
   return false;
}

// False when this transaction has left the node alone.
bool DornCtx::ReadHere(const std::string& path, Text& text) const {
   text = nullptr;
   // Goes backwards, so the latest write wins. A later removal turns it into a null text with the
   // result true: known to be unset, and the tree must not be asked.
   for (std::size_t i = _changes.size(); i-- > 0;) {
      if (_changes[i].kind == Change::SET && _changes[i].path == path) {
         if (!IsRemovedHere(path, i))
            text = _changes[i].text;
         return true;
      }
   }
   for (const Change& change : _answer)
      if (change.kind == Change::SET && change.path == path)
         text = change.text;
   return text || IsRemovedHere(path);
}

int DornCtx::Read(const std::string& path, Text& text) {
   if (ReadHere(path, text))
      return 0;
   const int result = Refresh(path);
   if (result == 0)
      text = _db->GetTree().Read(path).text;
   return result;
}

int DornCtx::ReadWithDefault(const std::string& path, Text& text) {
   const int result = Read(path, text);
   if (result == 0 && !text)
      text = _db->GetTree().ReadDefault(path);
   return result;
}

int DornCtx::FindNextSibling(const std::string& path, std::string& sibling) {
   const std::string parent(GetParent(path));
   const std::string_view name = GetLastName(path);
   if (const int result = Refresh(parent + std::string(KEEP_ALIVE)); result < 0)
      return result;
   std::string next(name);
   do {
      next = _db->GetTree().FindNextChild(parent, next);
   } while (!next.empty() && IsRemovedHere(parent + next + '/'));
   // Merges in the entries that the tree doesn't know yet. If the tree offers d after a, and this
   // transaction wrote c and then b, `next` goes from d to c to b.
   for (std::size_t i = 0; i < _changes.size(); ++i) {
      const std::string& written = _changes[i].path;
      if (written.size() <= parent.size() || !IsBelow(written, parent) || IsRemovedHere(written, i))
         continue;
      const std::string_view child = GetFirstName(std::string_view(written).substr(parent.size()));
      if (!IsWildcard(child) && ComesBefore(name, child) && (next.empty() || ComesBefore(child, next)))
         next = child;
   }
   sibling = next.empty() ? next : parent + next + '/';
   return 0;
}

int DornCtx::Wait(const std::string& path, const std::string& known, unsigned int timeoutMs) {
   if (Text own; ReadHere(path, own) && (own ? *own : "") != known)
      return 0;
   if (const int result = Refresh(path); result < 0)
      return result;
   const auto waiter = std::make_shared<Waiter>(known);
   _db->GetTree().AddWaiter(path, waiter);
   while (timeoutMs > 0) {
      // A timeout of 2500 ms is waited for in slices of 1000, 1000 and 500, and the function is
      // called with 1500 and 500 left. It gets a pointer, so it can change the rest; 0 ends the
      // wait.
      const unsigned int slice = std::min(timeoutMs, LONGEST_WAIT_MS);
      if (const std::optional<int> result = waiter->Wait(Lumarin::Deadline::After(slice * 1000LL)))
         return *result;
      timeoutMs -= slice;
      if (timeoutMs > 0 && waitFunc)
         waitFunc(&timeoutMs);
   }
   // A waiter that was still in the tree means that the time is over, which gives 0 just as a
   // change does.
   const bool isOver = _db->GetTree().RemoveWaiter(path, waiter);
   return isOver ? 0 : *waiter->Wait(Lumarin::Deadline::ForTimeout(-1));  // it is being woken
}

int DornCtx::Call(const std::string& path, unsigned int timeoutMs) {
   Changes changes = std::exchange(_changes, {});
   _removals.clear();
   _answer.clear();
   if (!std::exchange(_isInTransaction, false) || changes.empty() || changes[0].kind != Change::CREATE ||
       !IsBelow(path, changes[0].path))
      return DORN_BAD_ARGUMENT;
   const auto waiter = std::make_shared<Waiter>("");
   // The waiter must be in place before the call is posted, or a quick answer could come
   // unnoticed.
   _db->GetTree().AddEarlyWaiter(path, waiter);
   const std::optional<int> result =
      _db->Call(std::move(changes), *waiter, Lumarin::Deadline::After(timeoutMs * 1000LL), _answer);
   _db->GetTree().RemoveWaiter(path, waiter);
   // A timeout gives 0 too, so the caller has to read the node to learn whether an answer came.
   return result.value_or(0);
}

std::optional<int> DornDb::Call(Changes changes, Waiter& waiter, const Lumarin::Deadline& deadline,
                                Changes&) {
   const int result = Post(std::move(changes));
   return result < 0 ? result : waiter.Wait(deadline);
}
