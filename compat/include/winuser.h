// Windows, their messages and what the user does with them.
//
// Windows have no frame of their own here: what a desktop puts around them is its own affair, so a
// window is as large as its client area. There are top-level and message-only windows, no children.
#pragma once

#include "windef.h"
#include "winresource.h"

// Messages.
inline constexpr UINT WM_NULL = 0x0000;
inline constexpr UINT WM_CREATE = 0x0001;
inline constexpr UINT WM_DESTROY = 0x0002;
inline constexpr UINT WM_MOVE = 0x0003;
inline constexpr UINT WM_SIZE = 0x0005;
inline constexpr UINT WM_SETFOCUS = 0x0007;
inline constexpr UINT WM_KILLFOCUS = 0x0008;
inline constexpr UINT WM_PAINT = 0x000F;
inline constexpr UINT WM_CLOSE = 0x0010;
inline constexpr UINT WM_QUIT = 0x0012;
inline constexpr UINT WM_ERASEBKGND = 0x0014;
inline constexpr UINT WM_SHOWWINDOW = 0x0018;
inline constexpr UINT WM_SETCURSOR = 0x0020;
inline constexpr UINT WM_DISPLAYCHANGE = 0x007E;
inline constexpr UINT WM_GETICON = 0x007F;
inline constexpr UINT WM_SETICON = 0x0080;
inline constexpr UINT WM_NCCREATE = 0x0081;
inline constexpr UINT WM_NCDESTROY = 0x0082;
inline constexpr UINT WM_NCHITTEST = 0x0084;
inline constexpr UINT WM_INPUT = 0x00FF;
inline constexpr UINT WM_MENUCOMMAND = 0x0126;
inline constexpr UINT WM_DROPFILES = 0x0233;
inline constexpr UINT WM_KEYFIRST = 0x0100;
inline constexpr UINT WM_KEYDOWN = 0x0100;
inline constexpr UINT WM_KEYUP = 0x0101;
inline constexpr UINT WM_CHAR = 0x0102;
inline constexpr UINT WM_SYSKEYDOWN = 0x0104;
inline constexpr UINT WM_SYSKEYUP = 0x0105;
inline constexpr UINT WM_KEYLAST = 0x0109;
inline constexpr UINT WM_MOUSEFIRST = 0x0200;
inline constexpr UINT WM_MOUSEMOVE = 0x0200;
inline constexpr UINT WM_LBUTTONDOWN = 0x0201;
inline constexpr UINT WM_LBUTTONUP = 0x0202;
inline constexpr UINT WM_RBUTTONDOWN = 0x0204;
inline constexpr UINT WM_RBUTTONUP = 0x0205;
inline constexpr UINT WM_MBUTTONDOWN = 0x0207;
inline constexpr UINT WM_MBUTTONUP = 0x0208;
inline constexpr UINT WM_MOUSEWHEEL = 0x020A;
inline constexpr UINT WM_XBUTTONDOWN = 0x020B;
inline constexpr UINT WM_XBUTTONUP = 0x020C;
inline constexpr UINT WM_MOUSELAST = 0x020E;
inline constexpr UINT WM_DPICHANGED = 0x02E0;
inline constexpr UINT WM_USER = 0x0400;
inline constexpr UINT WM_APP = 0x8000;

struct MSG {
  HWND hwnd;
  UINT message;
  WPARAM wParam;
  LPARAM lParam;
  DWORD time;
  POINT pt;
};

inline constexpr UINT PM_NOREMOVE = 0;
inline constexpr UINT PM_REMOVE = 1;

