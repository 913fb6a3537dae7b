/*
 * Keeps count of who holds which place in a session, and derives the numbers that identify it.
 * Adding and removing players change a slot count together with the names that go with it; local
 * players may stay unnamed, while each remote one has an entry. The nonce comes first, since the
 * session id and the key grow from it. NormalizeSessionInvariants settles fields that disagree
 * before peers see them. Nothing here locks, so the caller must have the session to itself.
 */
#include "session.h"

#include <orvane/core/log.h>
#include <orvane/core/split_mix.h>
#include <orvane/kernel/xam/net/system_link_host.h>

namespace orvane::kernel::xam::apps {
namespace {

// Indexed by the value of SessionPhase without a range check, so the order must be that of the
// enum and a new phase needs a name here.
constexpr std::string_view kPhaseNames[] = {"new",   "created",  "members-ready", "in-game",
                                            "ended", "deleting", "migrated"};
constexpr uint64_t kKeyTags[] = {0x5345535349304E31, 0x4B45594558434832};

bool AsksForPrivateSlot(PrivateFlags flags, size_t member) {
  return member < flags.size() && flags[member] != 0;
}

// Where a new player finds room, or null.
SessionSlots* FindRoom(SystemLinkSession& session, bool is_private) {
  // A wish for a private place falls back to a public one, but nobody who did not ask is put in a
  // private place.
  if (is_private && session.private_slots.open() != 0) return &session.private_slots;
  return session.public_slots.open() != 0 ? &session.public_slots : nullptr;
}

uint8_t TopByte(uint64_t value) {
  return static_cast<uint8_t>(value >> 56);
}

}  // namespace

void AddLocalMembers(SystemLinkSession& session, uint32_t count, std::span<const be_u32> users,
                     PrivateFlags private_flags) {
  for (uint32_t i = 0; i < count; ++i) {
    const bool is_named = i < users.size();
    if (is_named && session.local_users.contains(users[i])) continue;
    if (SessionSlots* const slots = FindRoom(session, AsksForPrivateSlot(private_flags, i))) {
      ++slots->local;
      if (is_named) session.local_users.insert(users[i]);
    } else if (private_flags.empty()) {
      // Without flags the rest want public places too, and none becomes free inside the loop.
      return;  // nor for the others, however many the game names
    }
  }
}

void RemoveLocalMembers(SystemLinkSession& session, uint32_t count, std::span<const be_u32> users,
                        PrivateFlags private_flags) {
  uint32_t& in_public = session.public_slots.local;
  uint32_t& in_private = session.private_slots.local;
  for (uint32_t i = 0; i < count && (in_public != 0 || in_private != 0); ++i) {
    if (i >= users.size()) {
      // With the names gone a player named later is not found, yet the check below sees fewer
      // names than places and still frees one.
      session.local_users.clear();  // it may be any of them
    } else if (session.local_users.erase(users[i]) == 0 &&
               session.local_users.size() == in_public + in_private) {
      // As many names as places means that nobody here is unnamed, so a stranger frees nothing.
      // With two places and the one name 0, user 3 may be the unnamed one and frees a place; a
      // second time one name and one place remain, and user 3 is skipped.
      continue;
    }
    // The loop condition guarantees a place in use, so the count chosen here never drops below
    // zero.
    const bool is_private =
        in_public == 0 || (AsksForPrivateSlot(private_flags, i) && in_private != 0);
    --(is_private ? in_private : in_public);
  }
}

void AddRemotePlayers(SystemLinkSession& session, std::span<const be_u64> xuids,
                      PrivateFlags private_flags) {
  for (size_t i = 0; i < xuids.size(); ++i) {
    const uint64_t xuid = xuids[i];
    // Zero names nobody, so several such players may be listed side by side.
    if (xuid != 0 && std::ranges::count(session.remote_players, xuid, &RemotePlayer::xuid) != 0) {
      continue;
    }
    if (SessionSlots* const slots = FindRoom(session, AsksForPrivateSlot(private_flags, i))) {
      ++slots->remote;
      // Notes the place given, not the one asked for, as the removal must lower the same count.
      session.remote_players.push_back({xuid, slots == &session.private_slots});
    }
  }
}

void RemoveRemotePlayers(SystemLinkSession& session, std::span<const be_u64> xuids) {
  for (const uint64_t xuid : xuids) {
    const auto player = std::ranges::find(session.remote_players, xuid, &RemotePlayer::xuid);
    if (player == session.remote_players.end()) continue;
    --(player->has_private_slot ? session.private_slots : session.public_slots).remote;
    session.remote_players.erase(player);
  }
}

uint64_t MakeSessionNonce(uint32_t handle, uint64_t owner_xuid) {
  const auto now = static_cast<uint64_t>(SystemLinkHost::Current().Now().count());
  // The handle fills the upper half, so 0xABCD enters as 0x0000ABCD00000000; the time lets a
  // handle that is used again give another nonce.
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
  // Replaces what the loop wrote there. The loop must still reach that byte, because its last
  // state feeds this mix.
  id.back() = TopByte(SplitMix64(state));
  return id;
}

// Never all zeros: the mix is one to one, so at most one half can be.
XnKey DeriveKeyExchangeKey(uint64_t seed) {
  // be_u64 fixes the order of the bytes, so a seed gives the same key on any machine.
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
    // Raised, never lowered: 2 places with 3 players become 3, and nobody is dropped.
    slots->count = std::max(slots->count, slots->taken());
  }
  if (session.is_host() && session.host_xuid == 0) session.host_xuid = session.owner_xuid;
  if (session.is_host() && session.peer_xuid() == 0 && session.has_remote_members()) {
    log::Warn(log::krnl_category(),
              "[XEXONLINE][INVARIANT] {} host session {:08X} has remote members without peer XUID",
              kEvent, handle);
  }
  if (session.started) {
    session.phase = SessionPhase::kInGame;
  } else if (session.members() > 1 && session.phase <= SessionPhase::kCreated) {
    // Relies on the order of the enum: an ended or migrated session keeps its phase even with
    // several members.
    session.phase = SessionPhase::kMembersReady;
  }
  if (session == old) return;
  log::Warn(log::krnl_category(),
            "[XEXONLINE][INVARIANT] repaired {} session={:08X} flags={:08X}->{:08X} "
            "slots={}/{}->{}/{} host={:016X}->{:016X} peer={:016X}->{:016X} phase={}->{}",
            kEvent, handle, old.flags, session.flags, old.public_slots.count,
            old.private_slots.count, session.public_slots.count, session.private_slots.count,
            old.host_xuid, session.host_xuid, old.peer_xuid(), session.peer_xuid(),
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
            session.owner_xuid, session.host_xuid, session.peer_xuid(), session.host_address,
            session.game_port);
}

}  // namespace orvane::kernel::xam::apps
