// What needs no window of the runtime; keys, pointer and places are tested with that.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <winuser.h>

#include <filesystem>
#include <functional>
#include <future>
#include <thread>

#include "testing/temp_folder.h"
#include "user/display.h"
#include "user/x11/connection.h"
#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

using ::testing::HasSubstr;

// Writes down the messages that it is sent.
class PlainWindow {
 public:
  // The style decides the frame: with WS_POPUP the window has none, so the whole 640x480 is there
  // for a picture.
  explicit PlainWindow(DWORD style) {
    // Registered by the first window and kept for the process, since a second registration of the
    // same class name would fail and leave no atom to create with.
    static const ATOM window_class = [] {
      const WNDCLASSEXW description{
          .cbSize = sizeof description,
          .lpfnWndProc =
              [](HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
                // The procedure is a plain function pointer, so the lambda can capture nothing and
                // the list has to be static.
                seen.push_back(message);
                return DefWindowProcW(window, message, wparam, lparam);
              },
          .lpszClassName = u"X11DisplayTest"};
      return RegisterClassExW(&description);
    }();
    handle = CreateWindowExW(0, MAKEINTRESOURCEW(window_class), u"Plain", style | WS_VISIBLE, 100,
                             50, 640, 480, nullptr, nullptr, nullptr, nullptr);
  }
  ~PlainWindow() { DestroyWindow(handle); }

  // Takes every copy of the message out of the list, so one that came before the call counts too,
  // and the next call needs a new one.
  static bool Hears(UINT message) {
    return Await([&] { return std::erase(seen, message) != 0; });
  }

  // Shared by all windows of the class and never emptied between tests; a test that needs news
  // must clear it first.
  static inline std::vector<UINT> seen;
  HWND handle;
};

TEST(X11Display, PicturesLieAtTheTopLeftOnBlack) {
  for (const bool has_shared_memory : {true, false}) {
    SCOPED_TRACE(has_shared_memory);
    const TestDesktop desktop({.has_shared_memory = has_shared_memory});
    const PlainWindow window(WS_POPUP);
    const auto id = desktop.AwaitWindow("Plain");
    EXPECT_THAT(desktop.Run("xprop _NET_FRAME_EXTENTS -id " + std::to_string(id)),
                HasSubstr("= 0, 0, 0, 0"));
    // The first picture is larger than the window both ways and must be cropped; the second is
    // smaller and must leave black at its right and below.
    for (const auto [width, height] : {SIZE{700, 500}, {301, 203}}) {
      std::vector<uint32_t> picture, expected(640 * 480, 0xFF000000);
      for (LONG i = 0; i < width * height; ++i) {
        // Neighbours differ, so a shifted row or a wrong stride shows. The largest value, 349999 *
        // 37 + 700 = 12950663, stays below 2^24 and leaves the opacity alone.
        picture.push_back(0xFF000000 | static_cast<uint32_t>(i * 37 + width));
        const LONG x = i % width, y = i / width;
        // The two strides differ: in the picture 700 wide, i = 700 is x 0, y 1 and lands at index
        // 640, while i = 640 is off the window's right edge and is dropped.
        if (x < 640 && y < 480) expected[static_cast<size_t>(y * 640 + x)] = picture.back();
      }
      display().ShowPicture(window.handle, picture, static_cast<uint32_t>(width));
      EXPECT_TRUE(Await([&] { return desktop.Screenshot(id).pixels == expected; })) << width;
      // Programs count on the desktop to keep what they have presented.
      desktop.Run("xrefresh");
      // No picture is sent again here: the display itself has to answer the exposure that xrefresh
      // causes.
      EXPECT_TRUE(Await([&] { return desktop.Screenshot(id).pixels == expected; })) << "uncovered";
    }
  }
}

TEST(X11Display, ShowsItselfOnScreensOfOtherDepths) {
  for (const int depth : {16, 30}) {
    SCOPED_TRACE(depth);
    const TestDesktop desktop({.depth = depth});
    const PlainWindow window(WS_OVERLAPPEDWINDOW);
    const auto id = desktop.AwaitWindow("Plain");
    const std::vector<uint32_t> picture(640 * 480, 0x00123456);  // whatever its opacity
    display().ShowPicture(window.handle, picture, 640);
    // An exact match is a strict demand: five bits for red would turn 0x12 into 0x10 or a
    // neighbour of it.
    EXPECT_TRUE(Await([&] { return desktop.PixelAt(id, {600, 400}) == 0x123456; }));
  }
}

