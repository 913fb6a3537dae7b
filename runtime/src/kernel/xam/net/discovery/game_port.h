// The port that the game listens on, which lobbies advertise.
#pragma once

#include <atomic>
#include <cstdint>

namespace orvane::kernel::xam {

// 0 while unknown. Whoever sets it tells the discovery service afterwards, so a lobby that is being
// published meanwhile gets it one way or the other.
inline constinit std::atomic<uint16_t> system_link_game_port{0};

}  // namespace orvane::kernel::xam
