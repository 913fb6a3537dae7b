// How dialogs look unless they choose otherwise.
#pragma once

struct ImFontAtlas;
struct ImGuiStyle;

namespace orvane::ui {

// One font: Latin-1 from the program itself, Japanese from the system if it has that.
void AddStandardFonts(ImFontAtlas& fonts);
// Square and green.
void ApplyStandardStyle(ImGuiStyle& style);

}  // namespace orvane::ui
