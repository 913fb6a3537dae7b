// A menu item that is mirrored in Win32's menus. For the UI thread.
#pragma once

#include <orvane/ui/menu_item.h>
#include <windows.h>

#include <vector>

namespace orvane::ui {

class Win32MenuItem final : public MenuItem {
 public:
  Win32MenuItem(Type type, std::string text, std::string hotkey, Callback callback);
  ~Win32MenuItem() override;

  // Null for no item, and for those that have no entries of their own.
  static HMENU NativeMenuOf(const MenuItem* item);
  // The item that WM_MENUCOMMAND names; null when it is not ours.
  static MenuItem* FindChosen(HMENU menu, size_t position);

  void EnableItems(bool enabled) override;

 private:
  void OnChildAdded(MenuItem* child) override;
  void OnChildRemoved(MenuItem* child) override;
  bool AppendEntry(const MenuItem& child);

  HMENU menu_ = nullptr;
  std::vector<MenuItem*> entries_;  // the children that the native menu has, by position
};

}  // namespace orvane::ui
