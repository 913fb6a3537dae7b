// The widgets that edit one configuration variable each. For a frame of ImGui, on the UI thread.
#pragma once

#include <orvane/core/cvar.h>

#include <optional>
#include <string>

namespace orvane::ui {

// The editor that suits the variable's type. Gives the text of a value that the user has entered.
std::optional<std::string> EditSetting(const cvar::FlagEntry& entry);

// The name of the key or mouse button that was pressed in this frame; empty for Escape and for a
// key without a name.
std::optional<std::string> CapturePressedKey();

}  // namespace orvane::ui
