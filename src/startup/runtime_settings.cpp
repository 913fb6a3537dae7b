#include "startup/runtime_settings.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/platform/filesystem.h>

#include <span>
#include <string_view>
#include <system_error>

namespace veyra {
namespace {

namespace log = orvane::log;
using orvane::cvar::GetFlagValue;
using orvane::cvar::SetFlagByName;

struct Setting {
  std::string_view name;
  std::string_view value;
};

constexpr Setting kTextureStability[] = {
    {"clear_memory_page_state", "true"},
    {"texture_cache_memory_limit_soft", "768"},
    {"texture_cache_memory_limit_hard", "1536"},
    {"texture_cache_memory_limit_render_to_texture", "64"},
    {"texture_cache_memory_limit_soft_lifetime", "180"},
    {"d3d12_pipeline_creation_threads", "4"},
};
constexpr Setting kOriginalTiming[] = {
    {"vsync", "true"},
    {"video_mode_refresh_rate", "60"},
};
constexpr Setting kShadowCompatibility[] = {
    {"occlusion_query_enable", "true"},
    {"readback_memexport", "true"},
    {"readback_memexport_fast", "true"},
    {"half_pixel_offset", "true"},
    {"resolve_resolution_scale_fill_half_pixel_offset", "true"},
};

void Apply(std::span<const Setting> settings) {
  for (const Setting& setting : settings) SetFlagByName(setting.name, setting.value);
}

void Enable(std::string_view name, std::string_view what) {
  if (GetFlagValue(name) == "true") return;
  SetFlagByName(name, "true");
  log::Info(log::core_category(), "Enabled {} for Veyra", what);
}

bool IsSwitchedOff(std::string_view name) {
  return GetFlagValue(name) == "false";
}

}  // namespace

void SetUpModsFolder(const std::filesystem::path& program_folder) {
  constexpr std::string_view kVariable = "game_mods_root";
  const std::filesystem::path folder =
      orvane::filesystem::SpellAsOnDisk(program_folder / "mods" / "loose");
  const std::string name = orvane::filesystem::PathToUtf8(folder);
  std::error_code error;
  if (IsSwitchedOff("veyra_mods_enabled")) {
    // A save from the menu has written into the settings what an earlier start set here.
    const std::string current = GetFlagValue(kVariable);
    if (current == name ||
        std::filesystem::equivalent(orvane::filesystem::PathFromUtf8(current), folder, error)) {
      SetFlagByName(kVariable, "");
    }
    return;
  }
  std::filesystem::create_directories(folder, error);
  if (error) {
    log::Warn(log::core_category(), "Could not create loose mod directory '{}': {}", name,
              error.message());
    return;
  }
  SetFlagByName(kVariable, name);
}

void ForceRuntimeSettings() {
  Enable("store_shaders", "persistent shader storage");
  Enable("async_shader_compilation", "asynchronous shader compilation");
  Apply(kTextureStability);
  log::Info(log::core_category(),
            "Applied Veyra repeated-match texture stability profile (soft=768MB hard=1536MB "
            "lifetime=180s)");
  if (GetFlagValue("render_target_path_d3d12").empty()) {
    SetFlagByName("render_target_path_d3d12", "rov");
    log::Info(log::core_category(), "Using D3D12 ROV render target path for Veyra");
  }
  if (!IsSwitchedOff("veyra_preserve_original_timing")) Apply(kOriginalTiming);
  if (!IsSwitchedOff("veyra_shadow_compatibility")) Apply(kShadowCompatibility);
}

}  // namespace veyra
