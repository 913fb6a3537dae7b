#include "socket.h"

#include <fcntl.h>
#include <net/if.h>
#include <unistd.h>

#include <algorithm>
#include <utility>

#include "devices.h"
#include "host_address.h"

namespace compat {

int Socket::Create(int family, int type, int protocol, std::shared_ptr<Socket>* out) {
  if (family != AF_INET) return WSAEAFNOSUPPORT;
  if (type != SOCK_STREAM && type != SOCK_DGRAM) return WSAESOCKTNOSUPPORT;
  const int descriptor = ::socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol);
  if (descriptor < 0) return WinSockError(errno);
  out->reset(new Socket(descriptor, type == SOCK_STREAM));
  return 0;
}

Socket::~Socket() {
  close(descriptor_);
}

// Calls in progress still know the descriptor, so its number stays taken while its socket goes.
void Socket::OnHandlesClosed() {
  static const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
  is_closed_ = true;
  dup3(nothing, descriptor_, O_CLOEXEC);
  EndDescriptorWaits();
}

int Socket::Bind(Endpoint local) {
  uint32_t asked = INADDR_ANY;
  if (is_stream_) {
    // Ports of connections that ended lately can be used at once, as everybody expects here.
    HostOption(SOL_SOCKET, SO_REUSEADDR, 1);
  } else if (local.address != INADDR_ANY && BindToDevice(local.address)) {
    std::swap(asked, local.address);
  }
  const sockaddr_in address = HostAddress(local);
  if (::bind(descriptor_, Generic(address), sizeof address) != 0) return WinSockError(errno);
  local_address_ = asked;
  has_port_ = true;
  return 0;
}

// A socket bound to a device's own address gets no broadcasts from the host. One that takes every
// address, but of this device only, does.
bool Socket::BindToDevice(uint32_t address) {
  for (const NetworkDevice& device : NetworkDevices()) {
    if (std::ranges::find(device.addresses, address, &DeviceAddress::address) ==
        device.addresses.end()) {
      continue;
    }
    char bound[IFNAMSIZ] = {};
    socklen_t length = sizeof bound;
    getsockopt(descriptor_, SOL_SOCKET, SO_BINDTODEVICE, bound, &length);
    return device.name == bound ||  // since an earlier attempt; it cannot be done twice
           setsockopt(descriptor_, SOL_SOCKET, SO_BINDTODEVICE, device.name.c_str(),
                      static_cast<socklen_t>(device.name.size())) == 0;
  }
  return false;
}

int Socket::Shutdown(int how) {
  static_assert(SHUT_RD == 0 && SHUT_WR == 1 && SHUT_RDWR == 2);
  if (how < SHUT_RD || how > SHUT_RDWR) return WSAEINVAL;
  if (is_stream_ && UpdateConnection() != Connection::kMade) return WSAENOTCONN;
  if (how != SHUT_WR) is_receiving_shut_ = true;
  if (how != SHUT_RD) is_sending_shut_ = true;
  // The host does it for datagram sockets without a peer too, though it complains.
  return ::shutdown(descriptor_, how) == 0 || !is_stream_ ? 0 : WinSockError(errno);
}

int Socket::GetLocal(Endpoint* local) {
  sockaddr_in address = {};
  socklen_t length = sizeof address;
  if (::getsockname(descriptor_, Generic(address), &length) != 0) return WinSockError(errno);
  if (address.sin_port == 0) return WSAEINVAL;  // not bound yet
  *local = EndpointOf(address);
  if (const uint32_t bound = local_address_) local->address = bound;
  return 0;
}

int Socket::GetPeer(Endpoint* peer) {
  sockaddr_in address = {};
  socklen_t length = sizeof address;
  if (::getpeername(descriptor_, Generic(address), &length) != 0) return WinSockError(errno);
  *peer = EndpointOf(address);
  return 0;
}

}  // namespace compat
