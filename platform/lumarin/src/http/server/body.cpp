/*
 * Lets a handler read the body of its request while it is still arriving. Read blocks its thread
 * and alternates between TryRead and waiting; WhenReadable leaves a functor to be run instead.
 * Both wait by way of AwaitBody, and WakeReader ends the wait. Once the connection's _request is
 * another one, the request is over: TryRead throws, and the others no longer wait for it.
 */
#include "body.h"

#include "base/final_class.h"
#include "threads/pool_work.h"

namespace Lumarin {
namespace Http {

int Connection::TryRead(ServedRequest* request, char* buffer, int length) {
   int count;
   {
      const std::lock_guard<std::mutex> lock(_mutex);
      // Used again after LookForClient and Receive, so that the second read, too, first checks
      // that the request is still the current one.
      const auto readInput = [&] {
         if (request != _request)
            throw Exception("The request is over: it was answered, or its client is gone");
         return request->parser.ReadBody(_input, buffer, length);
      };
      count = readInput();
      if (count == 0 && length > 0 && !_inputEnded) {
         LookForClient();  // a client that has gone may have left much that nobody needs to read
         Receive(BODY_PORTION);
         count = readInput();
      }
      if (count == 0 && length > 0 && _inputEnded)
         throw Exception("The client hung up in the middle of its request");
      request->isBodyRead = request->parser.IsBodyRead();
      if (request->isBodyRead)
         EndLateBody();
      UpdateClaim();
   }
   // Needs _mutex released, because it may make connections give way, this one among them.
   _claim.KeepCeiling();
   return count;
}

int Connection::Read(ServedRequest* request, char* buffer, int length) {
   if (length <= 0)
      return 0;
   while (true) {
      if (const int count = TryRead(request, buffer, length))
         return count;
      TakeStep([&] {
         // The request may have ended since TryRead let go of the lock, and AwaitBody works on
         // whatever _request is now.
         if (request == _request)
            AwaitBody();
      });
      std::unique_lock<std::mutex> lock(_mutex);
      // Also wakes when the request is over; the next TryRead then throws in the handler's thread.
      KeepThread(lock, [this, request] { return !_awaitsBody || request != _request; });
   }
}

void Connection::WhenReadable(ServedRequest* request, const Functor<void>& work) {
   bool isQueuedLater = false;
   TakeStep([&] {
      if (request != _request || _inputEnded)
         return;
      _reader = work;
      isQueuedLater = true;
      AwaitBody();
   });
   // No input will come to wake this reader, so it runs at once and learns from its next TryRead
   // what happened.
   if (!isQueuedLater)
      QueuePoolWork(work);
}

void Connection::AwaitBody() {
   // Only the first wait pauses the visit, however many follow, so that the single Resume in
   // EndLateBody matches it.
   if (!std::exchange(_isBodyLate, true) && _visit)
      _visit->Pause();
   // A client that asked for this holds its body back until it arrives, so it has to go out before
   // the wait.
   if (_request->parser.TakeContinue())
      SendNoLock({"HTTP/1.1 100 Continue\r\n\r\n"});
   if (_state != State::Closed) {
      _awaitsBody = true;
      _input.shrink_to_fit();
      WaitForInput(_limits.stalled);
   }
}

void Connection::EndLateBody() {
   if (std::exchange(_isBodyLate, false) && _visit)
      _visit->Resume();
}

// Serves both kinds of reader: a functor is queued, and a thread blocked in Read is notified. That
// thread tests _awaitsBody, which must be cleared before.
void Connection::WakeReader() {
   _awaitsBody = false;
   if (_reader.IsSet())
      QueueErrand();
   _changed.notify_all();
}

void Connection::GetEnds(Ref<System::BindingInfo>& peer, Ref<System::BindingInfo>& own) const {
   peer = _peer;
   own = _own;
}

ServerRequest* AsServed(Request* request) {
   return CastToFinalClass<ServedRequest>(request);
}

}  // namespace Http
}  // namespace Lumarin
