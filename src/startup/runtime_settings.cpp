/*
 * Sets the runtime's variables for this game and predicts what they will be after another start.
 * Both uses share one list of forced values: ForcedSettings builds it from a lookup that the
 * caller passes in, so the conditions stay the same whether they are asked of the present values
 * or of those that the next start will load. The mods folder is handled apart from the list, since
 * it depends on the disk and may have to be cleared again.
 */
#include "startup/runtime_settings.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/filesystem.h>

#include <algorithm>
#include <span>
#include <system_error>
#include <vector>

#include "launcher/data/settings_files.h"

namespace veyra {
namespace {

namespace log = orvane::log;
using orvane::cvar::GetFlagValue;
using orvane::cvar::SetFlagByName;

// Holds views only, so the texts must outlive the list; those used here are literals.
struct Setting {
  std::string_view name;
  std::string_view value;        // as the registry writes it
  std::string_view report = {};  // for the log, once it is set
};

// The report hangs on the last entry, so the group is logged once, after its other values are set.
constexpr Setting kTextureStability[] = {
    {"clear_memory_page_state", "true"},
    {"texture_cache_memory_limit_soft", "768"},
    {"texture_cache_memory_limit_hard", "1536"},
    {"texture_cache_memory_limit_render_to_texture", "64"},
    {"texture_cache_memory_limit_soft_lifetime", "180"},
    {"d3d12_pipeline_creation_threads", "4",
     "Applied Veyra repeated-match texture stability profile (soft=768MB hard=1536MB "
     "lifetime=180s)"},
};
constexpr Setting kOriginalTiming[] = {
    {"vsync", "true"},
    {"video_mode_refresh_rate", "60.000000"},
};
constexpr Setting kShadowCompatibility[] = {
    {"occlusion_query_enable", "true"},
    {"readback_memexport", "true"},
    {"readback_memexport_fast", "true"},
    {"half_pixel_offset", "true"},
    {"resolve_resolution_scale_fill_half_pixel_offset", "true"},
};

// `value_of` tells what a variable has been set to before.
template <typename ValueOf>
std::vector<Setting> ForcedSettings(ValueOf value_of) {
  std::vector<Setting> forced;
  const auto add = [&](std::span<const Setting> settings) {
    forced.insert(forced.end(), settings.begin(), settings.end());
  };
  // Added only where it changes something, which also keeps its report out of the log otherwise.
  if (value_of("store_shaders") != "true") {
    forced.push_back({"store_shaders", "true", "Enabled persistent shader storage for Veyra"});
  }
  if (value_of("async_shader_compilation") != "true") {
    forced.push_back(
        {"async_shader_compilation", "true", "Enabled asynchronous shader compilation for Veyra"});
  }
  add(kTextureStability);
  // Fills a gap only: a path that has been chosen, such as "rtv", stays.
  if (value_of("render_target_path_d3d12").empty()) {
    forced.push_back(
        {"render_target_path_d3d12", "rov", "Using D3D12 ROV render target path for Veyra"});
  }
  // Only the text "false" switches a group off; an empty value leaves it on.
  if (value_of("veyra_preserve_original_timing") != "false") add(kOriginalTiming);
  if (value_of("veyra_shadow_compatibility") != "false") add(kShadowCompatibility);
  return forced;
}

bool IsSwitchedOff(std::string_view name) {
  return GetFlagValue(name) == "false";
}

std::filesystem::path ModsFolderOf(const std::filesystem::path& program_folder) {
  return orvane::filesystem::SpellAsOnDisk(program_folder / "mods" / "loose");
}

// A save from the menu writes into the settings what the start has set. So the folder may also be
// that of the program from which this one was copied, with its settings.
bool WasSetByAStart(const std::filesystem::path& mods_folder,
                    const std::filesystem::path& program_folder) {
  std::error_code error;
  const std::filesystem::path ours = ModsFolderOf(program_folder);
  // Two levels up undoes mods/loose: /a/mods/loose gives /a.
  const std::filesystem::path owner = mods_folder.parent_path().parent_path();
  // Plain equality comes first because `equivalent` yields false for folders that are not on disk.
  return mods_folder == ours || std::filesystem::equivalent(mods_folder, ours, error) ||
         (mods_folder == ModsFolderOf(owner) &&
          std::filesystem::exists(owner / "veyra.toml", error));
}

}  // namespace

void SetUpModsFolder(const std::filesystem::path& program_folder) {
  constexpr std::string_view kVariable = "game_mods_root";
  if (IsSwitchedOff("veyra_mods_enabled")) {
    const auto current = orvane::filesystem::PathFromUtf8(GetFlagValue(kVariable));
    // A folder that the player chose elsewhere is left alone, even with mods switched off.
    if (WasSetByAStart(current, program_folder)) SetFlagByName(kVariable, "");
    return;
  }
  const std::filesystem::path folder = ModsFolderOf(program_folder);
  const std::string name = orvane::filesystem::PathToUtf8(folder);
  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (error) {
    log::Warn(log::core_category(), "Could not create loose mod directory '{}': {}", name,
              error.message());
    // The variable keeps its earlier value when the folder cannot be made.
    return;
  }
  SetFlagByName(kVariable, name);
}

void ForceRuntimeSettings() {
  // The list is complete before the first variable is set, so no setting made here can sway a
  // condition.
  for (const Setting& setting : ForcedSettings(GetFlagValue)) {
    SetFlagByName(setting.name, setting.value);
    if (!setting.report.empty()) log::Info(log::core_category(), "{}", setting.report);
  }
}

std::string ValueAtNextStart(const std::filesystem::path& program_folder, std::string_view name) {
  const auto loaded_value_of = [&](std::string_view variable) {
    // What the launcher would save wins over the present value.
    return ValueOfNextSave(program_folder, variable).value_or(GetFlagValue(variable));
  };
  const std::vector<Setting> forced = ForcedSettings(loaded_value_of);
  // No name is in the list twice, so the first match is the one. If timing is going to be saved as
  // "false", vsync is not in the list and its loaded value is returned.
  const auto found = std::ranges::find(forced, name, &Setting::name);
  return found == forced.end() ? loaded_value_of(name) : std::string(found->value);
}

}  // namespace veyra
