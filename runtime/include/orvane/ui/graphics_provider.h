// The host's graphics device, and what is made with it. The graphics system owns it and destroys
// it after everything that it has made.
#pragma once

#include <orvane/ui/immediate_drawer.h>
#include <orvane/ui/presenter.h>

#include <memory>

namespace orvane::ui {

class GraphicsProvider {
 public:
  virtual ~GraphicsProvider() = default;

  // Null on failure, which is logged. On the UI thread.
  virtual std::unique_ptr<Presenter> CreatePresenter(
      Presenter::DeviceLostCallback on_device_lost = {}) = 0;
  virtual std::unique_ptr<ImmediateDrawer> CreateImmediateDrawer() = 0;
};

}  // namespace orvane::ui
