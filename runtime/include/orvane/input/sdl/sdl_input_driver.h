// SDL's gamepads as the game's four ports. Each poll asks the UI thread to pump SDL's events, and
// applies those that have come since the last; so a change reaches the game one poll later.
#pragma once

#include <SDL3/SDL_events.h>
#include <compat/gamepad.h>
#include <orvane/input/input_driver.h>
#include <orvane/input/ui_request.h>
#include <orvane/ui/window_listener.h>

#include <array>
#include <atomic>
#include <mutex>
#include <vector>

namespace orvane::input::sdl {

class SDLInputDriver final : public InputDriver, public ui::WindowListener {
 public:
  ~SDLInputDriver() override;

  X_STATUS Setup() override;
  bool ServesGamepads() const override { return true; }
  X_RESULT GetCapabilities(uint32_t user_index, uint32_t flags, X_INPUT_CAPABILITIES* out) override;
  X_RESULT GetState(uint32_t user_index, X_INPUT_STATE* out) override;
  X_RESULT SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user_index, uint32_t flags, X_INPUT_KEYSTROKE* out) override;

  void OnWindowAvailable(ui::Window* window) override;
  void OnWindowUnavailable() override;
  void OnClosing(ui::UIEvent&) override { OnWindowUnavailable(); }

 private:
  struct ControllerSlot {
    SDL_Gamepad* gamepad = nullptr;  // null while the slot is free
    XINPUT_STATE state = {};
    bool has_changed = false;  // since the state was last reported
    bool was_active = false;   // at that time
    compat::KeystrokeSource keystrokes;
  };

  void StartSDL();
  static bool EventWatch(void* driver, SDL_Event* event);
  void QueueEvent(const SDL_Event& event);

  // Returns the state lock, which the rest needs.
  [[nodiscard]] std::unique_lock<std::mutex> ProcessQueuedEvents();
  void HandleEventLocked(const SDL_Event& event);
  ControllerSlot* FindSlotByJoystickId(SDL_JoystickID id);
  void OnControllerDeviceButtonChangedLocked(const SDL_GamepadButtonEvent& event);
  void OnControllerDeviceAddedLocked(SDL_JoystickID id);
  void OnControllerDeviceRemovedLocked(SDL_JoystickID id);

  // The UI thread's.
  ui::Window* window_ = nullptr;
  bool has_events_ = false;
  bool has_gamepads_ = false;

  UIRequest controller_update_;
  std::atomic<uint32_t> watched_event_count_ = 0;

  std::mutex state_mutex_;  // before SDL's own locks
  std::array<ControllerSlot, kUserCount> slots_;
  std::vector<SDL_Event> taken_events_;

  std::mutex event_mutex_;  // after them
  std::vector<SDL_Event> queued_events_;
};

}  // namespace orvane::input::sdl
