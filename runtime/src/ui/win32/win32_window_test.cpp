// What needs no desktop: menus, the capture's count, the presenter's surface, the cursor's timer.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "ui/testing/fake_presenter.h"
#include "ui/win32/testing/recorded_window.h"
#include "ui/win32/win32_cursor.h"
#include "ui/win32/win32_menu_item.h"
#include "user/input.h"

namespace orvane::ui::testing {
namespace {

using ::testing::ElementsAre;
using Type = MenuItem::Type;

// Handles what is queued at the moment and returns without waiting for more.
void Pump() {
  for (MSG message; PeekMessageW(&message, nullptr, 0, 0, PM_REMOVE);) DispatchMessageW(&message);
}

TEST(Win32Window, OpensAndClosesAgainWithWhatWasSet) {
  orvane::testing::FakePresenter presenter;
  RecordedWindow window;
  window->SetPresenter(&presenter);
  // Two captures before there is a window have to take effect on opening. Each life releases one,
  // so the count is 1 after the first and 0 after the second, which is why GetCapture is checked
  // against life == 1.
  window->CaptureMouse();
  window->CaptureMouse();
  for (const int life : {1, 2}) {
    ASSERT_TRUE(window->Open());
    // Opening an open window succeeds and does nothing: a second round of events would show up in
    // the list below.
    ASSERT_TRUE(window->Open());
    EXPECT_THAT(window.Take(), ElementsAre("opened", "dpi 96", "size 640x480", "focus"));
    EXPECT_EQ(presenter.connect_count, life);
    EXPECT_EQ(GetCapture(), window.hwnd());
    window->ReleaseMouse();
    EXPECT_EQ(GetCapture() != nullptr, life == 1);
    window->SendCloseRequest();
    EXPECT_THAT(window.Take(), ElementsAre("no focus", "closing"));
    EXPECT_EQ(window.hwnd(), nullptr);
  }
}

TEST(Win32Window, MenuChoicesFindTheirItemsAfterARemoval) {
  std::string chosen;
  const auto borrowed = MenuItem::Create(Type::kPopup, "Borrowed");
  auto bar = MenuItem::Create(Type::kMenuBar);
  for (const char* const name : {"a", "b", "c"}) {
    bar->AddChild(MenuItem::Create(Type::kString, name, [&, name] { chosen += name; }));
  }
  bar->AddChild(borrowed.get());
  // Taking out "a" moves the rest up: "b" is at 0, "c" at 1 and the borrowed popup at 2. Positions
  // 3 and 4 in the loop below have no item and must choose nothing.
  bar->RemoveChild(bar->GetChild(0));
  const HMENU menu = Win32MenuItem::NativeMenuOf(bar.get());

  RecordedWindow window;
  window->SetMainMenu(std::move(bar));
  window->Open();
  for (WPARAM position = 0; position < 5; ++position) {
    SendMessageW(window.hwnd(), WM_MENUCOMMAND, position, reinterpret_cast<LPARAM>(menu));
  }
  EXPECT_EQ(chosen, "bc");
  window->SetMainMenuEnabled(false);
  // EnableMenuItem returns the state before the call, or -1 if there is no such entry, so it
  // serves as a query here.
  EXPECT_EQ(EnableMenuItem(menu, 2, MF_BYPOSITION), BOOL{MF_GRAYED});
  EXPECT_EQ(EnableMenuItem(menu, 3, MF_BYPOSITION), -1) << "the native entry went too";
  window->SetMainMenu(nullptr);
  // The bar held only a pointer to this item. DestroyMenu succeeds just if the handle is still
  // valid.
  EXPECT_TRUE(DestroyMenu(Win32MenuItem::NativeMenuOf(borrowed.get()))) << "it outlives its parent";
}

TEST(Win32Window, OnlyTheLatestTimerHidesTheCursor) {
  // SetCursor returns the cursor it replaces, so the present one is read by taking it away and
  // putting it back.
  const auto is_shown = [] {
    const HCURSOR cursor = SetCursor(nullptr);
    SetCursor(cursor);
    return cursor != nullptr;
  };
  RecordedWindow window;
  window->SetCursorVisibility(Window::CursorVisibility::kAutoHide);
  window->Open();
  for (const LONG x : {901, 902}) {  // timers 1 and 2
    compat::ReportPointer({x, 500});
    Pump();
  }
  // Timer 1 was overtaken by the second move, so its late message must leave the cursor visible.
  SendMessageW(window.hwnd(), Win32Cursor::kHideTimerMessage, 1, 0);
  EXPECT_TRUE(is_shown());
  SendMessageW(window.hwnd(), Win32Cursor::kHideTimerMessage, 2, 0);
  EXPECT_FALSE(is_shown());

  compat::ReportFocus(nullptr);
  Pump();
  window->SetCursorVisibility(Window::CursorVisibility::kHidden);
  EXPECT_TRUE(is_shown()) << "without the focus it leaves the cursor alone";
}

}  // namespace
}  // namespace orvane::ui::testing
