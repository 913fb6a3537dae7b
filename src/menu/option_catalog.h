// All that the menu offers: ten tabs of rows. Rows name their variables; some name one that this
// build does not have, and say so when they are changed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

namespace veyra {

enum class MenuTab : uint8_t {
  kVideo,
  kGraphics,
  kPerformance,
  kControls,
  kAudio,
  kGameplay,
  kInterface,
  kRuntime,
  kDeveloper,
  kAbout,
};
inline constexpr size_t kMenuTabCount = 10;

enum class MenuOptionKind : uint8_t { kAction, kToggle, kChoice };
enum class ApplyMode : uint8_t { kLive, kRestart, kAction };
enum class MenuAction : uint8_t {
  kInfo,
  kToggleFullscreen,
  kCreateSaveBackup,
  kSaveConfig,
  kResetInterface,
  kTimingInfo,
  kCloseMenu,
};

// In the place of a variable, for the rows that choose a preset.
inline constexpr std::string_view kScalerProfileKey = "__scaler_profile";
inline constexpr std::string_view kPerformanceProfileKey = "__performance_profile";

struct MenuOption {
  const char* label;
  const char* description;
  MenuOptionKind kind;
  ApplyMode apply_mode;
  std::string_view cvar;                 // empty for an action
  std::vector<std::string_view> values;  // of a choice, as the registry takes them
  MenuAction action = MenuAction::kInfo;
};

const char* NameOf(MenuTab tab);
const char* NameOf(ApplyMode mode);
// Never empty.
std::span<const MenuOption> GetOptionCatalog(MenuTab tab);

}  // namespace veyra
