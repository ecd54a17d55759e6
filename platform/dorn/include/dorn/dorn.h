#pragma once

// Dorn, the configuration and state database: a tree of texts in the memory of one process, with
// transactions, notices and waits. lumarin/dorn_svc.h makes connections to it; dorn_context.h turns the
// results below into exceptions.
//
// A path names a node, which may hold a text and have children. "status", "status/" and repeated slashes name
// one node. Relative paths start at the context's current path, and ".." climbs. Paths that come back are
// absolute and end in "/", so they compare byte for byte.
//
// A name of "#" and a number is an entry of an array, "#" and any other text a keyed entry. In patterns "#"
// and "##" match one entry of either kind. An entry that Dorn_NewArrayIndex made is dropped ten minutes after
// it got a "status", or after its connection has gone (setting "dorn/entryLifetimeMS").
//
// A result below 0 is a DornResult. Any thread may use a connection; a context belongs to one at a time.

#include <string>

struct DornDb;   // one connection
struct DornCtx;  // a current path and perhaps a transaction; cheap

#pragma GCC visibility push(default)

enum DornResult {
   DORN_BAD_ARGUMENT = -1,
   DORN_PATH_TOO_LONG = -2,  // refused, never cut
   DORN_NO_NUMBER = -3,
   DORN_NOT_ALLOWED = -13,
   DORN_NOT_SERVED = -14,
   DORN_TREE_GONE = -41
};
const char* Dorn_GetErrorText(int code);

// The size of every `out` buffer, but for that of the current path. No path is longer than fits.
const int DORN_PATH_SIZE = 254;
const int DORN_CURRENT_PATH_SIZE = 256;

// One record of a notice.
enum DornUpdateKind { DORN_NEWLY_SET = 1, DORN_CHANGED = 2, DORN_REMOVED = 3 };
struct DornUpdateInfo {
   DornUpdateInfo* next;
   int kind;
   std::string path;
   int result = 0;  // why a node was removed, if that was no client's wish: see the waits
};

// Contexts. Freeing one abandons its transaction.
typedef void (*DornWaitFunc)(unsigned int* remainingMs);
enum DornCtxParam { DORN_PARAM_WAIT_FUNC = 4, DORN_PARAM_NAME = 5 };
int Dorn_AllocCtxEx(DornDb* db, int, int, DornCtx** out);
int Dorn_FreeCtx(DornCtx* ctx);
int Dorn_SetCtxParam(DornCtx* ctx, int param, const char* name);
int Dorn_SetCtxParam(DornCtx* ctx, int param, DornWaitFunc fn);
// From now on the context never waits for the tree's process, but to connect anew after a loss: it reads what
// this one knows, and its commits are only sent. One that is refused later removes the entries that it has
// made, with its result for whoever waits for them or watches them. Once 128 MB wait for a process that reads
// nothing, they give DORN_TREE_GONE.
int Dorn_SetCtxAsync(DornCtx* ctx);

int Dorn_GetCurrentPath(DornCtx* ctx, char* out);
int Dorn_SetCurrentPath(DornCtx* ctx, const char* path);
int Dorn_GetAbsPath(DornCtx* ctx, const char* path, char* out);  // `path` may be `out`

// Values. A write below an entry that was removed is dropped, with result 0: it must not revive the entry.
int Dorn_Set(DornCtx* ctx, const char* path, const char* text);
int Dorn_Set(DornCtx* ctx, const char* path, std::string text);  // spares a copy when it is moved there
int Dorn_SetInt(DornCtx* ctx, const char* path, int value);
int Dorn_GetInt(DornCtx* ctx, const char* path, int* out);           // unset gives the declared default
int Dorn_Get(DornCtx* ctx, const char* path, std::string& out);      // "" when unset; spares a copy
int Dorn_AllocGet(DornCtx* ctx, int, const char* path, char** out);  // null when unset; for `free`
int Dorn_IsSet(DornCtx* ctx, const char* path);                      // 0 when set, 1 when not

// Makes an entry from a path such as "cmd/##/"; its number is never used again. DORN_NOT_SERVED, here or at
// the commit, unless a callback is registered for a pattern that begins with that path.
int Dorn_NewArrayIndex(DornCtx* ctx, const char* arrayPath, char* out);
// From "cmd/##" the first child of "cmd": entries by number, then the others by name. 1 at the end. `path`
// itself may have vanished.
int Dorn_GetNextSibling(DornCtx* ctx, const char* path, char* out);
// Removes the entry with all below it. With `remove` 0 it does nothing.
int Dorn_LocalArrayUnset(DornCtx* ctx, const char* entry, int remove);

// The context's own reads see the writes of its transaction; others see all of them at once, at the commit. A
// write outside a transaction commits by itself. `commit` 0 abandons, also after a refused commit.
int Dorn_BeginTransaction(DornCtx* ctx);
int Dorn_EndTransaction(DornCtx* ctx, int commit);

// Returns 0 as soon as the value differs from `known`, where unset counts as "". Also when the time is over
// or the node's entry is removed: look at the value afterwards. The context's wait function is called between
// waits of a second.
int Dorn_WaitForChange(DornCtx* ctx, const char* path, const char* known, int, unsigned int timeoutMs);
// Commits a transaction that begins with a new entry, and waits for a node of that in the same way. Nothing
// that happens in between is missed. Through a socket the entry goes with the status that the tree's own
// process sets, and this context alone can still read what that commit wrote.
int Dorn_CommitAndWait(DornCtx* ctx, const char* path, unsigned int timeoutMs);

// Each connection has a node "/db/connection/#n/", whose "lastError" is 0 while it is healthy.
//
// The connection that made the entry in which `path` lies, also one that has gone; 1 when there is no entry.
int Dorn_GetPubConnection(DornDb* db, const char* path, char* out);
// Drops the node, with a notice for its "lastError/". The connection's entries stay, and it gets a new node
// with its next operation.
int Dorn_RemoveConnection(DornDb* db, const char* connection);

int Dorn_CheckPath(DornCtx* none, const char* path, const char* pattern);  // non-zero on a match
int DornUtil_GetParentPath(const char* path, char* out);
int DornUtil_IsPathArrayIndex(const char* path);  // non-zero for an entry with a number

// Declaring a schema. The caller fills the state with a path, depth 0, `flags[0]` and result 0. Only defaults
// have an effect: nodes that nobody declared can be written too, and declaring again succeeds.
struct DorndeclState {
   char path[DORN_PATH_SIZE];
   int depth;
   int flags[16];
   int result;
};
int _DorndeclTuple(DornDb* db, DorndeclState* state, const char* name, int flags, int typeCode,
                   const char* defaultValue);
int _DorndeclPushKey(DorndeclState* state, const char* name);  // goes down, and takes the flags along
int _DorndeclPopKey(DorndeclState* state);
int _DorndeclError(const char* source, int line, int result);  // logs a negative result; returns it

#pragma GCC visibility pop
