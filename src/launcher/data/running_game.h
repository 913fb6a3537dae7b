// Whether the game runs in another process, which may write the save at any time. Any thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace veyra {

struct RunningProcess {
  uint32_t id;
  std::u16string program_name;
};

// The game goes by its usual name, or by whatever our own program is called.
bool IsGameAmong(std::span<const RunningProcess> processes, uint32_t own_id);
// False when the system does not tell.
bool IsGameRunningElsewhere();

}  // namespace veyra
