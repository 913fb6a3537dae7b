// The title's switches. Their readers ask for them by name.
#include <orvane/core/cvar.h>

// ForceRuntimeSettings reads it: when "false", vsync and the refresh rate stay as configured.
ORVANE_CVAR(bool, veyra_preserve_original_timing, true, "Veyra Recomp",
            "Keep title simulation and animation on the original guest clock");
// When "false", the occlusion query, memexport readback and half-pixel variables stay as
// configured.
ORVANE_CVAR(bool, veyra_shadow_compatibility, true, "Veyra Recomp",
            "Enable GPU query and memexport paths used by title effects");
// Switching it off also clears game_mods_root if a start had set it.
ORVANE_CVAR(bool, veyra_mods_enabled, true, "Veyra Recomp", "Enable the local mods directory");
ORVANE_CVAR(bool, veyra_replay_autosave, true, "Veyra Recomp",
            "Save title replay data to the local replay library");
ORVANE_CVAR(bool, veyra_achievement_toasts, true, "Veyra Recomp",
            "Show native host achievement notifications");
ORVANE_CVAR(bool, veyra_fast_media_verification, true, "Veyra Recomp",
            "Skip the title's redundant media verification wait");
// OnPostSetup creates the menu with its input filters when this is on.
ORVANE_CVAR(bool, veyra_legacy_overlay, false, "Veyra Recomp",
            "Enable the deprecated in-game settings overlay");
