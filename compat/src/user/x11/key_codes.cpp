/*
 * Finds a virtual key in two steps: by the key's symbol, through runs of consecutive symbols and
 * then a table of single ones, and failing that by the key's place on a US keyboard. The second
 * step turns the place into a US symbol and sends that through the same tables, so both ways agree
 * on the codes. Nothing here has state, and 0 means that no code was found.
 */
#include "key_codes.h"

#include <linux/input-event-codes.h>
#include <winuser.h>

#include <string_view>

namespace compat::x11 {
namespace {

// Both ends belong to the run, and its virtual keys must be as consecutive as its symbols.
struct SymbolRun {
  xkb_keysym_t first;
  xkb_keysym_t last;
  int first_key;
};
// Letters are matched in lower case, so callers pass the unshifted symbol: c is 2 after a and
// gives 'A' + 2, which is 'C'.
constexpr SymbolRun kRuns[] = {{XKB_KEY_a, XKB_KEY_z, 'A'},
                               {XKB_KEY_0, XKB_KEY_9, '0'},
                               {XKB_KEY_F1, XKB_KEY_F24, VK_F1},
                               {XKB_KEY_KP_0, XKB_KEY_KP_9, VK_NUMPAD0}};

struct SymbolKey {
  xkb_keysym_t symbol;
  BYTE key;
};
// Left and right Shift share one code, as do the Control and Alt pairs, so whoever tracks releases
// has to count them. Keypad keys also appear under their navigation symbols, which they have
// without Num Lock.
constexpr SymbolKey kSymbols[] = {
    {XKB_KEY_BackSpace, VK_BACK},
    {XKB_KEY_Tab, VK_TAB},
    {XKB_KEY_Return, VK_RETURN},
    {XKB_KEY_Pause, VK_PAUSE},
    {XKB_KEY_Escape, VK_ESCAPE},
    {XKB_KEY_space, VK_SPACE},
    {XKB_KEY_Prior, VK_PRIOR},
    {XKB_KEY_Next, VK_NEXT},
    {XKB_KEY_End, VK_END},
    {XKB_KEY_Home, VK_HOME},
    {XKB_KEY_Left, VK_LEFT},
    {XKB_KEY_Up, VK_UP},
    {XKB_KEY_Right, VK_RIGHT},
    {XKB_KEY_Down, VK_DOWN},
    {XKB_KEY_Print, VK_SNAPSHOT},
    {XKB_KEY_Insert, VK_INSERT},
    {XKB_KEY_Delete, VK_DELETE},
    {XKB_KEY_Menu, VK_APPS},
    {XKB_KEY_Shift_L, VK_SHIFT},
    {XKB_KEY_Shift_R, VK_SHIFT},
    {XKB_KEY_Control_L, VK_CONTROL},
    {XKB_KEY_Control_R, VK_CONTROL},
    {XKB_KEY_Alt_L, VK_MENU},
    {XKB_KEY_Alt_R, VK_MENU},
    {XKB_KEY_Super_L, VK_LWIN},
    {XKB_KEY_Super_R, VK_RWIN},
    {XKB_KEY_Caps_Lock, VK_CAPITAL},
    {XKB_KEY_Num_Lock, VK_NUMLOCK},
    {XKB_KEY_Scroll_Lock, VK_SCROLL},
    {XKB_KEY_semicolon, VK_OEM_1},
    {XKB_KEY_equal, VK_OEM_PLUS},
    {XKB_KEY_plus, VK_OEM_PLUS},
    {XKB_KEY_comma, VK_OEM_COMMA},
    {XKB_KEY_minus, VK_OEM_MINUS},
    {XKB_KEY_period, VK_OEM_PERIOD},
    {XKB_KEY_slash, VK_OEM_2},
    {XKB_KEY_grave, VK_OEM_3},
    {XKB_KEY_bracketleft, VK_OEM_4},
    {XKB_KEY_backslash, VK_OEM_5},
    {XKB_KEY_bracketright, VK_OEM_6},
    {XKB_KEY_apostrophe, VK_OEM_7},
    {XKB_KEY_KP_Enter, VK_RETURN},
    {XKB_KEY_KP_Multiply, VK_MULTIPLY},
    {XKB_KEY_KP_Add, VK_ADD},
    {XKB_KEY_KP_Subtract, VK_SUBTRACT},
    {XKB_KEY_KP_Divide, VK_DIVIDE},
    {XKB_KEY_KP_Decimal, VK_DECIMAL},
    {XKB_KEY_KP_Separator, VK_DECIMAL},
    {XKB_KEY_KP_Insert, VK_INSERT},
    {XKB_KEY_KP_Delete, VK_DELETE},
    {XKB_KEY_KP_End, VK_END},
    {XKB_KEY_KP_Down, VK_DOWN},
    {XKB_KEY_KP_Next, VK_NEXT},
    {XKB_KEY_KP_Left, VK_LEFT},
    {XKB_KEY_KP_Begin, VK_CLEAR},
    {XKB_KEY_KP_Right, VK_RIGHT},
    {XKB_KEY_KP_Home, VK_HOME},
    {XKB_KEY_KP_Up, VK_UP},
    {XKB_KEY_KP_Prior, VK_PRIOR},
};

// The US keyboard's writing keys. Their characters are their symbols too.
struct Row {
  // The scan code rises by one with each character of the row.
  uint32_t first_scan_code;
  std::string_view symbols;
};
constexpr Row kUsRows[] = {{KEY_1, "1234567890-="},
                           {KEY_Q, "qwertyuiop[]"},
                           {KEY_A, "asdfghjkl;'`"},
                           {KEY_BACKSLASH, "\\zxcvbnm,./"}};

BYTE BySymbol(xkb_keysym_t symbol) {
  for (const auto& [first, last, first_key] : kRuns) {
    if (symbol >= first && symbol <= last) return static_cast<BYTE>(first_key + (symbol - first));
  }
  for (const SymbolKey& entry : kSymbols) {
    if (entry.symbol == symbol) return entry.key;
  }
  return 0;
}

BYTE ByPlace(uint32_t scan_code) {
  for (const auto& [first, symbols] : kUsRows) {
    // Below the row's start the unsigned difference wraps to a huge number, so one comparison
    // checks both ends. KEY_W is 1 after KEY_Q, which finds w and so 'W'.
    if (scan_code - first < symbols.size()) return BySymbol(symbols[scan_code - first]);
  }
  // The additional key of ISO keyboards lies outside the rows.
  return scan_code == KEY_102ND ? VK_OEM_102 : 0;
}

}  // namespace

BYTE VirtualKeyOf(uint32_t scan_code, xkb_keysym_t symbol) {
  // Some layouts have their digits shifted, and the key left of them is a game's key, not a sign.
  const bool goes_by_place = (scan_code >= KEY_1 && scan_code <= KEY_0) || scan_code == KEY_GRAVE;
  // On a French layout the 6 key has an unshifted minus, which would give VK_OEM_MINUS; by its
  // place it is '6'.
  const BYTE key = goes_by_place ? 0 : BySymbol(symbol);
  return key != 0 ? key : ByPlace(scan_code);
}

}  // namespace compat::x11
