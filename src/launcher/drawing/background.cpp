/*
 * Builds the still picture behind the pages. LoadSplash copies a resource of the program into a
 * memory stream and has GDI+ decode it; ComposeBackground scales its middle to the window's size
 * and dims it. A failure on the way gives an empty Bitmap, which leads to the plain colour.
 */
#include "launcher/drawing/background.h"

#include <libloaderapi.h>
#include <objidl.h>
#include <winbase.h>
#include <winresource.h>
#include <wrl/client.h>

#include <algorithm>
#include <cstring>

#include "launcher/launcher_window.h"

namespace veyra {
namespace {

using Microsoft::WRL::ComPtr;

constexpr WORD kSplashResource = 102;
// Black with alpha 0x52, 82 of 255, which takes away about 32 percent of the light.
constexpr Color kDimming = 0x52000000;

// Null on failure.
ComPtr<IStream> OpenResource(WORD number) {
  const HMODULE program = GetModuleHandleW(nullptr);
  const HRSRC resource = FindResourceW(program, MAKEINTRESOURCEW(number), RT_RCDATA);
  const DWORD size = resource ? SizeofResource(program, resource) : 0;
  const HGLOBAL memory = size != 0 ? GlobalAlloc(GMEM_MOVEABLE, size) : nullptr;
  ComPtr<IStream> stream;
  if (!memory) return stream;
  std::memcpy(GlobalLock(memory), LockResource(LoadResource(program, resource)), size);
  GlobalUnlock(memory);
  // From here the stream owns the memory and frees it with its last reference; without a stream it
  // is still ours to free.
  if (FAILED(CreateStreamOnHGlobal(memory, /*free_on_release=*/TRUE, &stream))) GlobalFree(memory);
  return stream;
}

// The largest part in its middle that has the window's proportions.
RECT PartThatCovers(const RECT& picture) {
  // The larger ratio keeps the part inside the picture. For a window of 1000 by 500 and a picture
  // of 2000 by 2000 the ratios are 0.5 and 0.25; 0.5 gives a part of 2000 by 1000 with its top at
  // 500, while 0.25 would ask for a width of 4000.
  const double scale =
      std::max(1.0 * kLauncherWidth / picture.right, 1.0 * kLauncherHeight / picture.bottom);
  const double width = kLauncherWidth / scale, height = kLauncherHeight / scale;
  const auto left = static_cast<LONG>((picture.right - width) / 2);
  const auto top = static_cast<LONG>((picture.bottom - height) / 2);
  return {left, top, left + static_cast<LONG>(width), top + static_cast<LONG>(height)};
}

}  // namespace

Bitmap LoadSplash() {
  const ComPtr<IStream> stream = OpenResource(kSplashResource);
  Gdiplus::GpBitmap* splash = nullptr;
  if (stream) Gdiplus::DllExports::GdipCreateBitmapFromStream(stream.Get(), &splash);
  return Bitmap(splash);
}

Bitmap ComposeBackground(const Bitmap& splash_image) {
  Bitmap background = Bitmap::Create(kLauncherWidth, kLauncherHeight);
  LauncherCanvas canvas(background);
  canvas.Set(Gdiplus::CompositingQualityHighQuality);
  if (splash_image) {
    canvas.Image(splash_image, PartThatCovers(splash_image.Bounds()), background.Bounds(),
                 Gdiplus::InterpolationModeHighQualityBicubic);
  } else {
    canvas.Cover(kPlainBackground);
  }
  canvas.Cover(kDimming);
  return background;
}

}  // namespace veyra
