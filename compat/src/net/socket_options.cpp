#include <netinet/tcp.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cstring>

#include "host_address.h"
#include "socket.h"

namespace compat {
namespace {

constexpr int kSocketLevel = 0xFFFF;
constexpr int kReuseAddress = 0x0004;
constexpr int kLinger = 0x0080;
constexpr int kSendTimeout = 0x1005;
constexpr int kReceiveTimeout = 0x1006;

// Switches and sizes have other numbers here than there.
struct Option {
  int level;
  int number;
  int host_level;
  int host_number;
};
constexpr Option kOptions[] = {
    {kSocketLevel, kReuseAddress, SOL_SOCKET, SO_REUSEADDR},
    {kSocketLevel, 0x0008, SOL_SOCKET, SO_KEEPALIVE},
    {kSocketLevel, 0x0010, SOL_SOCKET, SO_DONTROUTE},
    {kSocketLevel, 0x0020, SOL_SOCKET, SO_BROADCAST},
    {kSocketLevel, 0x1001, SOL_SOCKET, SO_SNDBUF},
    {kSocketLevel, 0x1002, SOL_SOCKET, SO_RCVBUF},
    {6, 0x0001, IPPROTO_TCP, TCP_NODELAY},
};

}  // namespace

int Socket::HostOption(int level, int option, int value) {
  return setsockopt(descriptor_, level, option, &value, sizeof value) == 0 ? 0
                                                                           : WinSockError(errno);
}

int Socket::SetOption(int level, int option, std::span<const std::byte> bytes) {
  if (bytes.empty()) return WSAEFAULT;
  uint32_t value = 0;  // Switches may come as single bytes.
  std::memcpy(&value, bytes.data(), std::min(bytes.size(), sizeof value));
  if (level == kSocketLevel) {
    switch (option) {
      case kSendTimeout:
        send_timeout_ = value;
        return 0;
      case kReceiveTimeout:
        receive_timeout_ = value;
        return 0;
      case ~kReuseAddress:
        return HostOption(SOL_SOCKET, SO_REUSEADDR, value == 0);
      case kLinger:
      case ~kLinger: {
        // Two halves: whether to linger, and how long. For no time at all, closing drops what was
        // not sent yet. Else the host goes on sending, and nobody has to wait for it.
        const bool drops = option == kLinger && (value & 0xFFFF) != 0 && value >> 16 == 0;
        const ::linger host = {.l_onoff = drops, .l_linger = 0};
        return setsockopt(descriptor_, SOL_SOCKET, SO_LINGER, &host, sizeof host) == 0
                   ? 0
                   : WinSockError(errno);
      }
    }
  }
  for (const Option& known : kOptions) {
    if (known.level == level && known.number == option) {
      return HostOption(known.host_level, known.host_number, static_cast<int>(value));
    }
  }
  return WSAENOPROTOOPT;
}

int Socket::GetError(int* error) {
  UpdateConnection();
  if ((*error = connection_error_)) return 0;
  int host_error = 0;
  socklen_t length = sizeof host_error;
  if (getsockopt(descriptor_, SOL_SOCKET, SO_ERROR, &host_error, &length) != 0) {
    return WinSockError(errno);
  }
  // It is a broken pipe when the peer had sent its end before the reset.
  *error = NoteLoss(host_error == EPIPE ? ECONNRESET : host_error);
  return 0;
}

int Socket::CountPending(uint32_t* size) {
  int count = 0;
  if (ioctl(descriptor_, FIONREAD, &count) != 0) return WinSockError(errno);
  *size = static_cast<uint32_t>(count);
  return 0;
}

}  // namespace compat
