// What the menu's rows hold, and what changing them does: to the variables, the settings file, the
// window and the GPU. For the UI thread.
#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <string_view>

#include "menu/menu_status.h"
#include "menu/option_catalog.h"

namespace veyra {

struct Preset;

// What the menu acts on beside the variables.
struct MenuHost {
  std::filesystem::path config_path;
  std::filesystem::path user_data_root;
  std::function<bool()> is_fullscreen;
  std::function<void(bool)> set_fullscreen;
  std::function<void(std::string_view name)> set_post_effect;
  std::function<bool()> has_gamepad;  // one that the player can hold
};

// False also for a variable that does not exist.
bool GetBoolFlag(std::string_view name);
// "low_cost" as "LOW COST".
std::string ToDisplayText(std::string_view text);

class OptionEditor {
 public:
  explicit OptionEditor(MenuHost host) : host_(std::move(host)) {}

  // Of a choice's present value in its list; 0 when it is not there.
  size_t PositionOf(const MenuOption& option) const;
  std::string GetOptionValueText(const MenuOption& option) const;

  // Each saves what it has changed.
  MenuStatus ApplyChoiceValue(MenuTab tab, const MenuOption& option, size_t position);
  MenuStatus Toggle(MenuTab tab, const MenuOption& option);
  // But for closing the menu, which is not the editor's to do.
  MenuStatus Run(MenuAction action);

 private:
  std::string CurrentText(const MenuOption& option) const;
  bool LocksPlayerOut(std::string_view name, std::string_view value) const;
  void ForgetPresetOf(MenuTab tab);
  MenuStatus ApplyPreset(const Preset& preset);
  void ApplyPostEffect(std::string_view name);
  MenuStatus SetFullscreen(bool fullscreen);
  MenuStatus SaveChangeOf(const MenuOption& option) const;
  MenuStatus SaveConfigWithStatus(MenuStatus status) const;

  const MenuHost host_;
  // The presets last chosen. Nothing remembers them between runs.
  std::string_view scaler_profile_ = "custom";
  std::string_view performance_profile_ = "custom";
};

}  // namespace veyra
