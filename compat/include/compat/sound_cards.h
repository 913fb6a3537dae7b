// What arrives at the sound cards. Programs don't learn it from ALSA's library, which takes as many
// channels as they like, and leaves out those for which a card has no speaker.
#pragma once

#include <filesystem>

namespace compat {

// The most channels that any card is being given now. 0 while none plays.
int PlayedChannelCount(const std::filesystem::path& cards = "/proc/asound");

}  // namespace compat
