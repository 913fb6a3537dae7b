// The launcher's window, the thread that paces it, and its message loop.
#include "launcher/launcher.h"

#include <objbase.h>
#include <orvane/platform/dynamic_library.h>
#include <orvane/platform/filesystem.h>
#include <orvane/platform/lossy_text.h>
#include <orvane/platform/string.h>
#include <timeapi.h>
#include <windows.h>

#include <chrono>
#include <thread>

#include "launcher/actions.h"
#include "launcher/drawing/background.h"
#include "launcher/drawing/frame.h"
#include "launcher/navigation.h"

namespace veyra {
namespace {

using Clock = std::chrono::steady_clock;

// Messages from WM_APP on are the program's own, so the system will not send one with this number.
constexpr UINT kLauncherTickMessage = WM_APP + 0x51;
constexpr WORD kIconResource = 101;
constexpr LPCWSTR kClassName = u"TavricVeyraRecompControllerLauncher";
constexpr LPCWSTR kTitle = u"Tavric Veyra Recomp";

// The value does not matter, only that it is not empty: "0" counts as set. A value too long for
// the buffer makes the call return the size it needs, which is also not zero, so two characters
// are enough.
bool IsSwitchSet(LPCWSTR variable) {
  WCHAR start[2];
  return GetEnvironmentVariableW(variable, start, std::size(start)) != 0;
}

// Ticks and controller input both take their time from here, so they can be compared. The clock is
// steady and does not jump when the system's time is set.
int64_t NowNs() {
  return std::chrono::nanoseconds(Clock::now().time_since_epoch()).count();
}

// COM for the file dialogs and GDI+ for the drawing, as long as this lives.
class Libraries {
 public:
  // CoUninitialize must answer only a successful call. S_FALSE, for a thread that had COM already,
  // is a success too and needs its answer.
  Libraries() : has_com_(SUCCEEDED(CoInitializeEx(nullptr, COINIT_APARTMENTTHREADED))) {
    const Gdiplus::GdiplusStartupInput input;
    has_gdiplus_ = Gdiplus::GdiplusStartup(&gdiplus_token_, &input, nullptr) == Gdiplus::Ok;
  }
  ~Libraries() {
    if (has_gdiplus_) Gdiplus::GdiplusShutdown(gdiplus_token_);
    if (has_com_) CoUninitialize();
  }
  // A copy would shut both libraries down a second time.
  Libraries(const Libraries&) = delete;

  bool has_gdiplus() const { return has_gdiplus_; }

 private:
  const bool has_com_;
  bool has_gdiplus_;
  ULONG_PTR gdiplus_token_ = 0;
};

// Sleeps end within a millisecond of their time, as long as this lives.
class FineTimers {
 public:
  FineTimers() {
    winmm_.Load(u"winmm.dll");
    // Without the library or the function, Call does nothing, and sleeps are merely coarser.
    Call("timeBeginPeriod");
  }
  ~FineTimers() { Call("timeEndPeriod"); }

 private:
  void Call(const char* name) const {
    // Both functions have the same signature, so one type serves. The period of 1 ms must be the
    // same in both calls, as Windows matches an end to its beginning by that number.
    if (const auto function = winmm_.GetSymbol<decltype(&timeBeginPeriod)>(name)) function(1);
  }

