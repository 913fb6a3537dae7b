// The hooks in the game's lobby.
#include <orvane/core/log.h>
#include <orvane/kernel/xam/net/system_link_host.h>
#include <veyra/hooks.h>

#include <optional>
#include <utility>

#include "hooks/guest_records.h"
#include "hooks/last_heartbeat.h"
#include "hooks/trace_cache.h"

namespace veyra {
namespace {

namespace log = orvane::log;

// The words whose change is worth a line.
struct LobbySnapshot {
  bool operator==(const LobbySnapshot&) const = default;

  uint32_t controller, mode, operation, join, disconnect_first, disconnect_second, remove,
      result_first, result_second, active, response, players;
};

// Formatted only when the line is written.
struct LobbyText {
  GuestRecord lobby;
  LobbySnapshot words;
};

}  // namespace
}  // namespace veyra

template <>
struct fmt::formatter<veyra::LobbyText> {
  constexpr auto parse(format_parse_context& context) { return context.begin(); }
  auto format(const veyra::LobbyText& text, format_context& context) const {
    using veyra::GuestLobby;
    const auto& [lobby, words] = text;
    return fmt::format_to(
        context.out(),
        "controller={}, mode={}, operation={}, join={}, disconnect={}/{}, remove={}, result={}/{}, "
        "active={}, response={}, players={}, host_player={:08X}, local_player={:08X}, "
        "network={:08X}, session={:08X}",
        words.controller, words.mode, words.operation, words.join, words.disconnect_first,
        words.disconnect_second, words.remove, words.result_first, words.result_second,
        words.active, words.response, words.players, lobby[GuestLobby::host_player],
        lobby[GuestLobby::local_player], lobby[GuestLobby::network], lobby[GuestLobby::session]);
  }
};

namespace veyra {
namespace {

// By lobby and site
using LobbyTraceCache = TraceCache<std::pair<uint32_t, uint32_t>, LobbySnapshot, 16>;
constinit LobbyTraceCache lobby_traces;

LobbySnapshot TakeSnapshot(const GuestRecord& lobby) {
  return {.controller = lobby[GuestLobby::controller],
          .mode = lobby[GuestLobby::mode],
          .operation = lobby[GuestLobby::operation],
          .join = lobby[GuestLobby::join],
          .disconnect_first = lobby[GuestLobby::disconnect_first],
          .disconnect_second = lobby[GuestLobby::disconnect_second],
          .remove = lobby[GuestLobby::remove],
          .result_first = lobby[GuestLobby::result_first],
          .result_second = lobby[GuestLobby::result_second],
          .active = lobby[GuestLobby::active],
          .response = lobby[GuestLobby::response],
          .players = lobby[GuestLobby::players]};
}

struct Slot {
  uint32_t index;
  GuestRecord member;
};

// Nobody has the identity 0.
std::optional<Slot> FindSlot(const GuestRecord& lobby, uint64_t identity,
                             uint32_t excepted_address = 0) {
  if (identity == 0) return std::nullopt;
  for (uint32_t index = 0; index < GuestLobby::kSlotCount; ++index) {
    const GuestRecord member = lobby.At(GuestLobby::slot(index));
    if (member.address() != excepted_address && member[GuestLobbyMember::identity] == identity) {
      return Slot{index, member};
    }
  }
  return std::nullopt;
}

// A member whose heartbeats arrive is as alive as the local player.
void RefreshRemoteHeartbeat(const GuestRecord& lobby, const LobbySnapshot& words) {
  constexpr uint32_t kModeWithHeartbeats = 4;
  const GuestRecord local = lobby.Follow(GuestLobby::local_player);
  if (words.mode != kModeWithHeartbeats || words.players < 2 || !local) return;
  const uint64_t identity =
      last_heartbeat.FreshIdentity(orvane::kernel::xam::SystemLinkHost::Current().Now());
  const std::optional<Slot> remote = FindSlot(lobby, identity, local.address());
  if (!remote) return;
  const uint32_t old_tick = remote->member[GuestLobbyMember::heartbeat];
  const uint32_t tick = local[GuestLobbyMember::heartbeat];
  if (tick == 0 || tick == old_tick) return;
  remote->member.Set(GuestLobbyMember::heartbeat, tick);
  log::Info(log::core_category(),
            "System Link refreshed native remote heartbeat (lobby={:08X}, player={:08X}, "
            "identity={:016X}, tick={}->{})",
            lobby.address(), remote->member.address(), identity, old_tick, tick);
}

}  // namespace

void TraceSystemLinkLobbyState(uint8_t* base, uint32_t lobby, uint32_t site,
                               uint32_t return_address) {
  const GuestRecord record(base, lobby);
  if (!record) return;
  const LobbySnapshot words = TakeSnapshot(record);
  RefreshRemoteHeartbeat(record, words);
  if (!lobby_traces.Note({lobby, site}, words)) return;
  log::Info(log::core_category(),
            "System Link lobby state (object={:08X}, site={:08X}, return={:08X}, {})", lobby, site,
            return_address, LobbyText{record, words});
}

void TraceSystemLinkLobbyTeardown(uint8_t* base, uint32_t lobby, uint32_t return_address) {
  const GuestRecord record(base, lobby);
  if (!record) return;
  log::Info(log::core_category(),
            "System Link lobby teardown requested (object={:08X}, return={:08X}, {})", lobby,
            return_address, LobbyText{record, TakeSnapshot(record)});
}

bool ShouldSkipDuplicateSystemLinkMember(uint8_t* base, uint32_t lobby, uint32_t member_record,
                                         uint32_t site) {
  if (lobby == 0 || member_record == 0) return false;
  const GuestRecord incoming(base, member_record);
  const uint64_t identity = incoming[GuestMemberRecord::identity];
  const std::optional<Slot> slot = FindSlot({base, lobby}, identity);
  if (!slot) return false;
  const uint32_t tick = incoming[GuestMemberRecord::tick];
  if (tick > slot->member[GuestLobbyMember::heartbeat]) {
    slot->member.Set(GuestLobbyMember::heartbeat, tick);
  }
  log::Warn(log::core_category(),
            "System Link suppressed duplicate member replication (lobby={:08X}, return={:08X}, "
            "slot={}, player={:08X}, xuid={:016X})",
            lobby, site, slot->index, slot->member.address(), identity);
  return true;
}

}  // namespace veyra
