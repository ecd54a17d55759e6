// The plain functions: they check their arguments, bring paths into the plain form, and leave the rest to the
// context or the connection.

#include <dorn/dorn.h>

#include <charconv>
#include <cstring>

#include <lumarin/log.h>

#include "context.h"

using namespace Lumarin::Dorn;

namespace {

// The last index of `flags`. A push is refused at this depth, so the raised depth still lies
// within the array.
const int DEEPEST = std::size(DorndeclState().flags) - 1;

// `out` must have room for DORN_PATH_SIZE characters. The longest path that fits has one less,
// because of the final NUL, which `copy` doesn't write itself. On an error `out` stays as it was.
int GiveOut(std::string_view path, char* out) {
   if (!out)
      return DORN_BAD_ARGUMENT;
   if (path.size() >= DORN_PATH_SIZE)
      return DORN_PATH_TOO_LONG;
   out[path.copy(out, path.size())] = '\0';
   return 0;
}

// Both give what `action` gives for the plain form of the path. When the path has none, they give the error.
template<class Action>
int WithAbsolutePath(const char* path, Action action) {
   std::string plain;
   const int result = Resolve("/", path, plain);
   return result < 0 ? result : action(plain);
}

// The context is checked before the action runs, so actions may use it freely. They get the plain
// path as their own string and may move from it.
template<class Action>
int WithPath(DornCtx* ctx, const char* path, Action action) {
   std::string plain;
   const int result = ctx ? Resolve(ctx->currentPath, path, plain) : DORN_BAD_ARGUMENT;
   return result < 0 ? result : action(plain);
}

// The same for a child of the place where the declaration stands. The state keeps the result.
template<class Action>
int WithDeclaredPath(DorndeclState* state, const char* name, Action action) {
   if (!state)
      return DORN_BAD_ARGUMENT;
   // The array belongs to the caller and may lack a final NUL, so the search for its end stops at
   // its size.
   const std::string parent(state->path, strnlen(state->path, sizeof state->path));
   return state->result = name ? WithAbsolutePath((parent + '/' + name).c_str(), action) : DORN_BAD_ARGUMENT;
}

}  // namespace

// Zero and positive codes both count as success: several functions here give 1 for "nothing
// there".
const char* Dorn_GetErrorText(int code) {
   switch (code) {
      case DORN_BAD_ARGUMENT: return "Bad argument";
      case DORN_PATH_TOO_LONG: return "Path too long";
      case DORN_NO_NUMBER: return "Value is no number";
      case DORN_NOT_ALLOWED: return "Not allowed";
      case DORN_NOT_SERVED: return "Nobody serves this path";
      case DORN_TREE_GONE: return "The process of the tree is gone";
      default: return code < 0 ? "Unknown error" : "No error";
   }
}

// The two numbers are ignored. The caller owns the context and ends it with Dorn_FreeCtx; until
// then it holds a reference to the connection.
int Dorn_AllocCtxEx(DornDb* db, int, int, DornCtx** out) {
   if (!db || !out)
      return DORN_BAD_ARGUMENT;
   *out = new DornCtx(db);
   return 0;
}

int Dorn_FreeCtx(DornCtx* ctx) {
   if (!ctx)
      return DORN_BAD_ARGUMENT;
   // Changes that were not committed are lost with the context.
   delete ctx;
   return 0;
}

// Nothing shows the names of contexts.
int Dorn_SetCtxParam(DornCtx* ctx, int param, const char* name) {
   return ctx && param == DORN_PARAM_NAME && name ? 0 : DORN_BAD_ARGUMENT;
}

int Dorn_SetCtxParam(DornCtx* ctx, int param, DornWaitFunc fn) {
   if (!ctx || param != DORN_PARAM_WAIT_FUNC)
      return DORN_BAD_ARGUMENT;
   // Null is allowed and switches the calls off, since Wait tests the function before it uses it.
   ctx->waitFunc = fn;
   return 0;
}

int Dorn_SetCtxAsync(DornCtx* ctx) {
   if (!ctx)
      return DORN_BAD_ARGUMENT;
   // From here on the context's reads skip the refresh, and its commits are posted without waiting
   // for the tree's process. No function here switches this back.
   ctx->isAsync = true;
   return 0;
}

int Dorn_GetCurrentPath(DornCtx* ctx, char* out) {
   return ctx ? GiveOut(ctx->currentPath, out) : DORN_BAD_ARGUMENT;
}

int Dorn_SetCurrentPath(DornCtx* ctx, const char* path) {
   // The same string is the base and the result, so Resolve must be done with reading the one
   // before it writes the other.
   return ctx ? Resolve(ctx->currentPath, path, ctx->currentPath) : DORN_BAD_ARGUMENT;
}

