// The system library's four apps, which answer the game's messages: the music player, the game
// interface with its sessions and statistics, the online service's base, and the system's own.
#pragma once

#include <cstdint>

namespace orvane::system {
class KernelState;
}

namespace orvane::kernel::xam::apps {

// Before guest code runs. The kernel state owns them.
void RegisterApps(system::KernelState* kernel_state);

// From the game's sockets: the game listens on this port, or has accepted a connection there. The
// sessions hosted here, if there are any, are advertised again, so call these with no lock held.
void SystemLinkNotifyGamePort(uint16_t port);
void SystemLinkNotifyAcceptedPeer(uint16_t port);

}  // namespace orvane::kernel::xam::apps
