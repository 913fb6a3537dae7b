/*
 * Gives an ImGui context its standard fonts and colours. AddStandardFonts builds a single font out
 * of up to three sources: the embedded one first, then two system fonts merged into it where they
 * exist. ApplyStandardStyle squares the corners and overwrites the listed colours. Both only fill
 * in what the caller passes and keep no state, so a caller can add or change things afterwards.
 */
#include "ui/imgui/imgui_look.h"

#include <compat/fonts.h>
#include <orvane/core/log.h>
#include <orvane/ui/imgui_names.h>

#include <string>

namespace orvane::ui {
namespace {

// The included file supplies the string literal itself, which is why the semicolon stands alone.
constexpr char kUiFont[] =
#include "ui/imgui/ui_font.inc"
    ;
constexpr float kUiFontSize = 10;
constexpr float kJapaneseFontSize = 12;

// What the UI font lacks for the rest of Europe; then the quotes and dashes of all, and currencies.
constexpr ImWchar kOtherScripts[] = {0x0100, 0x052F, 0x2010, 0x2044, 0x20A0, 0x20BF, 0};

// Rows name their slot, so their order is free, and a slot without a row keeps the colour it had.
// Tabs repeat the colours of buttons, and dimmed tabs those of frames, so change such pairs
// together if they should go on matching.
constexpr struct {
  ImGuiCol what;
  ImVec4 color;
} kColors[] = {
    {ImGuiCol_Text, {0.89f, 0.90f, 0.90f, 1.00f}},
    {ImGuiCol_TextDisabled, {0.60f, 0.60f, 0.60f, 1.00f}},
    {ImGuiCol_WindowBg, {0.00f, 0.06f, 0.00f, 1.00f}},
    {ImGuiCol_ChildBg, {0.00f, 0.00f, 0.00f, 0.00f}},
    {ImGuiCol_PopupBg, {0.20f, 0.20f, 0.20f, 0.99f}},
    {ImGuiCol_Border, {0.00f, 0.35f, 0.00f, 1.00f}},
    {ImGuiCol_BorderShadow, {0.00f, 0.00f, 0.00f, 0.00f}},
    {ImGuiCol_FrameBg, {0.80f, 0.80f, 0.80f, 0.30f}},
    {ImGuiCol_TabDimmed, {0.80f, 0.80f, 0.80f, 0.30f}},
    {ImGuiCol_FrameBgHovered, {0.90f, 0.80f, 0.80f, 0.40f}},
    {ImGuiCol_TabDimmedSelected, {0.90f, 0.80f, 0.80f, 0.40f}},
    {ImGuiCol_FrameBgActive, {0.90f, 0.65f, 0.65f, 0.45f}},
    {ImGuiCol_TitleBg, {0.00f, 0.40f, 0.00f, 1.00f}},
    {ImGuiCol_TitleBgActive, {0.16f, 0.65f, 0.00f, 1.00f}},
    {ImGuiCol_TitleBgCollapsed, {0.00f, 0.33f, 0.00f, 1.00f}},
    {ImGuiCol_MenuBarBg, {0.00f, 0.35f, 0.00f, 1.00f}},
    {ImGuiCol_ScrollbarBg, {0.00f, 0.40f, 0.11f, 0.59f}},
    {ImGuiCol_ScrollbarGrab, {0.00f, 0.68f, 0.00f, 0.68f}},
    {ImGuiCol_ScrollbarGrabHovered, {0.00f, 1.00f, 0.15f, 0.62f}},
    {ImGuiCol_TextSelectedBg, {0.00f, 1.00f, 0.00f, 0.21f}},
    {ImGuiCol_ModalWindowDimBg, {0.20f, 0.20f, 0.20f, 0.35f}},
    {ImGuiCol_ScrollbarGrabActive, {0.00f, 0.91f, 0.09f, 0.40f}},
    {ImGuiCol_CheckMark, {0.74f, 0.90f, 0.72f, 0.50f}},
    {ImGuiCol_SliderGrab, {1.00f, 1.00f, 1.00f, 0.30f}},
    {ImGuiCol_SliderGrabActive, {0.34f, 0.75f, 0.11f, 1.00f}},
    {ImGuiCol_Button, {0.15f, 0.56f, 0.11f, 0.60f}},
    {ImGuiCol_Tab, {0.15f, 0.56f, 0.11f, 0.60f}},
    {ImGuiCol_ButtonHovered, {0.19f, 0.72f, 0.09f, 1.00f}},
    {ImGuiCol_TabHovered, {0.19f, 0.72f, 0.09f, 1.00f}},
    {ImGuiCol_ButtonActive, {0.19f, 0.60f, 0.09f, 1.00f}},
    {ImGuiCol_TabSelected, {0.19f, 0.60f, 0.09f, 1.00f}},
    {ImGuiCol_Header, {0.00f, 0.40f, 0.00f, 0.71f}},
    {ImGuiCol_HeaderHovered, {0.00f, 0.60f, 0.26f, 0.80f}},
    {ImGuiCol_HeaderActive, {0.00f, 0.75f, 0.00f, 0.80f}},
    {ImGuiCol_Separator, {0.00f, 0.35f, 0.00f, 1.00f}},
    {ImGuiCol_SeparatorHovered, {0.36f, 0.89f, 0.38f, 1.00f}},
    {ImGuiCol_SeparatorActive, {0.13f, 0.50f, 0.11f, 1.00f}},
    {ImGuiCol_ResizeGrip, {1.00f, 1.00f, 1.00f, 0.30f}},
    {ImGuiCol_ResizeGripHovered, {1.00f, 1.00f, 1.00f, 0.60f}},
    {ImGuiCol_ResizeGripActive, {1.00f, 1.00f, 1.00f, 0.90f}},
    {ImGuiCol_PlotLines, {1.00f, 1.00f, 1.00f, 1.00f}},
    {ImGuiCol_PlotLinesHovered, {0.90f, 0.70f, 0.00f, 1.00f}},
    {ImGuiCol_PlotHistogram, {0.90f, 0.70f, 0.00f, 1.00f}},
    {ImGuiCol_PlotHistogramHovered, {1.00f, 0.60f, 0.00f, 1.00f}},
};

// Glyphs this small are sharp only where they fall on whole pixels.
ImFontConfig CrispGlyphs() {
  ImFontConfig config;
  // Oversampling would blur the edges by sampling between pixels, and snapping rounds the advance
  // of each glyph to whole pixels.
  config.OversampleH = config.OversampleV = 1;
  config.PixelSnapH = true;
  return config;
}

}  // namespace

void AddStandardFonts(ImFontAtlas& fonts) {
  ImFontConfig config = CrispGlyphs();
  // This must come first and without MergeMode, since merging needs a font to merge into. Where
  // sources overlap, ImGui keeps the glyph that was added first, so the embedded letters win.
  fonts.AddFontFromMemoryCompressedBase85TTF(kUiFont, kUiFontSize, &config,
                                             fonts.GetGlyphRangesDefault());
  config.MergeMode = true;
  if (const std::string other = compat::FindSystemFont("lucon.ttf"); !other.empty()) {
    // ImGui keeps only the pointer to the ranges until the atlas is built, so they must be a
    // constant that outlives this call. They are pairs of first and last letter, ended by 0.
    fonts.AddFontFromFileTTF(other.c_str(), kUiFontSize, &config, kOtherScripts);
  }
  const std::string japanese = compat::FindSystemFont("msgothic.ttc");
  // A missing Japanese font is no failure: the atlas stays usable with what has been added so far.
  if (japanese.empty()) {
    log::Warn(log::core_category(), "Unable to load Japanese font; JP characters will be boxes");
    return;
  }
  fonts.AddFontFromFileTTF(japanese.c_str(), kJapaneseFontSize, &config,
                           fonts.GetGlyphRangesJapanese());
}

void ApplyStandardStyle(ImGuiStyle& style) {
  style.WindowRounding = style.ScrollbarRounding = style.TabRounding = 0;
  // The slot is an index into the style's array, and the alpha of each row replaces the old one
  // too.
  for (const auto& [what, color] : kColors) style.Colors[what] = color;
}

}  // namespace orvane::ui