int Dorn_GetAbsPath(DornCtx* ctx, const char* path, char* out) {
   return WithPath(ctx, path, [&](const std::string& plain) { return GiveOut(plain, out); });
}

int Dorn_Set(DornCtx* ctx, const char* path, const char* text) {
   // Null has to be caught here, because a std::string can't be made from it.
   return text ? Dorn_Set(ctx, path, std::string(text)) : DORN_BAD_ARGUMENT;
}

int Dorn_Set(DornCtx* ctx, const char* path, std::string text) {
   return WithPath(ctx, path, [&](std::string& plain) {
      // Values are also given out as C strings, where a NUL in the middle would cut them short
      // without notice.
      if (text.find('\0') != std::string::npos)
         return int{DORN_BAD_ARGUMENT};
      return ctx->Write(
         {Change::SET, std::move(plain), std::make_shared<const std::string>(std::move(text))});
   });
}

int Dorn_SetInt(DornCtx* ctx, const char* path, int value) {
   return Dorn_Set(ctx, path, std::to_string(value));
}

int Dorn_GetInt(DornCtx* ctx, const char* path, int* out) {
   return WithPath(ctx, path, [&](const std::string& plain) -> int {
      Text text;
      // Unlike Dorn_Get and Dorn_IsSet, this falls back to the declared default when the node is
      // unset.
      if (const int result = out ? ctx->ReadWithDefault(plain, text) : DORN_BAD_ARGUMENT; result < 0)
         return result;
      if (!text)
         return DORN_NO_NUMBER;
      int number = 0;
      const char* const end = text->data() + text->size();
      const std::from_chars_result read = std::from_chars(text->data(), end, number);
      // The whole text must be a number that fits an int. "-12" is read; "12a" stops before the
      // end, and "", " 12", "+12" and "3000000000" are errors. `out` is written only on success.
      if (read.ec != std::errc() || read.ptr != end)
         return DORN_NO_NUMBER;
      *out = number;
      return 0;
   });
}

int Dorn_Get(DornCtx* ctx, const char* path, std::string& out) {
   return WithPath(ctx, path, [&](const std::string& plain) {
      Text text;
      const int result = ctx->Read(plain, text);
      // An unset node and an empty value both give "" with the result 0; Dorn_IsSet tells them
      // apart.
      out = text ? std::string_view(*text) : "";
      return result;
   });
}

// The text comes from strdup, so the caller has to release it with free. `out` is null when the
// node is unset or the read fails.
int Dorn_AllocGet(DornCtx* ctx, int, const char* path, char** out) {
   if (!out)
      return DORN_BAD_ARGUMENT;
   *out = nullptr;
   return WithPath(ctx, path, [&](const std::string& plain) {
      Text text;
      const int result = ctx->Read(plain, text);
      if (text && !(*out = strdup(text->c_str())))
         throw std::bad_alloc();
      return result;
   });
}

int Dorn_IsSet(DornCtx* ctx, const char* path) {
   return WithPath(ctx, path, [&](const std::string& plain) {
      Text text;
      const int result = ctx->Read(plain, text);
      // Gives 0 for a set node, also when its value is empty, and 1 for an unset one. A default
      // doesn't count as set.
      return result < 0 ? result : text ? 0 : 1;
   });
}

int Dorn_NewArrayIndex(DornCtx* ctx, const char* arrayPath, char* out) {
   return WithPath(ctx, arrayPath, [&](const std::string& plain) -> int {
      // Checked before AddEntry, so that no number is reserved and no entry written when the
      // caller couldn't be told its path.
      if (!out || !IsWildcard(GetLastName(plain)))
         return DORN_BAD_ARGUMENT;
      std::string entry;
      const int result = ctx->AddEntry(std::string(GetParent(plain)), entry);
      return result < 0 ? result : GiveOut(entry, out);
   });
}

int Dorn_GetNextSibling(DornCtx* ctx, const char* path, char* out) {
   return WithPath(ctx, path, [&](const std::string& plain) {
      std::string sibling;
      // The root has no siblings, so `sibling` stays empty and the result is 1, as at the end of a
      // list.
      const int result = plain == "/" ? 0 : ctx->FindNextSibling(plain, sibling);
      return result < 0 ? result : sibling.empty() ? 1 : GiveOut(sibling, out);
   });
}

int Dorn_LocalArrayUnset(DornCtx* ctx, const char* entry, int remove) {
   return WithPath(ctx, entry, [&](std::string& plain) -> int {
      if (!IsEntryName(GetLastName(plain)))
         return DORN_BAD_ARGUMENT;
      // With `remove` 0 only the path is checked and nothing changes.
      return remove ? ctx->Write({Change::REMOVE, std::move(plain)}) : 0;
   });
}

