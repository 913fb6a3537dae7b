/*
 * Joins the menu's input, state and view to the drawer, the window and the graphics system. Pad
 * presses arrive in MenuInput; OnDraw takes a command from it at each paint, lets MenuState act on
 * it and then draws the menu, the frame counter or nothing. Window and post effect are reached
 * through callbacks handed to MenuState at construction. A closed menu is idle, so Open has to
 * request a paint itself.
 */
#include "menu/native_game_menu.h"

#include <orvane/graphics/command_processor.h>
#include <orvane/graphics/graphics_system.h>
#include <orvane/input/input_system.h>
#include <orvane/ui/imgui_drawer.h>
#include <orvane/ui/window.h>

#include <utility>

#include "menu/menu_style.h"

namespace veyra {

using orvane::graphics::CommandProcessor;
using orvane::graphics::GuestFrameStats;

// The callbacks bind this, so the menu must stay at its address while state_ may call them. input_
// has to be declared before state_, and state_ before view_, as each is built from the one before.
NativeGameMenu::NativeGameMenu(orvane::ui::ImGuiDrawer* drawer, orvane::ui::Window* window,
                               orvane::graphics::GraphicsSystem* graphics_system,
                               orvane::input::InputSystem* input_system,
                               std::filesystem::path config_path,
                               std::filesystem::path user_data_root,
                               std::function<void()> request_open,
                               std::function<void(bool)> set_fullscreen)
    : ImGuiDialog(drawer),
      window_(window),
      graphics_system_(graphics_system),
      input_(std::make_shared<MenuInput>(std::move(request_open))),
      state_(*input_,
             {.config_path = std::move(config_path),
              .user_data_root = std::move(user_data_root),
              .is_fullscreen = [window] { return window && window->IsFullscreen(); },
              .set_fullscreen = set_fullscreen
                                    ? std::move(set_fullscreen)
                                    : std::bind_front(&NativeGameMenu::ApplyWindowFullscreen, this),
              .set_post_effect = std::bind_front(&NativeGameMenu::SetPostEffect, this),
              .has_gamepad = [=] { return input_system && input_system->HasGamepad(); }}) {}

void NativeGameMenu::Open() {
  state_.Open();
  view_.RestartAnimations();
  imgui_drawer()->RequestPaint();
}

void NativeGameMenu::ApplyWindowFullscreen(bool fullscreen) {
  if (window_ && window_->IsFullscreen() != fullscreen) window_->SetFullscreen(fullscreen);
}

// Without a graphics system or a command processor the choice is dropped here, and nothing applies
// it later.
void NativeGameMenu::SetPostEffect(std::string_view name) {
  if (CommandProcessor* const processor =
          graphics_system_ ? graphics_system_->command_processor() : nullptr) {
    processor->SetDesiredSwapPostEffect(CommandProcessor::ParseSwapPostEffect(std::string(name)));
  }
}

void NativeGameMenu::OnDraw(ImGuiIO& io) {
  if (!std::exchange(style_applied_, true)) ApplyMenuStyle(ImGui::GetStyle());
  // Commands come before the check of IsOpen, so a press that closes the menu already takes it out
  // of this paint.
  state_.Process(input_->TakeCommand());
  const GuestFrameStats stats =
      graphics_system_ ? graphics_system_->GetGuestFrameStats() : GuestFrameStats{};
  if (IsOpen()) {
    view_.DrawMenuWindow(io, stats);
  } else if (GetBoolFlag("veyra_show_game_fps")) {
    DrawFpsOverlay(stats);
  }
}

}  // namespace veyra
