// The records through which games read their controllers. They are big-endian wherever they lie.
#pragma once

#include <orvane/core/endian.h>

#include <cstdint>

namespace orvane::input {

inline constexpr uint32_t kUserCount = 4;
inline constexpr uint32_t kAnyUser = 0xFF;

inline constexpr uint16_t X_INPUT_GAMEPAD_DPAD_UP = 0x0001;
inline constexpr uint16_t X_INPUT_GAMEPAD_DPAD_DOWN = 0x0002;
inline constexpr uint16_t X_INPUT_GAMEPAD_DPAD_LEFT = 0x0004;
inline constexpr uint16_t X_INPUT_GAMEPAD_DPAD_RIGHT = 0x0008;
inline constexpr uint16_t X_INPUT_GAMEPAD_START = 0x0010;
inline constexpr uint16_t X_INPUT_GAMEPAD_BACK = 0x0020;
inline constexpr uint16_t X_INPUT_GAMEPAD_LEFT_THUMB = 0x0040;
inline constexpr uint16_t X_INPUT_GAMEPAD_RIGHT_THUMB = 0x0080;
inline constexpr uint16_t X_INPUT_GAMEPAD_LEFT_SHOULDER = 0x0100;
inline constexpr uint16_t X_INPUT_GAMEPAD_RIGHT_SHOULDER = 0x0200;
inline constexpr uint16_t X_INPUT_GAMEPAD_GUIDE = 0x0400;
inline constexpr uint16_t X_INPUT_GAMEPAD_A = 0x1000;
inline constexpr uint16_t X_INPUT_GAMEPAD_B = 0x2000;
inline constexpr uint16_t X_INPUT_GAMEPAD_X = 0x4000;
inline constexpr uint16_t X_INPUT_GAMEPAD_Y = 0x8000;

inline constexpr uint16_t X_VK_PAD_A = 0x5800;
inline constexpr uint16_t X_VK_PAD_START = 0x5814;

inline constexpr uint16_t X_INPUT_KEYSTROKE_KEYDOWN = 0x0001;
inline constexpr uint16_t X_INPUT_KEYSTROKE_KEYUP = 0x0002;
inline constexpr uint16_t X_INPUT_KEYSTROKE_REPEAT = 0x0004;  // comes with KEYDOWN

struct X_INPUT_GAMEPAD {
  be_u16 buttons;
  uint8_t left_trigger;
  uint8_t right_trigger;
  be_i16 thumb_lx;  // to the right
  be_i16 thumb_ly;  // upward
  be_i16 thumb_rx;
  be_i16 thumb_ry;
};
static_assert(sizeof(X_INPUT_GAMEPAD) == 12);

struct X_INPUT_STATE {
  be_u32 packet_number;  // each driver counts by its own rule
  X_INPUT_GAMEPAD gamepad;
};
static_assert(sizeof(X_INPUT_STATE) == 16);

struct X_INPUT_VIBRATION {
  be_u16 left_motor_speed;  // the low-frequency one
  be_u16 right_motor_speed;
};
static_assert(sizeof(X_INPUT_VIBRATION) == 4);

struct X_INPUT_CAPABILITIES {
  uint8_t type;
  uint8_t sub_type;
  be_u16 flags;
  X_INPUT_GAMEPAD gamepad;  // the buttons that exist, and the bits that count in all else
  X_INPUT_VIBRATION vibration;
};
static_assert(sizeof(X_INPUT_CAPABILITIES) == 20);

struct X_INPUT_KEYSTROKE {
  be_u16 virtual_key;
  be_u16 unicode;
  be_u16 flags;
  uint8_t user_index;
  uint8_t hid_code;
};
static_assert(sizeof(X_INPUT_KEYSTROKE) == 8);

}  // namespace orvane::input
