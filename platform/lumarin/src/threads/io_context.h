#pragma once

namespace boost {
namespace asio {
class io_context;
}
}  // namespace boost

namespace Lumarin {

// An event loop for a new socket or timer of the layer. There are a few, each with a thread of its own, and
// they take turns. The threads only move bytes: whatever belongs to others is queued on the thread pool.
boost::asio::io_context& GetIoContext();

}  // namespace Lumarin
