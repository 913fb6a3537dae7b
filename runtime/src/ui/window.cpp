// The plain window that stands in for the real one; see its header.
#include <orvane/core/log.h>
#include <orvane/platform/string.h>
#include <orvane/ui/presenter.h>
#include <orvane/ui/window.h>

#include <algorithm>

ORVANE_CVAR(bool, fullscreen, false, "UI/Window", "Start the window in fullscreen mode")
    .lifecycle(orvane::cvar::Lifecycle::RequiresRestart);

namespace orvane::ui {
namespace {

constexpr WCHAR kWindowClass[] = u"OrvaneWindowClass";

}  // namespace

std::unique_ptr<Window> Window::Create(WindowedAppContext&, std::string_view title,
                                       uint32_t default_width, uint32_t default_height) {
  return std::unique_ptr<Window>(new Window(title, default_width, default_height));
}

Window::~Window() {
  // The presenter lets go of the surface while the native window still exists. DestroyWindow calls
  // WindowClassProc before it returns, so it has to run while this object is whole.
  SetPresenter(nullptr);
  listeners_.clear();
  if (native_window_) DestroyWindow(native_window_);
}

bool Window::Open() {
  if (native_window_) return true;
  const HINSTANCE instance = GetModuleHandleW(nullptr);
  const WNDCLASSEXW window_class{.cbSize = sizeof window_class,
                                 .lpfnWndProc = &WindowClassProc,
                                 .hInstance = instance,
                                 .lpszClassName = kWindowClass};
  // Registered on the first call only, and the result is kept: after a failure each later Open in
  // the process fails as well.
  static const bool is_class_registered = RegisterClassExW(&window_class) != 0;
  if (!is_class_registered) {
    log::Error(log::core_category(), "RegisterClassEx failed");
    return false;
  }
  // The size is that of the whole window, frame included. Passing this lets WindowClassProc find
  // the object from WM_NCCREATE on.
  native_window_ =
      CreateWindowExW(0, kWindowClass, string::ToUtf16(title_).c_str(), WS_OVERLAPPEDWINDOW,
                      CW_USEDEFAULT, CW_USEDEFAULT, static_cast<int>(width_),
                      static_cast<int>(height_), nullptr, nullptr, instance, this);
  if (!native_window_) {
    log::Error(log::core_category(), "CreateWindowExW failed");
    return false;
  }
  ShowWindow(native_window_, SW_SHOWNORMAL);
  return true;
}

void Window::SetTitle(std::string_view title) {
  // The title is kept even without a native window, and Open then creates the window with it.
  title_ = title;
  if (native_window_) SetWindowTextW(native_window_, string::ToUtf16(title_).c_str());
}

void Window::AddListener(WindowListener* listener) {
  // A listener added twice is still called once for each event.
  if (std::ranges::find(listeners_, listener) == listeners_.end()) listeners_.push_back(listener);
}
void Window::RemoveListener(WindowListener* listener) {
  std::erase(listeners_, listener);
}
void Window::AddInputListener(WindowInputListener* listener, size_t z_order) {
  // Adding a listener again moves it: first at 1 and then at 5 leaves it only at 5.
  RemoveInputListener(listener);
  input_listeners_.emplace(z_order, listener);
}
void Window::RemoveInputListener(WindowInputListener* listener) {
  std::erase_if(input_listeners_, [&](const auto& entry) { return entry.second == listener; });
}

void Window::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  // The old presenter is disconnected before the new one is connected, so the window never serves
  // two at once. Null just disconnects.
  if (presenter_) presenter_->SetWindowSurfaceFromUIThread(nullptr, nullptr);
  presenter_ = presenter;
  if (presenter_) presenter_->SetWindowSurfaceFromUIThread(this, nullptr);
}

void Window::Close() {
  UIEvent event{this};
  // Goes through a copy, because a listener may add or remove listeners in the call. One that is
  // removed meanwhile still gets this event.
  for (WindowListener* const listener : std::vector(listeners_)) listener->OnClosing(event);
}

void Window::PressKey(uint16_t key_code) {
  KeyEvent event{{this}, key_code};
  // The copy keeps the iterators valid if a listener changes the map. Walking it backwards asks
  // the highest z-order first and, among equals, the latest added: with A at 0, B at 5 and C at 5
  // the order is C, B, A, until one handles the key.
  const std::multimap<size_t, WindowInputListener*> listeners = input_listeners_;
  for (auto entry = listeners.rbegin(); entry != listeners.rend() && !event.handled; ++entry) {
    entry->second->OnKeyDown(event);
  }
}

LRESULT CALLBACK Window::WindowClassProc(HWND native_window, UINT message, WPARAM wparam,
                                         LPARAM lparam) {
  if (message == WM_NCCREATE) {
    const auto* creation = reinterpret_cast<const CREATESTRUCTW*>(lparam);
    // The pointer is stored before the lookup below, so WM_NCCREATE already finds its window.
    SetWindowLongPtrW(native_window, GWLP_USERDATA,
                      reinterpret_cast<LONG_PTR>(creation->lpCreateParams));
  }
  auto* const window = reinterpret_cast<Window*>(GetWindowLongPtrW(native_window, GWLP_USERDATA));
  if (window) {
    // The default procedure still gets the message afterwards and destroys the native window, so
    // listeners are told of the closing but cannot prevent it.
    if (message == WM_CLOSE) window->Close();
    if (message == WM_KEYDOWN) window->PressKey(static_cast<uint16_t>(wparam));
    // With the handle cleared, Open can make a new window and the destructor has nothing left to
    // destroy.
    if (message == WM_DESTROY) window->native_window_ = nullptr;
  }
  return DefWindowProcW(native_window, message, wparam, lparam);
}

}  // namespace orvane::ui
