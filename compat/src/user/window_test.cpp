/*
 * Checks the Win32 calls for windows, input, files dropped, monitors, message boxes and COM by
 * exact results, on a single monitor of 1920 by 1080. Most tests make a Recorder, whose window
 * procedure notes the messages in one range of numbers, then move it with window calls or feed it
 * through the Report functions, and compare what Take returns with a full list. Reported input
 * takes effect only when the thread that made the window handles its messages, so Take both
 * delivers and reads. Key state and COM entries outlast a window, which is why several tests end
 * by undoing theirs.
 */
#include <errhandlingapi.h>
#include <gtest/gtest.h>
#include <libloaderapi.h>
#include <objbase.h>
#include <shellapi.h>
#include <shellscalingapi.h>
#include <winerror.h>

#include <string>
#include <thread>
#include <vector>

#include "input.h"

namespace compat {
namespace {

struct Seen {
  UINT message;
  WPARAM wparam;
  LPARAM lparam;

  bool operator==(const Seen&) const = default;
};

// A window that writes down the messages one test is about.
class Recorder {
 public:
  // Notes messages from first to last, both included. The style WS_POPUP has no frame, so the
  // client area is the full 640 by 480 that the tests expect. CreateWindowExW already runs Handle,
  // so it is called in the body, when the other members exist.
  Recorder(UINT first, UINT last, DWORD style = WS_POPUP) : first_(first), last_(last) {
    // One registration serves every Recorder, since a second one of the same name would fail.
    static const ATOM window_class = [] {
      const WNDCLASSEXW description{.cbSize = sizeof description,
                                    .lpfnWndProc = &Handle,
                                    .hCursor = LoadCursorW(nullptr, IDC_ARROW),
                                    .lpszClassName = u"WindowTest"};
      return RegisterClassExW(&description);
    }();
    handle_ = CreateWindowExW(0, MAKEINTRESOURCEW(window_class), u"Recorder", style, 100, 50, 640,
                              480, nullptr, nullptr, nullptr, this);
  }
  // Handle still runs during this call and may add to seen_, which is alive until the body ends.
  // The window may be gone by then, as after Alt+F4, and the result is not looked at.
  ~Recorder() { DestroyWindow(handle_); }

  HWND handle() const { return handle_; }
  // What came since the last call, once everything posted has been handled.
  std::vector<Seen> Take() {
    // Messages that were sent directly, such as WM_SIZE from SetWindowPos, are in seen_ before
    // this loop; it adds the posted ones. There is no TranslateMessage, so a WM_CHAR in a test
    // stems from the characters given to ReportKey.
    MSG message;
    while (PeekMessageW(&message, handle_, 0, 0, PM_REMOVE)) DispatchMessageW(&message);
    return std::exchange(seen_, {});
  }
  RECT ClientRect() const {
    RECT rect{};
    EXPECT_TRUE(GetClientRect(handle_, &rect));
    return rect;
  }

 private:
  static LRESULT Handle(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
    // The pointer passed as the last argument of CreateWindowExW arrives here. It must be stored
    // before it is read below, because WM_NCCREATE itself goes on through that code.
    if (message == WM_NCCREATE) {
      const auto* creation = reinterpret_cast<CREATESTRUCTW*>(lparam);
      SetWindowLongPtrW(window, GWLP_USERDATA,
                        reinterpret_cast<LONG_PTR>(creation->lpCreateParams));
    }
    auto* self = reinterpret_cast<Recorder*>(GetWindowLongPtrW(window, GWLP_USERDATA));
    if (message >= self->first_ && message <= self->last_) {
      self->seen_.push_back({message, wparam, lparam});
    }
    // Noted messages go on to the default procedure too: the tests rely on it to close the window
    // on Alt+F4 and to set the class's cursor.
    return DefWindowProcW(window, message, wparam, lparam);
  }