  orvane::DynamicLibrary winmm_;
};

// Posts about 60 ticks a second until told to stop. It touches nothing of the launcher, only the
// window's message queue, so the launcher's state needs no lock against it.
void RunLauncherTickThread(std::stop_token stop, HWND window) {
  constexpr std::chrono::nanoseconds kPeriod(16'666'666);
  constexpr std::chrono::milliseconds kMostToCatchUp(100);
  const FineTimers fine_timers;
  for (Clock::time_point deadline = Clock::now(); !stop.stop_requested();) {
    PostMessageW(window, kLauncherTickMessage, 0, 0);
    // Deadlines follow from each other, not from the time of waking, so lateness does not add up:
    // after waking 3 ms late, the next sleep is about 3 ms shorter.
    deadline += kPeriod;
    std::this_thread::sleep_until(deadline);
    // A delay of 80 ms is made up by some four ticks in quick succession. After more than 100 ms,
    // as when the machine has slept, the missed ticks are dropped, or they would flood the queue.
    if (const Clock::time_point now = Clock::now(); now - deadline > kMostToCatchUp) deadline = now;
  }
}

// What the window's procedure works with.
struct Session {
  LauncherWindow launcher;
  Bitmap background_image;
  // Declared last and so destroyed first: the thread is stopped before the rest of the session
  // goes.
  std::jthread tick_thread;
};

// The window's own; null before its first message.
Session* SessionOf(HWND window, UINT message, LPARAM lparam) {
  // The pointer passed to CreateWindowExW arrives with this message. The handle is stored here
  // because later messages of creation come before CreateWindowExW has returned it.
  if (message == WM_NCCREATE) {
    void* const session = reinterpret_cast<CREATESTRUCTW*>(lparam)->lpCreateParams;
    static_cast<Session*>(session)->launcher.hwnd = window;
    SetWindowLongPtrW(window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(session));
  }
  return reinterpret_cast<Session*>(GetWindowLongPtrW(window, GWLP_USERDATA));
}

LRESULT LauncherWndProc(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
  Session* const session = SessionOf(window, message, lparam);
  // Windows sends WM_GETMINMAXINFO even before WM_NCCREATE, when there is no session yet.
  if (!session) return DefWindowProcW(window, message, wparam, lparam);
  LauncherWindow& launcher = session->launcher;
  switch (message) {
    case kLauncherTickMessage:
      TickLauncher(launcher, NowNs());
      // The window is destroyed only after TickLauncher has returned. Nothing is redrawn in that
      // case, as the handle is no longer valid.
      if (launcher.is_done) {
        DestroyWindow(window);
      } else if (launcher.calm_ticks % 2 == 0) {  // the sparks hardly move in one
        InvalidateRect(window, nullptr, FALSE);
      }
      return 0;
    case WM_INPUT:
      launcher.controller.OnRawInput(reinterpret_cast<HRAWINPUT>(lparam), NowNs());
      return 0;
    case WM_PAINT:
      PaintLauncher(launcher, session->background_image);
      return 0;
    case WM_ERASEBKGND:
      // Claims that the background is erased. Otherwise the black brush of the class would be
      // painted before each frame and flicker.
      return 1;
    case WM_SETCURSOR:
      SetCursor(nullptr);
      return 1;
    case WM_KEYDOWN:
    case WM_CHAR:
    // Keeping this from DefWindowProcW also keeps Alt+F4 from becoming a WM_CLOSE.
    case WM_SYSKEYDOWN:
      return 0;
    case WM_CLOSE:
      Quit(launcher);
      // Quit need not finish at once. If is_done is still false the window stays, and a later tick
      // destroys it.
      if (launcher.is_done) DestroyWindow(window);
      return 0;
    case WM_DESTROY:
      // The wait is normally no longer than one period, and it cannot deadlock: the thread posts
      // its messages and never waits for this one.
      session->tick_thread = {};  // stops and joins it
      PostQuitMessage(0);
      return 0;
    default:
      return DefWindowProcW(window, message, wparam, lparam);
  }
}

// Hidden, in the middle of the primary screen. Null on failure.
HWND CreateLauncherWindow(Session& session) {
  const HINSTANCE instance = GetModuleHandleW(nullptr);
  const WNDCLASSEXW description{.cbSize = sizeof description,
                                .style = CS_HREDRAW | CS_VREDRAW | CS_OWNDC,
                                .lpfnWndProc = &LauncherWndProc,
                                .hInstance = instance,
                                .hIcon = LoadIconW(instance, MAKEINTRESOURCEW(kIconResource)),
                                .hbrBackground = static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)),
                                .lpszClassName = kClassName};
  // The class is never unregistered, so a second launcher in the same process finds it there and
  // can use it.
  if (!RegisterClassExW(&description) && GetLastError() != ERROR_CLASS_ALREADY_EXISTS)
    return nullptr;
  MONITORINFO primary{.cbSize = sizeof primary};  // which need not be at the origin
  GetMonitorInfoW(MonitorFromWindow(nullptr, MONITOR_DEFAULTTOPRIMARY), &primary);
  const RECT& screen = primary.rcMonitor;
  // The middle is the mean of the borders less half of the window: on a screen from 0 to 1920,
  // (1920 - 1280) / 2 = 320. The session goes along for SessionOf to pick up.
  return CreateWindowExW(WS_EX_APPWINDOW, kClassName, kTitle, WS_POPUP,
                         (screen.left + screen.right - kLauncherWidth) / 2,
                         (screen.top + screen.bottom - kLauncherHeight) / 2, kLauncherWidth,
                         kLauncherHeight, nullptr, nullptr, instance, &session);
}

