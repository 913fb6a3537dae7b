// The game's picture as the presenter knows it, and where in the window it goes. Plain values.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

namespace orvane::ui {

// Images for frames: one being written, the newest, and one being read.
inline constexpr uint32_t kMailboxSlotCount = 3;

struct PixelSize {
  uint32_t width;
  uint32_t height;
  bool operator==(const PixelSize&) const = default;
};

struct GuestOutputInfo {
  uint32_t frontbuffer_width = 0;
  uint32_t frontbuffer_height = 0;
  uint32_t display_aspect_ratio_x = 0;
  uint32_t display_aspect_ratio_y = 0;
  bool is_8bpc = false;  // no more than 8 bits per channel matter

  bool IsValid() const {
    return frontbuffer_width && frontbuffer_height && display_aspect_ratio_x &&
           display_aspect_ratio_y;
  }
};

// Rows from the top, pixels as the bytes R, G, B, A.
struct CapturedImage {
  uint32_t width = 0;
  uint32_t height = 0;
  size_t stride = 0;
  std::vector<uint8_t> data;
};

enum class PaintEffect : uint32_t { kBilinear, kBilinearDither, kCount };

// The settings that hold from the start of the program to its end.
struct GuestOutputPaintSettings {
  bool allow_overscan_cutoff = false;
  PaintEffect effect = PaintEffect::kBilinear;
  bool dither = false;
};

// What one paint does. Pass and rectangles together cover the render target once.
struct GuestOutputPaintFlow {
  struct Pass {
    PaintEffect effect;
    int32_t x;  // negative where the picture's edge is cut off
    int32_t y;
    uint32_t width;
    uint32_t height;
    bool operator==(const Pass&) const = default;
  };
  struct Rectangle {
    uint32_t x;
    uint32_t y;
    uint32_t width;
    uint32_t height;
    bool operator==(const Rectangle&) const = default;
  };

  GuestOutputInfo info;
  std::optional<Pass> pass;
  std::vector<Rectangle> letterbox_clear_rectangles;  // to be made black
};

}  // namespace orvane::ui
