/*
 * Keeps menus as plain data in one map from handle to Menu, guarded by the desktop's lock; nothing
 * is drawn here. Each call takes the lock, looks up its menu with FindMenu and changes or reads it
 * in place. A popup is a menu of its own, tied to its parent only by the handle in the item's id,
 * and Destroy follows these ties downwards.
 */
#include <winerror.h>
#include <winuser.h>

#include <algorithm>
#include <map>
#include <utility>
#include <vector>

#include "desktop.h"
#include "kernel/result.h"

namespace compat {
namespace {

struct MenuItem {
  UINT flags;
  UINT_PTR id;  // a popup's menu
  std::u16string text;
};

struct Menu {
  std::vector<MenuItem> items;
  DWORD style = 0;
  ULONG_PTR data = 0;
};

// Guarded by the desktop's lock.
std::map<HMENU, Menu>& menus() {
  // Never deleted, so menus can still be used while other statics are destroyed.
  static auto& instance = *new std::map<HMENU, Menu>;
  return instance;
}

Menu* FindMenu(HMENU handle) {
  const auto found = menus().find(handle);
  // The pointer holds only under the lock: another thread could destroy the menu afterwards.
  if (found != menus().end()) return &found->second;
  Report(ERROR_INVALID_MENU_HANDLE);
  return nullptr;
}

std::vector<MenuItem>::iterator FindItem(Menu& menu, UINT wanted, UINT flags) {
  // Looks through this menu alone, not its popups, and takes the first of several equal ids.
  if (!(flags & MF_BYPOSITION)) return std::ranges::find(menu.items, wanted, &MenuItem::id);
  // A position past the last item gives end(), the same answer as an unknown id.
  return wanted < menu.items.size() ? menu.items.begin() + wanted : menu.items.end();
}

bool Destroy(HMENU handle) {
  // Taken out of the map before its popups are visited, so a menu that contains itself is not
  // found again and the recursion ends.
  const auto node = menus().extract(handle);
  if (node.empty()) return false;
  for (const MenuItem& item : node.mapped().items) {
    if (item.flags & MF_POPUP) Destroy(reinterpret_cast<HMENU>(item.id));
  }
  return true;
}

}  // namespace
}  // namespace compat

using namespace compat;

HMENU CreateMenu() {
  std::lock_guard guard(desktop().lock);
  static ULONG_PTR last_handle = 0;
  // Handles are 2, 4, 6 and so on: never null, and not used again after a menu is destroyed.
  const auto handle = reinterpret_cast<HMENU>(last_handle += 2);
  // Indexing creates the empty menu.
  menus()[handle];
  return handle;
}
HMENU CreatePopupMenu() {
  return CreateMenu();
}

BOOL DestroyMenu(HMENU handle) {
  std::lock_guard guard(desktop().lock);
  return Destroy(handle) ? TRUE : Report(ERROR_INVALID_MENU_HANDLE);
}

BOOL SetMenuInfo(HMENU handle, const MENUINFO* information) {
  std::lock_guard guard(desktop().lock);
  Menu* const menu = FindMenu(handle);
  if (!menu) return FALSE;
  // The caller has to fill in the size; a structure of another size is refused untouched.
  if (information->cbSize != sizeof *information) return Report(ERROR_INVALID_PARAMETER);
  if (information->fMask & MIM_STYLE) menu->style = information->dwStyle;
  if (information->fMask & MIM_MENUDATA) menu->data = information->dwMenuData;
  return TRUE;
}

BOOL GetMenuInfo(HMENU handle, MENUINFO* information) {
  std::lock_guard guard(desktop().lock);
  const Menu* const menu = FindMenu(handle);
  if (!menu) return FALSE;
  if (information->cbSize != sizeof *information) return Report(ERROR_INVALID_PARAMETER);
  // Fields that the mask does not name keep the caller's values.
  if (information->fMask & MIM_STYLE) information->dwStyle = menu->style;
  if (information->fMask & MIM_MENUDATA) information->dwMenuData = menu->data;
  return TRUE;
}

BOOL AppendMenuW(HMENU handle, UINT flags, UINT_PTR item, LPCWSTR text) {
  std::lock_guard guard(desktop().lock);
  Menu* const menu = FindMenu(handle);
  if (!menu) return FALSE;
  menu->items.push_back({flags, item, text ? text : u""});
  return TRUE;
}

BOOL EnableMenuItem(HMENU handle, UINT wanted, UINT flags) {
  std::lock_guard guard(desktop().lock);
  Menu* const menu = FindMenu(handle);
  // -1 means no such menu or item, because 0 is a valid answer: the item was enabled.
  if (!menu) return -1;
  const auto item = FindItem(*menu, wanted, flags);
  if (item == menu->items.end()) return -1;
  // Only the MF_GRAYED bit is taken over, so the item remains a popup or separator.
  const UINT changed = (item->flags & ~MF_GRAYED) | (flags & MF_GRAYED);
  return static_cast<BOOL>(std::exchange(item->flags, changed) & MF_GRAYED);
}

BOOL RemoveMenu(HMENU handle, UINT wanted, UINT flags) {
  std::lock_guard guard(desktop().lock);
  Menu* const menu = FindMenu(handle);
  if (!menu) return FALSE;
  const auto item = FindItem(*menu, wanted, flags);
  if (item == menu->items.end()) return Report(ERROR_MENU_ITEM_NOT_FOUND);
  // A popup opened by the item is not destroyed. Its handle stays valid, but destroying the parent
  // no longer reaches it.
  menu->items.erase(item);
  return TRUE;
}

BOOL SetMenu(HWND handle, HMENU menu) {
  LockedWindow window(handle);
  // The locked window also holds the lock that FindMenu needs. Null takes the menu off the window.
  if (!window || (menu && !FindMenu(menu))) return FALSE;
  window->menu = menu;
  return TRUE;
}

BOOL DrawMenuBar(HWND handle) {
  return IsWindow(handle) ? TRUE : Report(ERROR_INVALID_WINDOW_HANDLE);
}
