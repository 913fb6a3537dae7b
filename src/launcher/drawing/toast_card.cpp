// The card of a toast, in the lower left corner.
#include "launcher/drawing/frame.h"

namespace veyra {
namespace {

constexpr Box kRestingCard{24, 614, 382, 78};
constexpr float kCornerDiameter = 28;
// The card's right edge rests at 24 + 382 = 406, so this puts it at -20 and the shadow's, 3
// further right, at -17: both out of sight.
constexpr float kSlideDistance = 426;  // from beyond the left border
constexpr float kEnteringSeconds = 0.24f;
constexpr float kLeavingSeconds = 0.2f;

constexpr Font kCaptionFont{12.5f, Gdiplus::FontStyleRegular};
constexpr Font kMessageFont{16.5f};

// Both from 0 to 1.
struct Presence {
  // 0 is the full slide distance to the left, and 1 is the resting place.
  float slide;
  float opacity;
};

// A toast enters fully opaque and fades only as it leaves. At 0.12 s the slide is EaseOut(0.5) =
// 0.875. With 0.1 s left, left is 0.5, which gives a slide of 1 - 0.25 = 0.75 and an opacity of
// 0.5. At left = 1 both formulas give 1, so leaving starts without a jump. The range holds only
// while elapsed is no greater than duration.
Presence PresenceOf(const LauncherToast& toast) {
  if (toast.elapsed < kEnteringSeconds) return {EaseOut(toast.elapsed / kEnteringSeconds), 1};
  const float left = (toast.duration - toast.elapsed) / kLeavingSeconds;
  return left < 1 ? Presence{1 - (1 - left) * (1 - left), left} : Presence{1, 1};
}

// A green disc with a V of two strokes.
void DrawBadge(LauncherCanvas& canvas, float left, float alpha) {
  const Shape disc{Shape::kEllipse, {left, 625, 56, 56}};
  canvas.Fill(disc, Gradient{WithAlpha(alpha, 0xAEDE52), WithAlpha(alpha, 0x347C14)});
  canvas.Outline(disc, {WithAlpha(alpha, 0xD4E1CC), 1.2f});
  const Pen pen{WithAlpha(alpha, 0xF7F8F4), 4.2f, Gdiplus::LineCapRound};
  const float middle = left + disc.box.Width / 2;
  // The strokes mirror each other about the middle. Each ends one pixel past it, at middle - side,
  // so that they overlap at the foot of the V.
  for (const float side : {-1.f, 1.f}) {
    canvas.Curve({{{middle + 15 * side, 641},
                   {middle + 8 * side, 645},
                   {middle + 4 * side, 654},
                   {middle - side, 668}}},
                 pen);
  }
}

}  // namespace

void DrawToast(const LauncherToast& toast, LauncherCanvas& canvas) {
  const auto [slide, opacity] = PresenceOf(toast);
  const float alpha = 255 * opacity;
  // Restores both the translation and the text hint set below, so neither reaches later drawing.
  const LauncherCanvas::SavedState saved(canvas);
  // Moves the canvas, not the shapes: the card, the badge and the texts keep their resting
  // coordinates, and the offset runs from -426 to 0.
  canvas.Translate((slide - 1) * kSlideDistance);
  canvas.Set(Gdiplus::TextRenderingHintClearTypeGridFit);

  const auto [x, y, width, height] = kRestingCard;
  const Shape card{Shape::kRounded, kRestingCard, kCornerDiameter};
  const Shape shadow{Shape::kRounded, {x + 3, y + 5, width, height}, kCornerDiameter};
  // The shadow has to come first, so that the card covers all of it but the rim, 3 to the right
  // and 5 below.
  canvas.Fill(shadow, WithAlpha(128 * opacity, 0x000000));
  canvas.Fill(card, Gradient{WithAlpha(alpha, 0x343637), WithAlpha(alpha, 0x111212)});
  canvas.Outline(card, {WithAlpha(alpha, 0xABAEB0), 1});
  // The highlight starts 17 in from both sides, clear of the rounded corners, whose radius is 14.
  canvas.Line({x + 17, y + 1.5f}, {x + width - 17, y + 1.5f},
              {WithAlpha(145 * opacity, 0xEBECED), 1});
  DrawBadge(canvas, x + 12, alpha);
  canvas.Text(toast.caption, {x + 80, 627, 288, 19}, kCaptionFont, WithAlpha(alpha, 0xCDCFCF));
  // Down to the card's edge: most messages take two lines.
  canvas.Text(toast.message, {x + 80, 645, 288, 46}, kMessageFont, WithAlpha(alpha, 0xFFFFFF));
}

}  // namespace veyra
