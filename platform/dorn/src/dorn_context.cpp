/*
 * Turns the result codes of the Dorn_ calls into C++ values and exceptions. A negative result is
 * thrown as an error; reads and writes of a value add the path to its message, and writes the
 * value too. Reading happens in the conversions of ConstValue and writing in the assignments of
 * Value. The current path and a transaction are tied to objects, whose destructors put back the
 * old path or abandon what was not committed.
 */
#include <dorn/dorn_context.h>

HdRootError::~HdRootError() = default;

std::string HdRootError::GetFullDescription() const {
   return std::string("Error[") + GetClass() + "] (" + std::to_string(GetCode()) + ") " + GetMsg();
}

DornError::DornError(int code) : HdRootError(code, Dorn_GetErrorText(code)) {}

const char* DornError::GetClass() const {
   return "DornError";
}

// Zero and positive results pass through, so a caller can still tell them apart, as IsSet does.
int DornError::Check(int result) {
   if (result < 0)
      throw DornError(result);
   return result;
}

DornGetError::DornGetError(const std::string& path, int code) : DornError(code) {
   _message += ". Path = " + path;
}

const char* DornGetError::GetClass() const {
   return "DornGetError";
}

void DornSetError::Init(const std::string& path, const std::string& value, int code) {
   _code = code;
   _message =
      Dorn_GetErrorText(code) + (". Path = " + path) + ". Value = " + (value.empty() ? "(null)" : value);
}

void DornSetError::Init(const std::string& path, int value, int code) {
   // Zero arrives as "0" and so is not shown as "(null)".
   Init(path, std::to_string(value), code);
}

const char* DornSetError::GetClass() const {
   return "DornSetError";
}

DornContext::ConstValue::operator std::string() const {
   std::string text;
   if (const int result = Dorn_Get(_ctx, _path.c_str(), text); result < 0)
      throw DornGetError(_path, result);
   return text;
}

DornContext::ConstValue::operator int() const {
   int number = 0;
   if (const int result = Dorn_GetInt(_ctx, _path.c_str(), &number); result < 0)
      throw DornGetError(_path, result);
   return number;
}

DornContext::Value& DornContext::Value::operator=(const std::string& text) {
   if (const int result = Dorn_Set(_ctx, _path.c_str(), text); result < 0)
      throw DornSetError(_path, text, result);
   return *this;
}

DornContext::Value& DornContext::Value::operator=(int number) {
   if (const int result = Dorn_SetInt(_ctx, _path.c_str(), number); result < 0)
      throw DornSetError(_path, number, result);
   return *this;
}

DornContext::DornContext(DornDb* db) : DornContext(static_cast<DornCtx*>(nullptr)) {
   DornError::Check(Dorn_AllocCtxEx(db, 0, 0, &_ctx));
   // Set before the name is given: the delegated constructor has finished, so if the next call
   // throws, the destructor runs and must free the context.
   _isOwner = true;
   DornError::Check(Dorn_SetCtxParam(_ctx, DORN_PARAM_NAME, "(DornContext)"));
}

DornContext::~DornContext() {
   if (_isOwner)
      Dorn_FreeCtx(_ctx);
}

bool DornContext::IsSet(const std::string& path) const {
   return DornError::Check(Dorn_IsSet(_ctx, path.c_str())) == 0;
}

std::string DornContext::GetAbsPath(const std::string& path) const {
   char absolute[DORN_PATH_SIZE];
   DornError::Check(Dorn_GetAbsPath(_ctx, path.c_str(), absolute));
   return absolute;
}

DornCurrentPath::DornCurrentPath(const DornContext& context, const std::string& path) : _context(context) {
   // The old path must be read before the new one is set. When either call throws, the destructor
   // doesn't run, so nothing is put back.
   DornError::Check(Dorn_GetCurrentPath(_context, _previous));
   DornError::Check(Dorn_SetCurrentPath(_context, path.c_str()));
}

// A path that was current once is never refused.
DornCurrentPath::~DornCurrentPath() {
   Dorn_SetCurrentPath(_context, _previous);
}

DornTransaction::DornTransaction(const DornContext& context) : _context(context) {
   DornError::Check(Dorn_BeginTransaction(_context));
}

// Abandoning never fails: the writes have not left the context.
DornTransaction::~DornTransaction() {
   if (_isOpen)
      Dorn_EndTransaction(_context, 0);
}

void DornTransaction::Commit() {
   DornError::Check(Dorn_EndTransaction(_context, 1));
   // Reached only on success. After a failed commit the flag stays set, and the destructor ends
   // the transaction with 0.
   _isOpen = false;
}

void DornTransaction::CommitAndWait(const std::string& path, unsigned int timeoutMs) {
   DornError::Check(Dorn_CommitAndWait(_context, path.c_str(), timeoutMs));
   _isOpen = false;
}
