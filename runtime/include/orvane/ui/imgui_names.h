// Dear ImGui, with the names that later versions give to some things. Dialogs include this, so that
// nothing else has to change when the library does.
#pragma once

#include <imgui.h>
#if IMGUI_VERSION_NUM < 19140
#include <imgui_internal.h>

namespace ImGui {
inline void SetNavCursorVisible(bool visible) {
  GetCurrentContext()->NavDisableHighlight = !visible;
}
}  // namespace ImGui
#endif

#if IMGUI_VERSION_NUM < 19090
inline constexpr ImGuiCol_ ImGuiCol_TabSelected = ImGuiCol_TabActive;
inline constexpr ImGuiCol_ ImGuiCol_TabDimmed = ImGuiCol_TabUnfocused;
inline constexpr ImGuiCol_ ImGuiCol_TabDimmedSelected = ImGuiCol_TabUnfocusedActive;
#endif
#if IMGUI_VERSION_NUM < 19110
inline constexpr ImGuiChildFlags_ ImGuiChildFlags_Borders = ImGuiChildFlags_Border;
#endif
