/*
 * Tests bitmaps in memory contexts: first who may hold, delete or copy them, without any window,
 * then the whole way from a GDI+ line through BitBlt to the pixels of a window on a test desktop.
 */
#include <gdiplus.h>
#include <gtest/gtest.h>
#include <wingdi.h>
#include <winuser.h>

#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

using namespace Gdiplus;
using namespace Gdiplus::DllExports;

TEST(MemoryContext, KeepsItsBitmapToItself) {
  const HDC first = CreateCompatibleDC(nullptr), second = CreateCompatibleDC(nullptr);
  GpGraphics* graphics;
  // Without a bitmap there is nothing to draw on.
  EXPECT_EQ(GdipCreateFromHDC(first, &graphics), InvalidParameter);
  EXPECT_FALSE(CreateCompatibleBitmap(first, -1, 4));
  const HBITMAP bitmap = CreateCompatibleBitmap(first, 4, 4);
  // What comes back is the mark for no bitmap, which is not null and serves below to take the
  // bitmap out again.
  const HGDIOBJ before = SelectObject(first, bitmap);
  ASSERT_TRUE(before);
  EXPECT_FALSE(SelectObject(second, bitmap));
  EXPECT_FALSE(DeleteObject(bitmap));
  // The target is a context of memory, and only windows can be copied to.
  EXPECT_FALSE(BitBlt(second, 0, 0, 4, 4, first, 0, 0, SRCCOPY));
  EXPECT_EQ(SelectObject(first, before), bitmap);
  EXPECT_TRUE(DeleteObject(bitmap));
  // The handle is stale by now.
  EXPECT_FALSE(SelectObject(first, bitmap));
  EXPECT_TRUE(DeleteDC(first) && DeleteDC(second));
  EXPECT_FALSE(DeleteDC(first));
}

TEST(MemoryContext, IsCopiedToAWindow) {
  const TestDesktop desktop;
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Painted"};
  RegisterClassExW(&description);
  const HWND window = CreateWindowExW(0, u"Painted", u"Painted", WS_POPUP | WS_VISIBLE, 0, 0, 61,
                                      40, nullptr, nullptr, nullptr, nullptr);
  const auto id = desktop.AwaitWindow("Painted");

  InvalidateRect(window, nullptr, FALSE);
  PAINTSTRUCT paint;
  const HDC target = BeginPaint(window, &paint), memory = CreateCompatibleDC(target);
  const HBITMAP bitmap = CreateCompatibleBitmap(target, 61, 40);
  SelectObject(memory, bitmap);
  GpGraphics* graphics;
  GpPen* pen;
  ASSERT_EQ(GdipCreateFromHDC(memory, &graphics), Ok);
  GdipCreatePen1(0xFF123456, 1, UnitPixel, &pen);
  GdipDrawLine(graphics, pen, 7, 30, 50, 30);
  // One column more than the bitmap has, so this is not a copy of the whole.
  EXPECT_FALSE(BitBlt(target, 0, 0, 62, 40, memory, 0, 0, SRCCOPY));
  EXPECT_TRUE(BitBlt(target, 0, 0, 61, 40, memory, 0, 0, SRCCOPY));
  EndPaint(window, &paint);

  // The window changes some time after BitBlt has returned, hence the wait. The pixel is compared
  // without the pen's alpha.
  EXPECT_TRUE(Await([&] { return desktop.PixelAt(id, {20, 30}) == 0x123456; }));
  // The row above the line is still black, as the bitmap began.
  EXPECT_EQ(desktop.PixelAt(id, {20, 29}), 0u);
  GdipDeletePen(pen);
  GdipDeleteGraphics(graphics);
  DeleteDC(memory);
  DeleteObject(bitmap);
  DestroyWindow(window);
}

}  // namespace
}  // namespace compat
