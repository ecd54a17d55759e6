#pragma once

#include <list>
#include <string>

#include <poll.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/posix/basic_stream_descriptor.hpp>
#include <boost/beast/core/flat_buffer.hpp>

#include "base/file_descriptor.h"

namespace Lumarin {
namespace Http {

// The server's end of a client's connection, and what is still to be sent there.
//
// There are two ways to wait for the client. From the first WhenReadable or WhenWritable on, an event loop
// watches the socket, and wakes for every packet that arrives. Or a thread takes it out of the loop and waits
// in AwaitInput, until one of these is called again.
//
// The owner's lock guards it. Nothing waits but AwaitInput.
class ClientSocket {
public:
   typedef boost::beast::flat_buffer Input;
   enum class Transfer { Done, NotNow, Ended };

   // The system checks whether the client is still there when it was silent for `probeTime` microseconds.
   ClientSocket(FileDescriptor socket, long long probeTime);
   ~ClientSocket() { Close(); }

   // Call `ready` on the loop's thread, unless the socket leaves the loop or is closed first. They are false
   // when the system has no room to watch it.
   template<class F>
   bool WhenReadable(F ready) {
      return Watch(_watch.wait_read, std::move(ready));
   }
   template<class F>
   bool WhenWritable(F ready) {
      return Watch(_watch.wait_write, std::move(ready));
   }

   // From now on AwaitInput waits for `patience` microseconds, rounded up to the system's tick.
   void LeaveLoop(int patience);

   // Add to the input what has come, at most `wanted` bytes.
   Transfer Receive(Input& input, std::size_t wanted);
   Transfer AwaitInput(Input& input, std::size_t wanted);

   void AddOutput(std::list<std::string>&& pieces);
   std::size_t GetUnsent() const { return _unsent; }
   // The memory of the pieces that are not sent yet. Each counts as a whole until its end is sent.
   std::size_t GetHeld() const { return _held; }
   // How many bytes have come and gone since the beginning.
   long long GetMoved() const { return _moved; }
   // Sends what the client takes. Done when nothing is left.
   Transfer Flush();

   // Whether the client has gone for good. One that has only closed its sending side has not.
   bool IsBroken() const { return HasEvent(POLLERR | POLLHUP); }
   // Or has at least closed its sending side.
   bool HasHungUp() const { return HasEvent(POLLRDHUP | POLLHUP); }

   void EndSending();
   // Makes Close reset the connection, which can't pass for the end of a message.
   void ResetOnClose();
   void Close();

private:
   typedef boost::asio::posix::basic_stream_descriptor<boost::asio::io_context::executor_type> Descriptor;

   template<class F>
   bool Watch(Descriptor::wait_type event, F ready) {
      if (!EnterLoop())
         return false;
      _watch.async_wait(event, [ready = std::move(ready)](const boost::system::error_code& error) {
         if (error != boost::asio::error::operation_aborted)
            ready();
      });
      return true;
   }
   bool EnterLoop();
   bool HasEvent(short events) const;
   Transfer Receive(Input& input, std::size_t wanted, int flags);
   void DropSent(std::size_t count);

   FileDescriptor _socket;
   Descriptor _watch;  // borrows the socket while the loop watches it
   bool _blocks = false;
   std::list<std::string> _output;
   std::size_t _sent = 0;    // of the first piece
   std::size_t _unsent = 0;  // of all pieces
   std::size_t _held = 0;
   long long _moved = 0;
};

}  // namespace Http
}  // namespace Lumarin
