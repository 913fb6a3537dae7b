/*
 * Serves real gamepads through SDL. An event watch copies gamepad events into a queue as they
 * occur, and each poll first applies that queue to the slots, then answers from the slot of the
 * user. Two mutexes divide the work: one guards the queue and is held only briefly, the other
 * guards the slots and stays locked until the poll has its answer. Where both are needed, the one
 * for the slots is taken first. SDL starts with the first window and outlives it.
 */
#include <SDL3/SDL_init.h>
#include <SDL3/SDL_version.h>
#include <compat/sdl.h>
#include <orvane/core/cvar.h>
#include <orvane/core/log.h>
#include <orvane/input/sdl/sdl_input_driver.h>
#include <orvane/platform/clock.h>
#include <orvane/ui/window.h>

#include <algorithm>
#include <filesystem>
#include <string>
#include <utility>

#include "input/host_records.h"

ORVANE_CVAR(std::string, hid_mappings_file, "gamecontrollerdb.txt", "Input",
            "Path to SDL gamecontroller mappings file");

namespace orvane::input::sdl {
namespace {

constexpr uint32_t kEventsPerFlush = 64;

void LoadMappings(const std::string& path) {
  if (path.empty()) return;
  // The warning is for a file known to be missing. If the check itself fails, SDL gets to try the
  // path, and a negative count reports the failure.
  if (std::error_code error; !std::filesystem::exists(path, error) && !error) {
    log::Warn(log::core_category(), "SDL GameControllerDB: file '{}' does not exist.", path);
  } else if (const int count = SDL_AddGamepadMappingsFromFile(path.c_str()); count < 0) {
    log::Error(log::core_category(), "SDL GameControllerDB: error loading file '{}': {}.", path,
               count);
  } else {
    log::Info(log::core_category(), "SDL GameControllerDB: loaded {} mappings.", count);
  }
}

}  // namespace

// SDL is quit only here, since a window that closes must not wait: to quit SDL is to wait for a
// thread that starts or quits its audio, and that thread may wait for a sound server.
SDLInputDriver::~SDLInputDriver() {
  // The pads must be closed while SDL's gamepad part is still running. The two parts then stop in
  // the reverse of the order in which they started.
  OnWindowUnavailable();
  if (has_gamepads_) compat::QuitSdl(SDL_INIT_GAMEPAD);
  if (has_events_) compat::QuitSdl(SDL_INIT_EVENTS);
}

X_STATUS SDLInputDriver::Setup() {
  log::Info(log::core_category(), "SDL: Using version {}.{}.{}", SDL_MAJOR_VERSION,
            SDL_MINOR_VERSION, SDL_MICRO_VERSION);
  return X_STATUS_SUCCESS;
}

// Coming and going

void SDLInputDriver::OnWindowAvailable(ui::Window* window) {
  if (!window || window_) return;
  window_ = window;
  window->AddListener(this);
  // Waits for StartSDL to finish on the window's thread, so the driver is ready when this returns.
  window->app_context().CallInUIThreadSynchronous([this] { StartSDL(); });
}

void SDLInputDriver::StartSDL() {
  // The flags outlast a window, so a part that has started is not started again for the next one,
  // and the destructor quits it once.
  has_events_ = has_events_ || compat::StartSdl(SDL_INIT_EVENTS);
  if (!has_events_) {
    log::Error(log::core_category(), "SDL: Failed to init events subsystem: {}", SDL_GetError());
    return;
  }
  // Watching begins before the gamepad part starts, so pads announced during that start are not
  // missed.
  SDL_AddEventWatch(&EventWatch, this);
  has_gamepads_ = has_gamepads_ || compat::StartSdl(SDL_INIT_GAMEPAD);
  if (!has_gamepads_) {
    log::Error(log::core_category(), "SDL: Failed to init gamecontroller subsystem: {}",
               SDL_GetError());
    return;
  }
  // Comes before the pads are listed, because SDL treats a joystick as a gamepad only if it has a
  // mapping for it.
  LoadMappings(cvars::hid_mappings_file());

  // SDL announces a pad once, and that may have been to the launcher.
  SDL_JoystickID* const present = SDL_GetGamepads(nullptr);
  // The list ends with a zero id, and is null if SDL could not make it. A pad that SDL also
  // announces is then queued twice, which does no harm: the second addition finds its id in a slot
  // and returns.
  for (const SDL_JoystickID* id = present; id && *id; ++id) {
    QueueEvent({.gdevice = {.type = SDL_EVENT_GAMEPAD_ADDED, .which = *id}});
  }
  SDL_free(present);
  // SDL_PumpEvents would also use SDL's audio, which another thread may be starting anew.
  controller_update_.Open(window_->app_context(), &SDL_UpdateGamepads);
  log::Info(log::core_category(), "SDL input driver initialized successfully");
}

void SDLInputDriver::OnWindowUnavailable() {
  if (!window_) return;
  std::exchange(window_, nullptr)->RemoveListener(this);
  controller_update_.Close();
  // SDL goes on running.
  if (has_events_) SDL_RemoveEventWatch(&EventWatch, this);
  {
    // The locks are taken in the same order as in ProcessQueuedEvents; the reverse could leave two
    // threads waiting for each other. The watch is already gone, so no new event arrives after the
    // queue is cleared.
    std::scoped_lock lock(state_mutex_);
    for (ControllerSlot& slot : slots_) {
      if (slot.gamepad) {
        compat::RunMotors(slot.gamepad, 0, 0);  // closing does that only for the last user
        SDL_CloseGamepad(slot.gamepad);
      }
      slot = {};
    }
    std::scoped_lock event_lock(event_mutex_);
    queued_events_.clear();
  }
}

// Events

bool SDLInputDriver::EventWatch(void* driver, SDL_Event* event) {
  // The range takes in joystick events as well as gamepad events; HandleEventLocked passes over
  // the types that it does not use.
  if (event->type >= SDL_EVENT_JOYSTICK_AXIS_MOTION && event->type < SDL_EVENT_FINGER_DOWN) {
    static_cast<SDLInputDriver*>(driver)->QueueEvent(*event);
  }
  return false;
}

void SDLInputDriver::QueueEvent(const SDL_Event& event) {
  // A watch sees events go by, but SDL still keeps them in its own queue, which nothing here
  // reads. The 65th event since the last flush triggers the next one, so they do not pile up.
  if (++watched_event_count_ > kEventsPerFlush) {
    compat::DropSdlGamepadEvents();
    watched_event_count_ = 0;
  }
  // Only the queue's mutex is taken, and no SDL call is made under it. SDL can thus deliver an
  // event while a poll is holding the slots.
  std::scoped_lock lock(event_mutex_);
  queued_events_.push_back(event);
}

std::unique_lock<std::mutex> SDLInputDriver::ProcessQueuedEvents() {
  compat::UseSdlOnThisThread();
  // Taken first, or two threads could apply a press and its release in the wrong order.
  std::unique_lock lock(state_mutex_);
  {
    std::scoped_lock event_lock(event_mutex_);
    // Swapping keeps the lock short, and the two vectors trade places on each poll, so their
    // memory is reused.
    taken_events_.swap(queued_events_);
  }
  for (const SDL_Event& event : taken_events_) HandleEventLocked(event);
  taken_events_.clear();
  // The lock goes to the caller, who must keep it for as long as it uses a slot; otherwise another
  // poll could change or close the pad meanwhile.
  return lock;
}

void SDLInputDriver::HandleEventLocked(const SDL_Event& event) {
  switch (event.type) {
    case SDL_EVENT_GAMEPAD_AXIS_MOTION:
      if (ControllerSlot* const slot = FindSlotByJoystickId(event.gaxis.which)) {
        compat::ApplySdlAxis(slot->state.Gamepad, event.gaxis.axis, event.gaxis.value);
        slot->has_changed = true;
      }
      break;
    case SDL_EVENT_GAMEPAD_BUTTON_DOWN:
    case SDL_EVENT_GAMEPAD_BUTTON_UP:
      return OnControllerDeviceButtonChangedLocked(event.gbutton);
    case SDL_EVENT_GAMEPAD_ADDED:
      return OnControllerDeviceAddedLocked(event.gdevice.which);
    case SDL_EVENT_GAMEPAD_REMOVED:
      return OnControllerDeviceRemovedLocked(event.gdevice.which);
  }
}

SDLInputDriver::ControllerSlot* SDLInputDriver::FindSlotByJoystickId(SDL_JoystickID id) {
  const auto found = std::ranges::find_if(slots_, [&](const ControllerSlot& slot) {
    // An empty slot has no gamepad to ask for an id, so it is passed over. This is also how events
    // from pads without a slot are dropped.
    return slot.gamepad && SDL_GetGamepadID(slot.gamepad) == id;
  });
  return found == slots_.end() ? nullptr : &*found;
}

void SDLInputDriver::OnControllerDeviceButtonChangedLocked(const SDL_GamepadButtonEvent& event) {
  ControllerSlot* const slot = FindSlotByJoystickId(event.which);
  if (!slot) return;
  const WORD bit = compat::BitOfSdlButton(event.button);
  if (bit == 0) {
    log::Info(log::core_category(), "SDL HID: Unknown button was pressed: {}.", event.button);
    return;
  }
  // Only the press is held back. A release still gets through, so switching the variable off while
  // the button is down does not leave it stuck.
  if (event.down && bit == XINPUT_GAMEPAD_GUIDE && !cvars::guide_button()) return;
  WORD& buttons = slot->state.Gamepad.wButtons;
  // Only the one bit changes: releasing 0x0010 from 0x1010 leaves 0x1000.
  buttons = event.down ? buttons | bit : buttons & ~bit;
  slot->has_changed = true;
}

void SDLInputDriver::OnControllerDeviceAddedLocked(SDL_JoystickID id) {
  if (FindSlotByJoystickId(id)) return;
  SDL_Gamepad* const gamepad = SDL_OpenGamepad(id);
  if (!gamepad) return;
  const char* const name = SDL_GetGamepadName(gamepad);
  log::Info(log::core_category(),
            "SDL OnControllerDeviceAdded: \"{}\", JoystickType({}), GameControllerType({}), "
            "VendorID(0x{:04X}), ProductID(0x{:04X})",
            name ? name : "",
            static_cast<int>(SDL_GetJoystickType(SDL_GetGamepadJoystick(gamepad))),
            static_cast<int>(SDL_GetGamepadType(gamepad)), SDL_GetGamepadVendor(gamepad),
            SDL_GetGamepadProduct(gamepad));

  int index = SDL_GetGamepadPlayerIndex(gamepad);
  // SDL's own player index is kept if it names a free slot; it is -1 for a pad that has none. If
  // two pads both claim 1, the second gets the lowest free slot, and SDL is told the new index.
  if (index < 0 || index >= std::ssize(slots_) || slots_[index].gamepad) {
    const auto free = std::ranges::find(slots_, nullptr, &ControllerSlot::gamepad);
    if (free == slots_.end()) {
      // The pad has been opened by now and no slot will own it, so it must be closed here.
      SDL_CloseGamepad(gamepad);
      log::Warn(log::core_category(), "SDL OnControllerDeviceAdded: Ignored. No free slots.");
      return;
    }
    index = static_cast<int>(free - slots_.begin());
    SDL_SetGamepadPlayerIndex(gamepad, index);
  }
  // Marked as changed so that the first active poll raises the packet number even before a button
  // is touched.
  slots_[index] = {.gamepad = gamepad, .has_changed = true};
  log::Info(log::core_category(), "SDL OnControllerDeviceAdded: Added at index {}.", index);
}

void SDLInputDriver::OnControllerDeviceRemovedLocked(SDL_JoystickID id) {
  ControllerSlot* const slot = FindSlotByJoystickId(id);
  // A pad that was turned away for lack of a slot ends up here when it is unplugged.
  if (!slot) {
    log::Warn(log::core_category(), "SDL OnControllerDeviceRemoved: Ignored. Unused device.");
    return;
  }
  SDL_CloseGamepad(slot->gamepad);
  *slot = {};
  log::Info(log::core_category(), "SDL OnControllerDeviceRemoved: Removed at player index {}.",
            slot - slots_.data());
}

// Polls

X_RESULT SDLInputDriver::GetCapabilities(uint32_t user_index, uint32_t, X_INPUT_CAPABILITIES* out) {
  if (user_index >= kUserCount || !out) return X_ERROR_BAD_ARGUMENTS;
  controller_update_.Make();
  const auto lock = ProcessQueuedEvents();
  SDL_Gamepad* const gamepad = slots_[user_index].gamepad;
  if (!gamepad) return X_ERROR_DEVICE_NOT_CONNECTED;
  XINPUT_CAPABILITIES capabilities = compat::CapabilitiesOf(gamepad);
  if (cvars::guide_button()) capabilities.Gamepad.wButtons |= XINPUT_GAMEPAD_GUIDE;
  *out = ToGuest(capabilities);
  return X_ERROR_SUCCESS;
}

X_RESULT SDLInputDriver::GetState(uint32_t user_index, X_INPUT_STATE* out) {
  if (user_index >= kUserCount) return X_ERROR_BAD_ARGUMENTS;
  const bool is_active = IsActive();
  if (is_active) controller_update_.Make();
  const auto lock = ProcessQueuedEvents();
  ControllerSlot& slot = slots_[user_index];
  if (!slot.gamepad) return X_ERROR_DEVICE_NOT_CONNECTED;
  // The number also rises when the game starts or stops listening, as the pad it sees may change
  // then. From 5, going inactive gives 6 with an empty pad, further inactive polls stay at 6, and
  // becoming active again gives 7.
  if (is_active != slot.was_active || (is_active && slot.has_changed)) {
    ++slot.state.dwPacketNumber;
    slot.was_active = is_active;
    slot.has_changed = false;
  }
  *out = ToGuest(slot.state);
  // Clears only the copy. The slot goes on following the pad, so a button still held shows again
  // once the game listens.
  if (!is_active) out->gamepad = {};
  return X_ERROR_SUCCESS;
}

X_RESULT SDLInputDriver::SetState(uint32_t user_index, X_INPUT_VIBRATION* vibration) {
  if (user_index >= kUserCount) return X_ERROR_BAD_ARGUMENTS;
  controller_update_.Make();
  const auto lock = ProcessQueuedEvents();
  SDL_Gamepad* const gamepad = slots_[user_index].gamepad;
  if (!gamepad) return X_ERROR_DEVICE_NOT_CONNECTED;
  return compat::RunMotors(gamepad, vibration->left_motor_speed, vibration->right_motor_speed)
             ? X_ERROR_SUCCESS
             : X_ERROR_FUNCTION_FAILED;
}

X_RESULT SDLInputDriver::GetKeystroke(uint32_t user_index, uint32_t, X_INPUT_KEYSTROKE* out) {
  const bool is_any = user_index == kAnyUser;
  if (!out || (user_index >= kUserCount && !is_any)) return X_ERROR_BAD_ARGUMENTS;
  const bool is_active = IsActive();
  if (is_active) controller_update_.Make();
  const auto lock = ProcessQueuedEvents();
  // A single user without a pad is an error, but a request for any user with no pads at all ends
  // as empty.
  if (!is_any && !slots_[user_index].gamepad) return X_ERROR_DEVICE_NOT_CONNECTED;

  // The cast keeps the low 32 bits, so the time starts over after about 49.7 days.
  const auto now = static_cast<uint32_t>(Clock::GuestUptimeMillis());
  for (uint32_t port = 0; port < kUserCount; ++port) {
    ControllerSlot& slot = slots_[port];
    if (!slot.gamepad || (!is_any && port != user_index)) continue;
    // An inactive game hands over an empty pad instead of skipping the slot, so buttons that are
    // held look released to the keystroke logic.
    const XINPUT_GAMEPAD pad = is_active ? slot.state.Gamepad : XINPUT_GAMEPAD{};
    // The first port with something to report ends the search, so a call returns one keystroke,
    // and lower ports come first when any user will do.
    if (const auto keystroke = slot.keystrokes.Next(pad, port, now)) {
      *out = ToGuest(*keystroke);
      return X_ERROR_SUCCESS;
    }
  }
  return X_ERROR_EMPTY;
}

}  // namespace orvane::input::sdl
