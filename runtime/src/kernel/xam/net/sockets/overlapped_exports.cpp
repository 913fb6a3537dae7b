// Sending and receiving with arrays of buffers. Nothing is ever pending: an overlapped record is
// complete when its call returns.
#include <orvane/system/kernel_state.h>
#include <orvane/system/xevent.h>

#include <algorithm>
#include <vector>

#include "kernel/xam/net/sockets/guest_socket.h"

namespace orvane::kernel::xam {

struct GuestWsaBuffer {
  be_u32 length;
  be_u32 address;
};

struct GuestWsaOverlapped {
  be_u32 status;
  be_u32 bytes_transferred;
  be_u32 offset;
  be_u32 offset_high;
  be_u32 event;
};

namespace {

using mapped_buffers = MappedPtr<GuestWsaBuffer>;
using mapped_overlapped = MappedPtr<GuestWsaOverlapped>;

// The game's buffers, and one of the host's that stands for them all in a single call.
class Transfer {
 public:
  // Nothing, with the guest's last error set, for a bad handle or array.
  static std::optional<Transfer> Prepare(X_HANDLE handle, mapped_buffers buffers, u32 count) {
    Transfer transfer;
    transfer.socket_ = FindSocket(handle);
    if (!transfer.socket_) return std::nullopt;
    if (transfer.Load(buffers, count)) return transfer;
    SetGuestError(WSAEFAULT);
    return std::nullopt;
  }

  XSocket& socket() const { return *socket_; }
  uint8_t* data() { return whole_.data(); }
  int32_t size() const { return static_cast<int32_t>(whole_.size()); }

  void Gather() {
    auto next = whole_.begin();
    for (const std::span<uint8_t> piece : pieces_) next = std::ranges::copy(piece, next).out;
  }
  void Scatter(size_t received) const {
    std::span<const uint8_t> rest(whole_.data(), received);
    for (const std::span<uint8_t> piece : pieces_) {
      const size_t length = std::min(piece.size(), rest.size());
      std::copy_n(rest.begin(), length, piece.begin());
      rest = rest.subspan(length);
    }
  }

 private:
  bool Load(mapped_buffers buffers, u32 count) {
    if (count == 0) return true;
    memory::Memory& memory = *system::kernel_state()->memory();
    if (!buffers || !memory.IsReadable(buffers.guest_address, count * sizeof(GuestWsaBuffer))) {
      return false;
    }
    uint64_t total = 0;
    for (const GuestWsaBuffer buffer : std::span(buffers.get(), count)) {
      if (buffer.length == 0) continue;
      total += buffer.length;
      if (total > INT32_MAX || buffer.address == 0) return false;
      if (!memory.IsGuestRange(buffer.address, buffer.length)) return false;
      pieces_.emplace_back(memory.TranslateVirtual(buffer.address), buffer.length);
    }
    whole_.resize(total);
    return true;
  }

  SocketRef socket_;
  std::vector<std::span<uint8_t>> pieces_;
  std::vector<uint8_t> whole_;
};

void CompleteWsaOverlapped(mapped_overlapped overlapped, uint32_t bytes) {
  if (!overlapped) return;
  overlapped->status = X_STATUS_SUCCESS;
  overlapped->bytes_transferred = bytes;
  SignalIfEvent(overlapped->event);
}

// Right after the host's call, with its result.
u32 Conclude(int32_t result, mapped_u32 out_bytes, mapped_overlapped overlapped) {
  if (result < 0) {
    PassHostError();
    if (out_bytes) *out_bytes = 0;
    return kSocketFailure;
  }
  if (out_bytes) *out_bytes = result;
  CompleteWsaOverlapped(overlapped, result);
  return 0;
}

}  // namespace

u32 NetDll_WSARecvFrom_entry(u32, u32 handle, mapped_buffers buffers, u32 count,
                             mapped_u32 out_bytes, mapped_u32 flags, mapped_sockaddr out_from,
                             mapped_overlapped overlapped) {
  std::optional<Transfer> transfer = Transfer::Prepare(handle, buffers, count);
  if (!transfer) return kSocketFailure;
  XSocketAddress from{};
  const int32_t result = transfer->socket().RecvFrom(transfer->data(), transfer->size(),
                                                     flags ? flags->get() : 0, &from, nullptr);
  if (result >= 0) {
    transfer->Scatter(result);
    if (out_from) *out_from = ToGuest(from);
  }
  return Conclude(result, out_bytes, overlapped);
}
ORVANE_EXPORT(NetDll_WSARecvFrom);

u32 NetDll_WSARecv_entry(u32 caller, u32 handle, mapped_buffers buffers, u32 count,
                         mapped_u32 out_bytes, mapped_u32 flags, mapped_overlapped overlapped) {
  return NetDll_WSARecvFrom_entry(caller, handle, buffers, count, out_bytes, flags, {}, overlapped);
}
ORVANE_EXPORT(NetDll_WSARecv);

u32 NetDll_WSASendTo_entry(u32, u32 handle, mapped_buffers buffers, u32 count, mapped_u32 out_bytes,
                           u32 flags, mapped_sockaddr to, u32 to_length,
                           mapped_overlapped overlapped) {
  std::optional<Transfer> transfer = Transfer::Prepare(handle, buffers, count);
  if (!transfer) return kSocketFailure;
  transfer->Gather();
  const int32_t result = SendToGuestAddress(transfer->socket(), transfer->data(), transfer->size(),
                                            flags, to, to_length);
  return Conclude(result, out_bytes, overlapped);
}
ORVANE_EXPORT(NetDll_WSASendTo);

u32 NetDll_WSASend_entry(u32 caller, u32 handle, mapped_buffers buffers, u32 count,
                         mapped_u32 out_bytes, u32 flags, mapped_overlapped overlapped) {
  return NetDll_WSASendTo_entry(caller, handle, buffers, count, out_bytes, flags, {}, 0,
                                overlapped);
}
ORVANE_EXPORT(NetDll_WSASend);

u32 NetDll_WSAGetOverlappedResult_entry(u32, mapped_overlapped overlapped, mapped_u32 out_bytes,
                                        u32 wait, mapped_u32 out_flags) {
  if (!overlapped) {
    SetGuestError(WSAEFAULT);
    return false;
  }
  if (wait) {
    // The game may have waited for the event by itself and reset it.
    constexpr int64_t kAtOnce = 0;
    system::util::ObjectTable& objects = *system::kernel_state()->object_table();
    if (const auto event = objects.LookupObject<system::XEvent>(overlapped->event)) {
      event->Wait(0, 0, /*alertable=*/0, &kAtOnce);
    }
  }
  if (out_bytes) *out_bytes = overlapped->bytes_transferred;
  if (out_flags) *out_flags = 0;
  SetGuestError(0);
  return true;
}
ORVANE_EXPORT(NetDll_WSAGetOverlappedResult);

u32 NetDll_WSACancelOverlappedIO_entry() {
  SetGuestError(0);
  return 0;
}
ORVANE_EXPORT(NetDll_WSACancelOverlappedIO);

}  // namespace orvane::kernel::xam
