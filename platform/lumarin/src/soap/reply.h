#pragma once

#include <list>
#include <mutex>
#include <string>

#include <lumarin/soap.h>

namespace Lumarin {
namespace Soap {

// A reply, except for how it is sent. If several threads answer at once, the first to end it counts.
//
// The text is gathered in pieces, so that a long one is never copied. Each counts before there is memory for
// it.
class EnvelopeReply : public virtual Reply, public ObjectImpl {
public:
   EnvelopeReply();

   void Write(const char* data, int length) override;
   void Close() override {}
   void EndReply() override { End(false, std::unique_lock(_mutex)); }
   void BeginFaultReply() override;
   void EndFaultReply() override { End(true, std::unique_lock(_mutex)); }
   void SendFault(int code, const std::string& text, const std::string& detail, Object* unused) override;

protected:
   // Called once, without the lock.
   virtual void Deliver(bool isFault, std::list<std::string>&& envelope) = 0;

   // For the destructors of subclasses, which still know how to deliver. Never throws.
   void AnswerIfOpen();

private:
   void Begin();
   void AddPiece(std::size_t wanted);
   void End(bool isFault, std::unique_lock<std::recursive_mutex> lock);

   std::recursive_mutex _mutex;       // guards all that follows
   std::list<std::string> _envelope;  // once ended, it belongs to whoever ended it
   std::size_t _room = 0;             // in the last piece
   long long _heldBytes = 0;          // as far as they are counted
   bool _ended = false;
};

}  // namespace Soap
}  // namespace Lumarin
