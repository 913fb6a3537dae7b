/*
 * Lists the settings and actions of each menu page as plain data. One function per page builds its
 * rows through Toggle, Choice and Action; GetOptionCatalog runs them all on its first call and
 * from then on hands out views of the stored result. Nothing here reads or writes a setting: a row
 * does something only through the code that looks up its cvar name or handles its action. Rows
 * keep the order in which they are written here.
 */
#include "menu/option_catalog.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace veyra {
namespace {

using enum ApplyMode;
using enum MenuAction;
using Options = std::vector<MenuOption>;

// Fills MenuOption by position, in an order that differs from the parameters: the description
// comes last here but second there. Values and action keep their defaults. Pass a literal or a
// constant as the cvar name, so that it stays valid however long the catalog is kept.
MenuOption Toggle(const char* label, ApplyMode mode, std::string_view cvar,
                  const char* description) {
  return {label, description, MenuOptionKind::kToggle, mode, cvar};
}

// Values are text even where the setting is a number, such as "0.25" for a sensitivity. The braced
// list lives only until the call is over, so MenuOption must keep the values in a container of its
// own and not as a view of the list. The mode is given for each row because choices differ:
// swap_post_effect is live, while present_effect needs a restart.
MenuOption Choice(const char* label, ApplyMode mode, std::string_view cvar,
                  std::initializer_list<std::string_view> values, const char* description) {
  return {label, description, MenuOptionKind::kChoice, mode, cvar, values};
}

// An action has no setting behind it, so cvar and values stay empty and the mode is fixed, which
// NameOf shows as ACTION. Code that goes through all rows has to look at the kind before it uses
// the cvar name.
MenuOption Action(const char* label, MenuAction action, const char* description) {
  // The first kAction is the kind and the second the mode, which using enum ApplyMode brings in.
  // MenuOptionKind stays qualified in this file because bringing in its names as well would make
  // the two clash.
  return {label, description, MenuOptionKind::kAction, kAction, {}, {}, action};
}

// Two settings take effect at once, vsync and present_letterbox; the others wait for a restart.
// PRESENT VSYNC and GPU VSYNC are separate cvars, so changing one row does not change the other.
// FULLSCREEN is an action because the window's state is asked for and set through callbacks of
// NativeGameMenu and has no cvar in this list. The safe areas run from 70 to 100 in steps of 5, so
// the 85 that native_game_menu_test.cpp expects to survive a save is one of the choices.
Options VideoOptions() {
  return {
      Toggle("PRESENT VSYNC", kRestart, "present_vsync",
             "Synchronize D3D12 presentation to the display."),
      Toggle("GPU VSYNC", kLive, "vsync",
             "Synchronize the guest command processor presentation path."),
      Toggle("VARIABLE REFRESH / TEARING", kRestart,
             "d3d12_allow_variable_refresh_rate_and_tearing",
             "Allow VRR and tearing on supported displays."),
      Toggle("LETTERBOX", kLive, "present_letterbox", "Preserve aspect ratio using letterboxing."),
      Toggle("ALLOW OVERSCAN CUTOFF", kRestart, "present_allow_overscan_cutoff",
             "Allow safe-area settings to crop the output."),
      Choice("SAFE AREA X", kRestart, "present_safe_area_x",
             {"70", "75", "80", "85", "90", "95", "100"},
             "Horizontal protected screen percentage."),
      Choice("SAFE AREA Y", kRestart, "present_safe_area_y",
             {"70", "75", "80", "85", "90", "95", "100"}, "Vertical protected screen percentage."),
      Action("FULLSCREEN", kToggleFullscreen, "Toggle the host window fullscreen state."),
      Choice("MONITOR", kRestart, "monitor", {"0", "1", "2", "3", "4", "5"},
             "Display index selected on next launch."),
      Choice("OUTPUT RESOLUTION", kRestart, "resolution", {"", "720p", "1080p", "1440p", "4k"},
             "Host output resolution preset."),
      Choice("WINDOW WIDTH", kRestart, "window_width",
             {"0", "1280", "1600", "1920", "2560", "3840"}, "Windowed-mode width on next launch."),
      Choice("WINDOW HEIGHT", kRestart, "window_height",
             {"0", "720", "900", "1080", "1440", "2160"}, "Windowed-mode height on next launch."),
      Choice("HOST REFRESH RATE", kRestart, "video_mode_refresh_rate",
             {"30", "50", "60", "75", "90", "120", "144", "165", "240"},
             "Requested video mode refresh rate."),
      Toggle("CLEAR PRESENT PASS", kRestart, "present_render_pass_clear",
             "Clear the present render pass before drawing output."),
  };
}

// Keep the scaler preset as the first row: native_game_menu_test.cpp finds the second tab current
// and expects a single press to the right to change a preset and save it. Its key is a shared
// constant and not a literal, as it stands for a whole profile. The names under POST AA reach
// CommandProcessor::ParseSwapPostEffect through NativeGameMenu::SetPostEffect, so they have to be
// spelled as that parser knows them. That row is live, while the choice of the upscaler above it
// needs a restart.
Options GraphicsOptions() {
  return {
      Choice("SCALER PRESET", kRestart, kScalerProfileKey,
             {"custom", "low_cost", "balanced", "quality", "ultra"},
             "Choose a complete internal-scaling profile from one dropdown."),
      Choice("PRESENT UPSCALER", kRestart, "present_effect",
             {"bilinear", "cas", "fsr", "fsr2", "fsr3"}, "Final guest-output scaling method."),
      Choice("CAS SHARPNESS", kRestart, "present_cas_additional_sharpness",
             {"0", "0.2", "0.4", "0.6", "0.8", "1"}, "Additional CAS sharpening strength."),
      Choice("FSR QUALITY", kRestart, "present_fsr_quality_mode",
             {"auto", "nativeaa", "quality", "balanced", "performance", "ultra_performance"},
             "Temporal FSR quality preset when available."),
      Choice("FSR PASSES", kRestart, "present_fsr_max_upsampling_passes", {"1", "2", "3", "4"},
             "Maximum chained spatial FSR upsampling passes."),
      Choice("FSR SHARPNESS REDUCTION", kRestart, "present_fsr_sharpness_reduction",
             {"0", "0.25", "0.5", "0.75", "1", "1.5", "2"}, "RCAS sharpness reduction in stops."),
      Toggle("OUTPUT DITHER", kRestart, "present_dither",
             "Dither the final output to reduce banding."),
      Choice("POST AA", kLive, "swap_post_effect", {"none", "fxaa", "fxaa_extreme"},
             "Swap-chain post anti-aliasing effect."),
      Choice("ANISOTROPIC FILTER", kLive, "anisotropic_override",
             {"-1", "0", "1", "2", "3", "4", "5"},
             "Override texture anisotropy: -1 default, 0 off, 1-5 increasing."),
      Choice("INTERNAL SCALE", kRestart, "resolution_scale", {"1", "2", "3", "4"},
             "Integer internal draw resolution scale."),
      Toggle("3D TEXTURE COMPATIBILITY", kLive, "gpu_3d_to_2d_texture",
             "Use the 3D-to-2D texture compatibility path."),
      Toggle("NATIVE 2X MSAA", kRestart, "native_2x_msaa",
             "Enable native two-sample multisampling."),
      Toggle("GAMMA UNORM16", kRestart, "gamma_render_target_as_unorm16",
             "Use 16-bit UNORM gamma render targets."),
      Toggle("FUZZY ALPHA EPSILON", kRestart, "use_fuzzy_alpha_epsilon",
             "Improve compatibility with fuzzy alpha tests."),
      Toggle("SCALED TEXTURE OFFSETS", kRestart, "draw_resolution_scaled_texture_offsets",
             "Scale shader texture offsets with internal resolution."),
      Toggle("HALF PIXEL OFFSET", kLive, "half_pixel_offset",
             "Enable the Xbox 360 half-pixel sampling offset."),
      Toggle("SCALED RESOLVE HALF PIXEL", kLive, "resolve_resolution_scale_fill_half_pixel_offset",
             "Apply half-pixel handling to scaled resolves."),
      Toggle("DIRECT HOST RESOLVE", kLive, "direct_host_resolve",
             "Use direct host render-target resolve when possible."),
      Toggle("DEPTH FLOAT24 ROUND", kRestart, "depth_float24_round",
             "Round emulated float24 depth values."),
      Toggle("DEPTH FLOAT24 PIXEL CONVERT", kRestart, "depth_float24_convert_in_pixel_shader",
             "Convert float24 depth in the pixel shader."),
      Toggle("DEPTH NOT-EQUAL TRANSFER", kRestart, "depth_transfer_not_equal_test",
             "Preserve depth transfer not-equal tests."),
      Toggle("NATIVE STENCIL OUTPUT", kRestart, "native_stencil_value_output",
             "Use native stencil value output."),
      Toggle("SNORM16 FULL RANGE", kRestart, "snorm16_render_target_full_range",
             "Use the full signed-normalized 16-bit render-target range."),
      Toggle("PRE-MASK RESOLVE L2", kRestart, "pre_mask_resolve_l2_block",
             "Pre-mask scaled resolve L2 blocks."),
      Toggle("MRT EDRAM RANGE CLAMP", kRestart, "mrt_edram_used_range_clamp_to_min",
             "Clamp MRT EDRAM used range to minimum bounds."),
      Toggle("D3D12 BINDLESS", kRestart, "d3d12_bindless",
             "Use bindless D3D12 resources when available."),
  };
}

// As on the graphics page, the first row picks a whole profile, with a shared constant as its key.
// The hard texture limits are twice the soft ones at the same place in the list: 128 goes with
// 256, 384 with 768 and 2048 with 4096. Add a size to both lists to keep them in step. The two
// rows are still chosen separately, and the catalog itself does not tie one to the other. Both
// limits wait for a restart, while the readback rows are live.
Options PerformanceOptions() {
  return {
      Choice("PERFORMANCE PRESET", kRestart, kPerformanceProfileKey,
             {"custom", "recommended", "smooth_30", "nvidia", "amd"},
             "Choose a complete host performance profile from one dropdown."),
      Toggle("ASYNC SHADER COMPILATION", kLive, "async_shader_compilation",
             "Compile shaders and pipelines on background threads."),
      Toggle("ASYNC PIPELINE WAIT", kRestart, "d3d12_async_pipeline_wait_at_submission",
             "Wait for asynchronous pipelines at submission."),
      Choice("PIPELINE THREADS", kRestart, "d3d12_pipeline_creation_threads",
             {"-1", "0", "2", "4", "8", "12", "16"}, "D3D12 pipeline creation worker count."),
      Choice("GPU QUEUE PRIORITY", kLive, "d3d12_queue_priority", {"0", "1", "2"},
             "D3D12 queue priority: normal, high, realtime."),
      Toggle("PRESENT OFF UI THREAD", kLive, "host_present_from_non_ui_thread",
             "Move presentation away from the UI thread."),
      Toggle("FAST MEMEXPORT", kLive, "readback_memexport_fast",
             "Use double-buffered guest memexport readback."),
      Toggle("MEMEXPORT READBACK", kLive, "readback_memexport",
             "Keep shader memexport writes coherent with guest memory."),
      Choice("RESOLVE READBACK", kLive, "readback_resolve", {"none", "fast", "some", "full"},
             "Trade resolve accuracy for synchronization cost."),
      Toggle("RESOLVE HALF PIXEL", kLive, "readback_resolve_half_pixel_offset",
             "Center scaled-block samples during readback."),
      Toggle("OCCLUSION QUERIES", kLive, "occlusion_query_enable",
             "Enable host occlusion-query processing."),
      Choice("FAKE OCCLUSION SAMPLES", kLive, "query_occlusion_fake_sample_count",
             {"100", "500", "1000", "2500", "5000", "10000"},
             "Fallback sample count for emulated queries."),
      Toggle("CLEAR MEMORY PAGE STATE", kLive, "clear_memory_page_state",
             "Refresh GPU-written guest-memory page validity each frame."),
      Toggle("STORE SHADERS", kLive, "store_shaders",
             "Persist compiled shaders for future launches."),
      Choice("TEXTURE SOFT LIMIT", kRestart, "texture_cache_memory_limit_soft",
             {"128", "256", "384", "512", "768", "1024", "1536", "2048"},
             "Texture cache soft memory limit in MB."),
      Choice("TEXTURE HARD LIMIT", kRestart, "texture_cache_memory_limit_hard",
             {"256", "512", "768", "1024", "1536", "2048", "3072", "4096"},
             "Texture cache hard memory limit in MB."),
      Choice("RENDER-TARGET TEXTURE LIMIT", kRestart,
             "texture_cache_memory_limit_render_to_texture",
             {"16", "24", "32", "48", "64", "96", "128"}, "Render-to-texture memory limit in MB."),
      Choice("TEXTURE EVICTION AGE", kRestart, "texture_cache_memory_limit_soft_lifetime",
             {"5", "10", "20", "30", "60", "120"}, "Seconds before old textures may be evicted."),
      Toggle("IGNORE GUEST THREAD PRIORITIES", kRestart, "ignore_thread_priorities",
             "Use host scheduling rather than guest priorities."),
      Toggle("IGNORE GUEST AFFINITIES", kRestart, "ignore_thread_affinities",
             "Allow host OS to schedule guest threads freely."),
  };
}

// Only the backend and the controller database need a restart; key bindings and mouse settings are
// live. The key lists overlap, as E is offered for A, X, Y and the right trigger, but their first
// entries, Space, Shift, R, E, RMB and LMB, all differ. Keep that when changing a list, so that
// taking the first entry of each binds no key twice. Players count from 0, so "3" is the fourth
// controller slot.
Options ControlsOptions() {
  return {
      Choice("INPUT BACKEND", kRestart, "input_backend", {"sdl", "xinput"},
             "Select SDL or XInput controller handling."),
      Toggle("MOUSE + KEYBOARD MODE", kLive, "mnk_mode",
             "Map mouse and keyboard input to a guest controller."),
      Choice("MOUSE SENSITIVITY", kLive, "mnk_sensitivity",
             {"0.25", "0.5", "0.75", "1", "1.25", "1.5", "2", "3", "5"},
             "Mouse-to-right-stick sensitivity."),
      Choice("KEYBOARD PLAYER", kLive, "mnk_user_index", {"0", "1", "2", "3"},
             "Guest controller slot receiving mouse and keyboard input."),
      Toggle("GUIDE BUTTON", kLive, "guide_button", "Forward the controller Guide button."),
      Choice("CONTROLLER DATABASE", kRestart, "hid_mappings_file", {"gamecontrollerdb.txt", ""},
             "SDL controller mapping database filename."),
      Choice("A BUTTON KEY", kLive, "keybind_a", {"Space", "Return", "E", "F"},
             "Keyboard binding used for guest A."),
      Choice("B BUTTON KEY", kLive, "keybind_b", {"Shift", "Escape", "Q", "R"},
             "Keyboard binding used for guest B."),
      Choice("X BUTTON KEY", kLive, "keybind_x", {"R", "E", "F", "Mouse4"},
             "Keyboard binding used for guest X."),
      Choice("Y BUTTON KEY", kLive, "keybind_y", {"E", "Q", "R", "Mouse5"},
             "Keyboard binding used for guest Y."),
      Choice("LEFT TRIGGER KEY", kLive, "keybind_left_trigger", {"RMB", "LMB", "Q", "Shift"},
             "Keyboard/mouse binding for left trigger."),
      Choice("RIGHT TRIGGER KEY", kLive, "keybind_right_trigger", {"LMB", "RMB", "E", "Control"},
             "Keyboard/mouse binding for right trigger."),
  };
}

// Muting is live and can be heard at once, while queue length and backend wait for a restart. The
// frame counts go up from 4 to 64: a longer queue rides out more delay in the supply of sound but
// adds latency.
Options AudioOptions() {
  return {
      Toggle("MUTE AUDIO", kLive, "audio_mute", "Mute all runtime audio output."),
      Choice("AUDIO BUFFER FRAMES", kRestart, "audio_maxqframes",
             {"4", "6", "8", "10", "12", "16", "24", "32", "48", "64"},
             "Queued audio frames; lower latency may increase crackle."),
      Choice("AUDIO BACKEND", kRestart, "apu", {"sdl", "nop"},
             "Select the runtime audio implementation."),
  };
}

// Two cvars of this page have a second row elsewhere: veyra_show_game_fps on the interface page
// and system_link_virtual_live_profile on the runtime page. Each pair is one setting under two
// labels, so both rows need the same mode, and a search by cvar name may meet either. The overlay
// can be live because NativeGameMenu::OnDraw reads its flag at each paint with the menu closed.
// SAVE CONFIG is the same action as the save rows of three later pages.
Options GameplayOptions() {
  return {
      Action("30 FPS TIMING INFO", kTimingInfo,
             "Explain why guest timing is not blindly unlocked."),
      Toggle("FPS OVERLAY", kLive, "veyra_show_game_fps", "Show measured guest frame rate."),
      Choice("USER LANGUAGE", kRestart, "user_language",
             {"1", "2", "3", "4", "5", "6", "7", "8", "9"}, "Xbox user language identifier."),
      Choice("USER COUNTRY", kRestart, "user_country",
             {"103", "16", "35", "24", "53", "34", "50", "31"}, "Xbox user country identifier."),
      Toggle("VIRTUAL LIVE PROFILE", kRestart, "system_link_virtual_live_profile",
             "Expose a virtual signed-in profile for system-link features."),
      Toggle("ALLOW SYSTEM-LINK PRIVILEGES", kRestart, "system_link_allow_privileges",
             "Grant local system-link privileges."),
      Action("CREATE SAVE BACKUP", kCreateSaveBackup,
             "Create a numbered backup of the current save."),
      Action("SAVE CONFIG", kSaveConfig, "Persist all currently selected settings."),
  };
}

// All toggles are live, as they concern what the menu and the overlay draw. Their keys start with
// veyra_menu_, except for the shared veyra_show_game_fps. The rows carry no default values, so
// RESET INTERFACE must get them from elsewhere; a new toggle here also has to be covered by that
// action. A new row must pass EveryRowFitsTheWindow in menu_view_test.cpp, which walks every row
// at two display sizes.
Options InterfaceOptions() {
  return {
      Toggle("FPS COUNTER", kLive, "veyra_show_game_fps", "Show the compact FPS overlay."),
      Toggle("DIM BACKGROUND", kLive, "veyra_menu_dim_background",
             "Darken the game behind Veyra Setting."),
      Toggle("STATUS BAR", kLive, "veyra_menu_show_status_bar",
             "Show status messages and controller hints."),
      Toggle("HIGH CONTRAST", kLive, "veyra_menu_high_contrast", "Increase selected-row contrast."),
      Toggle("ANIMATIONS", kLive, "veyra_menu_animations",
             "Enable opening, page and selection animation."),
      Toggle("REDUCE MOTION", kLive, "veyra_menu_reduce_motion",
             "Reduce movement while keeping soft fades."),
      Toggle("LARGE TEXT", kLive, "veyra_menu_large_text", "Increase launcher font scale."),
      Toggle("COMPACT TABS", kLive, "veyra_menu_compact_tabs",
             "Force a single compact top navigation row."),
      Toggle("TOOLTIPS / DESCRIPTIONS", kLive, "veyra_menu_tooltips",
             "Show detailed descriptions in the right panel."),
      Toggle("PERFORMANCE GRAPH", kLive, "veyra_menu_show_graph",
             "Show the live guest performance graph."),
      Action("RESET INTERFACE", kResetInterface, "Restore Veyra Setting appearance defaults."),
      Action("SAVE INTERFACE", kSaveConfig, "Save interface settings to config."),
  };
}

// Every setting of this page waits for a restart. The adapter is chosen by name and the port by
// number, both as text, and only the entries listed can be picked here. The save row carries the
// general save action and no hint of this page, so its label does not narrow what is saved.
Options RuntimeOptions() {
  return {
      Toggle("CLOCK NO SCALING", kRestart, "clock_no_scaling", "Disable runtime clock scaling."),
      Toggle("RAW CLOCK SOURCE", kRestart, "clock_source_raw", "Use the raw host clock source."),
      Toggle("PROTECT ZERO PAGE", kRestart, "protect_zero",
             "Protect guest address zero from access."),
      Toggle("PROTECT RELEASED MEMORY", kRestart, "protect_on_release",
             "Protect guest pages after release."),
      Toggle("SCRIBBLE HEAP", kRestart, "scribble_heap",
             "Fill allocated heap memory with debug data."),
      Toggle("ALLOW GAME RELATIVE WRITES", kRestart, "allow_game_relative_writes",
             "Allow game-relative VFS writes."),
      Toggle("APPLY XEX PATCHES", kRestart, "xex_apply_patches",
             "Apply available XEX patches during module loading."),
      Toggle("SYSTEM LINK PROFILE", kRestart, "system_link_virtual_live_profile",
             "Enable virtual profile support for local multiplayer."),
      Choice("SYSTEM LINK ADAPTER", kRestart, "system_link_adapter",
             {"Radmin", "Ethernet", "Wi-Fi", "Hamachi", "ZeroTier"},
             "Network adapter name used for discovery."),
      Choice("DISCOVERY PORT", kRestart, "system_link_discovery_port", {"32137", "32138", "27015"},
             "UDP port used by system-link discovery."),
      Toggle("CRT HEAP", kRestart, "orvanecrt_heap_enable",
             "Enable the runtime CRT heap implementation."),
      Choice("CRT HEAP SIZE", kRestart, "orvanecrt_heap_size_mb",
             {"128", "256", "384", "512", "768", "1024"}, "Runtime CRT heap size in MB."),
      Action("SAVE RUNTIME CONFIG", kSaveConfig, "Persist current runtime settings."),
  };
}

// Logging, GPU markers and the trace stream are live; from D3D12 DEBUG LAYER on, the settings wait
// for a restart. For the debug layers that is a rule of the APIs: D3D12 wants its layer enabled
// before the device is created, and Vulkan takes its validation layers when the instance is
// created. The log levels go from most output to none, ending with "off".
Options DeveloperOptions() {
  return {
      Choice("LOG LEVEL", kLive, "log_level",
             {"trace", "debug", "info", "warn", "error", "critical", "off"},
             "Runtime log severity threshold."),
      Toggle("VERBOSE LOGGING", kLive, "log_verbose", "Enable trace-level verbose logging."),
      Toggle("NOISY LOGGING", kLive, "log_noisy", "Enable high-frequency diagnostic messages."),
      Choice("LOG FLUSH INTERVAL", kLive, "log_flush_interval", {"0", "1", "2", "5", "10", "30"},
             "Periodic log flush interval in seconds."),
      Choice("LOG ROTATION SIZE", kLive, "log_max_file_size_mb",
             {"1", "5", "10", "25", "50", "100"}, "Maximum log file size before rotation in MB."),
      Toggle("GPU DEBUG MARKERS", kLive, "gpu_debug_markers", "Insert host GPU debug markers."),
      Toggle("GPU TRACE STREAM", kLive, "trace_gpu_stream", "Enable GPU trace streaming."),
      Toggle("D3D12 DEBUG LAYER", kRestart, "d3d12_debug",
             "Enable the D3D12 and DXGI debug layer."),
      Toggle("D3D12 BREAK ON ERROR", kRestart, "d3d12_break_on_error",
             "Break into debugger on D3D12 errors."),
      Toggle("D3D12 BREAK ON WARNING", kRestart, "d3d12_break_on_warning",
             "Break into debugger on D3D12 warnings."),
      Toggle("D3D12 TESSELLATION WIREFRAME", kRestart, "d3d12_tessellation_wireframe",
             "Render tessellation output as wireframe."),
      Toggle("VULKAN VALIDATION", kRestart, "vulkan_validation_enabled",
             "Enable Vulkan validation layers."),
      Toggle("VULKAN DEBUG LOG", kRestart, "vulkan_log_debug_messages",
             "Log Vulkan debug messages."),
      Toggle("VULKAN WIREFRAME", kRestart, "vulkan_tessellation_wireframe",
             "Render Vulkan tessellation output as wireframe."),
      Toggle("KERNEL DEBUG MONITOR", kRestart, "kernel_debug_monitor",
             "Enable the guest kernel debug monitor."),
      Toggle("KERNEL CERT MONITOR", kRestart, "kernel_cert_monitor",
             "Enable the guest certification monitor."),
      Toggle("PIX SUPPORT", kRestart, "kernel_pix", "Enable PIX debugging support."),
      Toggle("HIGH-FREQUENCY KERNEL LOG", kRestart, "log_high_frequency_kernel_calls",
             "Log high-frequency kernel calls."),
      Action("SAVE CONFIGURATION", kSaveConfig, "Write all runtime CVars to the config file."),
  };
}

// This page has no settings, only actions, so it shows neither LIVE nor RESTART. Two rows share
// kInfo, and the action alone cannot tell them apart: whatever is shown for them has to come from
// the row's own label or description. 60 FPS STATUS runs the same action as 30 FPS TIMING INFO on
// the gameplay page.
Options AboutOptions() {
  return {
      Action("VEYRA SETTING", kInfo, "Controller-first OrvaneKit ImGui settings dashboard."),
      Action("RUNTIME INTEGRATION", kInfo,
             "All listed controls map to real OrvaneKit CVars or project actions."),
      Action("60 FPS STATUS", kTimingInfo,
             "A true 60 FPS gameplay patch still requires game-specific PPC timing work."),
      Action("CLOSE", kCloseMenu, "Return to Ashen Vanguard Pyral Veyra."),
  };
}

}  // namespace

