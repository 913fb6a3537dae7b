// The settings menu over the running game, which START + BACK opens and the pad alone drives. The
// application owns it, on the UI thread.
#pragma once

#include <orvane/ui/imgui_dialog.h>
#include <orvane/ui/ui_event.h>

#include <filesystem>
#include <functional>
#include <memory>

#include "menu/menu_view.h"

namespace orvane::graphics {
class GraphicsSystem;
}
namespace orvane::input {
class InputSystem;
}

namespace veyra {

class NativeGameMenu final : public orvane::ui::ImGuiDialog {
 public:
  // Window and systems may be null. `request_open` is called on a thread of the game and
  // has Open called on the UI thread; `set_fullscreen` is called in the middle of a frame and has
  // ApplyWindowFullscreen called after it.
  NativeGameMenu(orvane::ui::ImGuiDrawer* drawer, orvane::ui::Window* window,
                 orvane::graphics::GraphicsSystem* graphics_system,
                 orvane::input::InputSystem* input_system, std::filesystem::path config_path,
                 std::filesystem::path user_data_root, std::function<void()> request_open,
                 std::function<void(bool)> set_fullscreen);

  // For the input system's filters, whose calls may outlast the menu.
  const std::shared_ptr<MenuInput>& input() const { return input_; }

  void Open();
  void ForceClose() { state_.ForceClose(); }
  bool IsOpen() const { return input_->IsOpen(); }
  // The frame counter changes only with the game's picture.
  bool IsIdle() const override { return !IsOpen(); }
  void ApplyWindowFullscreen(bool fullscreen);

 private:
  void OnDraw(ImGuiIO& io) override;
  void SetPostEffect(std::string_view name);

  orvane::ui::Window* const window_;
  orvane::graphics::GraphicsSystem* const graphics_system_;
  const std::shared_ptr<MenuInput> input_;
  MenuState state_;
  MenuView view_{state_};
  bool style_applied_ = false;
};

}  // namespace veyra
