/*
 * Puts several input drivers behind one input system. Create keeps the drivers whose Setup
 * succeeds, and their order in the list decides who is heard first. Capabilities, motors and
 * keystrokes go through AskInOrder and stop at the first final answer, while GetState asks all
 * drivers and merges what they report for the user. The callbacks see the merged state or the
 * found keystroke before the caller does, and Shutdown takes them away before it destroys the
 * drivers.
 */
#include <compat/gamepad.h>
#include <orvane/core/cvar.h>
#include <orvane/input/input_system.h>
#include <orvane/input/mnk/mnk_input_driver.h>
#include <orvane/input/nop/nop_input_driver.h>
#include <orvane/input/sdl/sdl_input_driver.h>
#include <orvane/input/xinput/xinput_input_driver.h>

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <string>

ORVANE_CVAR(std::string, input_backend, "sdl", "Input", "Input backend: sdl, xinput")
    .allowed({"sdl", "xinput"});
ORVANE_CVAR(bool, guide_button, false, "Input", "Enable guide button pass-through");

namespace orvane::input {
namespace {

using Drivers = std::vector<std::unique_ptr<InputDriver>>;

// Asks one driver after the other, up to an answer that is final. Without one, the user counts as
// connected when any driver knew of him.
template <typename Ask, typename IsFinal>
X_RESULT AskInOrder(const Drivers& drivers, Ask ask, IsFinal is_final) {
  X_RESULT otherwise = X_ERROR_DEVICE_NOT_CONNECTED;
  for (const auto& driver : drivers) {
    const X_RESULT result = ask(*driver);
    if (is_final(result)) return result;
    // Any other refusal is turned into X_ERROR_EMPTY, so a driver's own error code does not reach
    // the caller unless is_final accepts it.
    if (result != X_ERROR_DEVICE_NOT_CONNECTED) otherwise = X_ERROR_EMPTY;
  }
  return otherwise;
}

bool IsSuccess(X_RESULT result) {
  return result == X_ERROR_SUCCESS;
}

// Whatever is pressed further wins; of equals, the earlier driver's.
void Merge(X_INPUT_STATE& merged, const X_INPUT_STATE& state) {
  merged.packet_number = std::max<uint32_t>(merged.packet_number, state.packet_number);
  X_INPUT_GAMEPAD& pad = merged.gamepad;
  pad.buttons = pad.buttons | state.gamepad.buttons;
  pad.left_trigger = std::max(pad.left_trigger, state.gamepad.left_trigger);
  pad.right_trigger = std::max(pad.right_trigger, state.gamepad.right_trigger);
  for (const auto axis : {&X_INPUT_GAMEPAD::thumb_lx, &X_INPUT_GAMEPAD::thumb_ly,
                          &X_INPUT_GAMEPAD::thumb_rx, &X_INPUT_GAMEPAD::thumb_ry}) {
    // Widened to int because the size of -32768 does not fit into 16 bits; a full push to -32768
    // thus beats 32767.
    if (std::abs(int{state.gamepad.*axis}) > std::abs(int{pad.*axis}))
      pad.*axis = state.gamepad.*axis;
  }
}

}  // namespace

std::unique_ptr<system::IInputSystem> InputSystem::Create(bool tool_mode) {
  Drivers drivers;
  const auto add = [&](std::unique_ptr<InputDriver> driver) {
    // A driver that fails its Setup is destroyed here, and the system runs without it.
    if (driver->Setup() == X_STATUS_SUCCESS) drivers.push_back(std::move(driver));
  };
  if (!tool_mode) {
    // A value that matches neither name leaves the system without a gamepad driver.
    const std::string backend = cvars::input_backend();
    if (backend == "xinput") add(std::make_unique<xinput::XinputInputDriver>());
    if (backend == "sdl") add(std::make_unique<sdl::SDLInputDriver>());
    add(std::make_unique<mnk::MnkInputDriver>());
  }
  // Added last, so the others are asked before it; in tool mode it is the only one.
  add(std::make_unique<nop::NopInputDriver>());
  return std::make_unique<InputSystem>(std::move(drivers));
}

X_STATUS InputSystem::Setup() {
  RestMotors(false);  // the last game may have ended while it waited for an answer
  return X_STATUS_SUCCESS;
}

void InputSystem::Shutdown() {
  SetStateCallback({});
  SetKeystrokeCallback({});
  drivers_.clear();
}

void InputSystem::AttachWindow(ui::Window* window) {
  for (const auto& driver : drivers_) driver->OnWindowAvailable(window);
}

void InputSystem::DetachWindow() {
  for (const auto& driver : drivers_) driver->OnWindowUnavailable();
}

void InputSystem::SetActiveCallback(const std::function<bool()>& callback) {
  for (const auto& driver : drivers_) driver->SetActiveCallback(callback);
}

void InputSystem::ReleaseCursor() {
  for (const auto& driver : drivers_) driver->ReleaseCursor();
}

void InputSystem::RestMotors(bool are_resting) {
  compat::RestMotors(are_resting);
}

bool InputSystem::HasGamepad() {
  for (const auto& driver : drivers_) {
    if (!driver->ServesGamepads()) continue;
    X_INPUT_CAPABILITIES capabilities;
    for (uint32_t user = 0; user < kUserCount; ++user) {
      // GetState would run the state callback with each question; GetCapabilities does not.
      if (IsSuccess(driver->GetCapabilities(user, 0, &capabilities))) return true;
    }
  }
  return false;
}

X_RESULT InputSystem::GetCapabilities(uint32_t user_index, uint32_t flags,
                                      X_INPUT_CAPABILITIES* out) {
  return AskInOrder(
      drivers_, [&](InputDriver& driver) { return driver.GetCapabilities(user_index, flags, out); },
      IsSuccess);
}

X_RESULT InputSystem::SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) {
  return AskInOrder(
      drivers_, [&](InputDriver& driver) { return driver.SetState(user_index, vibration); },
      IsSuccess);
}

