// Sending and receiving. The first calls of each kind are traced, and every real failure.
#include <atomic>

#include "kernel/xam/net/sockets/guest_socket.h"

namespace orvane::kernel::xam {
namespace {

using mapped_bytes = MappedPtr<uint8_t>;

constexpr uint64_t kTracedTransfers = 64;
// Games poll, so a receive that would block is traced only at first, and then now and again.
constexpr uint64_t kTracedPolls = 4;
constexpr uint64_t kPollTracePeriod = 2048;

// The counters are shared by all sockets and threads. Plain receives count failures and transfers
// apart, whereas recvfrom has one counter for both.
constinit std::atomic<uint64_t> recv_failures, recv_transfers, recvfrom_calls;
constinit std::atomic<uint64_t> send_calls, sendto_calls;

// Attempts count from 1. Receives that would block are traced for attempts 1 to 4 and then for
// 2048, 4096 and so on; other errors are traced each time.
bool ShouldTraceReceiveFailure(uint64_t attempt, int error) {
  return error != WSAEWOULDBLOCK || attempt <= kTracedPolls || attempt % kPollTracePeriod == 0;
}

// The first 64 calls are traced whatever their result, and later ones only for a real error. A
// send that would block is not one.
bool ShouldTraceSend(uint64_t call, int error) {
  return call <= kTracedTransfers || (error != 0 && error != WSAEWOULDBLOCK);
}

// A null buffer gives an empty preview whatever the length, so nothing is read through it.
std::string Preview(mapped_bytes buffer, size_t length) {
  return FormatHexPreview({buffer.get(), buffer ? length : 0});
}

}  // namespace

u32 NetDll_recv_entry(u32 caller, u32 handle, mapped_bytes buffer, u32 length, u32 flags) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  const int32_t result = socket->Recv(buffer.get(), length, flags);
  if (result == 0) {
    log::Info(krnl_category(),
              "[NETTRACE] recv closed caller={} handle={:08X} requested={} flags={:08X} {}", caller,
              handle, length, flags, DescribeSocketEndpoints(*socket));
  } else if (result == SOCKET_ERROR) {
    // The error is taken before anything else, since tracing and describing the endpoints could
    // change the host's last error.
    const int error = PassHostError();
    if (const uint64_t attempt = ++recv_failures; ShouldTraceReceiveFailure(attempt, error)) {
      log::Info(krnl_category(),
                "[NETTRACE] recv caller={} handle={:08X} requested={} flags={:08X} result={} "
                "error={} attempts={} {}",
                caller, handle, length, flags, result, error, attempt,
                DescribeSocketEndpoints(*socket));
    }
  } else if (++recv_transfers <= kTracedTransfers) {
    // The preview covers the bytes received, not the length requested, because the rest of the
    // buffer holds older data.
    log::Info(
        krnl_category(),
        "[NETTRACE] recv caller={} handle={:08X} requested={} flags={:08X} result={} data=[{}] {}",
        caller, handle, length, flags, result, Preview(buffer, result),
        DescribeSocketEndpoints(*socket));
  }
  return result;
}
ORVANE_EXPORT(NetDll_recv);

u32 NetDll_recvfrom_entry(u32 caller, u32 handle, mapped_bytes buffer, u32 length, u32 flags,
                          mapped_sockaddr out_from, mapped_u32 out_from_length) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  // It starts as zeros, because it is copied to the game below even when nothing was received.
  XSocketAddress from{};
  int32_t from_length = 0;
  const int32_t result = socket->RecvFrom(buffer.get(), length, flags, &from, &from_length);
  if (result == SOCKET_ERROR) {
    const int error = PassHostError();
    // Polls that would block advance the same counter as transfers. After 64 such polls, a
    // datagram that arrives is no longer traced.
    if (const uint64_t attempt = ++recvfrom_calls; ShouldTraceReceiveFailure(attempt, error)) {
      log::Info(krnl_category(),
                "[NETTRACE] recvfrom caller={} handle={:08X} requested={} flags={:08X} result={} "
                "error={} attempts={}",
                caller, handle, length, flags, result, error, attempt);
    }
  } else if (result > 0 && ++recvfrom_calls <= kTracedTransfers) {
    log::Info(krnl_category(),
              "[NETTRACE] recvfrom caller={} handle={:08X} from={} requested={} flags={:08X} "
              "result={} data=[{}]",
              caller, handle, FormatSockaddr(from), length, flags, result, Preview(buffer, result));
  }
  // The address and its length are written whatever the result, each only if the game gave a place
  // for it.
  if (out_from) *out_from = ToGuest(from);
  if (out_from_length) *out_from_length = from_length;
  return result;
}
ORVANE_EXPORT(NetDll_recvfrom);

u32 NetDll_send_entry(u32 caller, u32 handle, mapped_bytes buffer, u32 length, u32 flags) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  const int32_t result = socket->Send(buffer.get(), length, flags);
  // The host's error is asked for only after a failure, since after a success it may be left from
  // an earlier call.
  const int error = result == SOCKET_ERROR ? PassHostError() : 0;
  // The counter moves inside the argument, so calls that are not traced count as well.
  if (ShouldTraceSend(++send_calls, error)) {
    log::Info(krnl_category(),
              "[NETTRACE] send caller={} handle={:08X} requested={} flags={:08X} result={} "
              "error={} data=[{}] {}",
              caller, handle, length, flags, result, error, Preview(buffer, length),
              DescribeSocketEndpoints(*socket));
  }
  return result;
}
ORVANE_EXPORT(NetDll_send);

u32 NetDll_sendto_entry(u32 caller, u32 handle, mapped_bytes buffer, u32 length, u32 flags,
                        mapped_sockaddr to, u32 to_length) {
  const SocketRef socket = FindSocket(handle);
  if (!socket) return kSocketFailure;
  // The guest's address and its length go on as they are, and a length of 15 comes back as a
  // failure with error 10014.
  const int32_t result = SendToGuestAddress(*socket, buffer.get(), length, flags, to, to_length);
  const int error = result == SOCKET_ERROR ? PassHostError() : 0;
  if (ShouldTraceSend(++sendto_calls, error)) {
    // A missing address is shown as an empty one, so that it is not read through null. The preview
    // shows what the game asked to send, even if the send failed.
    log::Info(krnl_category(),
              "[NETTRACE] sendto caller={} handle={:08X} to={} to_len={} requested={} flags={:08X} "
              "result={} error={} data=[{}]",
              caller, handle, FormatSockaddr(to ? ToHost(*to) : XSocketAddress{}), to_length,
              length, flags, result, error, Preview(buffer, length));
  }
  return result;
}
ORVANE_EXPORT(NetDll_sendto);

}  // namespace orvane::kernel::xam
