/*
 * Carries the guest's socket calls over to a Winsock socket. Address records share the layout of
 * sockaddr_in and are passed on by a cast, after a length check where the guest supplies them.
 * Some calls return a status and others the host's own result; in both cases the reason for a
 * failure is left in the thread's last Winsock error. Packets queued by QueuePacket are kept apart
 * from the host socket, under a mutex of their own.
 */
#include <orvane/system/xsocket.h>
#include <winsock2.h>

#include <algorithm>
#include <cstring>

namespace orvane::system {
namespace {

constexpr int32_t kAddressLength = sizeof(sockaddr_in);
static_assert(sizeof(XSocketAddress) == kAddressLength);
static_assert(XSocket::kInvalidSocket == INVALID_SOCKET);

constexpr int32_t kVoiceAndDataProtocol = 254;  // the console's own, which travels in datagrams
// SetOption accepts these at socket level without asking the host, which does not know them.
// Either one clears is_secure_, whatever value comes with it.
constexpr int32_t kInsecureOptions[] = {0x5801, 0x5802};

X_STATUS StatusOf(int host_result) {
  return host_result == SOCKET_ERROR ? X_STATUS_UNSUCCESSFUL : X_STATUS_SUCCESS;
}

// The guest says how long its record is; shorter ones are not read.
bool IsWhole(const XSocketAddress* address, int32_t length) {
  // No host call follows a refusal, so the error that Winsock would have left is set by hand.
  // Longer lengths pass, and the callers then hand on kAddressLength: 100 is taken as 16, 15 is
  // refused.
  if (address && length >= kAddressLength) return true;
  WSASetLastError(WSAEFAULT);
  return false;
}

const sockaddr* HostAddress(const XSocketAddress* address) {
  return reinterpret_cast<const sockaddr*>(address);
}
sockaddr* HostAddress(XSocketAddress* address) {
  return reinterpret_cast<sockaddr*>(address);
}

}  // namespace

XSocket::~XSocket() {
  Close();
}

X_STATUS XSocket::Initialize(int32_t af, int32_t type, int32_t proto) {
  af_ = af;
  type_ = type;
  proto_ = proto;
  // Only the host sees the replaced protocol. proto_ keeps 254, and Accept copies it to new
  // sockets.
  socket_ = socket(af, type, proto == kVoiceAndDataProtocol ? IPPROTO_UDP : proto);
  return socket_ == INVALID_SOCKET ? X_STATUS_UNSUCCESSFUL : X_STATUS_SUCCESS;
}

X_STATUS XSocket::Close() {
  // The handle is swapped out before it is closed, so two calls cannot close the same one. The
  // later call finds INVALID_SOCKET and succeeds, which lets the destructor follow an explicit
  // Close.
  const SOCKET closed = socket_.exchange(INVALID_SOCKET);
  return closed == INVALID_SOCKET ? X_STATUS_SUCCESS : StatusOf(closesocket(closed));
}

X_STATUS XSocket::SetOption(int32_t level, int32_t option, const void* value, int32_t length) {
  if (level == SOL_SOCKET &&
      std::ranges::find(kInsecureOptions, option) != std::end(kInsecureOptions)) {
    is_secure_ = false;
    return X_STATUS_SUCCESS;
  }
  const X_STATUS status =
      StatusOf(setsockopt(socket_, level, option, static_cast<const char*>(value), length));
  if (status == X_STATUS_SUCCESS && level == SOL_SOCKET && option == SO_BROADCAST) {
    is_broadcast_ = true;
  }
  return status;
}

X_STATUS XSocket::IOControl(int32_t command, uint32_t* argument) {
  return StatusOf(ioctlsocket(socket_, command, reinterpret_cast<ULONG*>(argument)));
}

X_STATUS XSocket::Connect(const XSocketAddress* address, int32_t length) {
  if (!IsWhole(address, length)) return X_STATUS_UNSUCCESSFUL;
  return StatusOf(connect(socket_, HostAddress(address), kAddressLength));
}

X_STATUS XSocket::Bind(const XSocketAddress* address, int32_t length) {
  if (!IsWhole(address, length)) return X_STATUS_UNSUCCESSFUL;
  const X_STATUS status = StatusOf(bind(socket_, HostAddress(address), kAddressLength));
  if (status == X_STATUS_SUCCESS) {
    is_bound_ = true;
    // This is the port asked for, not the one given: a bind to port 0 leaves 0 here. The record
    // holds it in network order.
    bound_port_ = ntohs(address->port);
  }
  return status;
}

X_STATUS XSocket::Listen(int32_t backlog) {
  return StatusOf(listen(socket_, backlog));
}

object_ref<XSocket> XSocket::Accept(XSocketAddress* out_address, int32_t* in_out_length) {
  // The guest may have room for less than a record, so the host fills a local one and only what
  // fits is copied. A length of 100 gives 16, 8 stays 8, and -1 or a null pointer gives 0.
  const int32_t room =
      out_address && in_out_length ? std::clamp(*in_out_length, 0, kAddressLength) : 0;
  XSocketAddress peer = {};
  int32_t length = kAddressLength;
  const SOCKET accepted = accept(socket_, HostAddress(&peer), &length);
  if (accepted == INVALID_SOCKET) {
    // A failed accept clears the guest's record as far as it has room, and reports a length of 0.
    peer = {};
    length = 0;
  }
  if (room > 0) std::memcpy(out_address, &peer, static_cast<size_t>(room));
  if (in_out_length) *in_out_length = std::min(length, room);  // callers copy as much
  if (accepted == INVALID_SOCKET) return {};

  // The new object takes over the accepted handle. It inherits the listener's family, type and
  // protocol, but not its bound port or option flags.
  auto socket = make_object<XSocket>(kernel_state(), accepted);
  socket->af_ = af_;
  socket->type_ = type_;
  socket->proto_ = proto_;
  return socket;
}

int32_t XSocket::Shutdown(int32_t how) {
  return shutdown(socket_, how);
}

int32_t XSocket::Recv(void* buffer, int32_t length, int32_t flags) {
  return recv(socket_, static_cast<char*>(buffer), length, flags);
}

int32_t XSocket::RecvFrom(void* buffer, int32_t length, int32_t flags, XSocketAddress* out_from,
                          int32_t* out_from_length) {
  // Received into locals, so the host gets valid pointers even when the guest passes none.
  XSocketAddress from = {};
  int32_t from_length = kAddressLength;
  const int32_t result = recvfrom(socket_, static_cast<char*>(buffer), length, flags,
                                  HostAddress(&from), &from_length);
  if (out_from) *out_from = from;
  if (out_from_length) *out_from_length = from_length;
  return result;
}

int32_t XSocket::Send(const void* buffer, int32_t length, int32_t flags) {
  return send(socket_, static_cast<const char*>(buffer), length, flags);
}

int32_t XSocket::SendTo(const void* buffer, int32_t length, int32_t flags, const XSocketAddress* to,
                        int32_t to_length) {
  // A null address is let through for connected sockets, which send to their peer. Its length is
  // then sent as 0, whatever the guest gave.
  if (to && !IsWhole(to, to_length)) return SOCKET_ERROR;
  return sendto(socket_, static_cast<const char*>(buffer), length, flags, HostAddress(to),
                to ? kAddressLength : 0);
}

bool XSocket::QueuePacket(uint32_t source_address, uint16_t source_port, const uint8_t* data,
                          size_t length) {
  std::lock_guard guard(incoming_packet_mutex_);
  // The entry takes the port before the address, the reverse of the parameters.
  incoming_packets_.push_back({source_port, source_address, {data, data + length}});
  return true;
}

}  // namespace orvane::system
