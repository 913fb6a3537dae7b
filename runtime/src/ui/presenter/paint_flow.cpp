/*
 * Computes where the guest's picture goes in the render target and which bars are left to clear.
 * Fit works on the surface, where the aspect has to hold, and Scaled converts its result to target
 * pixels. The plan starts out as a clear of the whole target, and gets a pass and narrower bars
 * only once the picture is known to be visible.
 */
#include "ui/presenter/paint_flow.h"

#include <orvane/core/cvar.h>
#include <orvane/core/log.h>

#include <algorithm>
#include <atomic>
#include <utility>

ORVANE_CVAR(bool, present_letterbox, true, "UI/Presenter",
            "Enable letterboxing for non-native aspect ratios");
ORVANE_CVAR(int32_t, present_safe_area_x, 90, "UI/Presenter",
            "Horizontal safe area percentage (0-100)")
    .range(0, 100);
ORVANE_CVAR(int32_t, present_safe_area_y, 90, "UI/Presenter",
            "Vertical safe area percentage (0-100)")
    .range(0, 100);

namespace orvane::ui {
namespace {

constexpr uint32_t kWhole = 100;  // percent

// The picture's extent in one direction.
struct Span {
  int32_t start;
  uint32_t size;

  // Unsigned addition wraps, so a negative start works: -60 and 1200 give 1140.
  int32_t end() const { return static_cast<int32_t>(static_cast<uint32_t>(start) + size); }
};

// What is known of one direction.
struct Axis {
  uint32_t surface;
  uint32_t aspect;
  int32_t safe_area;
};

uint32_t DivideRounded(uint64_t dividend, uint64_t divisor) {
  return static_cast<uint32_t>((dividend + divisor / 2) / divisor);
}

Span Centered(uint32_t size, uint32_t room) {
  // For a picture larger than the room the difference wraps, and the cast makes it negative: 1080
  // - 1200 becomes -120, so the start is -60.
  return {static_cast<int32_t>(room - size) / 2, size};
}

// The picture fills the `roomy` direction if it then overflows the `tight` one by no more than may
// be cut off. Otherwise it shrinks until it does, which leaves bars.
std::pair<Span, Span> Fit(const Axis& roomy, const Axis& tight, bool may_cut_off) {
  // 0 and 100 both mean that nothing is cut off, which also keeps 0 out of the divisions below.
  const bool cuts_off = may_cut_off && tight.safe_area > 0 && tight.safe_area < int32_t{kWhole};
  const uint32_t safe = cuts_off ? static_cast<uint32_t>(tight.safe_area) : kWhole;
  uint32_t roomy_size = roomy.surface;
  uint32_t tight_size = DivideRounded(uint64_t{tight.aspect} * roomy.surface, roomy.aspect);
  // 4:3 on 1920x1080 with a safe area of 90 would need 1440 lines. 90 * 1440 exceeds 1080 * 100,
  // so it gets 108000 / 90 = 1200 lines and 108000 * 4 / (90 * 3) = 1600 columns.
  if (safe * tight_size > tight.surface * kWhole) {
    const uint64_t most = uint64_t{tight.surface} * kWhole;
    tight_size = DivideRounded(most, safe);
    // Without letterboxing the roomy side stays full, and the picture is stretched.
    if (cvars::present_letterbox()) {
      roomy_size = DivideRounded(most * roomy.aspect, uint64_t{safe} * tight.aspect);
    }
  }
  return {Centered(roomy_size, roomy.surface), Centered(tight_size, tight.surface)};
}

// Halves round away from zero.
Span Scaled(Span span, uint32_t from, uint32_t to) {
  // Division truncates towards zero, so the half needs the sign of the start: -61 from 100 to 150
  // is (-9150 - 50) / 100 = -92.
  const int64_t half = span.start < 0 ? -int64_t{from / 2} : int64_t{from / 2};
  return {static_cast<int32_t>((int64_t{span.start} * to + half) / from),
          DivideRounded(uint64_t{span.size} * to, from)};
}

bool IsVisible(Span span, uint32_t room) {
  return span.size != 0 && span.end() > 0 && span.start < static_cast<int32_t>(room);
}

bool HugsTheStart(Span span, uint32_t room) {
  return (span.start == 0 || span.start == 1) && span.size < room;
}

void WarnOfTopLeftOnce(Span x, Span y, PixelSize target) {
  static std::atomic_flag has_warned;
  if (has_warned.test_and_set()) return;
  log::Warn(log::core_category(),
            "Presenter: expanding guest output from {}x{} to host render target {}x{} to avoid "
            "top-left-only presentation",
            x.size, y.size, target.width, target.height);
}

PaintEffect ChooseEffect(const GuestOutputInfo& info, Span x, Span y,
                         const GuestOutputPaintSettings& settings) {
  const bool is_exact =
      info.is_8bpc && x.size == info.frontbuffer_width && y.size == info.frontbuffer_height;
  return settings.dither && !is_exact ? PaintEffect::kBilinearDither : settings.effect;
}

// Top and bottom bars take the full width and the side bars only the rows between, so none
// overlap. The picture has to be visible, or the subtractions could wrap.
std::vector<GuestOutputPaintFlow::Rectangle> BarsAround(Span x, Span y, PixelSize target) {
  const auto left = static_cast<uint32_t>(std::max(x.start, 0));
  const auto top = static_cast<uint32_t>(std::max(y.start, 0));
  const uint32_t right = std::min(static_cast<uint32_t>(x.end()), target.width);
  const uint32_t bottom = std::min(static_cast<uint32_t>(y.end()), target.height);
  std::vector<GuestOutputPaintFlow::Rectangle> bars = {
      {0, 0, target.width, top},
      {0, top, left, bottom - top},
      {right, top, target.width - right, bottom - top},
      {0, bottom, target.width, target.height - bottom},
  };
  std::erase_if(bars, [](const auto& bar) { return bar.width == 0 || bar.height == 0; });
  return bars;
}

}  // namespace

GuestOutputPaintFlow PlanGuestOutputPaint(const GuestOutputInfo& info, PixelSize surface,
                                          PixelSize target,
                                          const GuestOutputPaintSettings& settings) {
  GuestOutputPaintFlow flow{.letterbox_clear_rectangles = {{0, 0, target.width, target.height}}};
  if (!info.IsValid() || !surface.width || !surface.height || !target.width || !target.height) {
    return flow;
  }
  flow.info = info;

  const Axis across{surface.width, info.display_aspect_ratio_x, cvars::present_safe_area_x()};
  const Axis down{surface.height, info.display_aspect_ratio_y, cvars::present_safe_area_y()};
  Span x, y;
  // Compares the two shapes without dividing: for 4:3 on 1920x1080, 3 * 1920 > 1080 * 4 makes the
  // width roomy. Fit returns the roomy span first, hence the swapped tie below.
  if (uint64_t{down.aspect} * across.surface > uint64_t{down.surface} * across.aspect) {
    std::tie(x, y) = Fit(across, down, settings.allow_overscan_cutoff);
  } else {
    std::tie(y, x) = Fit(down, across, settings.allow_overscan_cutoff);
  }
  x = Scaled(x, surface.width, target.width);
  y = Scaled(y, surface.height, target.height);

  if (HugsTheStart(x, target.width) && HugsTheStart(y, target.height)) {
    WarnOfTopLeftOnce(x, y, target);
    x.size = target.width;
    y.size = target.height;
  }
  // A very flat picture can round to no rows at all; the clear of the whole target then stays.
  if (!IsVisible(x, target.width) || !IsVisible(y, target.height)) return flow;

  flow.pass = {ChooseEffect(info, x, y, settings), x.start, y.start, x.size, y.size};
  flow.letterbox_clear_rectangles = BarsAround(x, y, target);
  return flow;
}

}  // namespace orvane::ui