const char* NameOf(MenuTab tab) {
  // The place in this array is the value of the tab, so the names must follow the order of MenuTab
  // and of the pages in GetOptionCatalog. GRAPHICS, for example, has to be value 1 in all three.
  // The index is used as it is, so the tab must be one of the enum's values.
  constexpr const char* kNames[] = {"VIDEO",    "GRAPHICS",  "PERFORMANCE", "CONTROLS",  "AUDIO",
                                    "GAMEPLAY", "INTERFACE", "RUNTIME",     "DEVELOPER", "ABOUT"};
  return kNames[static_cast<size_t>(tab)];
}

const char* NameOf(ApplyMode mode) {
  // Whatever is neither live nor restart reads ACTION. A mode added to ApplyMode would fall under
  // that word too until it gets a case here.
  return mode == kLive ? "LIVE" : mode == kRestart ? "RESTART" : "ACTION";
}

// Returns a view into the catalog, not a copy. The catalog is const and lives until the program
// ends, so spans and references to its rows may be kept and do not change between calls.
std::span<const MenuOption> GetOptionCatalog(MenuTab tab) {
  // A static local is built once, on the first call, and C++ makes other threads wait until that
  // is done. The pages stand in the order of MenuTab. One page more than kMenuTabCount does not
  // compile, but one too few does and leaves the last tab without rows, so count, names and pages
  // have to change together.
  static const std::array<Options, kMenuTabCount> catalog = {
      VideoOptions(),     GraphicsOptions(), PerformanceOptions(), ControlsOptions(),
      AudioOptions(),     GameplayOptions(), InterfaceOptions(),   RuntimeOptions(),
      DeveloperOptions(), AboutOptions()};
  // A value past the end gives the last page instead of reading outside the array: with ten tabs,
  // 10 or 200 becomes 9, the about page. A negative value turns into a huge size_t and ends there
  // as well.
  return catalog[std::min(static_cast<size_t>(tab), kMenuTabCount - 1)];
}

}  // namespace veyra
