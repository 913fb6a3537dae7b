// The note at the bottom of the picture that announces an unlocked achievement for five seconds.
#pragma once

#include <cstdint>
#include <string>

namespace orvane {
class Runtime;
}

namespace orvane::kernel::xam {

struct AchievementMetadata {
  std::string name;
  uint32_t score = 0;
};

// From any thread, which does not wait. Without a runtime or a window nothing is shown.
void ShowAchievementToast(Runtime* runtime, const AchievementMetadata& achievement);

}  // namespace orvane::kernel::xam
