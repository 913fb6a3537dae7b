// Window classes, and making, describing and destroying windows.
#include <errhandlingapi.h>
#include <winerror.h>

#include <algorithm>
#include <utility>

#include "desktop.h"
#include "kernel/files/host_path.h"
#include "kernel/result.h"
#include "message_queue.h"

namespace compat {
namespace {

// With the lock held. Names differ by more than case.
std::shared_ptr<const WindowClass> FindClass(LPCWSTR name) {
  const auto is_it = [&](const auto& candidate) {
    // A name may be an atom in disguise, a small number in place of a pointer, and must then not
    // be read as text.
    return IS_INTRESOURCE(name) ? candidate->atom == reinterpret_cast<ULONG_PTR>(name)
                                : CompareNames(candidate->name, name) == 0;
  };
  const auto& classes = desktop().classes;
  const auto found = std::ranges::find_if(classes, is_it);
  return found != classes.end() ? *found : nullptr;
}

// Where a window goes that leaves that to the system: the middle of the primary monitor.
RECT BoundsFor(int x, int y, int width, int height) {
  const RECT area = display().Monitors().front().work_area;
  const LONG area_width = WidthOf(area), area_height = HeightOf(area);
  // The width alone decides, and the height is then replaced too. In a work area of 1600 by 900 at
  // 0,0 the window becomes 1200 by 675, and with a default x it lands at 200, 112.
  if (width == CW_USEDEFAULT) {
    width = area_width * 3 / 4;
    height = area_height * 3 / 4;
  }
  if (x == CW_USEDEFAULT) {
    // A window larger than the work area starts at its corner, so that its top left stays in
    // reach.
    x = area.left + std::max(0, (area_width - width) / 2);
    y = area.top + std::max(0, (area_height - height) / 2);
  }
  return {x, y, x + std::max(width, 0), y + std::max(height, 0)};
}

// Last step of every way a window ends. Does nothing for a handle already removed.
void Remove(HWND handle) {
  {
    LockedWindow window(handle);
    if (!window) return;
    // Comes before Erase, since the queue is reached through the window.
    window->queue->Forget(handle);
    desktop().Erase(handle);
  }
  display().Remove(handle);
}

}  // namespace
}  // namespace compat

ATOM RegisterClassExW(const WNDCLASSEXW* description) {
  using namespace compat;
  constexpr size_t kFirstAtom = 0xC000;
  if (description->cbSize != sizeof *description || !description->lpfnWndProc ||
      IS_INTRESOURCE(description->lpszClassName)) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return 0;
  }
  auto& classes = desktop().classes;
  // Held from the search to the insertion, so two threads cannot both register the same name.
  std::lock_guard guard(desktop().lock);
  if (FindClass(description->lpszClassName)) {
    SetLastError(ERROR_CLASS_ALREADY_EXISTS);
    return 0;
  }
  // The first class gets 0xC000, the third 0xC002. The numbers stay distinct as long as no class
  // is removed.
  const auto atom = static_cast<ATOM>(kFirstAtom + classes.size());
  classes.push_back(
      std::make_shared<WindowClass>(WindowClass{atom, description->lpszClassName, *description}));
  return atom;
}

