// What the socket exports share. The console numbers its families, options and errors as the host
// does, so these pass through unchanged. Every call runs to its end on the guest's thread, which
// may be ended wherever it waits: no lock is held there.
#pragma once

#include <orvane/system/xsocket.h>
#include <winsock2.h>

#include <array>
#include <optional>
#include <string>

#include "kernel/xam/net/net_support.h"

namespace orvane::kernel::xam {

using system::XSocket;
using system::XSocketAddress;
using SocketRef = system::object_ref<XSocket>;

// The -1 of exports whose results reach the game without a sign.
inline constexpr u32 kSocketFailure = UINT32_MAX;

struct GuestSockaddrIn {
  be_u16 family;
  be_u16 port;
  be_u32 address;
  std::array<uint8_t, 8> zero;
};
static_assert(sizeof(GuestSockaddrIn) == sizeof(XSocketAddress));
using mapped_sockaddr = MappedPtr<GuestSockaddrIn>;

inline XSocketAddress ToHost(const GuestSockaddrIn& from) {
  return {.family = from.family, .port = htons(from.port), .address = htonl(from.address)};
}
inline GuestSockaddrIn ToGuest(const XSocketAddress& from) {
  return {.family = from.family, .port = ntohs(from.port), .address = ntohl(from.address)};
}

// "10.0.0.5:3074"
std::string FormatSockaddr(const XSocketAddress& address);
// Overwrites the host's last error.
std::string DescribeSocketEndpoints(const XSocket& socket);

// Null, with the guest's last error set, when the handle is not a socket's.
SocketRef FindSocket(X_HANDLE handle);

// Sets the guest's last error, and returns kSocketFailure.
u32 FailWith(uint32_t error);
// Right after a call of the host failed: its error, which becomes the guest's.
int PassHostError();

// For a connection that was being made: 0, or why it failed. Nothing when the host cannot say.
std::optional<int> ReadConnectionError(const XSocket& socket);

// To the address if the game gave one, else to the socket's peer.
int32_t SendToGuestAddress(XSocket& socket, const void* data, u32 length, u32 flags,
                           mapped_sockaddr to, u32 to_length);

}  // namespace orvane::kernel::xam
