// Making connections, and what system link learns from them.
#include <orvane/kernel/xam/apps.h>
#include <orvane/kernel/xam/net/system_link_handshake.h>

#include <algorithm>
#include <cstring>

#include "kernel/xam/net/sockets/guest_socket.h"

namespace orvane::kernel::xam {
namespace {

constexpr timeval kConnectionWait = {.tv_sec = 2, .tv_usec = 0};
constexpr timeval kHandshakeWait = {.tv_sec = 0, .tv_usec = 50'000};
constexpr int kHandshakeAttempts = 40;

bool AwaitWritable(const XSocket& socket, const timeval& timeout) {
  fd_set writable = {};
  FD_SET(socket.native_socket(), &writable);
  fd_set failed = writable;
  return select(0, nullptr, &writable, &failed, &timeout) > 0 && writable.fd_count > 0;
}

// A connection that is still being made is waited for, so that the game finds it made.
int FinishConnecting(const XSocket& socket, int error) {
  const bool is_pending =
      error == WSAEWOULDBLOCK || error == WSAEINPROGRESS || error == WSAEALREADY;
  if (!is_pending || !AwaitWritable(socket, kConnectionWait)) return error;
  return ReadConnectionError(socket).value_or(error);
}

void SendVeyraSystemLinkHandshake(std::string_view reason, XSocket& socket) {
  const X_HANDLE handle = socket.handle();
  if (socket.native_socket() == XSocket::kInvalidSocket) {
    log::Warn(krnl_category(),
              "Veyra System Link compatibility handshake skipped {}: handle={:08X} native socket "
              "unavailable",
              reason, handle);
    return;
  }
  constexpr int32_t kSize = kSystemLinkHandshake.size();
  int32_t sent = 0;
  int attempts = 0;
  while (sent < kSize && attempts < kHandshakeAttempts) {
    ++attempts;
    const int32_t result = socket.Send(kSystemLinkHandshake.data() + sent, kSize - sent, 0);
    if (result == 0) break;
    if (result > 0) {
      sent += result;
    } else if (const int error = PassHostError(); error == WSAEWOULDBLOCK) {
      AwaitWritable(socket, kHandshakeWait);
    } else {
      log::Warn(
          krnl_category(),
          "Veyra System Link compatibility handshake failed {}: handle={:08X} error={} sent={}/{}",
          reason, handle, error, sent, kSize);
      return;
    }
  }
  if (sent < kSize) {
    log::Warn(krnl_category(),
              "Veyra System Link compatibility handshake timed out {}: handle={:08X} sent={}/{} "
              "attempts={}",
              reason, handle, sent, kSize, attempts);
    return;
  }
  SetGuestError(0);
  log::Info(krnl_category(),
            "Veyra System Link compatibility handshake sent {}: handle={:08X} bytes={} attempts={} "
            "data=[{}]",
            reason, handle, sent, attempts, FormatHexPreview(kSystemLinkHandshake));
}

}  // namespace

u32 NetDll_connect_entry(u32, u32 handle, mapped_sockaddr guest_address, u32 length) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  if (!guest_address) return FailWith(WSAEFAULT);
  const XSocketAddress address = ToHost(*guest_address);
  const bool is_ipv4 = address.family == AF_INET && length >= sizeof address;
  const std::string call =
      is_ipv4 ? fmt::format("handle={:08X} addr={} len={}", handle, FormatSockaddr(address), length)
              : fmt::format("handle={:08X} family={} len={}", handle, address.family, length);
  if (XSucceeded(socket->Connect(&address, length))) {
    log::Info(krnl_category(), "NetDll_connect: {}", call);
    return 0;
  }
  const int error = FinishConnecting(*socket, WSAGetLastError());
  SetGuestError(error);
  if (error != 0) {
    log::Info(krnl_category(), "NetDll_connect pending/failed: {} error={}", call, error);
    return kSocketFailure;
  }
  log::Info(krnl_category(), "NetDll_connect completed System Link connection inline: {}", call);
  return 0;
}
ORVANE_EXPORT(NetDll_connect);

u32 NetDll_listen_entry(u32, u32 handle, int32_t backlog) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  if (XFailed(socket->Listen(backlog))) {
    log::Warn(krnl_category(), "NetDll_listen failed: handle={:08X} backlog={} error={}", handle,
              backlog, PassHostError());
    return kSocketFailure;
  }
  const uint16_t port = socket->bound_port();
  apps::SystemLinkNotifyGamePort(port);
  log::Info(krnl_category(), "NetDll_listen: handle={:08X} port={} backlog={}", handle, port,
            backlog);
  return 0;
}
ORVANE_EXPORT(NetDll_listen);

u32 NetDll_accept_entry(u32, u32 handle, mapped_sockaddr out_peer, mapped_u32 in_out_length) {
  if (!out_peer || !in_out_length) return FailWith(WSAEFAULT);
  const SocketRef listener = FindSocket(handle);
  if (!listener) return kSocketFailure;
  XSocketAddress peer{};
  int32_t length = sizeof peer;
  const SocketRef socket = listener->Accept(&peer, &length);
  if (!socket) {
    if (const int error = PassHostError(); error != WSAEWOULDBLOCK) {
      log::Warn(krnl_category(), "NetDll_accept failed: handle={:08X} error={}", handle, error);
    }
    return kSocketFailure;
  }
  const GuestSockaddrIn record = ToGuest(peer);
  std::memcpy(out_peer.get(), &record, std::min<size_t>(*in_out_length, sizeof record));
  *in_out_length = length;

  if (peer.family != AF_INET) {
    log::Info(krnl_category(), "NetDll_accept: listener={:08X} family={} -> handle={:08X}", handle,
              peer.family, socket->handle());
    return socket->handle();
  }
  log::Info(krnl_category(), "NetDll_accept: listener={:08X} peer={} -> handle={:08X}", handle,
            FormatSockaddr(peer), socket->handle());
  apps::SystemLinkNotifyAcceptedPeer(listener->bound_port());
  SendVeyraSystemLinkHandshake("after accept", *socket);
  return socket->handle();
}
ORVANE_EXPORT(NetDll_accept);

}  // namespace orvane::kernel::xam
