/*
 * Gives the menu its colors, rounding and spacing, and draws text at fixed places in the current
 * window. ApplyMenuStyle writes straight into the style it is handed. The text helpers draw at
 * once, the right-aligned one by working out a left edge and handing it to the other.
 */
#include "menu/menu_style.h"

#include <utility>

namespace veyra {
namespace {

// Each entry pairs a Dear ImGui color slot with red, green, blue and alpha from 0 to 1. A slot
// that isn't listed keeps the color it had.
constexpr std::pair<ImGuiCol, ImVec4> kColors[] = {
    {ImGuiCol_Text, {0.985f, 0.985f, 0.98f, 1}},
    {ImGuiCol_TextDisabled, {0.74f, 0.74f, 0.73f, 1}},
    {ImGuiCol_WindowBg, {0.115f, 0.112f, 0.108f, 0.985f}},
    {ImGuiCol_ChildBg, {0.145f, 0.141f, 0.136f, 0.97f}},
    {ImGuiCol_PopupBg, {0.135f, 0.13f, 0.125f, 0.995f}},
    {ImGuiCol_Border, {0.46f, 0.43f, 0.40f, 0.62f}},
    {ImGuiCol_FrameBg, {0.19f, 0.183f, 0.176f, 0.98f}},
    {ImGuiCol_FrameBgHovered, {0.245f, 0.23f, 0.215f, 1}},
    {ImGuiCol_FrameBgActive, {0.30f, 0.265f, 0.235f, 1}},
    {ImGuiCol_ScrollbarBg, {0.105f, 0.10f, 0.095f, 0.80f}},
    {ImGuiCol_ScrollbarGrab, {0.50f, 0.47f, 0.44f, 0.90f}},
    {ImGuiCol_CheckMark, {1, 0.43f, 0.10f, 1}},
    {ImGuiCol_SliderGrab, {1, 0.43f, 0.10f, 1}},
    {ImGuiCol_SliderGrabActive, {1, 0.58f, 0.23f, 1}},
    {ImGuiCol_Button, {0.205f, 0.198f, 0.19f, 1}},
    {ImGuiCol_ButtonHovered, {0.275f, 0.255f, 0.235f, 1}},
    {ImGuiCol_ButtonActive, {0.95f, 0.36f, 0.08f, 1}},
    {ImGuiCol_Header, {0.235f, 0.215f, 0.195f, 0.99f}},
    {ImGuiCol_HeaderHovered, {0.285f, 0.255f, 0.225f, 1}},
    {ImGuiCol_HeaderActive, {0.34f, 0.295f, 0.25f, 1}},
    {ImGuiCol_Separator, {0.50f, 0.46f, 0.42f, 0.62f}},
    {ImGuiCol_PlotLines, {1, 0.43f, 0.10f, 1}},
};

constexpr float kRightMargin = 24;

}  // namespace

void ApplyMenuStyle(ImGuiStyle& style) {
  style.WindowRounding = 10;
  style.ChildRounding = 7;
  style.FrameRounding = 5;
  // With width 0, children that ask for ImGuiChildFlags_Borders show no line around them.
  style.WindowBorderSize = style.ChildBorderSize = style.FrameBorderSize = 0;
  style.ItemSpacing = {10, 10};
  style.ItemInnerSpacing = {8, 6};
  style.ScrollbarSize = 9;
  style.ScrollbarRounding = 7;
  for (const auto& [use, color] : kColors) style.Colors[use] = color;
}

void TextAt(ImVec2 position, const ImVec4& color, const char* text) {
  ImGui::SetCursorPos(position);
  // Going through %s keeps a percent sign in the text from being read as a format.
  ImGui::TextColored(color, "%s", text);
}

void TextAtRight(float y, const ImVec4& color, const char* text) {
  TextAt({ImGui::GetWindowWidth() - ImGui::CalcTextSize(text).x - kRightMargin, y}, color, text);
}

}  // namespace veyra
