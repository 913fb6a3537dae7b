/*
 * Holds the tables of variables behind the preset rows and the interface reset, and hands them out
 * by reference. Nothing is set here: the option editor walks a preset's settings in order, saves,
 * and shows its status. Scaler, RecommendedAnd and Smooth30 build the lists, and FindPreset picks
 * one by the row's value. The groups overlap, for example in swap_post_effect and
 * anisotropic_override, so the preset chosen last decides those.
 */
#include "menu/presets.h"

#include <map>

namespace veyra {
namespace {

// Settings keep views, not copies, so the arguments must be literals or live as long as the
// preset. The status is marked as a warning for each scaler.
Preset Scaler(std::string_view scale, std::string_view effect, std::string_view quality,
              std::string_view sharpness, std::string_view post_effect, const char* status) {
  // One scale goes to all three variables, as when the row itself is changed: "ultra" writes "3"
  // three times. Multisampling is switched off at every scale, because the editor's check for high
  // scales is not run for presets.
  return {{
              {"resolution_scale", scale},
              {"draw_resolution_scale_x", scale},
              {"draw_resolution_scale_y", scale},
              {"present_effect", effect},
              {"present_fsr_quality_mode", quality},
              {"present_cas_additional_sharpness", sharpness},
              {"present_fsr_max_upsampling_passes", "1"},
              {"present_fsr_sharpness_reduction", "0.5"},
              {"native_2x_msaa", "false"},
              {"draw_resolution_scaled_texture_offsets", "true"},
              {"present_dither", "true"},
              {"anisotropic_override", "5"},
              {"swap_post_effect", post_effect},
          },
          status,
          true};
}

std::vector<Setting> RecommendedAnd(std::initializer_list<Setting> more) {
  std::vector<Setting> settings = {
      {"present_vsync", "true"},
      {"vsync", "true"},
      {"present_letterbox", "true"},
      {"async_shader_compilation", "true"},
      {"store_shaders", "true"},
      {"host_present_from_non_ui_thread", "true"},
      {"readback_memexport", "true"},
      {"readback_memexport_fast", "true"},
      {"occlusion_query_enable", "true"},
      {"clear_memory_page_state", "true"},
      {"texture_cache_memory_limit_soft", "768"},
      {"texture_cache_memory_limit_hard", "1536"},
      {"texture_cache_memory_limit_render_to_texture", "64"},
      {"texture_cache_memory_limit_soft_lifetime", "180"},
      {"d3d12_pipeline_creation_threads", "4"},
      {"anisotropic_override", "5"},
      {"d3d12_queue_priority", "1"},
      {"swap_post_effect", "fxaa"},
  };
  // The extra settings go last, so one that repeats a name from the common list would win.
  // "nvidia" comes to 18 common settings and 3 of its own.
  settings.insert(settings.end(), more);
  return settings;
}

// Not built on the recommended list: it leaves the texture cache limits, the letterbox and the
// post effect as they were.
std::vector<Setting> Smooth30() {
  return {
      {"present_vsync", "true"},
      {"vsync", "true"},
      {"d3d12_allow_variable_refresh_rate_and_tearing", "true"},
      {"host_present_from_non_ui_thread", "true"},
      {"async_shader_compilation", "true"},
      {"store_shaders", "true"},
      {"readback_memexport_fast", "true"},
      {"d3d12_pipeline_creation_threads", "4"},
      {"d3d12_queue_priority", "1"},
      {"video_mode_refresh_rate", "60"},
      {"audio_maxqframes", "6"},
  };
}

}  // namespace

const Preset* FindPreset(std::string_view value) {
  // Built at the first call and never changed after, so the pointers handed out stay valid until
  // the program ends. Both preset rows share this one map, so a value must be unique across the
  // two.
  static const std::map<std::string_view, Preset> presets = {
      {"low_cost",
       Scaler("1", "fsr", "quality", "0.25", "fxaa", "LOW COST SCALER SAVED - RESTART REQUIRED")},
      {"balanced",
       Scaler("2", "fsr", "quality", "0.25", "none", "BALANCED SCALER SAVED - RESTART REQUIRED")},
      {"quality",
       Scaler("2", "cas", "nativeaa", "0.35", "none", "QUALITY SCALER SAVED - RESTART REQUIRED")},
      {"ultra",
       Scaler("3", "cas", "nativeaa", "0.25", "none", "ULTRA SCALER SAVED - VERY HIGH GPU COST")},
      {"recommended", {RecommendedAnd({}), "RECOMMENDED PROFILE APPLIED", false}},
      {"smooth_30", {Smooth30(), "SMOOTH 30 PROFILE APPLIED", false}},
      {"nvidia",
       {RecommendedAnd({{"present_effect", "cas"},
                        {"present_cas_additional_sharpness", "0.4"},
                        {"d3d12_bindless", "true"}}),
        "NVIDIA PROFILE SAVED - RESTART FOR UPSCALER", true}},
      {"amd",
       {RecommendedAnd({{"present_effect", "fsr", "cas"},
                        {"present_fsr_quality_mode", "quality"},
                        {"present_cas_additional_sharpness", "0.3"}}),
        "AMD PROFILE SAVED - RESTART FOR UPSCALER", true}},
  };
  // Null is an ordinary answer: the editor then only notes the chosen name and leaves the
  // variables alone.
  const auto found = presets.find(value);
  return found == presets.end() ? nullptr : &found->second;
}

const Preset& InterfaceDefaults() {
  // These values are written out and not read from the registry's defaults. A reset touches just
  // the names listed, so a new menu variable has to be added here to be reset as well.
  static const Preset defaults = {{
                                      {"veyra_menu_dim_background", "false"},
                                      {"veyra_menu_show_status_bar", "true"},
                                      {"veyra_menu_high_contrast", "false"},
                                      {"veyra_menu_animations", "true"},
                                      {"veyra_menu_reduce_motion", "false"},
                                      {"veyra_menu_large_text", "true"},
                                      {"veyra_menu_compact_tabs", "false"},
                                      {"veyra_menu_tooltips", "true"},
                                      {"veyra_menu_show_graph", "true"},
                                  },
                                  "INTERFACE DEFAULTS RESTORED",
                                  false};
  return defaults;
}

}  // namespace veyra