// Some window managers take a framed window that asks for a monitor's size for one in fullscreen.
TEST(X11Display, LeavesFullscreenWithoutAskingForThatSizeAgain) {
  // Only one client at a time can have the root's requests redirected to it, so the usual window
  // manager must be absent for this connection to take its place.
  const TestDesktop desktop({.has_window_manager = false});
  const auto manager = x11::Connection::Open();
  const uint32_t redirect = x11::Connection::kToWindowManager;
  xcb_change_window_attributes(manager->xcb(), manager->root(), XCB_CW_EVENT_MASK, &redirect);
  // The reply comes only after the server has handled the change before it; otherwise the window
  // could be configured before its requests are redirected here.
  manager->Await(xcb_get_input_focus_reply, xcb_get_input_focus(manager->xcb()));
  std::vector<int> widths;
  // Empties the event queue into the list and looks for the width in all that was gathered since
  // the last clear, not just in the newest request.
  const auto is_asked_for = [&](int width) {
    return Await([&] {
      while (const x11::Owned<xcb_generic_event_t> event{xcb_poll_for_event(manager->xcb())}) {
        if (x11::TypeOf(*event) != XCB_CONFIGURE_REQUEST) continue;
        const auto& request = x11::As<xcb_configure_request_event_t>(*event);
        // A request that only moves the window carries its current width, which nobody has asked
        // for.
        if (request.value_mask & XCB_CONFIG_WINDOW_HEIGHT) widths.push_back(request.width);
      }
      return std::ranges::count(widths, width) != 0;
    });
  };

  const PlainWindow window(WS_OVERLAPPEDWINDOW);
  ASSERT_TRUE(is_asked_for(640));
  WINDOWPLACEMENT placement{.length = sizeof placement};
  GetWindowPlacement(window.handle, &placement);
  // The frame goes first, then the window takes the size of the whole 1920x1080 screen.
  SetWindowLongPtrW(window.handle, GWL_STYLE, WS_VISIBLE);
  SetWindowPos(window.handle, nullptr, 0, 0, 1920, 1080, SWP_FRAMECHANGED);
  ASSERT_TRUE(is_asked_for(1920));
  // From here on a 1920 can only come from the way back.
  widths.clear();
  // Between these two calls the window has its frame again but still its fullscreen size, the
  // state that must not reach the window manager.
  SetWindowLongPtrW(window.handle, GWL_STYLE, WS_VISIBLE | WS_OVERLAPPEDWINDOW);
  SetWindowPlacement(window.handle, &placement);
  EXPECT_TRUE(is_asked_for(640));
  // Requests are gathered in the order of their arrival, so a 1920 sent ahead of the 640 is in the
  // list by now.
  EXPECT_EQ(std::ranges::count(widths, 1920), 0);
}

TEST(X11Display, TellsOfUncoveringAndOfNewMonitors) {
  const TestDesktop desktop;
  const PlainWindow window(WS_OVERLAPPEDWINDOW);
  const auto id = desktop.AwaitWindow("Plain");
  // A monitor without an output, 800 pixels wide from x = 1120, which ends at the screen's right
  // edge, 1920.
  desktop.Run("xrandr --setmonitor right 800/200x600/200+1120+0 none");
  EXPECT_TRUE(PlainWindow::Hears(WM_DISPLAYCHANGE));
  // WM_PAINT keeps coming while anything is invalid. With that settled and the list cleared, the
  // next one must stem from the exposure.
  ValidateRect(window.handle, nullptr);
  PlainWindow::seen.clear();
  desktop.Run("xrefresh");
  EXPECT_TRUE(PlainWindow::Hears(WM_PAINT));

  // A panel takes its share of the work area.
  desktop.Run("xprop -f _NET_WM_STRUT 32c -set _NET_WM_STRUT 0,0,0,40 -id " + std::to_string(id));
  // The strut's numbers are left, right, top and bottom, so 40 at the bottom of 1080 leaves 1040.
  // The plain window plays the panel.
  EXPECT_TRUE(Await([] {
    return std::ranges::any_of(display().Monitors(),
                               [](const Monitor& m) { return m.work_area.bottom == 1040; });
  }));
}

TEST(X11Display, ShowsTheIconThatIsSet) {
  const TestDesktop desktop;
  const PlainWindow window(WS_OVERLAPPEDWINDOW);
  const std::string read =
      "xprop 32c ' $0+' _NET_WM_ICON -id " + std::to_string(desktop.AwaitWindow("Plain"));
  const orvane::testing::TempFolder folder;
  ASSERT_TRUE(SaveImage({2, 1, {0xFF000001, 0xFF000002}}, folder / "icon.png"));
  const std::string png = orvane::testing::ReadText(folder / "icon.png");
  const HICON icon =
      CreateIconFromResourceEx(reinterpret_cast<const BYTE*>(png.data()),
                               static_cast<DWORD>(png.size()), TRUE, 0x30000, 0, 0, 0);
  SendMessageW(window.handle, WM_SETICON, ICON_BIG, reinterpret_cast<LPARAM>(icon));
  // The property holds width, height and then one number per pixel: 0xFF000001 is 4278190081.
  EXPECT_TRUE(Await([&] { return desktop.Run(read).ends_with(" 2, 1, 4278190081, 4278190082"); }))
      << desktop.Run(read);
  DestroyIcon(icon);
}

