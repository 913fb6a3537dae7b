#include "session.h"

#include <orvane/core/log.h>
#include <orvane/core/split_mix.h>
#include <orvane/kernel/xam/net/system_link_host.h>

namespace orvane::kernel::xam::apps {
namespace {

constexpr std::string_view kPhaseNames[] = {"new",   "created",  "members-ready", "in-game",
                                            "ended", "deleting", "migrated"};
constexpr uint64_t kKeyTags[] = {0x5345535349304E31, 0x4B45594558434832};

uint32_t SessionSlots::*SideOf(const MemberGroup& group) {
  return group.is_remote ? &SessionSlots::remote : &SessionSlots::local;
}

bool AsksForPrivateSlot(const MemberGroup& group, uint32_t member) {
  return member < group.private_flags.size() && group.private_flags[member] != 0;
}

uint8_t TopByte(uint64_t value) {
  return static_cast<uint8_t>(value >> 56);
}

}  // namespace

void AddMembers(SystemLinkSession& session, const MemberGroup& group) {
  for (uint32_t i = 0; i < group.count; ++i) {
    const bool is_private = AsksForPrivateSlot(group, i) && session.private_slots.open() != 0;
    SessionSlots& slots = is_private ? session.private_slots : session.public_slots;
    if (slots.open() != 0) {
      ++(slots.*SideOf(group));
    } else if (group.private_flags.empty()) {
      return;  // nor for the others, however many the game names
    }
  }
}

void RemoveMembers(SystemLinkSession& session, const MemberGroup& group) {
  uint32_t& in_public = session.public_slots.*SideOf(group);
  uint32_t& in_private = session.private_slots.*SideOf(group);
  for (uint32_t i = 0; i < group.count && (in_public != 0 || in_private != 0); ++i) {
    const bool is_private = in_public == 0 || (AsksForPrivateSlot(group, i) && in_private != 0);
    --(is_private ? in_private : in_public);
  }
}

uint64_t MakeSessionNonce(uint32_t handle, uint64_t owner_xuid) {
  const auto now = static_cast<uint64_t>(SystemLinkHost::Current().Now().count());
  return SplitMix64(kSplitMixIncrement + (uint64_t{handle} << 32 ^ owner_xuid ^ now));
}

// The two zeros at the start mark a session on the local network.
XnKid DeriveSessionId(uint64_t seed) {
  XnKid id{};
  uint64_t state = seed + kSplitMixIncrement;
  for (size_t i = 2; i < id.size(); ++i) {
    state = SplitMix64(state) + kSplitMixIncrement + i;
    id[i] = TopByte(state);
  }
  id.back() = TopByte(SplitMix64(state));
  return id;
}

// Never all zeros: the mix is one to one, so at most one half can be.
XnKey DeriveKeyExchangeKey(uint64_t seed) {
  const be_u64 halves[] = {SplitMix64((seed ^ kKeyTags[0]) + kSplitMixIncrement),
                           SplitMix64((seed ^ kKeyTags[1]) + kSplitMixIncrement)};
  return std::bit_cast<XnKey>(halves);
}

void UseLocalAdapter(SystemLinkSession& session) {
  SystemLinkAdapter adapter;
  if (!QuerySystemLinkAdapter(&adapter)) return;
  session.host_address = adapter.address;
  session.host_mac = adapter.mac_address;
}

void NormalizeSessionInvariants(uint32_t handle, SystemLinkSession& session) {
  constexpr std::string_view kEvent = "publish";
  const SystemLinkSession old = session;
  for (SessionSlots* slots : {&session.public_slots, &session.private_slots}) {
    slots->count = std::max(slots->count, slots->taken());
  }
  if (session.is_host() && session.host_xuid == 0) session.host_xuid = session.owner_xuid;
  if (!session.is_host() && session.peer_xuid == 0) session.peer_xuid = session.host_xuid;
  if (session.is_host() && session.peer_xuid == 0 && session.has_remote_members()) {
    log::Warn(log::krnl_category(),
              "[XEXONLINE][INVARIANT] {} host session {:08X} has remote members without peer XUID",
              kEvent, handle);
  }
  if (session.started) {
    session.phase = SessionPhase::kInGame;
  } else if (session.members() > 1 && session.phase <= SessionPhase::kCreated) {
    session.phase = SessionPhase::kMembersReady;
  }
  if (session == old) return;
  log::Warn(log::krnl_category(),
            "[XEXONLINE][INVARIANT] repaired {} session={:08X} flags={:08X}->{:08X} "
            "slots={}/{}->{}/{} host={:016X}->{:016X} peer={:016X}->{:016X} phase={}->{}",
            kEvent, handle, old.flags, session.flags, old.public_slots.count,
            old.private_slots.count, session.public_slots.count, session.private_slots.count,
            old.host_xuid, session.host_xuid, old.peer_xuid, session.peer_xuid,
            static_cast<uint32_t>(old.phase), static_cast<uint32_t>(session.phase));
}

void LogSessionLifecycle(uint32_t handle, const SystemLinkSession& session,
                         std::string_view event) {
  const auto phase = static_cast<uint32_t>(session.phase);
  log::Info(log::krnl_category(),
            "[XEXONLINE][LIFECYCLE] {} session={:08X} phase={}({}) seq={} host={} flags={:08X} "
            "started={} members={} local={}/{} remote={}/{} owner={:016X} host_xuid={:016X} "
            "peer={:016X} endpoint={:08X}:{}",
            event, handle, phase, kPhaseNames[phase], session.sequence, session.is_host(),
            session.flags, session.started, session.players(), session.public_slots.local,
            session.private_slots.local, session.public_slots.remote, session.private_slots.remote,
            session.owner_xuid, session.host_xuid, session.peer_xuid, session.host_address,
            session.game_port);
}

}  // namespace orvane::kernel::xam::apps
