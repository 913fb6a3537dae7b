// A game's socket: one of the host's, with the console's own options around it. Any thread may call
// any operation, and some of them wait.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/system/xobject.h>

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <mutex>
#include <vector>

namespace orvane::system {

struct XSocketAddress {
  uint16_t family;   // in the host's byte order
  uint16_t port;     // as the guest has it: in network order
  uint32_t address;  // likewise
  uint8_t zero[8];
};
static_assert(sizeof(XSocketAddress) == 16);

struct XSocketPacket {
  be_u16 source_port;
  be_u32 source_address;
  std::vector<uint8_t> data;
};

class XSocket final : public XObject {
 public:
  static constexpr Type kObjectType = Type::kSocket;
  static constexpr uint64_t kInvalidSocket = UINT64_MAX;

  explicit XSocket(KernelState* kernel_state, uint64_t native_socket = kInvalidSocket)
      : XObject(kernel_state, kObjectType), socket_(native_socket) {}
  ~XSocket() override;

  uint64_t native_socket() const { return socket_; }
  uint16_t bound_port() const { return bound_port_; }

  // Status results say whether the host's call succeeded, the others are its own results. The
  // host's last socket error tells more. Pointed-to numbers are in the host's byte order.
  X_STATUS Initialize(int32_t af, int32_t type, int32_t proto);
  X_STATUS Close();
  X_STATUS SetOption(int32_t level, int32_t option, const void* value, int32_t length);
  X_STATUS IOControl(int32_t command, uint32_t* argument);
  X_STATUS Connect(const XSocketAddress* address, int32_t length);
  X_STATUS Bind(const XSocketAddress* address, int32_t length);
  X_STATUS Listen(int32_t backlog);
  object_ref<XSocket> Accept(XSocketAddress* out_address, int32_t* in_out_length);
  int32_t Shutdown(int32_t how);
  int32_t Recv(void* buffer, int32_t length, int32_t flags);
  int32_t RecvFrom(void* buffer, int32_t length, int32_t flags, XSocketAddress* out_from,
                   int32_t* out_from_length);
  int32_t Send(const void* buffer, int32_t length, int32_t flags);
  int32_t SendTo(const void* buffer, int32_t length, int32_t flags, const XSocketAddress* to,
                 int32_t to_length);

  bool QueuePacket(uint32_t source_address, uint16_t source_port, const uint8_t* data,
                   size_t length);

 private:
  std::atomic<uint64_t> socket_;
  int32_t af_ = 0;
  int32_t type_ = 0;
  int32_t proto_ = 0;
  bool is_secure_ = true;
  bool is_bound_ = false;
  uint16_t bound_port_ = 0;  // in the host's byte order
  bool is_broadcast_ = false;
  std::mutex incoming_packet_mutex_;
  std::deque<XSocketPacket> incoming_packets_;
};

}  // namespace orvane::system
