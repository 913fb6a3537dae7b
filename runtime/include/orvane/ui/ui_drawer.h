// Whatever draws over the game's picture. The presenter calls it on the UI thread and does not own
// it.
#pragma once

#include <cstdint>

namespace orvane::ui {

class Presenter;

// One paint. Each kind of presenter adds what is needed to draw into it.
class UIDrawContext {
 public:
  UIDrawContext(Presenter& presenter, uint32_t render_target_width, uint32_t render_target_height)
      : presenter_(presenter),
        render_target_width_(render_target_width),
        render_target_height_(render_target_height) {}
  virtual ~UIDrawContext() = default;
  UIDrawContext(const UIDrawContext&) = delete;
  UIDrawContext& operator=(const UIDrawContext&) = delete;

  Presenter& presenter() const { return presenter_; }
  uint32_t render_target_width() const { return render_target_width_; }
  uint32_t render_target_height() const { return render_target_height_; }

 private:
  Presenter& presenter_;
  const uint32_t render_target_width_;
  const uint32_t render_target_height_;
};

class UIDrawer {
 public:
  virtual void Draw(UIDrawContext& context) = 0;

 protected:
  ~UIDrawer() = default;
};

}  // namespace orvane::ui
