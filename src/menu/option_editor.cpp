#include "menu/option_editor.h"

#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>

#include <algorithm>
#include <charconv>

#include "menu/presets.h"
#include "menu/save_backup.h"

namespace veyra {
namespace {

namespace cvar = orvane::cvar;

constexpr std::string_view kMultisampling = "native_2x_msaa";
constexpr std::string_view kPostEffect = "swap_post_effect";

// Where the file has no key for these, the launcher takes other values than their defaults.
constexpr std::string_view kAlwaysSaved[] = {"fullscreen", kPostEffect, "anisotropic_override",
                                             "present_vsync"};

// With multisampling on top, it would cost too much.
bool IsHighScale(std::string_view scale) {
  return scale == "3" || scale == "4";
}

constexpr MenuStatus kOnlyController = {
    "BLOCKED: THE KEYBOARD IS THE ONLY CONTROLLER - ATTACH A PAD FIRST", true};

MenuStatus StatusOf(ApplyMode mode) {
  return mode == ApplyMode::kRestart ? MenuStatus{"SAVED - RESTART REQUIRED", true}
                                     : MenuStatus{"SETTING APPLIED"};
}

// The registry writes 60 as "60.000000".
bool IsNumberOf(std::string_view name, std::string_view value) {
  const cvar::FlagEntry* const entry = cvar::FindFlag(name);
  double number = 0;
  std::from_chars(value.data(), value.data() + value.size(), number);
  return entry && entry->type == cvar::FlagType::Double && number == cvar::GetFlagDouble(name);
}

const char* TextOf(MenuAction action, bool is_fullscreen) {
  switch (action) {
    case MenuAction::kToggleFullscreen:
      return is_fullscreen ? "WINDOWED" : "FULLSCREEN";
    case MenuAction::kCreateSaveBackup:
      return "BACKUP";
    case MenuAction::kSaveConfig:
      return "SAVE";
    case MenuAction::kResetInterface:
      return "RESET";
    case MenuAction::kCloseMenu:
      return "CLOSE";
    case MenuAction::kInfo:
    case MenuAction::kTimingInfo:
      break;
  }
  return "INFO";
}

}  // namespace

bool GetBoolFlag(std::string_view name) {
  return cvar::GetFlagBool(name);
}

std::string ToDisplayText(std::string_view text) {
  std::string shown(text);
  for (char& c : shown)
    c = c == '_' ? ' ' : c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  return shown;
}

// Reading

std::string OptionEditor::CurrentText(const MenuOption& option) const {
  if (option.cvar == kScalerProfileKey) return std::string(scaler_profile_);
  if (option.cvar == kPerformanceProfileKey) return std::string(performance_profile_);
  return cvar::GetFlagValue(option.cvar);
}

size_t OptionEditor::PositionOf(const MenuOption& option) const {
  const std::string text = CurrentText(option);
  const auto found = std::ranges::find_if(option.values, [&](std::string_view value) {
    return value == text || IsNumberOf(option.cvar, value);
  });
  return found == option.values.end() ? 0 : static_cast<size_t>(found - option.values.begin());
}

std::string OptionEditor::GetOptionValueText(const MenuOption& option) const {
  if (option.kind == MenuOptionKind::kAction) return TextOf(option.action, host_.is_fullscreen());
  if (option.kind == MenuOptionKind::kToggle) return GetBoolFlag(option.cvar) ? "ON" : "OFF";
  const std::string text = CurrentText(option);
  return (text.empty() ? "AUTO" : ToDisplayText(text)) + "  v";  // the mark of a list
}

// Changing

MenuStatus OptionEditor::ApplyChoiceValue(MenuTab tab, const MenuOption& option, size_t position) {
  const std::string_view value = option.values[position];
  if (const bool is_scaler = option.cvar == kScalerProfileKey;
      is_scaler || option.cvar == kPerformanceProfileKey) {
    (is_scaler ? scaler_profile_ : performance_profile_) = value;
    if (const Preset* const preset = FindPreset(value)) return ApplyPreset(*preset);
    return {is_scaler ? "SCALER PRESET SET TO CUSTOM" : "PERFORMANCE PRESET SET TO CUSTOM"};
  }
  if (option.cvar == kPostEffect) {
    ApplyPostEffect(value);
    return SaveConfigWithStatus({"POST EFFECT APPLIED"});
  }

  if (LocksPlayerOut(option.cvar, value)) return kOnlyController;

  MenuStatus status = StatusOf(option.apply_mode);
  if (option.cvar == "resolution_scale") {
    cvar::SetFlagByName("draw_resolution_scale_x", value);
    cvar::SetFlagByName("draw_resolution_scale_y", value);
    if (IsHighScale(value) && GetBoolFlag(kMultisampling)) {
      cvar::SetFlagByName(kMultisampling, "false");
      status = {"HIGH SCALE SAVED; 2X MSAA DISABLED TO PREVENT EXTREME GPU COST", true};
    }
  }
  ForgetPresetOf(tab);
  if (!cvar::SetFlagByName(option.cvar, value))
    return {"VALUE IS NOT SUPPORTED BY THIS RUNTIME BUILD", true};
  return SaveConfigWithStatus(status);
}

MenuStatus OptionEditor::Toggle(MenuTab tab, const MenuOption& option) {
  const bool is_on = GetBoolFlag(option.cvar);
  if (option.cvar == kMultisampling && !is_on &&
      (IsHighScale(cvar::GetFlagValue("draw_resolution_scale_x")) ||
       IsHighScale(cvar::GetFlagValue("resolution_scale")))) {
    return {"MSAA BLOCKED AT 3X/4X INTERNAL SCALE - LOWER SCALE FIRST", true};
  }
  const std::string_view value = is_on ? "false" : "true";
  if (LocksPlayerOut(option.cvar, value)) return kOnlyController;
  if (!cvar::SetFlagByName(option.cvar, value)) {
    return {"OPTION IS NOT AVAILABLE IN THIS RUNTIME BUILD", true};
  }
  ForgetPresetOf(tab);
  return SaveConfigWithStatus(StatusOf(option.apply_mode));
}

MenuStatus OptionEditor::Run(MenuAction action) {
  switch (action) {
    case MenuAction::kToggleFullscreen:
      return SetFullscreen(!host_.is_fullscreen());
    case MenuAction::kCreateSaveBackup:
      return BackupSave(host_.user_data_root);
    case MenuAction::kSaveConfig:
      return SaveConfigWithStatus({"ALL SETTINGS SAVED"});
    case MenuAction::kResetInterface:
      return ApplyPreset(InterfaceDefaults());
    case MenuAction::kTimingInfo:
      return {"GUEST LOGIC REMAINS 30 FPS; HOST PACING OPTIONS ARE SAFE", true};
    case MenuAction::kInfo:
    case MenuAction::kCloseMenu:
      break;
  }
  return {"INFORMATION ONLY"};
}

// Neither the game nor this menu would hear of the player again, not even after a restart.
bool OptionEditor::LocksPlayerOut(std::string_view name, std::string_view value) const {
  const bool takes_keyboard =
      (name == "mnk_mode" && value == "false") || (name == "mnk_user_index" && value != "0");
  return takes_keyboard && !host_.has_gamepad();
}

void OptionEditor::ForgetPresetOf(MenuTab tab) {
  if (tab == MenuTab::kGraphics) scaler_profile_ = "custom";
  if (tab == MenuTab::kPerformance) performance_profile_ = "custom";
}

MenuStatus OptionEditor::ApplyPreset(const Preset& preset) {
  for (const auto& [name, value, fallback] : preset.settings) {
    if (name == kPostEffect) {
      ApplyPostEffect(value);
    } else if (!cvar::SetFlagByName(name, value) && !fallback.empty()) {
      cvar::SetFlagByName(name, fallback);
    }
  }
  return SaveConfigWithStatus({preset.status, preset.is_warning});
}

void OptionEditor::ApplyPostEffect(std::string_view name) {
  cvar::SetFlagByName(kPostEffect, name);
  host_.set_post_effect(name);
}

MenuStatus OptionEditor::SetFullscreen(bool fullscreen) {
  cvar::SetFlagByName("fullscreen", fullscreen ? "true" : "false");
  const MenuStatus status =
      SaveConfigWithStatus({fullscreen ? "FULLSCREEN APPLIED" : "WINDOWED MODE APPLIED"});
  host_.set_fullscreen(fullscreen);
  return status;
}

MenuStatus OptionEditor::SaveConfigWithStatus(MenuStatus status) const {
  if (cvar::SaveConfig(host_.config_path, kAlwaysSaved)) return status;
  return {"SETTINGS COULD NOT BE SAVED", true};
}

}  // namespace veyra
