/*
 * Paints the launcher's window from the state in LauncherWindow, which it only reads.
 * PaintLauncher answers a paint request, PaintClient has the frame drawn into a bitmap in memory
 * and copies it to the window in one go, so half-drawn frames do not show. DrawFrame stacks the
 * layers from back to front: background, particles, pages, launch flash, toast.
 */
#include "launcher/drawing/frame.h"

#include <wingdi.h>
#include <winuser.h>

#include <algorithm>
#include <cmath>

#include "launcher/drawing/background.h"

namespace veyra {
namespace {

constexpr float Saturate(float value) {
  return std::clamp(value, 0.f, 1.f);
}

// Maps 0 to 0, 0.5 to 0.5 and 1 to 1 with no slope at either end. Outside 0 to 1 it runs away, so
// the argument is saturated first.
constexpr float SmootherStep(float t) {
  return t * t * t * (t * (6 * t - 15) + 10);
}

// Zoomed about the middle.
void DrawBackground(LauncherCanvas& canvas, const Bitmap& image, SIZE size, float zoom) {
  const auto width = static_cast<LONG>(static_cast<float>(size.cx) * zoom);
  const auto height = static_cast<LONG>(static_cast<float>(size.cy) * zoom);
  const LONG left = (size.cx - width) / 2, top = (size.cy - height) / 2;
  canvas.Image(image, image.Bounds(), {left, top, left + width, top + height},
               Gdiplus::InterpolationModeNearestNeighbor);
}

void DrawParticle(const LauncherParticle& particle, float clock, LauncherCanvas& canvas) {
  // Swings between 0.16 and 1, which keeps the alpha of the glow at about 13 to 32 and that of the
  // core at about 39 to 88.
  const float pulse = std::sin(clock * 2 + particle.phase) * 0.42f + 0.58f;
  const float glow = particle.size * 3.2f;
  canvas.Fill({Shape::kEllipse, {particle.x - glow / 2, particle.y - glow / 2, glow, glow}},
              WithAlpha(pulse * 22 + 10, particle.cool ? 0x2AAAFF : 0xFF7012));
  canvas.Fill({Shape::kEllipse, {particle.x, particle.y, particle.size, particle.size}},
              WithAlpha(pulse * 58 + 30, particle.cool ? 0x5FD2FF : 0xFFB437));
}

// The new page sets out before the old one is gone.
void DrawTransition(const LauncherWindow& launcher, LauncherCanvas& canvas) {
  constexpr float kLeavingEnds = 0.58f, kEnteringBegins = 0.3f;
  constexpr float kLeavingDistance = 132, kEnteringDistance = 158;
  const float progress = Saturate(launcher.transition_elapsed / kTransitionSeconds);
  const auto direction = static_cast<float>(launcher.transition_direction);
  // With direction 1 and progress 0.29, gone is 0.5 and the old page is drawn 66 to the left at
  // 0.5. From 0.58 on gone is 1 and it is skipped; between 0.3 and 0.58 both pages are drawn.
  if (const float gone = SmootherStep(Saturate(progress / kLeavingEnds)); gone < 1) {
    DrawLauncherPage(launcher, canvas, launcher.page, -gone * direction * kLeavingDistance,
                     1 - gone);
  }
  const float come = EaseOut(Saturate((progress - kEnteringBegins) / (1 - kEnteringBegins)));
  if (come > 0) {
    DrawLauncherPage(launcher, canvas, launcher.target_page,
                     (1 - come) * direction * kEnteringDistance, come);
  }
}

// The background comes closer and covers the pages, brightens, and a streak sweeps across it.
void DrawLaunchFlash(float elapsed, LauncherCanvas& canvas, const Bitmap& background, SIZE size) {
  const float progress = EaseOut(Saturate(elapsed / kLaunchSeconds));
  if (background) DrawBackground(canvas, background, size, 1 + 0.13f * progress);
  canvas.Cover(WithAlpha(std::pow(progress, 2.4f) * 210, 0xFFF6E1));
  // Whole pixels. At progress 0 the streak runs from -570 at the bottom to -150 at the top,
  // outside the window; at 1 its upper end is 350 beyond the right edge.
  const float front = std::trunc(progress * static_cast<float>(size.cx + 500));
  canvas.Line({front - 570, static_cast<float>(size.cy)}, {front - 150, 0},
              {WithAlpha(progress * 255, 0xFF750C), 14});
}

void PaintClient(const LauncherWindow& launcher, const Bitmap& background_image, HDC window,
                 const RECT& client) {
  const HDC memory = CreateCompatibleDC(window);
  // Made to match the window, because a fresh memory context holds a monochrome bitmap and would
  // pass that format on.
  const HBITMAP bitmap = CreateCompatibleBitmap(window, client.right, client.bottom);
  const HGDIOBJ previous = SelectObject(memory, bitmap);
  {
    // The inner scope ends the canvas, and with it GDI+'s use of the context, before GDI copies
    // from it.
    LauncherCanvas canvas(memory);
    DrawFrame(launcher, canvas, background_image, {client.right, client.bottom});
  }
  BitBlt(window, 0, 0, client.right, client.bottom, memory, 0, 0, SRCCOPY);
  // A bitmap cannot be deleted while it is selected into a context.
  SelectObject(memory, previous);
  DeleteObject(bitmap);
  DeleteDC(memory);
}

}  // namespace

void DrawFrame(const LauncherWindow& launcher, LauncherCanvas& canvas,
               const Bitmap& background_image, SIZE size) {
  canvas.Set(Gdiplus::CompositingQualityHighSpeed);
  if (background_image) {
    DrawBackground(canvas, background_image, size, 1);
  } else {
    canvas.Cover(kPlainBackground);
  }
  for (const LauncherParticle& particle : launcher.particles) {
    DrawParticle(particle, launcher.clock, canvas);
  }
  if (launcher.transition_active) {
    DrawTransition(launcher, canvas);
  } else {
    DrawLauncherPage(launcher, canvas, launcher.page, 0, 1);
  }
  if (launcher.launching) DrawLaunchFlash(launcher.launch_elapsed, canvas, background_image, size);
  // Comes last so that the flash does not cover it.
  if (const auto& toast = launcher.toasts.current()) DrawToast(*toast, canvas);
}

void PaintLauncher(const LauncherWindow& launcher, const Bitmap& background_image) {
  PAINTSTRUCT paint;
  const HDC window = BeginPaint(launcher.hwnd, &paint);
  RECT client{};
  GetClientRect(launcher.hwnd, &client);
  // BeginPaint and EndPaint run even when nothing is drawn, since they mark the window as painted;
  // otherwise Windows would keep sending paint messages.
  if (client.right > 0) PaintClient(launcher, background_image, window, client);  // not minimised
  EndPaint(launcher.hwnd, &paint);
}

}  // namespace veyra
