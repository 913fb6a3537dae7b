/*
 * Turns a press on a menu row into new values in the registry, a save of the settings file and a
 * line of status text. ApplyChoiceValue serves the choices, Toggle the switches and Run the
 * actions; what they save goes through SaveConfigWithStatus, which puts a warning in place of the
 * message if the file cannot be written. Present values are read back from the registry, and only
 * the two preset names live in the editor. The editor's own checks come before the first variable
 * is set, since nothing here is rolled back.
 */
#include "menu/option_editor.h"

#include <orvane/core/cvar.h>
#include <orvane/core/cvar_sources.h>

#include <algorithm>
#include <charconv>

#include "menu/presets.h"
#include "menu/save_backup.h"
#include "startup/runtime_settings.h"

namespace veyra {
namespace {

namespace cvar = orvane::cvar;

constexpr std::string_view kMultisampling = "native_2x_msaa";
constexpr std::string_view kPostEffect = "swap_post_effect";
constexpr std::string_view kAdapter = "system_link_adapter";

// Where the file has no key for these, the launcher takes other values than their defaults.
constexpr std::string_view kAlwaysSaved[] = {"fullscreen", kPostEffect, "anisotropic_override",
                                             "present_vsync"};

// With multisampling on top, it would cost too much.
bool IsHighScale(std::string_view scale) {
  // The texts themselves are compared, so a scale counts only as a bare digit: "3" does,
  // "3.000000" would not.
  return scale == "3" || scale == "4";
}

constexpr MenuStatus kOnlyController = {
    "BLOCKED: THE KEYBOARD IS THE ONLY CONTROLLER - ATTACH A PAD FIRST", true};

// Returns whether multisampling had to go.
bool ScaleDrawing(std::string_view scale) {
  cvar::SetFlagByName("draw_resolution_scale_x", scale);
  cvar::SetFlagByName("draw_resolution_scale_y", scale);
  // True only if multisampling was on and the registry took the change: "4" with it on gives true,
  // "4" with it off gives false, and so does "2".
  return IsHighScale(scale) && GetBoolFlag(kMultisampling) &&
         cvar::SetFlagByName(kMultisampling, "false");
}

// The mode that a row shows is not always the truth.
constexpr std::string_view kReadOnlyAtStart[] = {"log_verbose",          "log_flush_interval",
                                                 "log_max_file_size_mb", "d3d12_queue_priority",
                                                 "trace_gpu_stream",     "store_shaders"};
constexpr std::string_view kReadByNothing[] = {"clock_source_raw", "direct_host_resolve",
                                               "log_high_frequency_kernel_calls",
                                               "orvanecrt_heap_enable", "orvanecrt_heap_size_mb"};

// What comes of a change that has been saved.
MenuStatus OutcomeOf(const MenuOption& option, const std::filesystem::path& config_path) {
  // Asked first, since for these names neither the row's mode nor the next start matters.
  if (std::ranges::count(kReadByNothing, option.cvar) != 0) {
    return {"SAVED - THIS BUILD MAKES NO USE OF IT", true};
  }
  // A row marked live still counts as one for a restart if its variable is in kReadOnlyAtStart, as
  // log_verbose is.
  const bool is_live = option.apply_mode == ApplyMode::kLive &&
                       std::ranges::count(kReadOnlyAtStart, option.cvar) == 0;
  // SaveChangeOf has already written the file, yet a start may put another value over it. If the
  // value foretold for the next start differs from the present one, the player is told that the
  // change will not last.
  if (ValueAtNextStart(config_path.parent_path(), option.cvar) != cvar::GetFlagValue(option.cvar)) {
    return {is_live ? "APPLIED FOR THIS RUN - EACH START SETS IT AGAIN"
                    : "NOT KEPT - EACH START SETS IT AGAIN",
            true};
  }
  return is_live ? MenuStatus{"SETTING APPLIED"} : MenuStatus{"SAVED - RESTART REQUIRED", true};
}

// The registry writes 60 as "60.000000".
bool IsNumberOf(std::string_view name, std::string_view value) {
  // Lets a list's "60" match such a text by comparing both as doubles. Pointer and type are tested
  // before GetFlagDouble is called, so a name without an entry simply does not match.
  const cvar::FlagEntry* const entry = cvar::FindFlag(name);
  double number = 0;
  std::from_chars(value.data(), value.data() + value.size(), number);
  return entry && entry->type == cvar::FlagType::Double && number == cvar::GetFlagDouble(name);
}

// For fullscreen the text names what a press will do, not what holds now: a fullscreen window
// shows "WINDOWED".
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
  // Only ASCII letters are raised, whatever the locale, so the other bytes of a UTF-8 text pass
  // unchanged.
  for (char& c : shown)
    c = c == '_' ? ' ' : c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  return shown;
}

// Reading

std::string OptionEditor::CurrentText(const MenuOption& option) const {
  // The preset rows have no variable to read; their keys only mark them, and the editor's own
  // names answer.
  if (option.cvar == kScalerProfileKey) return std::string(scaler_profile_);
  if (option.cvar == kPerformanceProfileKey) return std::string(performance_profile_);
  return cvar::GetFlagValue(option.cvar);
}

size_t OptionEditor::PositionOf(const MenuOption& option) const {
  const std::string text = CurrentText(option);
  const auto found = std::ranges::find_if(option.values, [&](std::string_view value) {
    return value == text || IsNumberOf(option.cvar, value);
  });
  // A value set by hand need not be in the list. The 0 is then only a place to start from, which
  // is why GetOptionValueText shows the real text and not values[0].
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
  // The position must lie inside the list; an empty list has no valid one.
  const std::string_view value = option.values[position];
  // Preset rows return before ForgetPresetOf, which could set the name just chosen back to
  // "custom". The member keeps a view, so the row's text must outlive the editor.
  if (const bool is_scaler = option.cvar == kScalerProfileKey;
      is_scaler || option.cvar == kPerformanceProfileKey) {
    (is_scaler ? scaler_profile_ : performance_profile_) = value;
    // "custom" has no preset, so choosing it changes the name alone and saves nothing.
    if (const Preset* const preset = FindPreset(value)) return ApplyPreset(*preset);
    return {is_scaler ? "SCALER PRESET SET TO CUSTOM" : "PERFORMANCE PRESET SET TO CUSTOM"};
  }
  if (option.cvar == kPostEffect) {
    ApplyPostEffect(value);
    return SaveConfigWithStatus({"POST EFFECT APPLIED"});
  }

  if (option.cvar == kAdapter && std::ranges::count(option.values, CurrentText(option)) == 0) {
    return {"SET BY HAND IN VEYRA.TOML - CHANGE IT THERE", true};  // it would be lost
  }
  if (LocksPlayerOut(option.cvar, value)) return kOnlyController;
  // The drawing scales move before the save, so one write holds them all. With "3" chosen and
  // multisampling on, both axes become "3" and native_2x_msaa "false".
  const bool has_lost_multisampling = option.cvar == "resolution_scale" && ScaleDrawing(value);
  ForgetPresetOf(tab);
  if (!cvar::SetFlagByName(option.cvar, value))
    return {"VALUE IS NOT SUPPORTED BY THIS RUNTIME BUILD", true};
  if (has_lost_multisampling) {
    return SaveConfigWithStatus(
        {"HIGH SCALE SAVED; 2X MSAA DISABLED TO PREVENT EXTREME GPU COST", true});
  }
  return SaveChangeOf(option);
}

MenuStatus OptionEditor::Toggle(MenuTab tab, const MenuOption& option) {
  // A name that the registry lacks reads as off, so the new value is "true" and the refusal
  // further down reports it.
  const bool is_on = GetBoolFlag(option.cvar);
  // Only switching on is refused. The two scales are separate variables and may differ, so a high
  // value in either is enough.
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
  return SaveChangeOf(option);
}

MenuStatus OptionEditor::Run(MenuAction action) {
  switch (action) {
    case MenuAction::kToggleFullscreen:
      // The host's window is asked, not the "fullscreen" variable, so a press turns over what is
      // really on screen.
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
  // Player index "0" keeps the keyboard with the first player; "1" without a pad is refused. The
  // pad is asked for at each call, so attaching one lifts the block at once.
  const bool takes_keyboard =
      (name == "mnk_mode" && value == "false") || (name == "mnk_user_index" && value != "0");
  return takes_keyboard && !host_.has_gamepad();
}

// After a change by hand the preset's name no longer fits. Only the name goes; the variables that
// the preset set stay as they are.
void OptionEditor::ForgetPresetOf(MenuTab tab) {
  if (tab == MenuTab::kGraphics) scaler_profile_ = "custom";
  if (tab == MenuTab::kPerformance) performance_profile_ = "custom";
}

MenuStatus OptionEditor::ApplyPreset(const Preset& preset) {
  // Settings are applied in order and saved once at the end. A refused value gives way to its
  // fallback, if it has one: "fsr" to "cas" in the "amd" preset. LocksPlayerOut is not asked here,
  // so a preset must not touch mnk_mode or mnk_user_index.
  for (const auto& [name, value, fallback] : preset.settings) {
    if (name == kPostEffect) {
      ApplyPostEffect(value);
    } else if (!cvar::SetFlagByName(name, value) && !fallback.empty()) {
      cvar::SetFlagByName(name, fallback);
    }
  }
  return SaveConfigWithStatus({preset.status, preset.is_warning});
}

// The variable is what gets saved, the host's callback what acts on the running picture.
// ApplyPreset comes through here too, so the two stay in step.
void OptionEditor::ApplyPostEffect(std::string_view name) {
  cvar::SetFlagByName(kPostEffect, name);
  host_.set_post_effect(name);
}

MenuStatus OptionEditor::SetFullscreen(bool fullscreen) {
  cvar::SetFlagByName("fullscreen", fullscreen ? "true" : "false");
  // A failed save does not hold the switch back: the window still changes, and the warning is
  // returned afterwards.
  const MenuStatus status =
      SaveConfigWithStatus({fullscreen ? "FULLSCREEN APPLIED" : "WINDOWED MODE APPLIED"});
  host_.set_fullscreen(fullscreen);
  return status;
}

MenuStatus OptionEditor::SaveChangeOf(const MenuOption& option) const {
  // The empty status carries no warning, so a warning here can only mean a failed save, and
  // OutcomeOf must not then say "SAVED".
  const MenuStatus status = SaveConfigWithStatus({});
  return status.is_warning ? status : OutcomeOf(option, host_.config_path);
}

MenuStatus OptionEditor::SaveConfigWithStatus(MenuStatus status) const {
  // On failure the registry keeps the new values for this run; only the message differs.
  if (cvar::SaveConfig(host_.config_path, kAlwaysSaved)) return status;
  return {"SETTINGS COULD NOT BE SAVED", true};
}

}  // namespace veyra
