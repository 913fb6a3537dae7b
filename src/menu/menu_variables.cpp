// How the menu looks. It reads these by name, as it does every variable.
#include <orvane/core/cvar.h>

ORVANE_CVAR(bool, veyra_show_game_fps, false, "Veyra Recomp", "Show guest FPS");
// MenuView asks for this name as a string, so a rename has to be made there too; the compiler
// won't notice a mismatch.
ORVANE_CVAR(bool, veyra_menu_dim_background, false, "Veyra Recomp", "Dim game behind menu");
// Hides only the status text. The band and the pad hints on it stay.
ORVANE_CVAR(bool, veyra_menu_show_status_bar, true, "Veyra Recomp", "Show status bar");
ORVANE_CVAR(bool, veyra_menu_high_contrast, false, "Veyra Recomp", "High contrast selection");
ORVANE_CVAR(bool, veyra_menu_animations, true, "Veyra Recomp", "Enable menu animations");
ORVANE_CVAR(bool, veyra_menu_compact_tabs, false, "Veyra Recomp", "Compact navigation tabs");
ORVANE_CVAR(bool, veyra_menu_large_text, true, "Veyra Recomp", "Larger menu text");
ORVANE_CVAR(bool, veyra_menu_tooltips, true, "Veyra Recomp", "Show detailed descriptions");
ORVANE_CVAR(bool, veyra_menu_show_graph, true, "Veyra Recomp", "Show performance graph");
// Stops the window's rise and the page's slide, but not the fades behind them, which
// veyra_menu_animations governs.
ORVANE_CVAR(bool, veyra_menu_reduce_motion, false, "Veyra Recomp", "Reduce motion effects");
