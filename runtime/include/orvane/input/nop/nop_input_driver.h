// The silent pad: user 0 is connected, and never presses anything.
#pragma once

#include <orvane/input/input_driver.h>

namespace orvane::input::nop {

// Answers every query from constants and the user index alone, with no state of its own, so
// concurrent polls need no lock.
class NopInputDriver final : public InputDriver {
 public:
  X_STATUS Setup() override { return X_STATUS_SUCCESS; }

  X_RESULT GetCapabilities(uint32_t user_index, uint32_t, X_INPUT_CAPABILITIES* out) override {
    // A null record is skipped, yet user 0 still gets success.
    if (user_index == 0 && out) *out = FullCapabilities();
    return ForFirstUser(user_index, X_ERROR_SUCCESS);
  }
  X_RESULT GetState(uint32_t user_index, X_INPUT_STATE* out) override {
    // The packet number stays 0 too, so successive states are identical.
    if (user_index == 0 && out) *out = {};
    return ForFirstUser(user_index, X_ERROR_SUCCESS);
  }
  X_RESULT SetState(uint32_t user_index, X_INPUT_VIBRATION*) override {
    return ForFirstUser(user_index, X_ERROR_SUCCESS);
  }
  X_RESULT GetKeystroke(uint32_t user_index, uint32_t, X_INPUT_KEYSTROKE*) override {
    return ForFirstUser(user_index, X_ERROR_EMPTY);
  }

 private:
  // Any index but 0 is refused, kAnyUser (0xFF) included, whatever result was passed in.
  static X_RESULT ForFirstUser(uint32_t user_index, X_RESULT result) {
    return user_index == 0 ? result : X_ERROR_DEVICE_NOT_CONNECTED;
  }
};

}  // namespace orvane::input::nop
