// Virtual-key codes for the keys of any layout.
#pragma once

#include <minwindef.h>
#include <xkbcommon/xkbcommon.h>

namespace compat::x11 {

// That of the key's symbol where a US keyboard has it, else that of the US key at its place, so
// that Cyrillic layouts have W, A, S and D too. 0 when there is neither, as for AltGr. `scan_code`
// is the kernel's number of the key.
BYTE VirtualKeyOf(uint32_t scan_code, xkb_keysym_t symbol);

// These are known by what they mean with the present modifiers, all others by their unshifted
// symbol.
constexpr bool IsKeypadSymbol(xkb_keysym_t symbol) {
  return symbol >= XKB_KEY_KP_Space && symbol <= XKB_KEY_KP_Equal;
}

}  // namespace compat::x11
