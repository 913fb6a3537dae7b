// The console's controllers. Until the real ones are there, none is connected.
#pragma once

#include <orvane/system/interfaces.h>

#include <functional>
#include <memory>

namespace orvane::ui {
class Window;
}

namespace orvane::input {

class InputSystem final : public system::IInputSystem {
 public:
  static std::unique_ptr<system::IInputSystem> Create(bool /*tool_mode*/) {
    return std::make_unique<InputSystem>();
  }

  X_STATUS Setup() override { return X_STATUS_SUCCESS; }
  void Shutdown() override {}

  void AttachWindow(ui::Window*) {}
  // The game hears of the controllers only while it returns true. Called on the game's threads.
  void SetActiveCallback(std::function<bool()>) {}
};

}  // namespace orvane::input
