#pragma once

#include <atomic>

#include <lumarin/soap.h>

namespace Lumarin {
namespace Soap {

// A reply but for the way it goes out.
class EnvelopeReply : public virtual Reply, public ObjectImpl {
public:
   EnvelopeReply();

   void Write(const char* data, int length) override;
   void Close() override {}
   void EndReply() override { End(false); }
   void BeginFaultReply() override;
   void EndFaultReply() override { End(true); }
   void SendFault(int code, const std::string& text, const std::string& detail, Object* unused) override;

protected:
   // Called once. Must not throw.
   virtual void Deliver(bool isFault, std::string&& envelope) = 0;

   // For the destructors of subclasses, which still know how to deliver.
   void AnswerIfOpen();

private:
   void End(bool isFault);

   std::string _envelope;
   std::atomic<bool> _ended;
};

}  // namespace Soap
}  // namespace Lumarin
