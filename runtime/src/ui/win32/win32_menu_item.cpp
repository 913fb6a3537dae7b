/*
 * Mirrors a tree of menu items in native menus and leads a choice in a native menu back to its
 * item. Each popup or bar owns an HMENU whose menu data points to the item, and entries_ lists its
 * children in the native order. A choice arrives as a menu and a position, so the two lists must
 * stay in step.
 */
#include "ui/win32/win32_menu_item.h"

#include <orvane/platform/string.h>

#include <algorithm>

namespace orvane::ui {

std::unique_ptr<MenuItem> MenuItem::Create(Type type, std::string text, std::string hotkey,
                                           Callback callback) {
  return std::make_unique<Win32MenuItem>(type, std::move(text), std::move(hotkey),
                                         std::move(callback));
}

Win32MenuItem::Win32MenuItem(Type type, std::string text, std::string hotkey, Callback callback)
    : MenuItem(type, std::move(text), std::move(hotkey), std::move(callback)) {
  // Strings and separators get no menu of their own; they exist as entries in their parent's.
  if (type == Type::kPopup) menu_ = CreatePopupMenu();
  if (type == Type::kMenuBar) menu_ = CreateMenu();
  if (!menu_) return;
  // With this style a choice arrives as WM_MENUCOMMAND with the menu and the position, so entries
  // need no ids and are appended with 0. The pointer is what FindChosen reads back.
  const MENUINFO information{.cbSize = sizeof information,
                             .fMask = MIM_STYLE | MIM_MENUDATA,
                             .dwStyle = MNS_NOTIFYBYPOS,
                             .dwMenuData = reinterpret_cast<ULONG_PTR>(this)};
  SetMenuInfo(menu_, &information);
}

Win32MenuItem::~Win32MenuItem() {
  if (!menu_) return;
  // DestroyMenu would take the submenus with it, which are the children's own.
  for (size_t i = 0; i < entries_.size(); ++i) RemoveMenu(menu_, 0, MF_BYPOSITION);
  // The menu is empty by now: each removal at position 0 moves the next entry up.
  DestroyMenu(menu_);
}

HMENU Win32MenuItem::NativeMenuOf(const MenuItem* item) {
  return item ? static_cast<const Win32MenuItem*>(item)->menu_ : nullptr;
}

MenuItem* Win32MenuItem::FindChosen(HMENU menu, size_t position) {
  MENUINFO information{.cbSize = sizeof information, .fMask = MIM_MENUDATA};
  if (!GetMenuInfo(menu, &information)) return nullptr;
  const auto* const parent = reinterpret_cast<const Win32MenuItem*>(information.dwMenuData);
  // A menu without our data or a position past the end gives null.
  return parent && position < parent->entries_.size() ? parent->entries_[position] : nullptr;
}

void Win32MenuItem::EnableItems(bool enabled) {
  for (UINT position = 0; position < entries_.size(); ++position) {
    EnableMenuItem(menu_, position, MF_BYPOSITION | (enabled ? MF_ENABLED : MF_GRAYED));
  }
}

bool Win32MenuItem::AppendEntry(const MenuItem& child) {
  // Windows sets the text after a tab in a column of its own, as in "Open", tab, "Ctrl+O".
  const bool shows_hotkey = child.type() == Type::kString && !child.hotkey().empty();
  const std::u16string label =
      string::ToUtf16(shows_hotkey ? child.text() + '\t' + child.hotkey() : child.text());
  switch (child.type()) {
    case Type::kString:
      return AppendMenuW(menu_, MF_STRING, 0, label.c_str());
    case Type::kSeparator:
      return AppendMenuW(menu_, MF_SEPARATOR, 0, nullptr);
    case Type::kPopup:
      return AppendMenuW(menu_, MF_POPUP, reinterpret_cast<UINT_PTR>(NativeMenuOf(&child)),
                         label.c_str());
    // A bar cannot be an entry of another menu.
    case Type::kMenuBar:
      break;
  }
  return false;
}

void Win32MenuItem::OnChildAdded(MenuItem* child) {
  // A child that the native menu refused is left out, or all later positions would be off by one.
  if (AppendEntry(*child)) entries_.push_back(child);
}

void Win32MenuItem::OnChildRemoved(MenuItem* child) {
  const auto entry = std::ranges::find(entries_, child);
  // Such a refused child is not found here, and there is nothing to remove.
  if (entry == entries_.end()) return;
  RemoveMenu(menu_, static_cast<UINT>(entry - entries_.begin()), MF_BYPOSITION);
  entries_.erase(entry);
}

}  // namespace orvane::ui
