// One frame of the launcher, from the background to the toast. Drawing changes nothing in the
// launcher and keeps nothing. For the UI thread.
#pragma once

#include "launcher/drawing/canvas.h"
#include "launcher/launcher_window.h"

namespace veyra {

// Answers WM_PAINT: draws off the screen, and copies that to the window at once.
void PaintLauncher(const LauncherWindow& launcher, const Bitmap& background_image);
void DrawFrame(const LauncherWindow& launcher, LauncherCanvas& canvas,
               const Bitmap& background_image, SIZE size);

// Its parts. Alpha, 0 to 1, fades only a page's title and the friends' panel.
void DrawLauncherPage(const LauncherWindow& launcher, LauncherCanvas& canvas, LauncherPage page,
                      float x_offset, float alpha);
void DrawFriends(const LauncherWindow& launcher, LauncherCanvas& canvas, float alpha);
void DrawToast(const LauncherToast& toast, LauncherCanvas& canvas);

// For a progress from 0 to 1: fast at first, and coming to rest.
constexpr float EaseOut(float progress) {
  return 1 - (1 - progress) * (1 - progress) * (1 - progress);
}

}  // namespace veyra
