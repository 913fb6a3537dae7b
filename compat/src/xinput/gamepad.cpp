/*
 * Translates SDL's gamepads into XInput's terms: states, capabilities, motor speeds and
 * keystrokes. A pad's state is read whole, button by button and axis by axis, and KeysOf reduces
 * it to 34 bits, one per key. PadHistory takes such states from SDL's event watch and keeps those
 * whose keys differ from the pad's last entry; KeystrokeSource compares the keys with those it has
 * reported. Where both locks are needed, SDL's lock of the pads comes before the history's mutex.
 * Wanted motor speeds stay with each pad, so that a rest can silence them and its end bring them
 * back.
 */
#include <SDL3/SDL_events.h>
#include <SDL3/SDL_gamepad.h>
#include <SDL3/SDL_properties.h>
#include <compat/gamepad.h>

#include <algorithm>
#include <atomic>
#include <bit>
#include <iterator>
#include <utility>

namespace compat {
namespace {

// In the order of SDL_GamepadButton.
constexpr WORD kButtonBits[] = {
    XINPUT_GAMEPAD_A,
    XINPUT_GAMEPAD_B,
    XINPUT_GAMEPAD_X,
    XINPUT_GAMEPAD_Y,
    XINPUT_GAMEPAD_BACK,
    XINPUT_GAMEPAD_GUIDE,
    XINPUT_GAMEPAD_START,
    XINPUT_GAMEPAD_LEFT_THUMB,
    XINPUT_GAMEPAD_RIGHT_THUMB,
    XINPUT_GAMEPAD_LEFT_SHOULDER,
    XINPUT_GAMEPAD_RIGHT_SHOULDER,
    XINPUT_GAMEPAD_DPAD_UP,
    XINPUT_GAMEPAD_DPAD_DOWN,
    XINPUT_GAMEPAD_DPAD_LEFT,
    XINPUT_GAMEPAD_DPAD_RIGHT,
    XINPUT_GAMEPAD_GUIDE,  // share, microphone or capture
    XINPUT_GAMEPAD_Y,      // the four paddles
    XINPUT_GAMEPAD_B,
    XINPUT_GAMEPAD_X,
    XINPUT_GAMEPAD_A,
    XINPUT_GAMEPAD_GUIDE,  // the touchpad
};

// Keys are numbered: the sixteen bits of the buttons, the two triggers, and each stick's
// directions.
constexpr int kFirstTriggerKey = 16;
// Sixteen buttons and two triggers come before, and eight directions follow: 18 to 25, then 26 to
// 33 for the right stick.
constexpr int kLeftStickKeys = 18;
constexpr int kRightStickKeys = 26;
// Indexed by key number, so the order must match the bits that KeysOf sets. The zeros at 10 and 11
// are never looked up, as kButtonsWithKeys leaves out these bits.
constexpr WORD kVirtualKeys[] = {
    0x5810, 0x5811, 0x5812, 0x5813, 0x5814, 0x5815, 0x5816, 0x5817,  // D-pad, Start, Back, thumbs
    0x5805, 0x5804, 0,      0,      0x5800, 0x5801, 0x5802, 0x5803,  // shoulders, A, B, X, Y
    0x5806, 0x5807,                                                  // triggers
    0x5820, 0x5821, 0x5822, 0x5823, 0x5824, 0x5825, 0x5826, 0x5827,  // left stick
    0x5830, 0x5831, 0x5832, 0x5833, 0x5834, 0x5835, 0x5836, 0x5837,  // right stick
};
constexpr WORD kButtonsWithKeys = 0xF3FF;

constexpr BYTE kTriggerThreshold = 32;
constexpr int kStickThreshold = 19968;
constexpr uint32_t kFirstRepeatMilliseconds = 400;
constexpr uint32_t kNextRepeatMilliseconds = 100;
constexpr uint32_t kPauseMilliseconds = 500;

// One bit at most: up, down, right, left, up-left, up-right, down-right, down-left.
uint64_t DirectionOf(SHORT x, SHORT y) {
  // Rows go by y from low to high, columns by x. With x = 20000 and y = 0 it is row 1, column 2:
  // bit 2, right. For the left stick that becomes key 20, 0x5822.
  constexpr uint8_t kDirections[3][3] = {
      {1 << 7, 1 << 1, 1 << 6}, {1 << 3, 0, 1 << 2}, {1 << 4, 1 << 0, 1 << 5}};
  // ~19968 is -19969, so the outer thirds begin at 19969 and -19970, which are each other's
  // complement, just as ApplySdlAxis turns y around.
  const auto third = [](int value) {
    return value > kStickThreshold ? 2 : value < ~kStickThreshold ? 0 : 1;
  };
  return kDirections[third(y)][third(x)];
}

uint64_t KeysOf(const XINPUT_GAMEPAD& pad) {
  return (pad.wButtons & kButtonsWithKeys) |
         uint64_t{pad.bLeftTrigger >= kTriggerThreshold} << kFirstTriggerKey |
         uint64_t{pad.bRightTrigger >= kTriggerThreshold} << (kFirstTriggerKey + 1) |
         DirectionOf(pad.sThumbLX, pad.sThumbLY) << kLeftStickKeys |
         DirectionOf(pad.sThumbRX, pad.sThumbRY) << kRightStickKeys;
}

// One switch for all pads; UpdateMotors reads it each time, so speeds asked for during a rest are
// stored but not felt.
std::atomic<bool> are_motors_resting = false;
// Kept with the pad: the one that comes next has been asked for nothing.
constexpr char kWantedSpeeds[] = "compat.wanted_speeds";

// The left speed is in the upper 16 bits, the right one in the lower: 0x1234 and 0x00FF are kept
// as 0x123400FF. A pad that was never asked has 0.
bool UpdateMotors(SDL_Gamepad* gamepad) {
  constexpr uint32_t kUntilTheNextRequest = 0;
  const Sint64 wanted = SDL_GetNumberProperty(SDL_GetGamepadProperties(gamepad), kWantedSpeeds, 0);
  const auto speeds = are_motors_resting ? 0 : static_cast<uint32_t>(wanted);
  return SDL_RumbleGamepad(gamepad, speeds >> 16, speeds & 0xFFFF, kUntilTheNextRequest);
}

// As every call of XInput does: it starts SDL, opens the pads that have come, and has SDL tell what
// all have done.
void LookAtPads() {
  XINPUT_CAPABILITIES unused;
  XInputGetCapabilities(0, 0, &unused);
}

template <typename Use>
void ForEachOpenPad(Use use) {
  // Held through every call of use, which may take it again, as SDL lets a thread lock it
  // repeatedly.
  SDL_LockJoysticks();  // or one may be closed meanwhile
  SDL_JoystickID* const present = SDL_GetGamepads(nullptr);
  for (const SDL_JoystickID* id = present; id && *id; ++id) {
    // Pads that are present but not opened give null and are passed over.
    if (SDL_Gamepad* const gamepad = SDL_GetGamepadFromID(*id)) use(gamepad);
  }
  SDL_free(present);
  SDL_UnlockJoysticks();
}

}  // namespace

// A button beyond the table gives 0, which changes nothing when it is added to a state.
WORD BitOfSdlButton(int button) {
  return button >= 0 && button < std::ssize(kButtonBits) ? kButtonBits[button] : 0;
}

void ApplySdlAxis(XINPUT_GAMEPAD& pad, int axis, int16_t value) {
  // The complement maps -32768 to 32767, where a negation would overflow. The centre, 0, becomes
  // -1.
  const auto upward = static_cast<SHORT>(~value);  // SDL's y grows downward
  // SDL's triggers go from 0 to 32767: 32767 >> 7 is 255, and 4096 >> 7 is 32, just enough for
  // kTriggerThreshold.
  const auto pull = static_cast<BYTE>(static_cast<uint16_t>(value) >> 7);
  switch (axis) {
    case SDL_GAMEPAD_AXIS_LEFTX:
      pad.sThumbLX = value;
      break;
    case SDL_GAMEPAD_AXIS_LEFTY:
      pad.sThumbLY = upward;
      break;
    case SDL_GAMEPAD_AXIS_RIGHTX:
      pad.sThumbRX = value;
      break;
    case SDL_GAMEPAD_AXIS_RIGHTY:
      pad.sThumbRY = upward;
      break;
    case SDL_GAMEPAD_AXIS_LEFT_TRIGGER:
      pad.bLeftTrigger = pull;
      break;
    case SDL_GAMEPAD_AXIS_RIGHT_TRIGGER:
      pad.bRightTrigger = pull;
      break;
  }
}

XINPUT_GAMEPAD StateOf(SDL_Gamepad* gamepad) {
  XINPUT_GAMEPAD pad = {};
  for (int button = 0; button < SDL_GAMEPAD_BUTTON_COUNT; ++button) {
    if (SDL_GetGamepadButton(gamepad, static_cast<SDL_GamepadButton>(button))) {
      // Several SDL buttons share a bit. As the whole pad is read, letting go of a paddle does not
      // release A while the A button itself is down.
      pad.wButtons |= BitOfSdlButton(button);
    }
  }
  for (int axis = 0; axis < SDL_GAMEPAD_AXIS_COUNT; ++axis) {
    ApplySdlAxis(pad, axis, SDL_GetGamepadAxis(gamepad, static_cast<SDL_GamepadAxis>(axis)));
  }
  return pad;
}

XINPUT_CAPABILITIES CapabilitiesOf(SDL_Gamepad* gamepad) {
  constexpr SDL_GamepadButton kNavigation[] = {
      SDL_GAMEPAD_BUTTON_START,     SDL_GAMEPAD_BUTTON_BACK,      SDL_GAMEPAD_BUTTON_DPAD_UP,
      SDL_GAMEPAD_BUTTON_DPAD_DOWN, SDL_GAMEPAD_BUTTON_DPAD_LEFT, SDL_GAMEPAD_BUTTON_DPAD_RIGHT};
  // All six are needed; a pad that lacks one of them is marked as having no navigation.
  const bool navigates = std::ranges::all_of(
      kNavigation, [&](SDL_GamepadButton button) { return SDL_GamepadHasButton(gamepad, button); });
  const bool is_wireless =
      SDL_GetGamepadConnectionState(gamepad) == SDL_JOYSTICK_CONNECTION_WIRELESS;
  // The ranges are the same for every pad: -1 sets all bits of a stick's value, as 0xFF does for a
  // trigger.
  return {.Type = XINPUT_DEVTYPE_GAMEPAD,
          .SubType = XINPUT_DEVSUBTYPE_GAMEPAD,
          .Flags = static_cast<WORD>((is_wireless ? XINPUT_CAPS_WIRELESS : 0) |
                                     (navigates ? 0 : XINPUT_CAPS_NO_NAVIGATION)),
          .Gamepad = {kButtonsWithKeys, 0xFF, 0xFF, -1, -1, -1, -1},
          .Vibration = {0xFFFF, 0xFFFF}};
}

void DropSdlGamepadEvents() {
  // Takes in the events of joysticks and gamepads, which lie between these two numbers. The
  // history loses nothing, since its watch has seen them on their way into the queue.
  SDL_FlushEvents(SDL_EVENT_JOYSTICK_AXIS_MOTION, SDL_EVENT_FINGER_DOWN - 1);
}

bool RunMotors(SDL_Gamepad* gamepad, WORD left, WORD right) {
  // Storing and sending belong together, or two callers could leave the motors running at other
  // speeds than those stored.
  SDL_LockJoysticks();
  SDL_SetNumberProperty(SDL_GetGamepadProperties(gamepad), kWantedSpeeds,
                        uint32_t{left} << 16 | right);
  const bool is_accepted = UpdateMotors(gamepad);
  SDL_UnlockJoysticks();
  return is_accepted;
}

void RestMotors(bool are_resting) {
  // The flag changes before any pad is touched, so a RunMotors that comes in between already
  // follows it. Asking for the same again does nothing.
  if (are_motors_resting.exchange(are_resting) == are_resting) return;
  LookAtPads();
  ForEachOpenPad(&UpdateMotors);
}

PadHistory::PadHistory() {
  LookAtPads();
  // Watching begins before the present states are added, so no change falls in between; a state
  // that comes twice is dropped by Add.
  SDL_AddEventWatch(&Watch, this);
  ForEachOpenPad([this](SDL_Gamepad* gamepad) { Add(gamepad); });
}

PadHistory::~PadHistory() {
  // SDL would otherwise go on calling Watch with a pointer to a dead object.
  SDL_RemoveEventWatch(&Watch, this);
}

std::vector<PadHistory::Entry> PadHistory::Take() {
  // Must come before the lock: it can make SDL call Watch, and Add then takes the mutex itself.
  LookAtPads();
  std::lock_guard lock(mutex_);
  return std::exchange(entries_, {});
}

// SDL holds its lock of the pads, and has changed the state already.
bool PadHistory::Watch(void* history, SDL_Event* event) {
  if (event->type >= SDL_EVENT_GAMEPAD_AXIS_MOTION && event->type <= SDL_EVENT_GAMEPAD_BUTTON_UP) {
    // Events of axes and buttons have the pad's number at the same place as those of devices, so
    // gdevice serves for all three.
    static_cast<PadHistory*>(history)->Add(SDL_GetGamepadFromID(event->gdevice.which));
  }
  return true;
}

void PadHistory::Add(SDL_Gamepad* gamepad) {
  const Entry entry = {SDL_GetGamepadID(gamepad), StateOf(gamepad)};
  std::lock_guard lock(mutex_);
  // A stick is never quite still, and it may be long until somebody takes this.
  const auto last = std::find_if(entries_.rbegin(), entries_.rend(),
                                 [&](const Entry& other) { return other.pad == entry.pad; });
  // Only a change of keys is worth an entry: a trigger going from 10 to 40 is kept, a stick from
  // 100 to 5000 is not. The first state after a Take always is, as the list is empty.
  if (last != entries_.rend() && KeysOf(last->state) == KeysOf(entry.state)) return;
  entries_.push_back(entry);
}

// Gives one keystroke at most, so a caller asks until nothing comes. A due repeat goes first, then
// releases, then presses, the lowest key first. A stick that goes from up to up-right thus
// releases key 18 in one call and presses key 23 in the next.
std::optional<XINPUT_KEYSTROKE> KeystrokeSource::Next(const XINPUT_GAMEPAD& pad, DWORD port,
                                                      uint32_t milliseconds) {
  const auto keystroke = [&](int key, WORD flags) {
    return XINPUT_KEYSTROKE{kVirtualKeys[key], 0, flags, static_cast<BYTE>(port), 0};
  };
  const uint64_t keys = KeysOf(pad);
  const bool is_held = phase_ != Phase::kIdle && (keys >> repeated_key_ & 1) != 0;
  // After a pause the first look may still show the pad as it was before.
  const bool has_paused =
      milliseconds - std::exchange(last_call_, milliseconds) > kPauseMilliseconds;
  // The wait starts anew, so a key that seems held after more than 500 ms without a call is not
  // repeated at once. The unsigned difference also holds when the clock wraps.
  if (is_held && has_paused) {
    phase_ = Phase::kHeld;
    stamp_ = milliseconds;
  }
  const uint32_t delay =
      phase_ == Phase::kHeld ? kFirstRepeatMilliseconds : kNextRepeatMilliseconds;
  // A key pressed at 1000 and looked at every 10 ms repeats at 1410, then at 1520. Counting from
  // now, not from when it was due, keeps late calls from causing a burst.
  if (is_held && milliseconds - stamp_ > delay) {
    phase_ = Phase::kRepeating;
    stamp_ = milliseconds;
    return keystroke(repeated_key_, XINPUT_KEYSTROKE_KEYDOWN | XINPUT_KEYSTROKE_REPEAT);
  }

  if (const uint64_t released = reported_keys_ & ~keys) {
    const int key = std::countr_zero(released);
    reported_keys_ ^= uint64_t{1} << key;
    // Any release ends the repeating, even if the repeated key is still down; only another press
    // starts it again.
    phase_ = Phase::kIdle;
    return keystroke(key, XINPUT_KEYSTROKE_KEYUP);
  }
  if (const uint64_t pressed = keys & ~reported_keys_) {
    // The newest press takes over the repeating from the key before it.
    repeated_key_ = std::countr_zero(pressed);
    reported_keys_ ^= uint64_t{1} << repeated_key_;
    phase_ = Phase::kHeld;
    stamp_ = milliseconds;
    return keystroke(repeated_key_, XINPUT_KEYSTROKE_KEYDOWN);
  }
  return std::nullopt;
}

}  // namespace compat
