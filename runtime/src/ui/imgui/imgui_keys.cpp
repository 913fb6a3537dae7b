/*
 * Translates between virtual-key codes and ImGui's keys by searching tables of runs in which both
 * go up together. Input takes ImGuiKeyOf and ImGuiModifierOf, with a table each, while
 * VirtualKeyOf goes the other way and also tries kOtherKeys. That table stays apart because some
 * of its codes occur in kKeys too: 0x0D always comes in as Enter, yet both Enter keys lead back to
 * it.
 */
#include "ui/imgui/imgui_keys.h"

#include <span>

namespace orvane::ui {
namespace {

// Keys that follow one another on both sides.
struct KeyRun {
  uint16_t virtual_key;
  ImGuiKey key;
  int count = 1;
};

constexpr KeyRun kKeys[] = {
    {0x08, ImGuiKey_Backspace},
    {0x09, ImGuiKey_Tab},
    {0x0D, ImGuiKey_Enter},
    {0x10, ImGuiKey_LeftShift},
    {0x11, ImGuiKey_LeftCtrl},
    {0x12, ImGuiKey_LeftAlt},
    {0x13, ImGuiKey_Pause},
    {0x14, ImGuiKey_CapsLock},
    {0x1B, ImGuiKey_Escape},
    {0x20, ImGuiKey_Space},
    {0x21, ImGuiKey_PageUp},
    {0x22, ImGuiKey_PageDown},
    {0x23, ImGuiKey_End},
    {0x24, ImGuiKey_Home},
    {0x25, ImGuiKey_LeftArrow},
    {0x26, ImGuiKey_UpArrow},
    {0x27, ImGuiKey_RightArrow},
    {0x28, ImGuiKey_DownArrow},
    {0x2C, ImGuiKey_PrintScreen},
    {0x2D, ImGuiKey_Insert},
    {0x2E, ImGuiKey_Delete},
    {'0', ImGuiKey_0, 10},
    {'A', ImGuiKey_A, 26},
    {0x60, ImGuiKey_Keypad0, 10},
    {0x6A, ImGuiKey_KeypadMultiply},
    {0x6B, ImGuiKey_KeypadAdd},
    {0x6D, ImGuiKey_KeypadSubtract},
    {0x6E, ImGuiKey_KeypadDecimal},
    {0x6F, ImGuiKey_KeypadDivide},
    {0x70, ImGuiKey_F1, 12},
    {0x90, ImGuiKey_NumLock},
    {0x91, ImGuiKey_ScrollLock},
    {0xBA, ImGuiKey_Semicolon},
    {0xBB, ImGuiKey_Equal},
    {0xBC, ImGuiKey_Comma},
    {0xBD, ImGuiKey_Minus},
    {0xBE, ImGuiKey_Period},
    {0xBF, ImGuiKey_Slash},
    {0xC0, ImGuiKey_GraveAccent},
    {0xDB, ImGuiKey_LeftBracket},
    {0xDC, ImGuiKey_Backslash},
    {0xDD, ImGuiKey_RightBracket},
    {0xDE, ImGuiKey_Apostrophe},
};

// These have a code too, but do not come from the window.
constexpr KeyRun kOtherKeys[] = {
    {0x0D, ImGuiKey_KeypadEnter}, {0x10, ImGuiKey_RightShift}, {0x11, ImGuiKey_RightCtrl},
    {0x12, ImGuiKey_RightAlt},    {0x7C, ImGuiKey_F13, 12},
};

// Shift, Ctrl and Alt are in kKeys as well, so one press is found in both tables; 0x5B is found
// only here.
constexpr KeyRun kModifiers[] = {
    {0x10, ImGuiMod_Shift},
    {0x11, ImGuiMod_Ctrl},
    {0x12, ImGuiMod_Alt},
    {0x5B, ImGuiMod_Super},
};

ImGuiKey FindKey(std::span<const KeyRun> runs, uint16_t virtual_key) {
  for (const KeyRun& run : runs) {
    // The difference is signed, so a code below the run is negative and fails the test. 'C' lies 2
    // steps into the run at 'A' and gives ImGuiKey_C.
    const int step = virtual_key - run.virtual_key;
    if (step >= 0 && step < run.count) return static_cast<ImGuiKey>(run.key + step);
  }
  return ImGuiKey_None;
}

uint16_t FindVirtualKey(std::span<const KeyRun> runs, ImGuiKey key) {
  for (const KeyRun& run : runs) {
    const int step = key - run.key;
    if (step >= 0 && step < run.count) return static_cast<uint16_t>(run.virtual_key + step);
  }
  return 0;
}

}  // namespace

ImGuiKey ImGuiKeyOf(uint16_t virtual_key) {
  return FindKey(kKeys, virtual_key);
}

ImGuiKey ImGuiModifierOf(uint16_t virtual_key) {
  return FindKey(kModifiers, virtual_key);
}

uint16_t VirtualKeyOf(ImGuiKey key) {
  // No run starts at code 0, so 0 can mean that nothing was found. F24 is then found in
  // kOtherKeys, 11 steps after 0x7C, as 0x87.
  const uint16_t virtual_key = FindVirtualKey(kKeys, key);
  return virtual_key ? virtual_key : FindVirtualKey(kOtherKeys, key);
}

}  // namespace orvane::ui
