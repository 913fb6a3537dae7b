#include "socket.h"

#include <fcntl.h>
#include <netinet/tcp.h>
#include <unistd.h>

#include <algorithm>

#include "devices.h"
#include "host_address.h"

namespace compat {
namespace {

// How long a peer may leave data or a call unanswered until the connection is lost, about as on
// Windows. Here that also goes for one that reads nothing for so long while all buffers are full.
constexpr int kUnansweredLimit = 21'000;  // milliseconds

int BindHost(int descriptor, Endpoint local) {
  const sockaddr_in address = HostAddress(local);
  return ::bind(descriptor, Generic(address), sizeof address) == 0 ? 0 : WinSockError(errno);
}

// A socket bound to a device's own address gets no broadcasts from the host. One that takes every
// address, but of this device only, does.
int BindWithin(const std::string& device, int descriptor, Endpoint local) {
  if (setsockopt(descriptor, SOL_SOCKET, SO_BINDTODEVICE, device.c_str(),
                 static_cast<socklen_t>(device.size())) != 0) {
    return BindHost(descriptor, local);
  }
  return BindHost(descriptor, {INADDR_ANY, local.port});
}

int Switch(int descriptor, int option) {
  int value = 0;
  socklen_t length = sizeof value;
  getsockopt(descriptor, SOL_SOCKET, option, &value, &length);
  return value;
}
void CopySwitch(int option, int from, int to) {
  const int value = Switch(from, option);
  setsockopt(to, SOL_SOCKET, option, &value, sizeof value);
}

// The name of the device that has the address. Empty for the addresses of the loopback device, each
// of which is a host of its own.
std::string AdapterOf(uint32_t address) {
  if (address == INADDR_ANY || IsLoopback(address)) return {};
  for (const NetworkDevice& device : NetworkDevices()) {
    if (std::ranges::count(device.addresses, address, &DeviceAddress::address)) return device.name;
  }
  return {};
}

}  // namespace

int Socket::Create(int family, int type, int protocol, std::shared_ptr<Socket>* out) {
  if (family != AF_INET) return WSAEAFNOSUPPORT;
  if (type != SOCK_STREAM && type != SOCK_DGRAM) return WSAESOCKTNOSUPPORT;
  const int descriptor = ::socket(family, type | SOCK_NONBLOCK | SOCK_CLOEXEC, protocol);
  if (descriptor < 0) return WinSockError(errno);
  out->reset(new Socket(descriptor, type == SOCK_STREAM));
  // The host would try for a quarter of an hour. Accepted sockets inherit it.
  if (type == SOCK_STREAM) (*out)->HostOption(IPPROTO_TCP, TCP_USER_TIMEOUT, kUnansweredLimit);
  return 0;
}

Socket::~Socket() {
  close(descriptor_);
}

// Calls in progress still know the descriptor, so its number stays taken while its socket goes.
void Socket::OnHandlesClosed() {
  static const int nothing = open("/dev/null", O_RDONLY | O_CLOEXEC);
  {
    std::lock_guard guard(connection_lock_);
    is_closed_ = true;
    if (is_stream_) HostOption(SOL_SOCKET, SO_REUSEADDR, 1);  // what lingers keeps nobody out
    dup3(nothing, descriptor_, O_CLOEXEC);
  }
  EndDescriptorWaits();
}

int Socket::Bind(Endpoint local) {
  if (has_port_) return WSAEINVAL;
  const std::string device = is_stream_ ? "" : AdapterOf(local.address);
  int error = device.empty() ? BindHost(descriptor_, local) : BindToDevice(device, local);
  if (is_stream_ && error == WSAEADDRINUSE && !Switch(descriptor_, SO_REUSEADDR)) {
    // Ports of connections that ended lately can be used at once, as everybody expects here. Those
    // have this option; sockets that are only bound do not, and keep their ports.
    HostOption(SOL_SOCKET, SO_REUSEADDR, 1);
    error = BindHost(descriptor_, local);
    HostOption(SOL_SOCKET, SO_REUSEADDR, 0);
  }
  has_port_ = error == 0;
  return error;
}

int Socket::BindToDevice(const std::string& device, Endpoint local) {
  // No ordinary user gets a socket off its device again, so another one tries first.
  const int probe = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (probe < 0) return WinSockError(errno);
  CopySwitch(SO_REUSEADDR, descriptor_, probe);
  int error = BindWithin(device, probe, local);
  close(probe);
  if (error == 0) error = BindWithin(device, descriptor_, local);
  if (error == 0) local_address_ = local.address;
  return error;
}

// The old device's socket is of no use any more, so one on the new device takes its number.
bool Socket::FollowDevice() {
  const std::string device = AdapterOf(local_address_);
  sockaddr_in local = {}, peer = {};
  socklen_t local_length = sizeof local, peer_length = sizeof peer;
  ::getsockname(descriptor_, Generic(local), &local_length);
  const int next =
      device.empty() ? -1 : ::socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (next < 0) return false;
  for (const int option : {SO_REUSEADDR, SO_BROADCAST}) CopySwitch(option, descriptor_, next);
  bool is_bound = BindWithin(device, next, {local_address_, local.sin_port}) == 0;
  if (is_bound && ::getpeername(descriptor_, Generic(peer), &peer_length) == 0) {
    is_bound = ::connect(next, Generic(peer), sizeof peer) == 0;
  }
  {
    std::lock_guard guard(connection_lock_);
    is_bound = is_bound && !is_closed_;
    if (is_bound) dup3(next, descriptor_, O_CLOEXEC);
  }
  close(next);
  EndDescriptorWaits();
  return is_bound;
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
