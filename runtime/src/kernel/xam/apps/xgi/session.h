// One multiplayer session of the game, hosted here or joined. A plain value.
#pragma once

#include <orvane/core/endian.h>
#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <algorithm>
#include <cstdint>
#include <set>
#include <span>
#include <string_view>
#include <vector>

namespace orvane::kernel::xam::apps {

enum class SessionPhase : uint32_t {
  kNew,
  kCreated,
  kMembersReady,
  kInGame,
  kEnded,
  kDeleting,
  kMigrated,
};

// The public or the private places of a session, and how many players hold them.
struct SessionSlots {
  bool operator==(const SessionSlots&) const = default;

  uint32_t taken() const { return local + remote; }
  uint32_t filled() const { return std::min(taken(), count); }
  uint32_t open() const { return count - filled(); }

  uint32_t count = 0;
  uint32_t local = 0;
  uint32_t remote = 0;
};

// One who plays on another machine.
struct RemotePlayer {
  bool operator==(const RemotePlayer&) const = default;

  uint64_t xuid = 0;
  bool has_private_slot = false;
};

struct SystemLinkSession {
  static constexpr uint32_t kHostFlag = 1;

  bool operator==(const SystemLinkSession&) const = default;

  bool is_host() const { return flags & kHostFlag; }
  uint32_t members() const { return public_slots.filled() + private_slots.filled(); }
  uint32_t players() const { return public_slots.taken() + private_slots.taken(); }
  bool has_local_members() const { return public_slots.local != 0 || private_slots.local != 0; }
  bool has_remote_members() const { return public_slots.remote != 0 || private_slots.remote != 0; }
  // The remote player who came last. On a guest's machine the host, as long as nobody is named.
  uint64_t peer_xuid() const {
    return !remote_players.empty() ? remote_players.back().xuid : is_host() ? 0 : host_xuid;
  }
  bool AcceptsNonce(uint64_t given) const { return given == 0 || nonce == 0 || given == nonce; }

  uint32_t flags = 0;  // the game's
  SessionSlots public_slots;
  SessionSlots private_slots;
  uint32_t user_index = 0;
  uint64_t owner_xuid = 0;  // the local player
  uint64_t host_xuid = 0;
  std::vector<RemotePlayer> remote_players;  // one for each remote place that is taken
  std::set<uint32_t> local_users;            // those here whom the game has named
  uint64_t nonce = 0;
  XnKid session_id{};
  XnKid arbitration_id{};
  XnKey key_exchange_key{};
  MacAddress host_mac{};
  uint32_t host_address = 0;  // in network order
  uint16_t game_port = 0;     // 0 until the game listens
  bool started = false;
  SessionPhase phase = SessionPhase::kNew;
  uint64_t sequence = 0;  // counts the changes
};

// Players join and leave together. Their flags, one for each or none at all, ask for private
// places.
using PrivateFlags = std::span<const be_u32>;

// Those for whom there is no room are left out. A player who is there already takes no second
// place, and one who leaves frees theirs. A game may leave the `users` here unnamed, and then only
// the count matters.
void AddLocalMembers(SystemLinkSession& session, uint32_t count, std::span<const be_u32> users,
                     PrivateFlags private_flags);
void RemoveLocalMembers(SystemLinkSession& session, uint32_t count, std::span<const be_u32> users,
                        PrivateFlags private_flags);
void AddRemotePlayers(SystemLinkSession& session, std::span<const be_u64> xuids,
                      PrivateFlags private_flags);
void RemoveRemotePlayers(SystemLinkSession& session, std::span<const be_u64> xuids);

uint64_t MakeSessionNonce(uint32_t handle, uint64_t owner_xuid);
XnKid DeriveSessionId(uint64_t seed);
XnKey DeriveKeyExchangeKey(uint64_t seed);

// Gives the session this machine's addresses, if it has a network.
void UseLocalAdapter(SystemLinkSession& session);

// Makes the fields agree with each other before peers get to see them, and logs what it changed.
void NormalizeSessionInvariants(uint32_t handle, SystemLinkSession& session);

void LogSessionLifecycle(uint32_t handle, const SystemLinkSession& session, std::string_view event);

}  // namespace orvane::kernel::xam::apps