  UINT first_, last_;
  std::vector<Seen> seen_;
  HWND handle_;
};

bool operator==(const RECT& a, const RECT& b) {
  return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

// Lets the procedure refuse one creation message at a time and checks which messages clean up
// after it.
TEST(Window, ProcedureMayRefuseCreation) {
  // Static, because a lambda that serves as a window procedure cannot capture anything.
  static UINT refused;
  static std::vector<UINT> seen;
  static const WNDCLASSEXW description{
      .cbSize = sizeof description,
      .lpfnWndProc = [](HWND window, UINT message, WPARAM wparam, LPARAM lparam) -> LRESULT {
        seen.push_back(message);
        // The two messages say no differently: -1 for WM_CREATE, FALSE for WM_NCCREATE.
        if (message == refused) return message == WM_CREATE ? -1 : FALSE;
        return DefWindowProcW(window, message, wparam, lparam);
      },
      .lpszClassName = u"RefusingWindow"};
  static const ATOM registered = RegisterClassExW(&description);
  ASSERT_TRUE(registered);
  EXPECT_FALSE(RegisterClassExW(&description));
  EXPECT_EQ(GetLastError(), ERROR_CLASS_ALREADY_EXISTS);

  const auto create = [] {
    seen.clear();
    // The name differs from the registered one in case, which must not matter.
    return CreateWindowExW(0, u"refusingwindow", nullptr, 0, CW_USEDEFAULT, 0, CW_USEDEFAULT, 0,
                           nullptr, nullptr, nullptr, nullptr);
  };
  refused = WM_NCCREATE;
  EXPECT_FALSE(create());
  // A window refused at WM_NCCREATE gets no WM_DESTROY; one refused at WM_CREATE, below, gets it
  // before WM_NCDESTROY.
  EXPECT_EQ(seen, (std::vector<UINT>{WM_NCCREATE, WM_NCDESTROY}));
  refused = WM_CREATE;
  EXPECT_FALSE(create());
  EXPECT_EQ(seen, (std::vector<UINT>{WM_NCCREATE, WM_CREATE, WM_DESTROY, WM_NCDESTROY}));
  // Creation does not send WM_NULL, so nothing is refused now.
  refused = WM_NULL;
  const HWND window = create();
  EXPECT_TRUE(window);
  // Only the thread that made a window may destroy it. The join comes first, so that the failed
  // attempt is over before the real one.
  std::thread([&] { EXPECT_FALSE(DestroyWindow(window)) << "not this thread's"; }).join();
  EXPECT_TRUE(DestroyWindow(window));
  EXPECT_FALSE(CreateWindowExW(0, u"NoSuchClass", nullptr, 0, 0, 0, 0, 0, nullptr, nullptr, nullptr,
                               nullptr));
  EXPECT_EQ(GetLastError(), ERROR_CANNOT_FIND_WND_CLASS);
}

TEST(Window, TellsItsPlaceWhenFirstShownAndOnEveryChange) {
  Recorder window(WM_MOVE, WM_SIZE);
  EXPECT_EQ(window.Take(), std::vector<Seen>{});
  // The result is whether the window was visible before: not here, but so at the second call,
  // which therefore brings no messages.
  EXPECT_FALSE(ShowWindow(window.handle(), SW_SHOWNORMAL));
  EXPECT_EQ(window.Take(), (std::vector<Seen>{{WM_SIZE, SIZE_RESTORED, MAKELPARAM(640, 480)},
                                              {WM_MOVE, 0, MAKELPARAM(100, 50)}}));
  EXPECT_TRUE(ShowWindow(window.handle(), SW_SHOW));
  EXPECT_EQ(window.Take(), std::vector<Seen>{});
  // SWP_NOSIZE makes the 1 by 1 meaningless. In the message each coordinate keeps its low 16 bits:
  // -5 and 7 become 0x0007FFFB.
  SetWindowPos(window.handle(), HWND_TOP, -5, 7, 1, 1, SWP_NOSIZE);
  EXPECT_EQ(window.Take(), (std::vector<Seen>{{WM_MOVE, 0, MAKELPARAM(-5, 7)}}));
  SetWindowPos(window.handle(), HWND_TOP, 0, 0, 800, 600, SWP_NOMOVE);
  EXPECT_EQ(window.Take(), (std::vector<Seen>{{WM_SIZE, SIZE_RESTORED, MAKELPARAM(800, 600)}}));
  EXPECT_TRUE(window.ClientRect() == (RECT{0, 0, 800, 600}));
}

TEST(Window, ComesBackToItsPlacement) {
  Recorder window(WM_SIZE, WM_SIZE);
  ShowWindow(window.handle(), SW_SHOWNORMAL);
  WINDOWPLACEMENT saved{.length = sizeof saved};
  ASSERT_TRUE(GetWindowPlacement(window.handle(), &saved));
  // Three numbers of 4 bytes, two points of 8 and a rectangle of 16 make 44.
  EXPECT_EQ(saved.length, 44u);
  // The rectangle holds edges, not a size: 100 + 640 = 740 and 50 + 480 = 530.
  EXPECT_TRUE(saved.rcNormalPosition == (RECT{100, 50, 740, 530}));

  ShowWindow(window.handle(), SW_SHOWMAXIMIZED);
  EXPECT_TRUE(window.ClientRect() == (RECT{0, 0, 1920, 1080}));
  // Only the last message counts, since the WM_SIZE of the first showing is still in the list.
  EXPECT_EQ(window.Take().back(), (Seen{WM_SIZE, SIZE_MAXIMIZED, MAKELPARAM(1920, 1080)}));
  ShowWindow(window.handle(), SW_MINIMIZE);
  EXPECT_TRUE(window.ClientRect() == RECT{});
  // The placement was saved while the window was shown normally, so it undoes both the minimizing
  // and the maximizing before it.
  EXPECT_TRUE(SetWindowPlacement(window.handle(), &saved));
  EXPECT_TRUE(window.ClientRect() == (RECT{0, 0, 640, 480}));
  POINT corner{};
  EXPECT_TRUE(ClientToScreen(window.handle(), &corner));
  EXPECT_EQ(corner.x, 100);
}

TEST(Window, FocusFollowsShowingAndHiding) {
  Recorder first(WM_SETFOCUS, WM_KILLFOCUS), second(WM_SETFOCUS, WM_KILLFOCUS);
  ShowWindow(first.handle(), SW_SHOWNORMAL);
  EXPECT_EQ(GetFocus(), first.handle());
  ShowWindow(second.handle(), SW_SHOWNORMAL);
  // The first window gained the focus and then lost it to the second, two messages in all.
  EXPECT_EQ(first.Take().size(), 2u);
  EXPECT_EQ(second.Take().back().message, WM_SETFOCUS);
  std::thread([] { EXPECT_EQ(GetFocus(), nullptr) << "another thread's window has it"; }).join();
  ShowWindow(second.handle(), SW_HIDE);
  EXPECT_EQ(second.Take().back().message, WM_KILLFOCUS);
  // Hiding the second window does not hand the focus back to the first, though that is still
  // visible.
  EXPECT_EQ(GetFocus(), nullptr);
}

TEST(Input, KeysGoToTheFocusAndKnowTheirModifiers) {
  Recorder window(WM_KEYFIRST, WM_KEYLAST);
  ShowWindow(window.handle(), SW_SHOWNORMAL);
  ReportKey({.key = VK_SHIFT, .characters = u""});
  ReportKey({.key = 'A', .scan_code = 0x1E, .characters = u"A"});
  // A second press without a release between them counts as a repeat.
  ReportKey({.key = 'A', .scan_code = 0x1E, .characters = u"A"});
  EXPECT_EQ(GetKeyState(VK_SHIFT), 0) << "not before its message is taken";
  const std::vector<Seen> seen = window.Take();
  // The top bit of the 16-bit result means that the key is down, which makes it negative.
  EXPECT_LT(GetKeyState(VK_SHIFT), 0);
  // The low word is the repeat count, 1, and the scan code 0x1E sits above it, giving 0x1E0001.
  // Bit 30 says that the key was down already, so the repeat has 0x401E0001. WM_CHAR carries the
  // number of its key message.
  EXPECT_EQ(seen, (std::vector<Seen>{{WM_KEYDOWN, VK_SHIFT, 1},
                                     {WM_KEYDOWN, 'A', 0x1E0001},
                                     {WM_CHAR, 'A', 0x1E0001},
                                     {WM_KEYDOWN, 'A', 0x401E0001},
                                     {WM_CHAR, 'A', 0x401E0001}}));
  ReportKey({.key = 'A', .is_down = false, .characters = u""});
  ReportKey({.key = VK_SHIFT, .is_down = false, .characters = u""});
  EXPECT_EQ(window.Take().size(), 2u);
  EXPECT_EQ(GetKeyState(VK_SHIFT), 0);

  ReportKey({.key = VK_MENU, .characters = u""});
  ReportKey({.key = VK_F4, .characters = u""});
  window.Take();
  EXPECT_FALSE(IsWindow(window.handle())) << "Alt+F4 closes it by default";
  // Alt would otherwise still be held in later tests of this process.
  ReportKey({.key = VK_MENU, .is_down = false, .characters = u""});
}

TEST(Input, HeldKeysAreReleasedWhenTheFocusGoes) {
  Recorder window(WM_KEYFIRST, WM_KEYLAST);
  ShowWindow(window.handle(), SW_SHOWNORMAL);
  ReportKey({.key = 'W'});
  ReportKey({.key = VK_MENU});
  // With the focus gone the releases would go elsewhere, so the held W and Alt are released here.
  // Without that, F4 below would arrive with Alt and close the window.
  ReportFocus(nullptr);
  ReportKey({.key = 'X'});  // to another program
  ReportFocus(window.handle());
  ReportKey({.key = VK_F4});
  // F10 is a system key even without Alt, unlike F4.
  ReportKey({.key = VK_F10});
  std::vector<std::pair<UINT, WPARAM>> seen;
  for (const Seen& message : window.Take()) seen.emplace_back(message.message, message.wparam);
  EXPECT_EQ(seen, (decltype(seen){{WM_KEYDOWN, 'W'},
                                  {WM_SYSKEYDOWN, VK_MENU},
                                  {WM_SYSKEYUP, VK_MENU},
                                  {WM_KEYUP, 'W'},
                                  {WM_KEYDOWN, VK_F4},
                                  {WM_SYSKEYDOWN, VK_F10}}));
  ReportKeysReleased();
}

// The reports of focus and key are still waiting when the block ends and destroys their window.
// SW_SHOWNA shows it without giving it the focus.
TEST(Input, NoKeyStaysDownWithAWindowThatGoesBeforeItHasTheFocus) {
  {
    Recorder window(WM_NULL, WM_NULL);
    ShowWindow(window.handle(), SW_SHOWNA);
    ReportFocus(window.handle());
    ReportKey({.key = VK_SHIFT});
  }
  ReportKeysReleased();
  EXPECT_EQ(GetKeyState(VK_SHIFT), 0);
}

TEST(Input, ReportsKeepTheirOrderAndWaitForNobody) {
  Recorder window(WM_SIZE, WM_MOUSELAST);
  ShowWindow(window.handle(), SW_SHOWNA);
  window.Take();
  // The thread is joined before any message is handled, so a report that waited for the window's
  // thread would hang the test.
  std::thread([&] {
    ReportFocus(window.handle());
    for (LONG i = 0; i < 20'000; ++i) ReportPointer({100 + i % 500, 50});
    for (LONG i = 0; i < 20'000; ++i) ReportBounds(window.handle(), {100, 50, 201 + i % 500, 150});
    ReportKey({.key = 'K'});
    ReportKeysReleased();
  }).join();
  std::vector<Seen> seen = window.Take();
  // These two lie within the recorded range but are by-products of showing and pointing.
  std::erase_if(seen,
                [](const Seen& s) { return s.message == WM_SETCURSOR || s.message == WM_PAINT; });
  // Each run of 20,000 shrinks to its last report. The last i is 19,999, and 19,999 % 500 = 499:
  // the pointer is at 599, or 499 within the window, and the width is 201 + 499 - 100 = 600. In
  // the release, bits 31 and 30 are set over the count of 1.
  EXPECT_EQ(seen, (std::vector<Seen>{{WM_SETFOCUS, 0, 0},
                                     {WM_MOUSEMOVE, 0, MAKELPARAM(499, 0)},
                                     {WM_SIZE, SIZE_RESTORED, MAKELPARAM(600, 100)},
                                     {WM_KEYDOWN, 'K', 1},
                                     {WM_KEYUP, 'K', 0xC0000001}}));
}

TEST(Input, SizeThatTheProgramHasOvertakenIsDropped) {
  Recorder window(WM_SIZE, WM_SIZE);
  ShowWindow(window.handle(), SW_SHOWNORMAL);
  window.Take();
  ReportBounds(window.handle(), {0, 0, 10, 10});
  // Takes effect at once, while the reported 10 by 10 still waits. Applied afterwards, that would
  // shrink the window back to a stale size.
  SetWindowPos(window.handle(), HWND_TOP, 0, 0, 20, 20, 0);
  EXPECT_EQ(window.Take(), (std::vector<Seen>{{WM_SIZE, SIZE_RESTORED, MAKELPARAM(20, 20)}}));
}

TEST(Input, PointerGoesToTheWindowBelowOrTheOneThatCaptures) {
  Recorder below(WM_MOUSEFIRST, WM_MOUSELAST), above(WM_MOUSEFIRST, WM_MOUSELAST);
  ShowWindow(below.handle(), SW_SHOWNORMAL);
  ShowWindow(above.handle(), SW_SHOWNORMAL);
  // Now the two overlap: this one covers 0 to 200 both ways, the other starts at 100, 50.
  SetWindowPos(above.handle(), HWND_TOP, 0, 0, 200, 200, 0);
  SetCursor(nullptr);
  ReportPointer({150, 150});
  ReportButton(WM_XBUTTONDOWN, XBUTTON2);
  ReportWheel(-120);
  // The high word names the second extra button, 2, or holds the wheel's turn: -120 is 0xFF88 in
  // 16 bits.
  EXPECT_EQ(above.Take(), (std::vector<Seen>{{WM_MOUSEMOVE, 0, MAKELPARAM(150, 150)},
                                             {WM_XBUTTONDOWN, 0x20000, MAKELPARAM(150, 150)},
                                             {WM_MOUSEWHEEL, 0xFF880000, MAKELPARAM(150, 150)}}));
  // SetCursor returns the cursor before it. It was cleared above, so the arrow was set while the
  // pointer's move was handled.
  EXPECT_EQ(SetCursor(nullptr), LoadCursorW(nullptr, IDC_ARROW)) << "the class's cursor";
  ReportPointer({300, 150});
  // Relative to the window at 100, 50, the point 300, 150 is 200, 100.
  EXPECT_EQ(below.Take(), (std::vector<Seen>{{WM_MOUSEMOVE, 0, MAKELPARAM(200, 100)}}));
  SetCapture(above.handle());
  ReportPointer({301, 150});
  // The point lies outside the 200 wide window, which gets it because of the capture.
  EXPECT_EQ(above.Take(), (std::vector<Seen>{{WM_MOUSEMOVE, 0, MAKELPARAM(301, 150)}}));
  ReleaseCapture();
}

TEST(Input, FilesAreDroppedWhereTheyAreWelcome) {
  Recorder window(WM_DROPFILES, WM_DROPFILES);
  ReportDrop(window.handle(), {u"/a"});
  EXPECT_EQ(window.Take().size(), 0u);
  DragAcceptFiles(window.handle(), TRUE);
  ReportDrop(window.handle(), {u"/games/x.iso", u"/b"});
  const std::vector<Seen> seen = window.Take();
  ASSERT_EQ(seen.size(), 1u);
  const auto drop = reinterpret_cast<HDROP>(seen[0].wparam);
  // This index asks for the number of files. Below, a null buffer asks for the length of a name
  // without its terminator, hence 12 and then a buffer of 13.
  EXPECT_EQ(DragQueryFileW(drop, 0xFFFFFFFF, nullptr, 0), 2u);
  EXPECT_EQ(DragQueryFileW(drop, 0, nullptr, 0), 12u);
  WCHAR name[20];
  EXPECT_EQ(DragQueryFileW(drop, 0, name, 13), 12u);
  EXPECT_EQ(std::u16string(name), u"/games/x.iso");
  EXPECT_EQ(DragQueryFileW(drop, 2, name, 20), 0u);
  DragFinish(drop);
}

TEST(Monitors, AreOneWithoutADisplay) {
  std::vector<HMONITOR> monitors;
  EnumDisplayMonitors(
      nullptr, nullptr,
      [](HMONITOR monitor, HDC, RECT*, LPARAM data) -> BOOL {
        reinterpret_cast<std::vector<HMONITOR>*>(data)->push_back(monitor);
        // FALSE would end the enumeration after the first monitor and hide a second one.
        return TRUE;
      },
      reinterpret_cast<LPARAM>(&monitors));
  ASSERT_EQ(monitors.size(), 1u);
  MONITORINFO information{.cbSize = sizeof information};
  ASSERT_TRUE(GetMonitorInfoW(monitors[0], &information));
  EXPECT_EQ(information.rcMonitor.right, GetSystemMetrics(SM_CXSCREEN));
  EXPECT_FALSE(GetMonitorInfoW(nullptr, &information));

  const auto get_dpi = reinterpret_cast<decltype(&GetDpiForMonitor)>(
      GetProcAddress(LoadLibraryW(u"SHCore.dll"), "GetDpiForMonitor"));
  UINT x = 0, y = 0;
  EXPECT_EQ(get_dpi(monitors[0], MDT_EFFECTIVE_DPI, &x, &y), S_OK);
  EXPECT_EQ(x, GetDpiForSystem());
}

TEST(Monitors, NoneShowsAWindowOffTheScreen) {
  Recorder window(WM_NULL, WM_NULL);
  EXPECT_TRUE(MonitorFromWindow(window.handle(), MONITOR_DEFAULTTONULL));
  // The monitor's columns end at 1919, so a window whose left edge is at 1920 just misses it.
  SetWindowPos(window.handle(), HWND_TOP, 1920, 0, 0, 0, SWP_NOSIZE);
  EXPECT_FALSE(MonitorFromWindow(window.handle(), MONITOR_DEFAULTTONULL));
  EXPECT_TRUE(MonitorFromWindow(window.handle(), MONITOR_DEFAULTTONEAREST));
}

TEST(MessageBox, GoesToTheErrorStreamWithoutADisplay) {
  testing::internal::CaptureStderr();
  // Returns at once, with nobody to press the button. The dash is one UTF-16 unit and comes out as
  // three bytes of UTF-8.
  EXPECT_EQ(MessageBoxW(nullptr, u"It broke \u2014 sorry", u"Veyra", MB_OK | MB_ICONERROR), IDOK);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "Veyra: It broke \xE2\x80\x94 sorry\n");
}

TEST(Com, CountsEntriesPerThread) {
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_OK);
  // S_FALSE still counts as an entry and needs its own CoUninitialize; the refused change of mode
  // does not.
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED), S_FALSE);
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), RPC_E_CHANGED_MODE);
  std::thread([] { EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK); }).join();
  CoUninitialize();
  CoUninitialize();
  // Succeeds only if the two calls above brought this thread's count back to zero.
  EXPECT_EQ(CoInitializeEx(nullptr, COINIT_MULTITHREADED), S_OK);
  CoUninitialize();
}

}  // namespace
}  // namespace compat
