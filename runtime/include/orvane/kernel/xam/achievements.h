// Which achievements the player has, and since when: one file for each player and title, read when
// it is first needed. Any thread.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>

namespace orvane::system {
class KernelState;
}

namespace orvane::kernel::xam {

struct AchievementUnlockRecord {
  uint32_t id;
  uint64_t unlocked_at_filetime;  // in units of 100 ns since 1601, UTC
};

std::filesystem::path AchievementStorePath(const system::KernelState& kernel_state, uint64_t xuid,
                                           uint32_t title_id);

// True when this call unlocked it, which is then on the disk and announced on the screen.
bool UnlockAchievement(system::KernelState* kernel_state, uint32_t user_index,
                       uint32_t achievement_id);
std::optional<AchievementUnlockRecord> QueryAchievementUnlock(system::KernelState* kernel_state,
                                                              uint64_t xuid, uint32_t title_id,
                                                              uint32_t achievement_id);

}  // namespace orvane::kernel::xam