// Enters the window in the desktop first, so that its procedure can already use the handle during
// WM_NCCREATE and WM_CREATE. Only after both does the display learn of it, and showing comes last.
HWND CreateWindowExW(DWORD ex_style, LPCWSTR class_name, LPCWSTR title, DWORD style, int x, int y,
                     int width, int height, HWND parent, HMENU menu, HINSTANCE instance,
                     LPVOID parameter) {
  using namespace compat;
  if (style & WS_CHILD) {
    SetLastError(ERROR_NOT_SUPPORTED);
    return nullptr;
  }
  const bool is_message_only = parent == HWND_MESSAGE;
  const RECT bounds = is_message_only ? RECT{} : BoundsFor(x, y, width, height);
  // The window belongs to the calling thread, and DestroyWindow refuses any other.
  const auto queue = MessageQueue::OfThisThread();
  HWND handle;
  {
    Desktop& all = desktop();
    std::lock_guard guard(all.lock);
    const auto window_class = FindClass(class_name);
    if (!window_class) {
      SetLastError(ERROR_CANNOT_FIND_WND_CLASS);
      return nullptr;
    }
    // Guarded by the lock. Handles must keep rising, because WindowFromPoint takes their order for
    // the order of stacking.
    static ULONG_PTR last_handle = 0x10000;
    handle = reinterpret_cast<HWND>(last_handle += 2);
    // Starts without WS_VISIBLE even if asked for it. ShowWindow sets it at the end, which makes
    // the window count as newly appeared and so be painted.
    all.windows[handle] = std::make_unique<Window>(Window{
        .handle = handle,
        .queue = queue,
        .window_class = window_class,
        .procedure = window_class->description.lpfnWndProc,
        .instance = instance,
        .is_message_only = is_message_only,
        .style = style & ~WS_VISIBLE,
        .ex_style = ex_style,
        .bounds = bounds,
        .normal_bounds = bounds,
        .text = title ? title : u"",
    });
  }

  // Tells the bounds as worked out, not CW_USEDEFAULT, but the style as asked for. It lives on
  // this stack, so a window procedure may not keep the pointer.
  CREATESTRUCTW creation{
      .lpCreateParams = parameter,
      .hInstance = instance,
      .hMenu = menu,
      .hwndParent = parent,
      .cy = bounds.bottom - bounds.top,
      .cx = bounds.right - bounds.left,
      .y = bounds.top,
      .x = bounds.left,
      .style = static_cast<LONG>(style),
      .lpszName = title,
      .lpszClass = class_name,
      .dwExStyle = ex_style,
  };
  const auto lparam = reinterpret_cast<LPARAM>(&creation);
  // A window that refuses here was never fully made, so it gets WM_NCDESTROY but no WM_DESTROY.
  if (!SendMessageW(handle, WM_NCCREATE, 0, lparam)) {
    SendMessageW(handle, WM_NCDESTROY, 0, 0);
    Remove(handle);
    return nullptr;
  }
  // A failure here takes the full way through DestroyWindow. The handle is then unknown, and the
  // last line returns null.
  if (SendMessageW(handle, WM_CREATE, 0, lparam) == -1) DestroyWindow(handle);
  ShowOnDisplay(handle);
  ShowIconOnDisplay(handle);
  if (style & WS_VISIBLE) ShowWindow(handle, SW_SHOW);
  // A handler may also have destroyed the window while it was being created or shown.
  return IsWindow(handle) ? handle : nullptr;
}

BOOL DestroyWindow(HWND handle) {
  using namespace compat;
  {
    LockedWindow window(handle);
    if (!window) return FALSE;
    if (window->queue != MessageQueue::OfThisThread()) return compat::Report(ERROR_ACCESS_DENIED);
    // A handler that calls DestroyWindow again during the messages below gets its TRUE without a
    // second round of them.
    if (window->is_being_destroyed) return TRUE;
    window->is_being_destroyed = true;
  }
  // Hiding also gives up the focus. The window stays known until Remove, so the handlers of both
  // messages can still read its data and properties.
  ShowWindow(handle, SW_HIDE);
  SendMessageW(handle, WM_DESTROY, 0, 0);
  SendMessageW(handle, WM_NCDESTROY, 0, 0);
  Remove(handle);
  return TRUE;
}

BOOL IsWindow(HWND handle) {
  std::lock_guard guard(compat::desktop().lock);
  return compat::desktop().windows.contains(handle);
}

namespace {

// The pointer leads into the window, so use it only while the window is locked. Null means that
// the index is not a field of pointer size; callers then try StyleOf.
LONG_PTR* FieldOf(compat::Window& window, int index) {
  switch (index) {
    case GWLP_USERDATA:
      return &window.user_data;
    case GWLP_WNDPROC:
      return reinterpret_cast<LONG_PTR*>(&window.procedure);
    case GWLP_HINSTANCE:
      return reinterpret_cast<LONG_PTR*>(&window.instance);
    default:
      return nullptr;
  }
}

DWORD* StyleOf(compat::Window& window, int index) {
  if (index == GWL_STYLE) return &window.style;
  return index == GWL_EXSTYLE ? &window.ex_style : nullptr;
}

}  // namespace

LONG_PTR GetWindowLongPtrW(HWND handle, int index) {
  compat::LockedWindow window(handle);
  if (!window) return 0;
  if (const LONG_PTR* field = FieldOf(*window, index)) return *field;
  // Widened without a sign: WS_POPUP comes out as 0x80000000, not as a negative number.
  if (const DWORD* style = StyleOf(*window, index)) return *style;
  SetLastError(ERROR_INVALID_INDEX);
  return 0;
}

