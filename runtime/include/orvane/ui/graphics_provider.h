// The host's graphics device, and what is made with it.
#pragma once

#include <orvane/ui/immediate_drawer.h>
#include <orvane/ui/presenter.h>

#include <functional>
#include <memory>

namespace orvane::ui {

class GraphicsProvider {
 public:
  virtual ~GraphicsProvider() = default;
  virtual std::unique_ptr<Presenter> CreatePresenter(std::function<void(bool, bool)>) {
    return nullptr;
  }
  virtual std::unique_ptr<ImmediateDrawer> CreateImmediateDrawer() = 0;  // null on failure
};

}  // namespace orvane::ui