void RunMessageLoop() {
  // GetMessageW returns 0 for WM_QUIT but -1 for an error, so a plain test for non-zero would loop
  // on the error.
  for (MSG message; GetMessageW(&message, nullptr, 0, 0) > 0;) {
    TranslateMessage(&message);
    DispatchMessageW(&message);
  }
}

}  // namespace

LauncherOutcome RunControllerLauncher(const LauncherSetup& setup) {
  const bool smoke_test = IsSwitchSet(u"PYRAL_RECOMP_DEBUG_LAUNCHER_SMOKE");
  // Hidden runs go straight to the game without a window; the smoke test takes precedence when
  // both switches are set.
  if (IsSwitchSet(u"PYRAL_RECOMP_DEBUG_HIDDEN") && !smoke_test) return LauncherOutcome::kPlay;

  // Has to come before the window is created, so that its size is in real pixels and Windows does
  // not stretch it.
  SetProcessDpiAwarenessContext(DPI_AWARENESS_CONTEXT_PER_MONITOR_AWARE_V2);
  // Declared before the session so that it outlives it: the background bitmap must be freed before
  // GDI+ shuts down.
  const Libraries libraries;
  if (!libraries.has_gdiplus()) return LauncherOutcome::kFailed;
  Session session{.launcher = {orvane::filesystem::GetExecutableFolder(), setup},
                  .background_image = ComposeBackground(LoadSplash())};
  LauncherWindow& launcher = session.launcher;
  const HWND window = CreateLauncherWindow(session);
  if (!window) return LauncherOutcome::kFailed;
  Controller::RequestRawInput(window);
  if (const std::string problem = ReportUnusedSettings(launcher.program_folder); !problem.empty()) {
    // The page recognises this status by its beginning, so the problem may only be appended.
    launcher.status_text = kSettingsNotUsedStatus;
    launcher.status_text += u'\n' + orvane::string::ToUtf16Lossy(problem);
  }
  ShowLauncherToast(launcher, u"FRIENDS ONLINE",
                    orvane::string::ToUtf16(kWaitingSampleFriend) + u" waits in Player Match");

  ShowCursor(FALSE);
  ShowWindow(window, smoke_test ? SW_HIDE : SW_SHOWNORMAL);
  UpdateWindow(window);
  // Set before the thread starts, so the first tick measures from now and not from whatever was
  // there before.
  launcher.last_tick_ns = NowNs();
  session.tick_thread = std::jthread(RunLauncherTickThread, window);
  launcher.is_unseen = smoke_test;
  // The smoke test presses Play by itself, as its window is hidden and nobody could.
  if (smoke_test) Play(launcher);
  RunMessageLoop();

  // The session, and the import with it, ends when this function returns, so the import is waited
  // for whatever the outcome.
  launcher.game_import.Wait();
  // ShowCursor counts its calls, so this one balances the FALSE above. The early returns lie
  // before that one and owe nothing.
  ShowCursor(TRUE);
  if (launcher.continue_to_game) return LauncherOutcome::kPlay;
  if (!launcher.is_unseen) return LauncherOutcome::kQuit;
  // The launcher was never seen, so its status line could not tell why the game did not start. The
  // box has no owner, because the window is gone by now.
  MessageBoxW(nullptr, launcher.status_text.c_str(), kTitle, MB_OK | MB_ICONERROR);
  return LauncherOutcome::kFailed;
}

}  // namespace veyra
