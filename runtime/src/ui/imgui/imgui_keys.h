// Between virtual-key codes and ImGui's keys.
#pragma once

#include <imgui.h>

#include <cstdint>

namespace orvane::ui {

// None for a key that dialogs do not hear.
ImGuiKey ImGuiKeyOf(uint16_t virtual_key);
// ImGuiMod_Ctrl and its kin; none for other keys.
ImGuiKey ImGuiModifierOf(uint16_t virtual_key);
// 0 for a key without a code, such as a mouse button.
uint16_t VirtualKeyOf(ImGuiKey key);

}  // namespace orvane::ui
