// What every accepted connection receives before the game's own bytes, and the title removes again.
#pragma once

#include <array>
#include <cstdint>

namespace orvane::kernel::xam {

// The game takes the first word of its stream for the size of a packet. With 24 there it waits for
// the whole handshake, and where nobody removes it, it is one whole message.
inline constexpr std::array<uint8_t, 24> kSystemLinkHandshake = {
    0,   0,   0,   24,  'V', 'e', 'y', 'r', 'a', ' ', 'S', 'y',
    's', 't', 'e', 'm', ' ', 'L', 'i', 'n', 'k', ' ', '1', 0};

}  // namespace orvane::kernel::xam
