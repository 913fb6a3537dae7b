// The server's keyboard: its key events as virtual keys and text. For the event thread.
#pragma once

#include <xkbcommon/xkbcommon-compose.h>
#include <xkbcommon/xkbcommon.h>

#include <bitset>
#include <map>
#include <memory>
#include <string>

#include "connection.h"

namespace compat::x11 {

class Keyboard {
 public:
  // Without the server's keyboard extension there are no keys.
  explicit Keyboard(Connection& connection);

  void OnKey(const xcb_key_press_event_t& event, bool is_down);
  // They went down elsewhere. The modifiers among them count all the same, others once they repeat.
  void OnHeldKeys(const xcb_keymap_notify_event_t& event);
  void OnOtherEvent(const xcb_generic_event_t& event);
  // Nothing more will be heard of the keys that are held.
  void OnKeyboardLost();

 private:
  template <auto Release>
  struct Releaser {
    void operator()(auto* object) const { Release(object); }
  };

  void LoadLayout();
  void LoadComposeTable();
  BYTE VirtualKeyFor(xcb_keycode_t code) const;
  std::u16string TextFor(xcb_keycode_t code);
  void Release(xcb_keycode_t code);

  Connection& connection_;
  uint8_t event_type_ = 0;  // of the extension
  std::unique_ptr<xkb_context, Releaser<xkb_context_unref>> context_;
  std::unique_ptr<xkb_state, Releaser<xkb_state_unref>> state_;  // holds the layout
  std::unique_ptr<xkb_compose_state, Releaser<xkb_compose_state_unref>> compose_;
  // A key comes up as what it went down as, though Num Lock or the layout have changed.
  std::map<xcb_keycode_t, BYTE> held_;
  std::bitset<256> held_elsewhere_;  // when the keyboard came to us, and since
};

}  // namespace compat::x11