// Styles show with the next change of place or with SWP_FRAMECHANGED. A window manager may take one
// that has its frame back, and is still as large as the monitor, for fullscreen.
LONG_PTR SetWindowLongPtrW(HWND handle, int index, LONG_PTR value) {
  compat::LockedWindow window(handle);
  if (!window) return 0;
  SetLastError(ERROR_SUCCESS);  // tells a previous value of 0 from a failure
  if (LONG_PTR* field = FieldOf(*window, index)) return std::exchange(*field, value);
  if (DWORD* style = StyleOf(*window, index)) {
    // Only the low 32 bits of the value are kept.
    return std::exchange(*style, static_cast<DWORD>(value));
  }
  SetLastError(ERROR_INVALID_INDEX);
  return 0;
}

BOOL SetWindowTextW(HWND handle, LPCWSTR text) {
  {
    compat::LockedWindow window(handle);
    if (!window) return FALSE;
    window->text = text ? text : u"";
  }
  // Called once the window is unlocked again.
  compat::ShowOnDisplay(handle);
  return TRUE;
}

int GetWindowTextW(HWND handle, LPWSTR text, int size) {
  compat::LockedWindow window(handle);
  if (!window || size <= 0) return 0;
  // One place is kept for the final zero: with a size of 4, "Title" becomes "Tit" and the result
  // is 3.
  const size_t length = window->text.copy(text, static_cast<size_t>(size) - 1);
  text[length] = 0;
  return static_cast<int>(length);
}

BOOL SetPropW(HWND handle, LPCWSTR name, HANDLE value) {
  compat::LockedWindow window(handle);
  if (window) window->properties[name] = value;
  return static_cast<bool>(window);
}

HANDLE GetPropW(HWND handle, LPCWSTR name) {
  compat::LockedWindow window(handle);
  if (!window) return nullptr;
  const auto property = window->properties.find(name);
  // A property set to null looks the same as one that was never set.
  return property != window->properties.end() ? property->second : nullptr;
}

ULONG_PTR GetClassLongPtrW(HWND handle, int index) {
  compat::LockedWindow window(handle);
  if (!window) return 0;
  const WNDCLASSEXW& description = window->window_class->description;
  switch (index) {
    case GCLP_HICON:
      return reinterpret_cast<ULONG_PTR>(description.hIcon);
    case GCLP_HICONSM:
      return reinterpret_cast<ULONG_PTR>(description.hIconSm);
    default:
      SetLastError(ERROR_INVALID_INDEX);
      return 0;
  }
}

LRESULT DefWindowProcW(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  switch (message) {
    case WM_NCCREATE:
      // CreateWindowExW gives up on anything that returns 0 here.
      return TRUE;
    case WM_CLOSE:
      DestroyWindow(handle);
      return 0;
    case WM_SYSKEYDOWN:
      // Posted, not carried out, so the window procedure sees WM_CLOSE and may decline.
      if (wparam == VK_F4) PostMessageW(handle, WM_CLOSE, 0, 0);
      return 0;
    case WM_PAINT:
      // Clears the mark although nothing was drawn; otherwise the window would go on needing a
      // paint.
      ValidateRect(handle, nullptr);
      return 0;
    case WM_NCHITTEST: {
      RECT rect;
      const auto point = static_cast<ULONG_PTR>(lparam);
      // The halves are signed: 0xFFF6 is -10, a point on a monitor to the left of the primary one.
      const LONG x = static_cast<SHORT>(LOWORD(point)), y = static_cast<SHORT>(HIWORD(point));
      const bool inside = GetWindowRect(handle, &rect) && compat::Contains(rect, {x, y});
      return inside ? HTCLIENT : HTNOWHERE;
    }
    case WM_SETCURSOR: {
      HCURSOR cursor;
      {
        compat::LockedWindow window(handle);
        if (!window) return FALSE;
        cursor = window->window_class->description.hCursor;
      }
      // SetCursor takes the desktop's lock, so the cursor is copied out first.
      if (cursor) SetCursor(cursor);
      return FALSE;
    }
    case WM_GETICON:
    case WM_SETICON: {
      HICON previous;
      {
        compat::LockedWindow window(handle);
        // The icon's kind is used as an index below, so larger values have to be turned away.
        if (!window || wparam > ICON_BIG) return 0;
        previous = window->icons[wparam];
        if (message == WM_SETICON) window->icons[wparam] = reinterpret_cast<HICON>(lparam);
      }
      if (message == WM_SETICON) compat::ShowIconOnDisplay(handle);
      return reinterpret_cast<LRESULT>(previous);
    }
    default:
      return 0;
  }
}
