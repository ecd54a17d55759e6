#include <algorithm>

#include <lumarin/system.h>

#include "base/deadline.h"
#include "base/foreign_call.h"
#include "threads/thread_record.h"

namespace Lumarin {
namespace System {

namespace {

// What the reading thread and the sink share.
class KeptData : public ObjectImpl {
public:
   explicit KeptData(int keepLast) : _keepLast(keepLast < 0 ? std::string::npos : keepLast) {}

   void ReadAll(Reader* stream) {
      std::vector<char> buffer(65536);
      int count;
      while ((count = stream->Read(buffer.data(), buffer.size())) >= 0)
         Keep(buffer.data(), count);
      stream->Close();
   }
   void End() {
      const std::lock_guard<std::mutex> lock(_lock);
      _isDone = true;
      _done.notify_all();
   }

   bool WaitDone(long long timeout) {
      std::unique_lock<std::mutex> lock(_lock);
      return Deadline::ForTimeout(timeout).WaitUntil(_done, lock, [this] { return _isDone; });
   }
   std::string Get() {
      const std::lock_guard<std::mutex> lock(_lock);
      return _data.substr(_data.size() - std::min(_data.size(), _keepLast));
   }

private:
   // Bytes past the limit go once they are as many as those kept,
   // so that a long stream is not moved for each piece.
   void Keep(const char* data, int length) {
      const std::lock_guard<std::mutex> lock(_lock);
      _data.append(data, length);
      if (_data.size() / 2 >= _keepLast)
         _data.erase(0, _data.size() - _keepLast);
   }

   const std::size_t _keepLast;
   std::mutex _lock;  // guards all that follows
   std::string _data;
   bool _isDone = false;
   std::condition_variable _done;
};

class ReadStreamSinkImpl : public ReadStreamSink, public ObjectImpl {
public:
   ReadStreamSinkImpl(Reader* stream, int keepLast) : _stream(stream), _kept(new KeptData(keepLast)) {
      StartThread([stream = _stream, kept = _kept] {
         CallForeign("Error reading a stream: %1", [&] { kept->ReadAll(stream); });
         kept->End();
      });
   }
   ~ReadStreamSinkImpl() override {
      if (!_kept->WaitDone(0))
         CallForeign("Error closing a stream: %1", [this] { _stream->Close(); });
   }

   bool WaitDone(long long timeout) override { return _kept->WaitDone(timeout); }
   void GetData(std::string& out) override { out = _kept->Get(); }

private:
   const Ref<Reader> _stream;
   const Ref<KeptData> _kept;
};

}  // namespace

void CreateReadStreamSink(Reader* stream, int keepLast, Ref<ReadStreamSink>& out) {
   out = new ReadStreamSinkImpl(stream, keepLast);
}

}  // namespace System
}  // namespace Lumarin
