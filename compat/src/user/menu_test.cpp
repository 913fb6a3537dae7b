/*
 * Builds a bar with one popup and follows it through graying, menu data and destruction, looking
 * at return values, since those are how a program learns the former state.
 */
#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <winerror.h>
#include <winuser.h>

namespace {

TEST(Menu, KeepsItsItemsAndData) {
  // SetMenuInfo and GetMenuInfo compare cbSize with this size, so the layout must be that of
  // 64-bit Windows.
  static_assert(sizeof(MENUINFO) == 40);
  const HMENU bar = CreateMenu(), popup = CreatePopupMenu();
  EXPECT_TRUE(AppendMenuW(bar, MF_POPUP, reinterpret_cast<UINT_PTR>(popup), u"File"));
  EXPECT_TRUE(AppendMenuW(popup, MF_STRING, 0, u"Open\tCtrl+O"));
  EXPECT_TRUE(AppendMenuW(popup, MF_SEPARATOR, 0, nullptr));

  EXPECT_EQ(EnableMenuItem(popup, 0, MF_BYPOSITION | MF_GRAYED), static_cast<BOOL>(MF_ENABLED));
  EXPECT_EQ(EnableMenuItem(popup, 0, MF_BYPOSITION | MF_ENABLED), static_cast<BOOL>(MF_GRAYED));
  // The popup has two items, so position 2 is the first one outside.
  EXPECT_EQ(EnableMenuItem(popup, 2, MF_BYPOSITION), -1);

  const MENUINFO set{.cbSize = sizeof set,
                     .fMask = MIM_STYLE | MIM_MENUDATA,
                     .dwStyle = MNS_NOTIFYBYPOS,
                     .dwMenuData = 0x1234};
  EXPECT_TRUE(SetMenuInfo(popup, &set));
  MENUINFO got{.cbSize = sizeof got, .fMask = MIM_MENUDATA};
  EXPECT_TRUE(GetMenuInfo(popup, &got));
  EXPECT_EQ(got.dwMenuData, 0x1234u);

  EXPECT_TRUE(DestroyMenu(bar));
  EXPECT_FALSE(DestroyMenu(popup)) << "went with its bar";
  EXPECT_EQ(GetLastError(), ERROR_INVALID_MENU_HANDLE);
}

}  // namespace
