// Gamepads on four ports. The same functions are those of the module "xinput1_4.dll", whose ordinal
// 100 is a state call that also reports the Guide button. From any thread.
#pragma once

#include <minwindef.h>
#include <winerror.h>

inline constexpr DWORD XUSER_MAX_COUNT = 4;
inline constexpr DWORD XUSER_INDEX_ANY = 255;

inline constexpr WORD XINPUT_GAMEPAD_DPAD_UP = 0x0001;
inline constexpr WORD XINPUT_GAMEPAD_DPAD_DOWN = 0x0002;
inline constexpr WORD XINPUT_GAMEPAD_DPAD_LEFT = 0x0004;
inline constexpr WORD XINPUT_GAMEPAD_DPAD_RIGHT = 0x0008;
inline constexpr WORD XINPUT_GAMEPAD_START = 0x0010;
inline constexpr WORD XINPUT_GAMEPAD_BACK = 0x0020;
inline constexpr WORD XINPUT_GAMEPAD_LEFT_THUMB = 0x0040;
inline constexpr WORD XINPUT_GAMEPAD_RIGHT_THUMB = 0x0080;
inline constexpr WORD XINPUT_GAMEPAD_LEFT_SHOULDER = 0x0100;
inline constexpr WORD XINPUT_GAMEPAD_RIGHT_SHOULDER = 0x0200;
inline constexpr WORD XINPUT_GAMEPAD_GUIDE = 0x0400;
inline constexpr WORD XINPUT_GAMEPAD_A = 0x1000;
inline constexpr WORD XINPUT_GAMEPAD_B = 0x2000;
inline constexpr WORD XINPUT_GAMEPAD_X = 0x4000;
inline constexpr WORD XINPUT_GAMEPAD_Y = 0x8000;

inline constexpr BYTE XINPUT_DEVTYPE_GAMEPAD = 1;
inline constexpr BYTE XINPUT_DEVSUBTYPE_GAMEPAD = 1;
inline constexpr WORD XINPUT_CAPS_WIRELESS = 0x0002;
inline constexpr WORD XINPUT_CAPS_NO_NAVIGATION = 0x0010;

inline constexpr WORD XINPUT_KEYSTROKE_KEYDOWN = 0x0001;
inline constexpr WORD XINPUT_KEYSTROKE_KEYUP = 0x0002;
inline constexpr WORD XINPUT_KEYSTROKE_REPEAT = 0x0004;

inline constexpr WORD VK_PAD_A = 0x5800;
inline constexpr WORD VK_PAD_B = 0x5801;
inline constexpr WORD VK_PAD_DPAD_UP = 0x5810;
inline constexpr WORD VK_PAD_DPAD_DOWN = 0x5811;
inline constexpr WORD VK_PAD_DPAD_LEFT = 0x5812;
inline constexpr WORD VK_PAD_DPAD_RIGHT = 0x5813;
inline constexpr WORD VK_PAD_START = 0x5814;
inline constexpr WORD VK_PAD_LTHUMB_UP = 0x5820;
inline constexpr WORD VK_PAD_LTHUMB_DOWN = 0x5821;
inline constexpr WORD VK_PAD_LTHUMB_RIGHT = 0x5822;
inline constexpr WORD VK_PAD_LTHUMB_LEFT = 0x5823;

struct XINPUT_GAMEPAD {
  WORD wButtons;
  BYTE bLeftTrigger;
  BYTE bRightTrigger;
  SHORT sThumbLX;
  SHORT sThumbLY;
  SHORT sThumbRX;
  SHORT sThumbRY;

  bool operator==(const XINPUT_GAMEPAD&) const = default;
};

struct XINPUT_STATE {
  DWORD dwPacketNumber;  // rises when the pad changes
  XINPUT_GAMEPAD Gamepad;
};

struct XINPUT_VIBRATION {
  WORD wLeftMotorSpeed;
  WORD wRightMotorSpeed;
};

struct XINPUT_CAPABILITIES {
  BYTE Type;
  BYTE SubType;
  WORD Flags;
  XINPUT_GAMEPAD Gamepad;
  XINPUT_VIBRATION Vibration;
};

struct XINPUT_KEYSTROKE {
  WORD VirtualKey;
  WCHAR Unicode;
  WORD Flags;
  BYTE UserIndex;
  BYTE HidCode;
};

// ERROR_DEVICE_NOT_CONNECTED for an empty port, ERROR_BAD_ARGUMENTS for none at all.
//
// While port 0 is empty and a window of the program has the focus on a real display, this function,
// but not the module's, gives the keyboard there: the arrows are the D-pad, Enter and Space are A,
// Escape and Backspace B, Q and F the shoulders.
DWORD XInputGetState(DWORD port, XINPUT_STATE* state);
DWORD XInputGetCapabilities(DWORD port, DWORD flags, XINPUT_CAPABILITIES* capabilities);
// The motors run until the next call.
DWORD XInputSetState(DWORD port, XINPUT_VIBRATION* vibration);
// Also for XUSER_INDEX_ANY. ERROR_EMPTY when there is no keystroke.
DWORD XInputGetKeystroke(DWORD port, DWORD reserved, XINPUT_KEYSTROKE* keystroke);
