// The two kinds of lobby that PCs advertise, as both sides understand them: a hosted session, and
// the card with a player's line of the leaderboard. Plain functions of their arguments.
#pragma once

#include <orvane/kernel/xam/lan_leaderboard.h>
#include <orvane/kernel/xam/net/system_link_lobby.h>

#include <array>
#include <string>
#include <string_view>

#include "session.h"
#include "user_tables.h"

namespace orvane::kernel::xam::apps {

// A name travels in eight properties of four bytes. These two are where the game looks for the
// host's.
using NameProperties = std::array<uint32_t, 8>;
inline constexpr NameProperties kAdvertisedNameIds = {
    0x10000013, 0x10000031, 0x10000032, 0x10000033, 0x10000034, 0x10000035, 0x10000037, 0x10000038};
inline constexpr uint32_t kHostXuidId = 0x2000000F;

SystemLinkLobby MakeAdvertisement(uint32_t title_id, const SystemLinkSession& session,
                                  UserTables::User user, std::string_view player_name);

// Where the card that goes with a session is published.
constexpr uint32_t ProfileCardKey(uint32_t session_handle) {
  return session_handle ^ 0x80000000;
}
SystemLinkLobby MakeProfileCard(uint32_t title_id, const SystemLinkSession& session,
                                const LanPlayerRecord& player);
bool IsProfileCard(const SystemLinkLobby& lobby);
// Without the time at which the player was seen.
LanPlayerRecord ParseProfileCard(const SystemLinkLobby& card);

// Fit for files and logs: control characters and broken UTF-8 have become "?".
std::string ParseAdvertisedName(const SystemLinkLobby& lobby);
std::string ParseCardName(const SystemLinkLobby& lobby);

}  // namespace orvane::kernel::xam::apps
