/*
 * Draws the editor that suits a variable's type and returns the new value as text, or nothing in a
 * frame without a change. EditSetting reads the variable's current text and hands it to one of the
 * helpers, which parse it, show a widget and bring numbers within bounds; storing the result is
 * left to the caller. CapturePressedKey is separate and serves key bindings, looking at the input
 * of the current frame only.
 */
#include "ui/overlays/setting_editors.h"

#include <orvane/core/cvar.h>
#include <orvane/ui/imgui_names.h>
#include <orvane/ui/key_bindings.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <limits>
#include <type_traits>

#include "ui/imgui/imgui_keys.h"

namespace orvane::ui {
namespace {

using Edit = std::optional<std::string>;

// All editors share this label, which shows no text, so the caller must give each row an ImGui ID
// of its own.
constexpr char kLabel[] = "##v";

template <typename Number>
Number Parse(const std::string& text) {
  // from_chars leaves its target alone when it fails, so a text that is no number gives 0, while
  // "12x" gives 12.
  Number number{};
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// Towards zero, and no further than the type reaches.
template <typename Integer>
Integer Truncated(double value) {
  using Limits = std::numeric_limits<Integer>;
  // Compared as doubles before the cast, since converting a double that the type cannot hold is
  // undefined. The largest int64_t rounds up to 2^63 as a double, and >= catches that too.
  if (value <= static_cast<double>(Limits::min())) return Limits::min();
  if (value >= static_cast<double>(Limits::max())) return Limits::max();
  return static_cast<Integer>(value);
}

template <typename Integer>
Edit EditInteger(const std::string& text, const cvar::FlagConstraints& constraints) {
  // With room to spare where there is any: ImGui would wrap what does not fit.
  using Wide = std::conditional_t<std::is_same_v<Integer, uint64_t>, uint64_t, int64_t>;
  constexpr Wide kStep = 1, kFastStep = 100;
  constexpr double kEndless = std::numeric_limits<double>::infinity();
  Wide value = Parse<Wide>(text);
  if (!ImGui::InputScalar(kLabel, std::is_signed_v<Wide> ? ImGuiDataType_S64 : ImGuiDataType_U64,
                          &value, &kStep, &kFastStep)) {
    return std::nullopt;
  }
  // A missing bound is infinite, which Truncated turns into the limit of the type itself. So for
  // uint32_t a typed 5000000000 becomes 4294967295, and -5 becomes 0.
  value = std::max<Wide>(value, Truncated<Integer>(constraints.min.value_or(-kEndless)));
  value = std::min<Wide>(value, Truncated<Integer>(constraints.max.value_or(kEndless)));
  return std::to_string(value);
}

Edit EditDouble(const std::string& text, const cvar::FlagConstraints& constraints) {
  double value = Parse<double>(text);
  if (!ImGui::InputDouble(kLabel, &value, 0, 0, "%.4f")) return std::nullopt;
  // A missing bound is replaced by the value itself and changes nothing. With a minimum of 0.5,
  // 0.25 becomes 0.5.
  value = std::max(value, constraints.min.value_or(value));
  value = std::min(value, constraints.max.value_or(value));
  return std::to_string(value);
}

Edit EditBool(const std::string& text) {
  bool value = text == "true";
  if (!ImGui::Checkbox(kLabel, &value)) return std::nullopt;
  return value ? "true" : "false";
}

Edit EditText(const std::string& text) {
  std::array<char, 256> buffer{};
  // copy() writes no terminator; the last byte is left out and stays zero from the initialization.
  text.copy(buffer.data(), buffer.size() - 1);
  if (!ImGui::InputText(kLabel, buffer.data(), buffer.size(),
                        ImGuiInputTextFlags_EnterReturnsTrue)) {
    return std::nullopt;
  }
  return buffer.data();
}

Edit EditChoice(const std::string& text, const std::vector<std::string>& choices) {
  const auto found = std::ranges::find(choices, text);
  // A text that is not in the list shows the first choice, so the list must not be empty;
  // EditSetting sees to that. Being a reference into the list, current can be told by its address
  // below.
  const std::string& current = found == choices.end() ? choices.front() : *found;
  if (!ImGui::BeginCombo(kLabel, current.c_str())) return std::nullopt;
  Edit chosen;
  for (const std::string& choice : choices) {
    ImGui::PushID(&choice);  // its text may be empty
    if (ImGui::Selectable(choice.c_str(), &choice == &current)) chosen = choice;
    if (&choice == &current) ImGui::SetItemDefaultFocus();
    ImGui::PopID();
  }
  ImGui::EndCombo();
  return chosen;
}

}  // namespace

std::optional<std::string> EditSetting(const cvar::FlagEntry& entry) {
  using enum cvar::FlagType;
  if (entry.type == Button) {
    // A button has no value to return: a click runs the action, if there is one. ImGui hides the
    // label from "##" on, so only the name is seen.
    if (ImGui::Button((entry.name + kLabel).c_str()) && entry.reset) entry.reset();
    return std::nullopt;
  }
  const std::string text = entry.get();
  const cvar::FlagConstraints& constraints = entry.constraints;
  switch (entry.type) {
    case Bool:
      return EditBool(text);
    case Int32:
      return EditInteger<int32_t>(text, constraints);
    case Int64:
      return EditInteger<int64_t>(text, constraints);
    case UInt32:
      return EditInteger<uint32_t>(text, constraints);
    case UInt64:
      return EditInteger<uint64_t>(text, constraints);
    case Double:
      return EditDouble(text, constraints);
    case String:
      if (!constraints.allowed_values.empty()) return EditChoice(text, constraints.allowed_values);
      [[fallthrough]];
    default:
      return EditText(text);
  }
}

std::optional<std::string> CapturePressedKey() {
  if (ImGui::IsKeyPressed(ImGuiKey_Escape)) return "";
  // Before the keys, among which the buttons appear too, without a code.
  if (ImGui::IsMouseClicked(ImGuiMouseButton_Left)) return "LMB";
  if (ImGui::IsMouseClicked(ImGuiMouseButton_Right)) return "RMB";
  if (ImGui::IsMouseClicked(ImGuiMouseButton_Middle)) return "MMB";
  for (int index = ImGuiKey_NamedKey_BEGIN; index < ImGuiKey_NamedKey_END; ++index) {
    const auto key = static_cast<ImGuiKey>(index);
    // Without repeat, a key that has been held down since an earlier frame does not count.
    if (ImGui::IsKeyPressed(key, /*repeat=*/false)) return KeyNameFromVirtualKey(VirtualKeyOf(key));
  }
  return std::nullopt;
}

}  // namespace orvane::ui
