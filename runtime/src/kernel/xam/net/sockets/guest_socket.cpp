#include "kernel/xam/net/sockets/guest_socket.h"

#include <orvane/system/kernel_state.h>

namespace orvane::kernel::xam {

std::string FormatSockaddr(const XSocketAddress& address) {
  return fmt::format("{}:{}", FormatIPv4(address.address), ntohs(address.port));
}

std::string DescribeSocketEndpoints(const XSocket& socket) {
  const SOCKET native = socket.native_socket();
  if (native == XSocket::kInvalidSocket) return "native=invalid";
  const auto describe = [&](auto get_name) -> std::string {
    XSocketAddress address{};
    int length = sizeof address;
    if (get_name(native, reinterpret_cast<sockaddr*>(&address), &length) != 0) return "?:0";
    return FormatSockaddr(address);
  };
  return fmt::format("local={} peer={}", describe(getsockname), describe(getpeername));
}

SocketRef FindSocket(X_HANDLE handle) {
  SocketRef socket = system::kernel_state()->object_table()->LookupObject<XSocket>(handle);
  if (!socket) SetGuestError(WSAENOTSOCK);
  return socket;
}

u32 FailWith(uint32_t error) {
  SetGuestError(error);
  return kSocketFailure;
}

int PassHostError() {
  const int error = WSAGetLastError();
  SetGuestError(static_cast<uint32_t>(error));
  return error;
}

std::optional<int> ReadConnectionError(const XSocket& socket) {
  int error = 0;
  int length = sizeof error;
  const int result = getsockopt(socket.native_socket(), SOL_SOCKET, SO_ERROR,
                                reinterpret_cast<char*>(&error), &length);
  return result == 0 ? std::optional(error) : std::nullopt;
}

int32_t SendToGuestAddress(XSocket& socket, const void* data, u32 length, u32 flags,
                           mapped_sockaddr to, u32 to_length) {
  const XSocketAddress address = to ? ToHost(*to) : XSocketAddress{};
  return socket.SendTo(data, length, flags, to ? &address : nullptr, to_length);
}

}  // namespace orvane::kernel::xam
