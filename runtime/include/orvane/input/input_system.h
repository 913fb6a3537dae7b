// The console's controllers: the drivers in their order, and the title's filters after them. The
// runtime owns it. The four queries come from the game's threads, several at once.
#pragma once

#include <orvane/input/input_driver.h>
#include <orvane/system/interfaces.h>

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace orvane::input {

class InputSystem final : public system::IInputSystem {
 public:
  // Both get the user that was asked for. A call may still run after its callback was replaced.
  using StateCallback = std::function<void(uint32_t user_index, X_INPUT_STATE&)>;
  // True swallows the keystroke.
  using KeystrokeCallback = std::function<bool(uint32_t user_index, X_INPUT_KEYSTROKE&)>;

  // With the gamepad driver that `input_backend` names, keyboard and mouse, and the silent pad, by
  // which user 0 is always connected. A tool gets the silent pad alone.
  static std::unique_ptr<system::IInputSystem> Create(bool tool_mode);
  explicit InputSystem(std::vector<std::unique_ptr<InputDriver>> drivers)
      : drivers_(std::move(drivers)) {}

  X_STATUS Setup() override;
  void Shutdown() override;

  // On the UI thread, before the game starts and after it has ended.
  void AttachWindow(ui::Window* window);
  void DetachWindow();
  // The game hears of the controllers only while it returns true. Called on the game's threads.
  void SetActiveCallback(const std::function<bool()>& callback);
  // On the UI thread. The next poll that may see input can take the cursor again.
  void ReleaseCursor();

  // Motors that rest stand still, and what the game wants of them counts afterwards, as long as the
  // pad is there. From any thread.
  void RestMotors(bool are_resting);

  // Whether a pad is attached, for any user. From any thread.
  bool HasGamepad();

  // From any thread, also from inside a callback. An empty function removes it.
  void SetStateCallback(StateCallback callback) { state_callback_.Set(std::move(callback)); }
  void SetKeystrokeCallback(KeystrokeCallback callback) {
    keystroke_callback_.Set(std::move(callback));
  }

  // The first driver that serves the user answers; only their states are merged.
  X_RESULT GetCapabilities(uint32_t user_index, uint32_t flags, X_INPUT_CAPABILITIES* out);
  X_RESULT GetState(uint32_t user_index, X_INPUT_STATE* out);
  X_RESULT SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration);
  X_RESULT GetKeystroke(uint32_t user_index, uint32_t flags, X_INPUT_KEYSTROKE* out);

 private:
  // Calls share the function: a copy of it for each poll would allocate.
  template <typename Callback>
  class Replaceable {
   public:
    void Set(Callback callback) {
      auto shared = callback ? std::make_shared<const Callback>(std::move(callback)) : nullptr;
      std::lock_guard lock(mutex_);
      callback_.swap(shared);
    }
    std::shared_ptr<const Callback> Get() {
      std::lock_guard lock(mutex_);
      return callback_;
    }

   private:
    std::mutex mutex_;
    std::shared_ptr<const Callback> callback_;
  };

  std::vector<std::unique_ptr<InputDriver>> drivers_;
  Replaceable<StateCallback> state_callback_;
  Replaceable<KeystrokeCallback> keystroke_callback_;
};

}  // namespace orvane::input
