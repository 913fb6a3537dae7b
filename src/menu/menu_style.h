// The menu's look, and what its drawing says often.
#pragma once

#include <orvane/ui/imgui_names.h>

namespace veyra {

// Only the pad drives the menu.
inline constexpr ImGuiWindowFlags kNoInput =
    ImGuiWindowFlags_NoMouseInputs | ImGuiWindowFlags_NoNavInputs | ImGuiWindowFlags_NoNavFocus;
inline constexpr ImGuiWindowFlags kBareWindow =
    kNoInput | ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize |
    ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings;

// Into the style that all dialogs share.
void ApplyMenuStyle(ImGuiStyle& style);

// Positions are within the current window.
void TextAt(ImVec2 position, const ImVec4& color, const char* text);
void TextAtRight(float y, const ImVec4& color, const char* text);

inline ImVec2 Offset(ImVec2 point, float x, float y) {
  return {point.x + x, point.y + y};
}

}  // namespace veyra
