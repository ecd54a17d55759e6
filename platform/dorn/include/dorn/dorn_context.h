#pragma once

// The functions of dorn.h with exceptions for results and scopes for cleanup.
//
//    DornContext context(svc->GetDb());
//    DornTransaction transaction(context);
//    DornCurrentPath in(context, "/devices/#switch/");
//    context["firmware"] = "2.1";
//    transaction.Commit();
//
// A context, and all that is made from it, belongs to one thread at a time.

#include <string>

#include <dorn/dorn.h>

#pragma GCC visibility push(default)

// The root of the database's errors. They are no `Lumarin::Exception`, and no `std::exception` either.
class HdRootError {
public:
   HdRootError(int code, const std::string& message) : _code(code), _message(message) {}
   virtual ~HdRootError();
   virtual const std::string& GetMsg() const { return _message; }
   virtual int GetCode() const { return _code; }
   virtual const char* GetClass() const { return "HdRootError"; }
   virtual const std::string& GetBacktrace() const { return _backtrace; }  // always empty
   virtual bool IsUnrecoverable() const { return false; }
   virtual std::string GetFullDescription() const;  // "Error[CLASS] (CODE) MESSAGE"

protected:
   int _code;
   std::string _message;
   std::string _backtrace;
};

class DornError : public HdRootError {
public:
   explicit DornError(int code);
   const char* GetClass() const override;

   // Throws for a negative result, and returns any other.
   static int Check(int result);
};

class DornGetError : public DornError {
public:
   DornGetError(const std::string& path, int code);
   const char* GetClass() const override;
};

class DornSetError : public DornError {
public:
   template<class T>
   DornSetError(const std::string& path, const T& value, int code) : DornError(code) {
      Init(path, value, code);
   }
   void Init(const std::string& path, const std::string& value, int code);
   void Init(const std::string& path, int value, int code);
   const char* GetClass() const override;
};

class DornContext {
public:
   // A node to read. An unset one reads as "". Throws DornGetError.
   class ConstValue {
   public:
      ConstValue(DornCtx* ctx, std::string path) : _ctx(ctx), _path(std::move(path)) {}
      operator std::string() const;
      operator int() const;

   protected:
      DornCtx* const _ctx;
      const std::string _path;
   };

   // A node to write. Throws DornSetError.
   class Value : public ConstValue {
   public:
      using ConstValue::ConstValue;
      Value& operator=(const std::string& text);
      Value& operator=(int number);
   };

   // Opens a context of its own, named "(DornContext)".
   explicit DornContext(DornDb* db);
   // These two borrow one.
   explicit DornContext(DornCtx* ctx) : _ctx(ctx), _isOwner(false) {}
   DornContext(const DornContext& other) : DornContext(other._ctx) {}
   DornContext& operator=(const DornContext&) = delete;
   ~DornContext();

   operator DornCtx*() const { return _ctx; }
   Value operator[](std::string path) const { return Value(_ctx, std::move(path)); }
   Value operator[](const char* path) const { return Value(_ctx, path); }
   bool IsSet(const std::string& path) const;
   std::string GetAbsPath(const std::string& path) const;

private:
   DornCtx* _ctx;
   bool _isOwner;
};

// Sets the current path while it lives.
class DornCurrentPath {
public:
   DornCurrentPath(const DornContext& context, const std::string& path);
   DornCurrentPath(const DornCurrentPath&) = delete;
   ~DornCurrentPath();

private:
   const DornContext _context;
   char _previous[DORN_CURRENT_PATH_SIZE];
};

// A transaction that is abandoned unless it was committed.
class DornTransaction {
public:
   explicit DornTransaction(const DornContext& context);
   DornTransaction(const DornTransaction&) = delete;
   ~DornTransaction();
   void Commit();
   void CommitAndWait(const std::string& path, unsigned int timeoutMs);

private:
   const DornContext _context;
   bool _isOpen = true;
};

#pragma GCC visibility pop
