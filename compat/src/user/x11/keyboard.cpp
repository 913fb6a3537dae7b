/*
 * Turns the server's key events into reports of virtual keys with their text. A press first sets
 * state_ to the event's modifiers and layout, from which the virtual key and the characters are
 * then read; held_ remembers the key so that its release reports the same one. Keys that were
 * already down when the keyboard came to us are tracked apart in held_elsewhere_. If the layout
 * changes, state_ is built anew, and without a state_ presses are dropped.
 */
#include "keyboard.h"

// The header has a field of that name.
#define explicit explicit_
#include <xcb/xkb.h>
#undef explicit
#include <xkbcommon/xkbcommon-x11.h>

#include <algorithm>
#include <ranges>

#include "kernel/text.h"
#include "key_codes.h"
#include "user/input.h"

namespace compat::x11 {
namespace {

constexpr char kUnicodeLocale[] = "en_US.UTF-8";
// The server's codes are the kernel's plus 8: keycode 38 is scan code 30, KEY_A.
constexpr xcb_keycode_t kFirstKeycode = 8;

BYTE ScanCodeOf(xcb_keycode_t code) {
  return static_cast<BYTE>(code - kFirstKeycode);
}

// The first variable that is set and not empty decides. With LC_ALL=C the result is en_US.UTF-8,
// whatever LANG says.
const char* UsersLocale() {
  for (const char* const variable : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const char* const value = std::getenv(variable);
    if (!value || !*value) continue;
    const std::string_view name = value;
    return name == "C" || name == "POSIX" ? kUnicodeLocale : value;
  }
  return kUnicodeLocale;
}

}  // namespace

Keyboard::Keyboard(Connection& connection)
    : connection_(connection), context_(xkb_context_new(XKB_CONTEXT_NO_DEFAULT_INCLUDES)) {
  xcb_connection_t* const xcb = connection_.xcb();
  // On failure state_ stays null, which the handlers of presses and held keys check.
  if (!context_ || !xkb_x11_setup_xkb_extension(xcb, XKB_X11_MIN_MAJOR_XKB_VERSION,
                                                XKB_X11_MIN_MINOR_XKB_VERSION,
                                                XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS, nullptr,
                                                nullptr, &event_type_, nullptr)) {
    return;
  }
  xkb_context_set_log_level(context_.get(), XKB_LOG_LEVEL_CRITICAL);

  // Otherwise a held key seems to be released before each repetition.
  constexpr uint32_t kRepeat = XCB_XKB_PER_CLIENT_FLAG_DETECTABLE_AUTO_REPEAT;
  connection_.Await(
      xcb_xkb_per_client_flags_reply,
      xcb_xkb_per_client_flags(xcb, XCB_XKB_ID_USE_CORE_KBD, kRepeat, kRepeat, 0, 0, 0));
  constexpr uint16_t kEvents =
      XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
  constexpr uint16_t kAllOfTheMap = 0xFF;
  // Selected before the layout is read, so that a change in between still brings an event and
  // another load.
  xcb_xkb_select_events(xcb, XCB_XKB_ID_USE_CORE_KBD, kEvents, /*clear=*/0, /*selectAll=*/kEvents,
                        kAllOfTheMap, kAllOfTheMap, nullptr);
  LoadLayout();
}

void Keyboard::LoadLayout() {
  xcb_connection_t* const xcb = connection_.xcb();
  const int32_t device = xkb_x11_get_core_keyboard_device_id(xcb);
  if (device < 0) return;
  xkb_keymap* const keymap =
      xkb_x11_keymap_new_from_device(context_.get(), xcb, device, XKB_KEYMAP_COMPILE_NO_FLAGS);
  // After a failure the previous layout stays in use.
  if (!keymap) return;
  state_.reset(xkb_state_new(keymap));
  // The state has its own reference to the keymap, so ours can go.
  xkb_keymap_unref(keymap);
}

// The user's locale comes first, then the fallback. If neither has a table, compose_ stays null
// and keys write their plain text.
void Keyboard::LoadComposeTable() {
  for (const char* const locale : {UsersLocale(), kUnicodeLocale}) {
    xkb_compose_table* const table =
        xkb_compose_table_new_from_locale(context_.get(), locale, XKB_COMPOSE_COMPILE_NO_FLAGS);
    if (!table) continue;
    compose_.reset(xkb_compose_state_new(table, XKB_COMPOSE_STATE_NO_FLAGS));
    xkb_compose_table_unref(table);
    return;
  }
}

void Keyboard::OnOtherEvent(const xcb_generic_event_t& event) {
  if (event_type_ != 0 && TypeOf(event) == event_type_) LoadLayout();
}

BYTE Keyboard::VirtualKeyFor(xcb_keycode_t code) const {
  // Num Lock matters on the keypad: the same key is KP_7 or KP_Home, so VK_NUMPAD7 or VK_HOME.
  // Elsewhere level 0 is used, so that Shift with 1 is still the key 1 and not an exclamation
  // mark.
  xkb_keysym_t symbol = xkb_state_key_get_one_sym(state_.get(), code);
  if (!IsKeypadSymbol(symbol)) {
    const xkb_keysym_t* unshifted = nullptr;
    const int count = xkb_keymap_key_get_syms_by_level(xkb_state_get_keymap(state_.get()), code,
                                                       xkb_state_key_get_layout(state_.get(), code),
                                                       /*level=*/0, &unshifted);
    // A key without a symbol can still be found by its place.
    symbol = count > 0 ? *unshifted : XKB_KEY_NoSymbol;
  }
  return VirtualKeyOf(ScanCodeOf(code), symbol);
}

std::u16string Keyboard::TextFor(xcb_keycode_t code) {
  if (!compose_) LoadComposeTable();  // thousands of lines, which a player with a pad never needs
  // Stays so when the key is no part of a sequence, and the key then writes its own text. In the
  // middle of a sequence or when one is broken off, nothing is written: a dead acute gives no
  // text, and the e after it gives é.
  xkb_compose_status status = XKB_COMPOSE_NOTHING;
  if (compose_ &&
      xkb_compose_state_feed(compose_.get(), xkb_state_key_get_one_sym(state_.get(), code)) ==
          XKB_COMPOSE_FEED_ACCEPTED) {
    status = xkb_compose_state_get_status(compose_.get());
  }
  char text[256] = "";
  if (status == XKB_COMPOSE_NOTHING) xkb_state_key_get_utf8(state_.get(), code, text, sizeof text);
  if (status == XKB_COMPOSE_COMPOSED) xkb_compose_state_get_utf8(compose_.get(), text, sizeof text);
  constexpr std::string_view kDelete = "\x7F";  // which writes nothing on Windows
  return text == kDelete ? u"" : ToUtf16(text);
}

void Keyboard::OnKey(const xcb_key_press_event_t& event, bool is_down) {
  const xcb_keycode_t code = event.detail;
  if (!is_down) return Release(code);
  if (!state_) return;
  // The event says which modifiers and which of the layouts held at its moment.
  const uint32_t modifiers = event.state & 0xFF, layout = event.state >> 13 & 3;
  // Must come before VirtualKeyFor and TextFor, which both read state_. A state of 0x2001 means
  // modifier bit 0 and layout 1.
  xkb_state_update_mask(state_.get(), modifiers, 0, 0, 0, 0, layout);
  // A repetition finds its entry and keeps the first virtual key.
  const BYTE key = held_.try_emplace(code, VirtualKeyFor(code)).first->second;
  ReportKey({.key = key,
             .scan_code = ScanCodeOf(code),
             .was_down = held_elsewhere_[code],
             .characters = TextFor(code)});
}

void Keyboard::OnHeldKeys(const xcb_keymap_notify_event_t& event) {
  if (!state_) return;
  for (size_t bit = 0; bit < std::size(event.keys) * 8; ++bit) {
    // The event leaves out codes 0 to 7, so bit 30, which is bit 6 of byte 3, is keycode 38.
    const auto code = static_cast<xcb_keycode_t>(kFirstKeycode + bit);
    const bool is_held = event.keys[bit / 8] >> bit % 8 & 1;
    // A key whose press we have reported is not one from elsewhere.
    held_elsewhere_[code] = is_held && !held_.contains(code);
    if (!is_held) continue;
    const BYTE key = VirtualKeyFor(code);
    const bool is_modifier = key == VK_SHIFT || key == VK_CONTROL || key == VK_MENU;
    // Only a new entry is reported, so a modifier that we already hold does not go down twice.
    if (is_modifier && held_.try_emplace(code, key).second) {
      ReportKey({.key = key, .scan_code = ScanCodeOf(code)});
    }
  }
}

void Keyboard::Release(xcb_keycode_t code) {
  held_elsewhere_.reset(code);
  // Taken out before the count, which then sees just the other keys. With both Shift keys down,
  // the first release is silent and the second is reported.
  const auto released = held_.extract(code);
  if (released.empty()) return;
  // Both Shift keys are one virtual key.
  if (std::ranges::count(held_ | std::views::values, released.mapped()) != 0) return;
  ReportKey({.key = released.mapped(), .scan_code = ScanCodeOf(code), .is_down = false});
}

void Keyboard::OnKeyboardLost() {
  held_.clear();
  held_elsewhere_.reset();
  // Half a sequence must not change the first character typed after the keyboard returns.
  if (compose_) xkb_compose_state_reset(compose_.get());
  ReportKeysReleased();
}

}  // namespace compat::x11
