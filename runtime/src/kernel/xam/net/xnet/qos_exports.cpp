// Quality of service. No probe is ever sent: a host's payload travels in its advertisements, a
// look-up is answered at once from what was heard, and the figures are those of a perfect line.
#include <orvane/kernel/xam/net/system_link_discovery.h>
#include <orvane/system/kernel_state.h>

#include <algorithm>
#include <bit>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "kernel/xam/net/net_support.h"
#include "kernel/xam/net/xnet/address_book.h"

namespace orvane::kernel::xam {
namespace {

// Also the figure reported in both directions when the caller names no rate of its own.
constexpr uint32_t kDefaultBitsPerSecond = 100'000'000;
constexpr uint16_t kRoundTripMilliseconds = 1;
constexpr uint32_t kListenDisable = 0x02;

// The guest reads this layout straight from its memory, hence the big-endian fields and their
// fixed order: 1 + 1 + 2 + 2 + 2 + 4 + 2 + 2 + 4 + 4 = 24 bytes. The flags add up, so 0x0B is a
// contacted host with a payload.
struct XnQosEntry {
  static constexpr uint8_t kComplete = 0x01;
  static constexpr uint8_t kContacted = 0x02;
  static constexpr uint8_t kHasData = 0x08;

  uint8_t flags;
  uint8_t reserved;
  be_u16 probes_sent;
  be_u16 probes_received;
  be_u16 data_size;
  be_u32 data_address;
  be_u16 least_round_trip;
  be_u16 median_round_trip;
  be_u32 upstream_bits_per_second;
  be_u32 downstream_bits_per_second;
};
static_assert(sizeof(XnQosEntry) == 24);

// The entries follow it.
struct XnQosResult {
  be_u32 count;
  // Stays at the zero of the fresh block, since the entries are complete before the export
  // returns.
  be_u32 pending_count;
};

// What a host advertises that listens without a payload of its own. Little-endian.
struct DefaultPayload {
  std::array<char, 4> tag = {'O', 'K', 'L', 'Q'};
  uint16_t version = 1;
  // 20 bytes: 4 for the tag, 2 and 2 for the numbers, 8 for the session and 4 for the flags.
  uint16_t size = sizeof(DefaultPayload);
  XnKid session_id;
  uint32_t listen_flags;
};

// The mutex guards both the map and the session. It is held for the bookkeeping alone; guest
// memory is allocated and freed outside it.
struct QosState {
  std::mutex qos_mutex;
  std::map<uint32_t, std::vector<uint32_t>> blocks;  // not yet released, with their payloads
  // All zero while nobody listens, or when the listener gave no id.
  XnKid listening_session{};
};

QosState& state() {
  static QosState& instance = *new QosState;  // outlives the guest's threads
  return instance;
}

memory::Memory& guest_memory() {
  return *system::kernel_state()->memory();
}

// Element `index` of an array at a guest address, if the guest could read it.
template <typename T>
std::optional<T> ReadElement(uint32_t array, uint64_t index = 0) {
  // Worked out in 64 bits so that a large index cannot wrap round to a low address: element
  // 0x40000000 of an array of 4-byte words lies 0x100000000 past its start and is refused below.
  const uint64_t address = array + index * sizeof(T);
  if (array == 0 || address > UINT32_MAX || !guest_memory().IsReadable(address, sizeof(T))) {
    return std::nullopt;
  }
  return *guest_memory().TranslateVirtual<T>(address);
}

// Games pass the ids themselves, or their addresses. Peers choose ids, so one may look like either.
std::optional<SystemLinkLobby> FindTargetLobby(uint32_t id_array, uint64_t index) {
  constexpr uint32_t kLowestAddress = 0x10000;
  const auto word = [&](uint64_t i) { return ReadElement<be_u32>(id_array, i).value_or(0); };
  // The first word decides for the whole array. With the ids 1 and 0x170000000 in place, the words
  // are 0, 1, 1, 0x70000000; the first is below 0x10000, so both are read as ids. Judging each
  // element by its own word could take part of an id for an address. A word that cannot be read
  // counts as 0 and ends in no lobby.
  const std::optional<XnKid> id = word(0) >= kLowestAddress ? ReadElement<XnKid>(word(index))
                                                            : ReadElement<XnKid>(id_array, index);
  if (!id || *id == XnKid{}) return std::nullopt;
  return SystemLinkDiscoveryService::FindLobby(*id);
}

// The address of a zeroed result with room for at least one entry, or 0.
uint32_t AllocateResult(uint64_t count) {
  // In 64 bits, because 0x0AAAAAAB entries of 24 bytes take 0x100000008, which 32 bits would cut
  // down to 8 and so pass the check below.
  const uint64_t size = sizeof(XnQosResult) + std::max<uint64_t>(count, 1) * sizeof(XnQosEntry);
  if (size > INT32_MAX) return 0;
  const uint32_t block = guest_memory().SystemAlloc(size, kResultAlignment);
  if (block == 0) return 0;
  // The check above also keeps the count within 32 bits. The rest of the header stays zero.
  guest_memory().TranslateVirtual<XnQosResult>(block)->count = count;
  std::lock_guard guard(state().qos_mutex);
  // Enters the block before it has payloads, so that AttachPayload can add to it and a release can
  // find it.
  state().blocks[block] = {};
  return block;
}

// Gives the entry its own guest copy of the payload. With nothing to copy, or no memory for it,
// the entry simply lacks kHasData and the look-up goes on.
void AttachPayload(uint32_t block, XnQosEntry& entry, std::span<const uint8_t> payload) {
  if (payload.empty()) return;
  const uint32_t address = guest_memory().SystemAlloc(payload.size(), kResultAlignment);
  if (address == 0) return;
  std::ranges::copy(payload, guest_memory().TranslateVirtual(address));
  entry.flags |= XnQosEntry::kHasData;
  // The field has 16 bits; a longer payload is reported as 65535 bytes rather than as the
  // remainder.
  entry.data_size = std::min<size_t>(payload.size(), UINT16_MAX);
  entry.data_address = address;
  std::lock_guard guard(state().qos_mutex);
  // Without this record the release of the block would leave the copy allocated.
  state().blocks[block].push_back(address);
}

// Needs probes_sent to be filled in already, as it copies it to show that no probe was lost.
void MarkContacted(XnQosEntry& entry, uint32_t bits_per_second) {
  entry.flags |= XnQosEntry::kContacted;
  entry.probes_received = entry.probes_sent;
  entry.least_round_trip = entry.median_round_trip = kRoundTripMilliseconds;
  entry.upstream_bits_per_second = entry.downstream_bits_per_second =
      bits_per_second != 0 ? bits_per_second : kDefaultBitsPerSecond;
}

// Returns the session that was listened for until now.
XnKid SetListeningSession(const XnKid& session_id) {
  std::lock_guard guard(state().qos_mutex);
  // Swapped under the lock, so that two callers cannot both be handed the same earlier session.
  return std::exchange(state().listening_session, session_id);
}

// The guest's own bytes win, cut to kMaxQosBytes. The default takes their place when there are
// none and an id was given; without an id the payload stays empty.
std::vector<uint8_t> MakePayload(const XnKid* session_id, std::span<const uint8_t> data,
                                 uint32_t flags) {
  data = data.first(std::min(data.size(), SystemLinkLobby::kMaxQosBytes));
  if (!data.empty() || !session_id) return {data.begin(), data.end()};
  const auto bytes = std::bit_cast<std::array<uint8_t, sizeof(DefaultPayload)>>(
      DefaultPayload{.session_id = *session_id, .listen_flags = flags});
  log::Info(krnl_category(), "XNetQosListen synthesized {}-byte System Link compatibility payload",
            bytes.size());
  return {bytes.begin(), bytes.end()};
}

}  // namespace

// Entries come in the order of the arguments: sessions first, then addresses. With 2 sessions and
// 3 addresses, entry 4 is address 2. The block belongs to the game until it calls XNetQosRelease.
u32 NetDll_XNetQosLookup_entry(u32, u32 session_count, u32, u32 id_array, u32, u32 address_count,
                               u32 address_array, u32, u32 probes, u32 bits_per_second, u32 flags,
                               u32 event, mapped_u32 out_result) {
  if (!out_result) return X_ERROR_INVALID_PARAMETER;
  // The sum of two 32-bit counts may need 33 bits: 0xFFFFFFFF + 2 would wrap to 1 and yield a
  // block far too small.
  const uint64_t count = uint64_t{session_count} + address_count;
  const uint32_t block = AllocateResult(count);
  if (block == 0) return X_STATUS_NO_MEMORY;
  *out_result = block;

  auto* const entries = guest_memory().TranslateVirtual<XnQosEntry>(block + sizeof(XnQosResult));
  for (uint64_t i = 0; i < count; ++i) {
    XnQosEntry& entry = entries[i];
    // A target that was not reached is complete too; the missing kContacted tells it apart. A
    // request for 0 probes reports 1.
    entry = {.flags = XnQosEntry::kComplete,
             .probes_sent = static_cast<uint16_t>(std::max(probes, 1u))};
    bool is_contacted = false;
    if (i >= session_count) {
      const auto address = ReadElement<be_u32>(address_array, i - session_count);
      is_contacted = address && AddressBook::Get().IsConnected(*address);
    } else if (const std::optional<SystemLinkLobby> lobby = FindTargetLobby(id_array, i)) {
      // Having heard the lobby is enough, even if it carries no payload.
      is_contacted = true;
      AttachPayload(block, entry, lobby->qos_data);
    }
    if (is_contacted) MarkContacted(entry, bits_per_second);
    log::Info(krnl_category(),
              "[XEXONLINE][QOS] result={} contacted={} flags={:02X} probes={}/{} rtt={}", i,
              is_contacted, entry.flags, entry.probes_received.get(), entry.probes_sent.get(),
              entry.median_round_trip.get());
  }
  // Comes after the loop, because a thread that wakes on the event reads the entries at once.
  SignalIfEvent(event);
  log::Info(krnl_category(),
            "XNetQosLookup completed: secure_targets={}, raw_targets={}, results={}, probes={}, "
            "flags={:08X}, xnkid={:08X}",
            session_count, address_count, count, probes, flags, id_array);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetQosLookup);

// Answers with a block that has no entries. It is released like that of a look-up, and on lack of
// memory the caller's pointer is set to 0.
u32 NetDll_XNetQosServiceLookup_entry(u32, u32, u32 event, mapped_u32 out_result) {
  if (!out_result) return X_ERROR_INVALID_PARAMETER;
  const uint32_t block = AllocateResult(0);
  *out_result = block;
  if (block == 0) return X_STATUS_NO_MEMORY;
  SignalIfEvent(event);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetQosServiceLookup);

u32 NetDll_XNetQosRelease_entry(u32, u32 block) {
  if (block == 0) return X_STATUS_INVALID_PARAMETER;
  std::unique_lock lock(state().qos_mutex);
  // Taking the entry out under the lock lets one of two racing releases win; the other finds
  // nothing. It must also precede SystemFree, after which a new look-up may be given the same
  // address.
  const auto released = state().blocks.extract(block);
  lock.unlock();
  if (!released) {
    log::Warn(krnl_category(),
              "[XEXONLINE][QOS] release rejected unknown/already-freed root={:08X}", block);
    return X_ERROR_INVALID_PARAMETER;
  }
  for (const uint32_t payload : released.mapped()) guest_memory().SystemFree(payload);
  guest_memory().SystemFree(block);
  log::Info(krnl_category(), "[XEXONLINE][QOS] released root={:08X} children={}", block,
            released.mapped().size());
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetQosRelease);

u32 NetDll_XNetQosListen_entry(u32 caller, MappedPtr<XnKid> session_id, MappedPtr<uint8_t> data,
                               u32 size, u32, u32 flags) {
  if (flags & kListenDisable) {
    // Read before it is cleared, since a game may stop listening without repeating the id.
    const XnKid earlier = SetListeningSession({});
    const XnKid session = session_id ? *session_id : earlier;
    if (session != XnKid{}) SystemLinkDiscoveryService::UpdateQosData(session, {});
    log::Info(krnl_category(),
              "[XEXONLINE][QOS] XNetQosListen disabled caller={} flags={:08X} session={}", caller,
              flags, FormatHexPreview(session));
    return X_ERROR_SUCCESS;
  }
  const XnKid session = session_id ? *session_id : XnKid{};
  SetListeningSession(session);
  // A null data pointer counts as no bytes, whatever size says.
  const std::vector<uint8_t> payload =
      MakePayload(session_id.get(), {data.get(), data ? size : 0}, flags);
  SystemLinkDiscoveryService::UpdateQosData(session, payload);
  log::Info(krnl_category(),
            "XNetQosListen armed (guest={} bytes, published={} bytes, flags={:08X})", size,
            payload.size(), flags);
  return X_ERROR_SUCCESS;
}
ORVANE_EXPORT(NetDll_XNetQosListen);

}  // namespace orvane::kernel::xam
