#include "kernel/xam/ui/on_screen_keys.h"

#include <orvane/platform/lossy_text.h>
#include <orvane/ui/imgui_names.h>

#include <string>
#include <string_view>

namespace orvane::kernel::xam {
namespace {

constexpr int kKeysInARow = 10;
constexpr float kSpacing = 4;

// By whether they have accents and whether they are shifted. The program's own font has them all.
constexpr std::u16string_view kCharacters[2][2] = {
    {u"1234567890"
     u"qwertyuiop"
     u"asdfghjkl'"
     u"zxcvbnm,.-",
     u"!@#$%&*()?"
     u"QWERTYUIOP"
     u"ASDFGHJKL\""
     u"ZXCVBNM;:_"},
    {u"àáâãäåæçñß"
     u"èéêëìíîïýÿ"
     u"òóôõöøðþ«»"
     u"ùúûü¡¿ªº°§",
     u"ÀÁÂÃÄÅÆÇÑß"
     u"ÈÉÊËÌÍÎÏÝÿ"
     u"ÒÓÔÕÖØÐÞ«»"
     u"ÙÚÛÜ¡¿ªº°§"},
};

float WidthOf(int keys) {
  const float width = 2.4f * ImGui::GetFontSize();
  return static_cast<float>(keys) * (width + kSpacing) - kSpacing;
}

// Space and Enter, which press whatever has the focus, are typed into the text.
bool DrawKey(const char* label, int keys_wide = 1) {
  const bool is_pressed = ImGui::Button(label, {WidthOf(keys_wide), 0});
  return is_pressed && !ImGui::IsKeyDown(ImGuiKey_Space) && !ImGui::IsKeyDown(ImGuiKey_Enter);
}

}  // namespace

float OnScreenKeys::Width() {
  return WidthOf(kKeysInARow);
}

char16_t OnScreenKeys::Draw() {
  char16_t typed = kNone;
  ImGui::PushItemFlag(ImGuiItemFlags_NoTabStop, true);
  const std::u16string_view characters = kCharacters[has_accents_][is_shifted_];
  for (int i = 0; i < std::ssize(characters); ++i) {
    if (i % kKeysInARow != 0) ImGui::SameLine(0, kSpacing);
    // The blanks keep ImGui from taking the sign # for the start of what it hides.
    const std::string label = ' ' + string::ToUtf8Lossy(characters.substr(i, 1)) + " ###key";
    ImGui::PushID(i);
    if (DrawKey(label.c_str())) typed = characters[i];
    ImGui::PopID();
  }
  if (typed != kNone) is_shifted_ = has_accents_ = false;

  if (DrawKey("Shift", 2)) is_shifted_ = !is_shifted_;
  ImGui::SameLine(0, kSpacing);
  if (DrawKey("Accents", 2)) has_accents_ = !has_accents_;
  ImGui::SameLine(0, kSpacing);
  if (DrawKey("Space", 4)) typed = ' ';
  ImGui::SameLine(0, kSpacing);
  ImGui::PushItemFlag(ImGuiItemFlags_ButtonRepeat, true);
  if (DrawKey("Delete", 2)) typed = kBackspace;
  ImGui::PopItemFlag();
  ImGui::PopItemFlag();
  return typed;
}

}  // namespace orvane::kernel::xam
