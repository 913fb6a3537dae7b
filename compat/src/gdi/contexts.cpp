/*
 * Keeps device contexts and bitmaps in two maps behind one lock, and gives out numbers as their
 * handles. A bitmap is selected into a memory context, drawn on through the surface that SurfaceOf
 * returns, and copied by BitBlt to the context of a window, which BeginPaint makes. A bitmap is in
 * one context at a time, and cannot be deleted while it is there.
 */
#include "contexts.h"

#include <errhandlingapi.h>
#include <winerror.h>
#include <wingdi.h>
#include <winuser.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <utility>

#include "kernel/result.h"
#include "user/display.h"

namespace compat {
namespace {

// What a memory context holds until it is given a bitmap.
char no_bitmap_mark;

struct Context {
  HWND window = nullptr;  // null for one of memory
  HGDIOBJ bitmap = &no_bitmap_mark;
};

// Whoever calls a method or touches a map holds the lock. Contexts and bitmaps share one counter,
// so no handle is null or given out twice, and a stale one is not mistaken for a newer object.
struct Objects {
  HDC Add(const Context& context) {
    const auto handle = reinterpret_cast<HDC>(++last_handle);
    contexts[handle] = context;
    return handle;
  }
  Context* Find(HDC handle) {
    const auto found = contexts.find(handle);
    return found != contexts.end() ? &found->second : nullptr;
  }
  bool IsSelected(HGDIOBJ bitmap) const {
    return std::ranges::any_of(contexts,
                               [&](const auto& entry) { return entry.second.bitmap == bitmap; });
  }

  std::mutex lock;
  std::map<HDC, Context> contexts;
  std::map<HGDIOBJ, CairoSurface> bitmaps;
  ULONG_PTR last_handle = 0;
};

Objects& objects() {
  // Never destroyed, so threads that still run while the process exits can use it.
  static Objects& instance = *new Objects;
  return instance;
}

HWND WindowOf(HDC handle) {
  std::lock_guard guard(objects().lock);
  const Context* const context = objects().Find(handle);
  return context ? context->window : nullptr;
}

}  // namespace

CairoSurface SurfaceOf(HDC handle) {
  Objects& all = objects();
  std::lock_guard guard(all.lock);
  const Context* const context = all.Find(handle);
  if (!context || context->bitmap == &no_bitmap_mark) return nullptr;
  // Cannot throw: only known bitmaps are selected, and selected ones are not deleted. The caller
  // gets a reference of its own, which keeps the pixels even if the bitmap is deleted meanwhile.
  return CairoSurface(cairo_surface_reference(all.bitmaps.at(context->bitmap).get()));
}

}  // namespace compat

using compat::objects;

HDC BeginPaint(HWND window, PAINTSTRUCT* paint) {
  *paint = {};
  if (!GetClientRect(window, &paint->rcPaint)) return nullptr;
  // The whole window counts as painted from here on, matching rcPaint, which is the whole client
  // area.
  ValidateRect(window, nullptr);
  std::lock_guard guard(objects().lock);
  return paint->hdc = objects().Add({.window = window});
}

BOOL EndPaint(HWND, const PAINTSTRUCT* paint) {
  DeleteDC(paint->hdc);
  return TRUE;
}

HDC CreateCompatibleDC(HDC) {
  std::lock_guard guard(objects().lock);
  return objects().Add({});
}

BOOL DeleteDC(HDC context) {
  std::lock_guard guard(objects().lock);
  // A bitmap that was selected here lives on, free to be selected elsewhere or deleted.
  return objects().contexts.erase(context) != 0;
}

HBITMAP CreateCompatibleBitmap(HDC, int width, int height) {
  compat::CairoSurface surface(cairo_image_surface_create(CAIRO_FORMAT_RGB24, width, height));
  // Cairo reports a bad size, such as a width of -1, by a surface in an error state and not by
  // null.
  if (cairo_surface_status(surface.get()) != CAIRO_STATUS_SUCCESS) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  std::lock_guard guard(objects().lock);
  const auto handle = reinterpret_cast<HBITMAP>(++objects().last_handle);
  objects().bitmaps[handle] = std::move(surface);
  return handle;
}

HGDIOBJ SelectObject(HDC handle, HGDIOBJ object) {
  compat::Objects& all = objects();
  std::lock_guard guard(all.lock);
  compat::Context* const context = all.Find(handle);
  if (!context || context->window) return nullptr;
  // The mark may be in any number of contexts at once, a bitmap in just one.
  const bool is_available = object == &compat::no_bitmap_mark || object == context->bitmap ||
                            (all.bitmaps.contains(object) && !all.IsSelected(object));
  return is_available ? std::exchange(context->bitmap, object) : nullptr;
}

BOOL DeleteObject(HGDIOBJ object) {
  std::lock_guard guard(objects().lock);
  return !objects().IsSelected(object) && objects().bitmaps.erase(object) != 0;
}

BOOL BitBlt(HDC target, int x, int y, int width, int height, HDC source, int source_x, int source_y,
            DWORD operation) {
  // Both calls take the lock themselves and release it, so it must not be held here, and the
  // picture is shown without it.
  const HWND window = compat::WindowOf(target);
  const compat::CairoSurface surface = compat::SurfaceOf(source);
  const bool is_whole = surface && x == 0 && y == 0 && source_x == 0 && source_y == 0 &&
                        width == cairo_image_surface_get_width(surface.get()) &&
                        height == cairo_image_surface_get_height(surface.get());
  if (!window || !is_whole || operation != SRCCOPY) return compat::Report(ERROR_NOT_SUPPORTED);
  // Finishes pending drawing before the pixels are read directly.
  cairo_surface_flush(surface.get());
  const auto* pixels = reinterpret_cast<uint32_t*>(cairo_image_surface_get_data(surface.get()));
  const auto columns = static_cast<uint32_t>(width);
  // A pixel of this format takes 4 bytes, so rows follow each other without gaps and the width
  // serves as the row length.
  compat::display().ShowPicture(window, {pixels, columns * static_cast<size_t>(height)}, columns);
  return TRUE;
}
