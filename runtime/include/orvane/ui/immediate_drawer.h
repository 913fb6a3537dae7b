// Draws textured triangles and lines over the game's picture. So far this is only what the
// application needs to know of it.
#pragma once

namespace orvane::ui {

class Presenter;

class ImmediateDrawer {
 public:
  virtual ~ImmediateDrawer() = default;

  void SetPresenter(Presenter* presenter) {
    if (presenter == presenter_) return;
    if (presenter_) OnLeavePresenter();
    presenter_ = presenter;
    if (presenter_) OnEnterPresenter();
  }

 protected:
  Presenter* presenter() const { return presenter_; }
  virtual void OnLeavePresenter() {}
  virtual void OnEnterPresenter() {}

 private:
  Presenter* presenter_ = nullptr;
};

}  // namespace orvane::ui
