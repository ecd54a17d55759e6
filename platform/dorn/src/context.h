#pragma once

#include "db.h"

// What the plain functions of dorn.cpp do their work with. Paths are in the plain form here, and an int is 0
// or a DornResult.
//
// A transaction is a list of changes that only this context knows until the commit. It takes no locks. When
// two of them write the same node, the later commit wins.
struct DornCtx {
public:
   explicit DornCtx(DornDb* db) : _db(db) {}

   int Begin();
   int End(bool commit);
   int Write(Lumarin::Dorn::Change change);
   int AddEntry(const std::string& array, std::string& entry);

   int Read(const std::string& path, Lumarin::Dorn::Text& text);
   int ReadWithDefault(const std::string& path, Lumarin::Dorn::Text& text);
   int FindNextSibling(const std::string& path, std::string& sibling);  // "" at the end
   int Wait(const std::string& path, const std::string& known, unsigned int timeoutMs);
   int Call(const std::string& path, unsigned int timeoutMs);

   std::string currentPath = "/";
   bool isAsync = false;
   DornWaitFunc waitFunc = nullptr;

private:
   bool IsRemovedHere(const std::string& path, std::size_t since = 0) const;
   bool ReadHere(const std::string& path, Lumarin::Dorn::Text& text) const;
   int Refresh(const std::string& path) { return isAsync ? 0 : _db->Refresh(path); }

   const Lumarin::Ref<DornDb> _db;
   bool _isInTransaction = false;
   Lumarin::Dorn::Changes _changes;
   std::vector<std::size_t> _removals;  // their places in _changes
   Lumarin::Dorn::Changes _answer;  // to the last call, if only this context has it; ends with the removal
};
