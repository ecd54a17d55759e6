#pragma once

namespace boost {
namespace asio {
class io_context;
}
}  // namespace boost

namespace Lumarin {

// The event loop under every socket of the layer, with threads of its own. They only move bytes: whatever
// belongs to others is queued on the thread pool.
boost::asio::io_context& GetIoContext();

}  // namespace Lumarin