int Dorn_BeginTransaction(DornCtx* ctx) {
   return ctx ? ctx->Begin() : DORN_BAD_ARGUMENT;
}

int Dorn_EndTransaction(DornCtx* ctx, int commit) {
   return ctx ? ctx->End(commit != 0) : DORN_BAD_ARGUMENT;
}

int Dorn_WaitForChange(DornCtx* ctx, const char* path, const char* known, int, unsigned int timeoutMs) {
   // A null `known` means the same as "", so the call then waits until the node has a text that
   // isn't empty.
   return WithPath(ctx, path,
                   [&](const std::string& plain) { return ctx->Wait(plain, known ? known : "", timeoutMs); });
}

int Dorn_CommitAndWait(DornCtx* ctx, const char* path, unsigned int timeoutMs) {
   return WithPath(ctx, path, [&](const std::string& plain) { return ctx->Call(plain, timeoutMs); });
}

int Dorn_GetPubConnection(DornDb* db, const char* path, char* out) {
   return WithAbsolutePath(path, [&](const std::string& plain) {
      // The connection is checked and refreshed first, so that the publisher is looked up in a
      // current tree.
      if (const int result = db ? db->Refresh(plain) : DORN_BAD_ARGUMENT; result < 0)
         return result;
      const Number publisher = db->GetTree().GetPublisher(plain);
      // Connection numbers start above 0, so 0 means that there is no publisher; the result is
      // then 1 and `out` is left alone.
      return publisher ? GiveOut(MakeEntryPath(CONNECTIONS, publisher), out) : 1;
   });
}

int Dorn_RemoveConnection(DornDb* db, const char* connection) {
   return WithAbsolutePath(connection, [&](const std::string& plain) {
      // Only the path of a connection is accepted, so this can't remove other entries. The removal
      // is committed directly, outside any context's transaction.
      return db && GetConnectionNumber(plain) ? db->Commit({{Change::REMOVE, plain}}) : DORN_BAD_ARGUMENT;
   });
}

int Dorn_CheckPath(DornCtx*, const char* path, const char* pattern) {
   std::string plainPath, plainPattern;
   // The result is 1 or 0 and never an error code: a path or pattern that can't be resolved counts
   // as no match. Both are taken from the root, not from the context's current path.
   return Resolve("/", path, plainPath) == 0 && Resolve("/", pattern, plainPattern) == 0 &&
          Matches(plainPath, plainPattern);
}

int DornUtil_GetParentPath(const char* path, char* out) {
   return WithAbsolutePath(path, [&](const std::string& plain) {
      return plain == "/" ? DORN_BAD_ARGUMENT : GiveOut(GetParent(plain), out);
   });
}

int DornUtil_IsPathArrayIndex(const char* path) {
   std::string plain;
   // Only numbered entries give 1; a keyed entry gives 0, and so does a path that can't be
   // resolved.
   return Resolve("/", path, plain) == 0 && GetEntryNumber(GetLastName(plain)) != 0;
}

int _DorndeclTuple(DornDb* db, DorndeclState* state, const char* name, int, int, const char* defaultValue) {
   return WithDeclaredPath(state, name, [&](const std::string& plain) -> int {
      if (!db)
         return DORN_BAD_ARGUMENT;
      // The default is committed at once. Without one, only the arguments are checked.
      return defaultValue ? db->Commit({{Change::DECLARE, plain, MakeText(defaultValue)}}) : 0;
   });
}

int _DorndeclPushKey(DorndeclState* state, const char* name) {
   return WithDeclaredPath(state, name, [&](const std::string& plain) -> int {
      if (state->depth < 0 || state->depth >= DEEPEST)
         return DORN_BAD_ARGUMENT;
      ++state->depth;
      // The new level starts with the flags of the one above it.
      state->flags[state->depth] = state->flags[state->depth - 1];
      return GiveOut(plain, state->path);
   });
}

int _DorndeclPopKey(DorndeclState* state) {
   // The parent is found by resolving ".." against the path in the state, so no list of earlier
   // paths is needed.
   return WithDeclaredPath(state, "..", [&](const std::string& plain) -> int {
      // At depth 0 there is no push left to undo.
      if (state->depth <= 0)
         return DORN_BAD_ARGUMENT;
      --state->depth;
      return GiveOut(plain, state->path);
   });
}

int _DorndeclError(const char* source, int line, int result) {
   using Lumarin::Service::Logger;
   // The result is passed on unchanged, so the caller can still act on it after the failure is
   // logged.
   if (result < 0)
      LUMARIN_LOG(Lumarin::Service::GetDefaultLogger(), Logger::Error, "Dorn declaration failed (%1:%2): %3",
                  source, line, Dorn_GetErrorText(result));
   return result;
}