// The calling thread's messages: sent ones first, then posted ones, then the request to quit, and
// WM_PAINT when there is nothing else, also for hidden windows. GetMessageW returns 0 for WM_QUIT
// and -1 for an error.
BOOL GetMessageW(MSG* message, HWND window, UINT first, UINT last);
BOOL PeekMessageW(MSG* message, HWND window, UINT first, UINT last, UINT remove);
// Characters come from the display with the keys that make them, so nothing is left to translate.
BOOL TranslateMessage(const MSG* message);
LRESULT DispatchMessageW(const MSG* message);
void PostQuitMessage(int exit_code);
// Without a window the message goes to the calling thread.
BOOL PostMessageW(HWND window, UINT message, WPARAM wparam, LPARAM lparam);
// Runs on the window's thread. A caller on another one waits, and handles what is sent to its own
// windows meanwhile.
LRESULT SendMessageW(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

// Window classes.
using WNDPROC = LRESULT (*)(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

inline constexpr UINT CS_VREDRAW = 0x1;
inline constexpr UINT CS_HREDRAW = 0x2;
inline constexpr UINT CS_OWNDC = 0x20;

struct WNDCLASSEXW {
  UINT cbSize;
  UINT style;
  WNDPROC lpfnWndProc;
  int cbClsExtra;
  int cbWndExtra;
  HINSTANCE hInstance;
  HICON hIcon;
  HCURSOR hCursor;
  HBRUSH hbrBackground;
  LPCWSTR lpszMenuName;
  LPCWSTR lpszClassName;
  HICON hIconSm;
};

ATOM RegisterClassExW(const WNDCLASSEXW* description);

// Windows.
inline constexpr int CW_USEDEFAULT = static_cast<int>(0x80000000);
#define HWND_MESSAGE (reinterpret_cast<HWND>(LONG_PTR{-3}))

inline constexpr DWORD WS_OVERLAPPED = 0;
inline constexpr DWORD WS_MAXIMIZEBOX = 0x00010000;
inline constexpr DWORD WS_MINIMIZEBOX = 0x00020000;
inline constexpr DWORD WS_THICKFRAME = 0x00040000;
inline constexpr DWORD WS_SYSMENU = 0x00080000;
inline constexpr DWORD WS_CAPTION = 0x00C00000;
inline constexpr DWORD WS_OVERLAPPEDWINDOW = 0x00CF0000;
inline constexpr DWORD WS_MAXIMIZE = 0x01000000;
inline constexpr DWORD WS_CLIPCHILDREN = 0x02000000;
inline constexpr DWORD WS_CLIPSIBLINGS = 0x04000000;
inline constexpr DWORD WS_VISIBLE = 0x10000000;
inline constexpr DWORD WS_MINIMIZE = 0x20000000;
inline constexpr DWORD WS_CHILD = 0x40000000;
inline constexpr DWORD WS_POPUP = 0x80000000;
inline constexpr DWORD WS_EX_DLGMODALFRAME = 0x00000001;
inline constexpr DWORD WS_EX_TOPMOST = 0x00000008;
inline constexpr DWORD WS_EX_CONTROLPARENT = 0x00010000;
inline constexpr DWORD WS_EX_APPWINDOW = 0x00040000;

// What WM_NCCREATE and WM_CREATE carry.
struct CREATESTRUCTW {
  LPVOID lpCreateParams;
  HINSTANCE hInstance;
  HMENU hMenu;
  HWND hwndParent;
  int cy;
  int cx;
  int y;
  int x;
  LONG style;
  LPCWSTR lpszName;
  LPCWSTR lpszClass;
  DWORD dwExStyle;
};

HWND CreateWindowExW(DWORD ex_style, LPCWSTR class_name, LPCWSTR title, DWORD style, int x, int y,
                     int width, int height, HWND parent, HMENU menu, HINSTANCE instance,
                     LPVOID parameter);
// For the window's own thread only.
BOOL DestroyWindow(HWND window);
BOOL IsWindow(HWND window);
LRESULT DefWindowProcW(HWND window, UINT message, WPARAM wparam, LPARAM lparam);

inline constexpr int GWLP_WNDPROC = -4;
inline constexpr int GWLP_HINSTANCE = -6;
inline constexpr int GWL_STYLE = -16;
inline constexpr int GWL_EXSTYLE = -20;
inline constexpr int GWLP_USERDATA = -21;
LONG_PTR GetWindowLongPtrW(HWND window, int index);
LONG_PTR SetWindowLongPtrW(HWND window, int index, LONG_PTR value);

BOOL SetWindowTextW(HWND window, LPCWSTR text);
int GetWindowTextW(HWND window, LPWSTR text, int size);

// Values that others leave with a window, by name.
BOOL SetPropW(HWND window, LPCWSTR name, HANDLE value);
HANDLE GetPropW(HWND window, LPCWSTR name);

// Icons. What a desktop shows is the image itself: a PNG, or a bitmap with its header.
inline constexpr WPARAM ICON_SMALL = 0;
inline constexpr WPARAM ICON_BIG = 1;
inline constexpr int GCLP_HICON = -14;
inline constexpr int GCLP_HICONSM = -34;
inline constexpr UINT LR_DEFAULTSIZE = 0x40;

// The image that fits the size best of an icon resource, which holds a whole icon file.
HICON LoadIconW(HINSTANCE instance, LPCWSTR name);
HICON CreateIconFromResourceEx(const BYTE* image, DWORD size, BOOL is_icon, DWORD version,
                               int width, int height, UINT flags);
BOOL DestroyIcon(HICON icon);
ULONG_PTR GetClassLongPtrW(HWND window, int index);

// Menus. No display shows them; programs can build them and hear of choices (WM_MENUCOMMAND).
inline constexpr UINT MF_STRING = 0;
inline constexpr UINT MF_ENABLED = 0;
inline constexpr UINT MF_GRAYED = 0x1;
inline constexpr UINT MF_POPUP = 0x10;
inline constexpr UINT MF_BYPOSITION = 0x400;
inline constexpr UINT MF_SEPARATOR = 0x800;
inline constexpr DWORD MIM_MENUDATA = 0x8;
inline constexpr DWORD MIM_STYLE = 0x10;
inline constexpr DWORD MNS_NOTIFYBYPOS = 0x08000000;

struct MENUINFO {
  DWORD cbSize;
  DWORD fMask;
  DWORD dwStyle;
  UINT cyMax;
  HBRUSH hbrBack;
  DWORD dwContextHelpID;
  ULONG_PTR dwMenuData;
};

HMENU CreateMenu();
HMENU CreatePopupMenu();
BOOL DestroyMenu(HMENU menu);  // and its submenus
BOOL SetMenuInfo(HMENU menu, const MENUINFO* information);
BOOL GetMenuInfo(HMENU menu, MENUINFO* information);
BOOL AppendMenuW(HMENU menu, UINT flags, UINT_PTR item, LPCWSTR text);
BOOL EnableMenuItem(HMENU menu, UINT item, UINT flags);  // the state before, or -1
BOOL RemoveMenu(HMENU menu, UINT item, UINT flags);      // a submenu lives on
BOOL SetMenu(HWND window, HMENU menu);
BOOL DrawMenuBar(HWND window);

// Place and visibility. Coordinates are physical pixels.
inline constexpr int SW_HIDE = 0;
inline constexpr int SW_SHOWNORMAL = 1;
inline constexpr int SW_SHOWMINIMIZED = 2;
inline constexpr int SW_SHOWMAXIMIZED = 3;
inline constexpr int SW_SHOWNOACTIVATE = 4;
inline constexpr int SW_SHOW = 5;
inline constexpr int SW_MINIMIZE = 6;
inline constexpr int SW_SHOWNA = 8;
inline constexpr int SW_RESTORE = 9;
inline constexpr int SW_SHOWDEFAULT = 10;

// What WM_SIZE carries.
inline constexpr WPARAM SIZE_RESTORED = 0;
inline constexpr WPARAM SIZE_MINIMIZED = 1;
inline constexpr WPARAM SIZE_MAXIMIZED = 2;

inline constexpr UINT SWP_NOSIZE = 0x1;
inline constexpr UINT SWP_NOMOVE = 0x2;
inline constexpr UINT SWP_NOZORDER = 0x4;
inline constexpr UINT SWP_NOACTIVATE = 0x10;
inline constexpr UINT SWP_FRAMECHANGED = 0x20;
inline constexpr UINT SWP_SHOWWINDOW = 0x40;
inline constexpr UINT SWP_HIDEWINDOW = 0x80;
inline constexpr UINT SWP_NOOWNERZORDER = 0x200;
#define HWND_TOP (static_cast<HWND>(nullptr))

struct WINDOWPLACEMENT {
  UINT length;
  UINT flags;
  UINT showCmd;
  POINT ptMinPosition;
  POINT ptMaxPosition;
  RECT rcNormalPosition;
};

BOOL ShowWindow(HWND window, int command);  // whether it was visible
BOOL IsWindowVisible(HWND window);
BOOL SetWindowPos(HWND window, HWND insert_after, int x, int y, int width, int height, UINT flags);
BOOL GetWindowPlacement(HWND window, WINDOWPLACEMENT* placement);
BOOL SetWindowPlacement(HWND window, const WINDOWPLACEMENT* placement);
BOOL GetWindowRect(HWND window, RECT* rect);
BOOL GetClientRect(HWND window, RECT* rect);
BOOL ClientToScreen(HWND window, POINT* point);
BOOL ScreenToClient(HWND window, POINT* point);
BOOL AdjustWindowRectEx(RECT* rect, DWORD style, BOOL has_menu, DWORD ex_style);

// Painting. GetDC has a device context for the screen alone, whose window is null.
HDC GetDC(HWND window);
int ReleaseDC(HWND window, HDC context);
BOOL InvalidateRect(HWND window, const RECT* rect, BOOL erase);
BOOL ValidateRect(HWND window, const RECT* rect);
BOOL UpdateWindow(HWND window);  // paints at once when there is something to paint

struct PAINTSTRUCT {
  HDC hdc;
  BOOL fErase;
  RECT rcPaint;
};
HDC BeginPaint(HWND window, PAINTSTRUCT* paint);  // nothing is left to paint after it
BOOL EndPaint(HWND window, const PAINTSTRUCT* paint);

// Keyboard and mouse.
inline constexpr int VK_BACK = 0x08;
inline constexpr int VK_TAB = 0x09;
inline constexpr int VK_CLEAR = 0x0C;
inline constexpr int VK_RETURN = 0x0D;
inline constexpr int VK_SHIFT = 0x10;
inline constexpr int VK_CONTROL = 0x11;
inline constexpr int VK_MENU = 0x12;
inline constexpr int VK_PAUSE = 0x13;
inline constexpr int VK_CAPITAL = 0x14;
inline constexpr int VK_ESCAPE = 0x1B;
inline constexpr int VK_SPACE = 0x20;
inline constexpr int VK_PRIOR = 0x21;
inline constexpr int VK_NEXT = 0x22;
inline constexpr int VK_END = 0x23;
inline constexpr int VK_HOME = 0x24;
inline constexpr int VK_LEFT = 0x25;
inline constexpr int VK_UP = 0x26;
inline constexpr int VK_RIGHT = 0x27;
inline constexpr int VK_DOWN = 0x28;
inline constexpr int VK_SNAPSHOT = 0x2C;
inline constexpr int VK_INSERT = 0x2D;
inline constexpr int VK_DELETE = 0x2E;
inline constexpr int VK_LWIN = 0x5B;
inline constexpr int VK_RWIN = 0x5C;
inline constexpr int VK_APPS = 0x5D;
inline constexpr int VK_NUMPAD0 = 0x60;
inline constexpr int VK_MULTIPLY = 0x6A;
inline constexpr int VK_ADD = 0x6B;
inline constexpr int VK_SUBTRACT = 0x6D;
inline constexpr int VK_DECIMAL = 0x6E;
inline constexpr int VK_DIVIDE = 0x6F;
inline constexpr int VK_F1 = 0x70;
inline constexpr int VK_F4 = 0x73;
inline constexpr int VK_F10 = 0x79;
inline constexpr int VK_NUMLOCK = 0x90;
inline constexpr int VK_SCROLL = 0x91;
inline constexpr int VK_OEM_1 = 0xBA;
inline constexpr int VK_OEM_PLUS = 0xBB;
inline constexpr int VK_OEM_COMMA = 0xBC;
inline constexpr int VK_OEM_MINUS = 0xBD;
inline constexpr int VK_OEM_PERIOD = 0xBE;
inline constexpr int VK_OEM_2 = 0xBF;
inline constexpr int VK_OEM_3 = 0xC0;
inline constexpr int VK_OEM_4 = 0xDB;
inline constexpr int VK_OEM_5 = 0xDC;
inline constexpr int VK_OEM_6 = 0xDD;
inline constexpr int VK_OEM_7 = 0xDE;
inline constexpr int VK_OEM_102 = 0xE2;
inline constexpr int WHEEL_DELTA = 120;
inline constexpr int XBUTTON1 = 1;
inline constexpr int XBUTTON2 = 2;
inline constexpr LRESULT HTNOWHERE = 0;
inline constexpr LRESULT HTCLIENT = 1;

HWND GetFocus();  // null when another thread's window has it
// On a real desktop a window only asks for it; WM_SETFOCUS tells when it has come.
HWND SetFocus(HWND window);
HWND GetCapture();
HWND SetCapture(HWND window);  // until the window loses the focus, at most
BOOL ReleaseCapture();
SHORT GetKeyState(int key);  // negative while the key is down

#define IDC_ARROW MAKEINTRESOURCEW(32512)
HCURSOR LoadCursorW(HINSTANCE instance, LPCWSTR name);
HCURSOR SetCursor(HCURSOR cursor);
int ShowCursor(BOOL show);
BOOL GetCursorPos(POINT* point);
BOOL SetCursorPos(int x, int y);
HWND WindowFromPoint(POINT point);

// Raw input: the reports of human interface devices, as WM_INPUT with an HRAWINPUT in lParam.
using HRAWINPUT = struct HRAWINPUT__*;
inline constexpr DWORD RIDEV_INPUTSINK = 0x100;  // also while the window has no focus
inline constexpr DWORD RIM_TYPEHID = 2;
inline constexpr UINT RID_INPUT = 0x10000003;
inline constexpr UINT RIDI_DEVICEINFO = 0x2000000B;

struct RAWINPUTDEVICE {
  WORD usUsagePage;
  WORD usUsage;
  DWORD dwFlags;
  HWND hwndTarget;
};
struct RAWINPUTHEADER {
  DWORD dwType;
  DWORD dwSize;
  HANDLE hDevice;
  WPARAM wParam;
};
struct RAWHID {
  DWORD dwSizeHid;
  DWORD dwCount;
  BYTE bRawData[1];  // and on, for all reports
};
struct RAWINPUT {
  RAWINPUTHEADER header;
  union {
    RAWHID hid;
  } data;
};
struct RID_DEVICE_INFO_HID {
  DWORD dwVendorId;
  DWORD dwProductId;
  DWORD dwVersionNumber;
  WORD usUsagePage;
  WORD usUsage;

  bool operator==(const RID_DEVICE_INFO_HID&) const = default;
};
struct RID_DEVICE_INFO {
  DWORD cbSize;
  DWORD dwType;
  union {
    RID_DEVICE_INFO_HID hid;
    DWORD of_other_types[6];
  };
};

// Each usage has one target, the last that was named.
BOOL RegisterRawInputDevices(const RAWINPUTDEVICE* devices, UINT count, UINT record_size);
// The bytes copied, or -1. Without a buffer, 0 and the size that it needs.
UINT GetRawInputData(HRAWINPUT input, UINT command, LPVOID data, UINT* size, UINT header_size);
UINT GetRawInputDeviceInfoW(HANDLE device, UINT command, LPVOID data, UINT* size);

// Monitors.
struct MONITORINFO {
  DWORD cbSize;
  RECT rcMonitor;
  RECT rcWork;
  DWORD dwFlags;
};
inline constexpr DWORD MONITORINFOF_PRIMARY = 1;
inline constexpr DWORD MONITOR_DEFAULTTONULL = 0;
inline constexpr DWORD MONITOR_DEFAULTTOPRIMARY = 1;
inline constexpr DWORD MONITOR_DEFAULTTONEAREST = 2;
inline constexpr int SM_CXSCREEN = 0;
inline constexpr int SM_CYSCREEN = 1;

using MONITORENUMPROC = BOOL (*)(HMONITOR monitor, HDC context, RECT* rect, LPARAM data);

BOOL EnumDisplayMonitors(HDC context, const RECT* clip, MONITORENUMPROC callback, LPARAM data);
BOOL GetMonitorInfoW(HMONITOR monitor, MONITORINFO* information);
HMONITOR MonitorFromWindow(HWND window, DWORD flags);
int GetSystemMetrics(int index);  // the primary monitor's size

// Scaling. Everything is in physical pixels, whatever awareness a program asks for.
using DPI_AWARENESS_CONTEXT = struct DPI_AWARENESS_CONTEXT__*;
#define DPI_AWARENESS_CONTEXT_PER_MONITOR_AWARE_V2 \
  (reinterpret_cast<DPI_AWARENESS_CONTEXT>(LONG_PTR{-4}))
BOOL SetProcessDpiAwarenessContext(DPI_AWARENESS_CONTEXT context);
BOOL AdjustWindowRectExForDpi(RECT* rect, DWORD style, BOOL has_menu, DWORD ex_style, UINT dpi);
BOOL EnableNonClientDpiScaling(HWND window);
UINT GetDpiForSystem();
UINT GetDpiForWindow(HWND window);

// Message boxes. The text goes to the error stream too; without a display that is all. The answer
// is IDOK.
inline constexpr UINT MB_OK = 0;
inline constexpr UINT MB_ICONERROR = 0x10;
inline constexpr UINT MB_ICONWARNING = 0x30;
inline constexpr UINT MB_ICONINFORMATION = 0x40;
inline constexpr UINT MB_SETFOREGROUND = 0x10000;
inline constexpr UINT MB_TOPMOST = 0x40000;
inline constexpr UINT MB_ICONMASK = 0xF0;
inline constexpr int IDOK = 1;
int MessageBoxW(HWND owner, LPCWSTR text, LPCWSTR caption, UINT type);
BOOL MessageBeep(UINT type);  // silent without a display
