/*
 * Tracks the presenter and the current draw context, and converts scissors from the caller's
 * coordinate space to render-target pixels. ScissorToRenderTarget reads the context that Begin
 * sets and End clears, so it may be called only between the two.
 */
#include <orvane/platform/bits.h>
#include <orvane/ui/immediate_drawer.h>

#include <algorithm>

namespace orvane::ui {
namespace {

// As the rasterizer rounds the edge of a triangle.
int32_t EdgeToPixel(float position, float space_size, uint32_t target_size) {
  const auto most = static_cast<float>(target_size);
  // An exact half goes down: 10.5 is 2688 in 256ths, and (2688 + 127) >> 8 is 10, while 2689 gives
  // 11. The clamp keeps the result within the target.
  return (FloatToFixed15_8(std::clamp(most / space_size * position, 0.0f, most)) + 127) >> 8;
}

}  // namespace

void ImmediateDrawer::SetPresenter(Presenter* presenter) {
  if (presenter == presenter_) return;
  // The leave hook still finds the old presenter in presenter_, the enter hook already the new
  // one.
  if (presenter_) OnLeavePresenter();
  presenter_ = presenter;
  if (presenter_) OnEnterPresenter();
}

void ImmediateDrawer::Begin(UIDrawContext& context, float coordinate_space_width,
                            float coordinate_space_height) {
  context_ = &context;
  // Unless both sizes are positive, one unit is one pixel in both directions.
  const bool has_space = coordinate_space_width > 0 && coordinate_space_height > 0;
  coordinate_space_width_ =
      has_space ? coordinate_space_width : static_cast<float>(context.render_target_width());
  coordinate_space_height_ =
      has_space ? coordinate_space_height : static_cast<float>(context.render_target_height());
}

void ImmediateDrawer::End() {
  context_ = nullptr;
}

std::optional<Edges<int32_t>> ImmediateDrawer::ScissorToRenderTarget(
    const ImmediateDraw& draw) const {
  const uint32_t width = context_->render_target_width();
  const uint32_t height = context_->render_target_height();
  Edges<int32_t> pixels{0, 0, static_cast<int32_t>(width), static_cast<int32_t>(height)};
  if (draw.scissor) {
    pixels = {EdgeToPixel(draw.scissor->left, coordinate_space_width_, width),
              EdgeToPixel(draw.scissor->top, coordinate_space_height_, height),
              EdgeToPixel(draw.scissor->right, coordinate_space_width_, width),
              EdgeToPixel(draw.scissor->bottom, coordinate_space_height_, height)};
  }
  if (pixels.right <= pixels.left || pixels.bottom <= pixels.top) return std::nullopt;
  return pixels;
}

}  // namespace orvane::ui
