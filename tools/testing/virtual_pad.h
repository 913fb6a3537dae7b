// A gamepad that SDL sees as long as this lives, and that a test plays. As from a real one, SDL
// hears of every press, however short.
#pragma once

#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_init.h>
#include <compat/sdl.h>

#include <cstdint>
#include <functional>
#include <utility>

namespace orvane::testing {

class VirtualPad {
 public:
  explicit VirtualPad(std::function<void(uint16_t left, uint16_t right)> on_rumble = {})
      : on_rumble_(std::move(on_rumble)) {
    compat::StartSdl(SDL_INIT_GAMEPAD);
    SDL_VirtualJoystickDesc description;
    SDL_INIT_INTERFACE(&description);
    description.type = SDL_JOYSTICK_TYPE_GAMEPAD;
    description.naxes = SDL_GAMEPAD_AXIS_COUNT;
    description.nbuttons = SDL_GAMEPAD_BUTTON_COUNT;
    description.name = "Test pad";
    description.userdata = this;
    description.Rumble = [](void* self, Uint16 left, Uint16 right) {
      if (const auto& on_rumble = static_cast<VirtualPad*>(self)->on_rumble_)
        on_rumble(left, right);
      return true;
    };
    id_ = SDL_AttachVirtualJoystick(&description);
    joystick_ = SDL_OpenJoystick(id_);
  }
  ~VirtualPad() {
    SDL_CloseJoystick(joystick_);
    SDL_DetachVirtualJoystick(id_);
    compat::QuitSdl(SDL_INIT_GAMEPAD);
  }
  VirtualPad(const VirtualPad&) = delete;

  SDL_JoystickID id() const { return id_; }
  void Press(int button, bool is_down = true) {
    SDL_SetJoystickVirtualButton(joystick_, button, is_down);
    SDL_UpdateGamepads();
  }
  void Release(int button) { Press(button, false); }
  // A trigger is released at -32768.
  void Move(int axis, int16_t value) {
    SDL_SetJoystickVirtualAxis(joystick_, axis, value);
    SDL_UpdateGamepads();
  }

 private:
  const std::function<void(uint16_t, uint16_t)> on_rumble_;
  SDL_JoystickID id_;
  SDL_Joystick* joystick_;
};

}  // namespace orvane::testing
