// The host's XInput controllers as the game's four ports. It reports them also while an overlay has
// the input.
#pragma once

#include <orvane/input/input_driver.h>
#include <orvane/platform/clock.h>
#include <orvane/platform/dynamic_library.h>
#include <xinput.h>

#include <array>
#include <atomic>

namespace orvane::input::xinput {

class XinputInputDriver final : public InputDriver {
 public:
  explicit XinputInputDriver(uint64_t (*milliseconds)() = &Clock::QueryHostUptimeMillis)
      : milliseconds_(milliseconds) {}

  X_STATUS Setup() override;
  bool ServesGamepads() const override { return true; }
  X_RESULT GetCapabilities(uint32_t user_index, uint32_t flags, X_INPUT_CAPABILITIES* out) override;
  X_RESULT GetState(uint32_t user_index, X_INPUT_STATE* out) override;
  X_RESULT SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) override;
  X_RESULT GetKeystroke(uint32_t user_index, uint32_t flags, X_INPUT_KEYSTROKE* out) override;
  // Stops the motors, which would go on without the game.
  void OnWindowUnavailable() override;

 private:
  // Asking for an empty port is slow, so one is left alone for a while.
  template <typename Call>
  X_RESULT AskUnlessEmpty(uint32_t user_index, Call call);

  uint64_t (*const milliseconds_)();
  DynamicLibrary library_;
  decltype(&XInputGetCapabilities) get_capabilities_ = nullptr;
  decltype(&XInputGetState) get_state_ = nullptr;
  decltype(&XInputGetState) get_state_with_guide_ = nullptr;
  decltype(&XInputGetKeystroke) get_keystroke_ = nullptr;
  decltype(&XInputSetState) set_state_ = nullptr;
  std::array<std::atomic<uint64_t>, kUserCount> found_empty_at_{};  // 0 when it was not
};

}  // namespace orvane::input::xinput
