// Waiting for any of several sockets.
#include <orvane/platform/clock.h>
#include <orvane/system/kernel_state.h>

#include <algorithm>
#include <atomic>
#include <vector>

#include "kernel/xam/net/sockets/guest_socket.h"

namespace orvane::kernel::xam {

struct GuestFdSet {
  // Load stops at this mark, so entries behind it are not waited for, even when count covers them.
  static constexpr X_HANDLE kEndMark = UINT32_MAX;

  // The count comes from the game, so it is held to the array's size: a count of 100 gives 64
  // entries.
  std::span<const be_u32> used() const {
    return std::span(handles).first(std::min<size_t>(count, handles.size()));
  }

  be_u32 count;
  std::array<be_u32, 64> handles;
};

struct GuestTimeval {
  be_i32 seconds;
  be_i32 microseconds;
};

namespace {

constexpr uint32_t kTracedSelects = 256;
constexpr uint32_t kTracedSetTests = 64;
// Games poll, and each time a connection that has long been made is found made.
constexpr uint32_t kTracedConnections = 64;
constexpr uint32_t kConnectionTracePeriod = 2048;

// One of the game's sets, for the length of a call.
class HostSet {
 public:
  // A null guest set stays empty, and native() then gives null, which tells the host's select to
  // leave that set out.
  explicit HostSet(GuestFdSet* guest) : guest_(guest) {
    if (guest_) Load();
  }

  // This is the count as the game wrote it, skipped handles included. It must be read before
  // Store, which overwrites it.
  uint32_t guest_count() const { return guest_ ? guest_->count.get() : 0; }
  fd_set* native() { return guest_ ? &native_ : nullptr; }
  int32_t size() const { return static_cast<int32_t>(members_.size()); }
  X_HANDLE first() const { return members_.empty() ? 0 : members_.front().handle; }

  // The host's select clears the bits of sockets that are not ready. Dropping their members leaves
  // the ready ones in the game's order.
  void KeepMarked() {
    std::erase_if(members_, [&](const Member& member) {
      return !FD_ISSET(member.socket->native_socket(), &native_);
    });
  }
  // The host counts a refused connection as writable; the game would take it for made.
  void KeepConnected() { std::erase_if(members_, HasFailed); }

  // The survivors move to the front. If three handles were loaded and the last one is ready, count
  // becomes 1, handles[0] holds that one, and the later slots keep their old words. There are at
  // most 64 members, because used() is limited, so they fit.
  void Store() const {
    if (!guest_) return;
    guest_->count = size();
    std::ranges::transform(members_, guest_->handles.begin(), &Member::handle);
  }

 private:
  struct Member {
    X_HANDLE handle;
    SocketRef socket;
  };

  void Load() {
    for (const X_HANDLE handle : guest_->used()) {
      if (handle == GuestFdSet::kEndMark) break;
      SocketRef socket = system::kernel_state()->object_table()->LookupObject<XSocket>(handle);
      // An unknown handle is left out instead of failing the call, so the other sockets are still
      // waited for.
      if (!socket) {
        log::Warn(krnl_category(), "NetDll_select skipped invalid fd_set handle {:08X}", handle);
        continue;
      }
      FD_SET(socket->native_socket(), &native_);
      // A handle listed twice becomes two members, and counts twice in the result if it is ready.
      members_.push_back({handle, std::move(socket)});
    }
  }

  static bool HasFailed(const Member& member) {
    const std::optional<int> error = ReadConnectionError(*member.socket);
    if (error == 0) {
      static std::atomic<uint32_t> found_made;
      const uint32_t count = ++found_made;
      if (count <= kTracedConnections || count % kConnectionTracePeriod == 0) {
        log::Info(krnl_category(), "NetDll_select completed nonblocking connect: handle={:08X}",
                  member.handle);
      }
    } else if (error) {
      log::Warn(krnl_category(), "NetDll_select nonblocking connect failed: handle={:08X} error={}",
                member.handle, *error);
    }
    // An empty optional also differs from 0, so a socket that yields no answer is dropped too,
    // without a log line.
    return error != 0;
  }

  GuestFdSet* guest_;
  fd_set native_ = {};
  std::vector<Member> members_;
};

timeval ToHostTime(const GuestTimeval& guest) {
  int32_t seconds = guest.seconds;
  int32_t microseconds = guest.microseconds;
  Clock::ScaleGuestTimeval(&seconds, &microseconds);
  return {.tv_sec = seconds, .tv_usec = microseconds};
}

}  // namespace

int32_t NetDll_select_entry(u32, int32_t nfds, MappedPtr<GuestFdSet> guest_read,
                            MappedPtr<GuestFdSet> guest_write, MappedPtr<GuestFdSet> guest_except,
                            MappedPtr<GuestTimeval> guest_timeout) {
  HostSet read(guest_read.get()), write(guest_write.get()), except(guest_except.get());
  // A missing timeout becomes a null pointer below, and the host then waits without limit. A
  // timeout of zero only polls.
  const timeval timeout = guest_timeout ? ToHostTime(*guest_timeout) : timeval{};
  const bool has_failed = select(nfds, read.native(), write.native(), except.native(),
                                 guest_timeout ? &timeout : nullptr) == SOCKET_ERROR;
  if (has_failed) {
    log::Warn(krnl_category(), "NetDll_select failed: nfds={} read={} write={} except={} error={}",
              nfds, read.guest_count(), write.guest_count(), except.guest_count(), PassHostError());
  }
  // The order matters. KeepMarked goes first, so that KeepConnected asks only about sockets the
  // host found writable, and Store must see the final members. All this also happens after a
  // failed select.
  for (HostSet* set : {&read, &write, &except}) set->KeepMarked();
  write.KeepConnected();
  for (HostSet* set : {&read, &write, &except}) set->Store();
  if (has_failed) return SOCKET_ERROR;
  if (write.size() > 0) SetGuestError(0);

  // The host's own result is not used, since KeepConnected may have removed sockets: with one
  // refused and one usable socket writable, the host says 2 and the game gets 1.
  const int32_t ready = read.size() + write.size() + except.size();
  static std::atomic<uint32_t> ready_calls;
  // The counter moves only when something is ready, so idle polls do not use up the 256 traces.
  if (ready > 0 && ready_calls++ < kTracedSelects) {
    log::Info(krnl_category(), "NetDll_select ready: result={} read={}/{} write={}/{} except={}/{}",
              ready, read.size(), read.first(), write.size(), write.first(), except.size(),
              except.first());
  }
  return ready;
}
ORVANE_EXPORT(NetDll_select);

// This compares handle values without looking up any object. After a select it finds just the
// ready ones, because count then excludes the leftover slots.
u32 NetDll___WSAFDIsSet_entry(u32 handle, MappedPtr<GuestFdSet> set) {
  if (!set) return 0;
  const std::span<const be_u32> handles = set->used();
  const u32 is_member = std::ranges::find(handles, handle, &be_u32::get) != handles.end();
  static std::atomic<uint32_t> calls;
  if (calls++ < kTracedSetTests) {
    log::Info(krnl_category(), "NetDll___WSAFDIsSet: handle={:08X} count={} result={}", handle,
              handles.size(), is_member);
  }
  return is_member;
}
ORVANE_EXPORT(NetDll___WSAFDIsSet);

}  // namespace orvane::kernel::xam