X_RESULT InputSystem::GetState(uint32_t user_index, X_INPUT_STATE* out) {
  std::optional<X_INPUT_STATE> merged;
  const auto merge = [&](InputDriver& driver) {
    X_INPUT_STATE state = {};
    const X_RESULT result = driver.GetState(user_index, &state);
    // The first state found is copied and then merged with itself, which changes nothing; later
    // ones add to it.
    if (IsSuccess(result)) Merge(merged ? *merged : merged.emplace(state), state);
    return result;
  };
  // Nothing is final, so each driver is asked. The result matters only when none succeeded, since
  // a success counts here as X_ERROR_EMPTY.
  const X_RESULT otherwise = AskInOrder(drivers_, merge, [](X_RESULT) { return false; });
  if (!merged) return otherwise;
  // Runs also for a caller that passes no record.
  if (const auto callback = state_callback_.Get()) (*callback)(user_index, *merged);
  if (out) *out = *merged;
  return X_ERROR_SUCCESS;
}

X_RESULT InputSystem::GetKeystroke(uint32_t user_index, uint32_t flags, X_INPUT_KEYSTROKE* out) {
  // An empty answer is final here: once a driver knows the user but has no keystroke, the later
  // drivers are not asked.
  const X_RESULT result = AskInOrder(
      drivers_, [&](InputDriver& driver) { return driver.GetKeystroke(user_index, flags, out); },
      [](X_RESULT answer) { return IsSuccess(answer) || answer == X_ERROR_EMPTY; });
  if (!IsSuccess(result) || !out) return result;
  const auto callback = keystroke_callback_.Get();
  // A callback that returns true takes the keystroke for itself: the caller gets X_ERROR_EMPTY,
  // although the record has been filled by then.
  return callback && (*callback)(user_index, *out) ? X_ERROR_EMPTY : X_ERROR_SUCCESS;
}

}  // namespace orvane::input