TEST(X11Display, EventThreadSleepsWhileNothingHappens) {
  const TestDesktop desktop;
  const PlainWindow window(WS_OVERLAPPEDWINDOW);
  desktop.AwaitWindow("Plain");
  // How often the event thread has gone to sleep, by the kernel's account; empty while it is awake.
  const auto account = [] {
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
      const std::string status = orvane::testing::ReadText(task.path() / "status");
      if (status.starts_with("Name:\tX11 events") &&
          status.find("(sleeping)") != std::string::npos) {
        // The rest of the text from here also has the count of involuntary switches, so either
        // kind of waking changes the account.
        return status.substr(status.find("voluntary_ctxt_switches"));
      }
    }
    return std::string();
  };
  // Events from the window's opening may still trickle in, so a disturbed interval is tried again;
  // one quiet stretch of 300 ms is enough.
  EXPECT_TRUE(Await([&] {
    const std::string before = account();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    return !before.empty() && account() == before;
  }));
}

TEST(MessageBoxOnDesktop, WaitsForItsAnswerOnAnyThread) {
  TestDesktop desktop;
  using Id = TestDesktop::WindowId;
  // Ending the server must stay last, as the boxes of later answers would have no screen to appear
  // on.
  const std::function<void(Id)> answers[] = {
      [&](Id) { desktop.Press("Return"); },
      [&](Id) { desktop.Press("Escape"); },
      [&](Id id) { desktop.Close(id); },
      [&](Id id) {
        const RECT bounds = desktop.BoundsOf(id);
        desktop.Click(id, {WidthOf(bounds) - 70, HeightOf(bounds) - 28});
      },
      [&](Id) { desktop.EndServer(); },
  };
  // The run of 200 letters has no space to break at, so wrapping must be able to split a word.
  const std::u16string text = u"No such folder: /" + std::u16string(200, u'x');
  ::testing::internal::CaptureStderr();
  for (const auto& answer : answers) {
    // The call blocks until the box is answered, so it runs on a thread of its own while this one
    // plays the user.
    auto result = std::async(std::launch::async, [&] {
      return MessageBoxW(nullptr, text.c_str(), u"Trouble", MB_ICONERROR | MB_TOPMOST);
    });
    const Id id = desktop.AwaitWindow("Trouble");
    EXPECT_LT(WidthOf(desktop.BoundsOf(id)), 600) << "the text is wrapped";
    EXPECT_TRUE(Await([&] { return desktop.PixelAt(id, {28, 42}) == 0xD1342F; })) << "the sign";
    desktop.Press("a");
    desktop.Click(id, {5, 5});
    // Neither another key nor a click away from the button has ended the call.
    EXPECT_EQ(result.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    answer(id);
    // Every way out gives IDOK, even the loss of the server.
    EXPECT_EQ(result.get(), IDOK);
    EXPECT_TRUE(Await([&] { return !desktop.FindWindow("Trouble"); }));
  }
  EXPECT_THAT(::testing::internal::GetCapturedStderr(), HasSubstr("Trouble: No such folder"));
}

TEST(MessageBoxOnDesktop, AKeyHeldFromBeforeIsNoAnswer) {
  TestDesktop desktop;
  // The key goes down before the box exists and repeats after 20 ms, 50 times a second, so the box
  // gets presses that began elsewhere.
  desktop.Run("xset r rate 20 50; xdotool keydown Return");
  ::testing::internal::CaptureStderr();
  auto result = std::async(std::launch::async, [] {
    return MessageBoxW(nullptr, u"No such folder", u"Trouble", MB_ICONERROR);
  });
  const auto is_closed = [&] {
    return result.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  };
  const auto is_held = [] { return GetKeyState(VK_RETURN) < 0; };
  // Waiting until the key is known to be down ensures that the box has been tested against it; a
  // box that closes too early ends the wait as well.
  EXPECT_TRUE(Await([&] { return is_closed() || is_held(); }));
  desktop.Run("xdotool keyup Return");
  EXPECT_TRUE(Await([&] { return is_closed() || !is_held(); }));
  // Neither the repeats nor the release have counted as an answer.
  EXPECT_FALSE(is_closed());
  // A fresh press does count. Without it get() would wait forever.
  if (!is_closed()) desktop.Press("Return");
  EXPECT_EQ(result.get(), IDOK);
  ::testing::internal::GetCapturedStderr();
}

}  // namespace
}  // namespace compat
