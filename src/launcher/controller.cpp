/*
 * Reads one pad as buttons and a three-way stick and turns changes into presses. Raw input arrives
 * through OnRawInput, which keeps the last Sony report it could decode and the time it came.
 * TakePresses asks Read for the present state, which prefers XInput and falls back on that report
 * while it is fresh, and compares it with the state of the call before. RequestRawInput has to be
 * called first for the window to get raw input at all.
 */
#include "launcher/controller.h"

#include <xinput.h>

#include <cstddef>
#include <cstring>
#include <utility>
#include <vector>

namespace veyra {
namespace {

constexpr DWORD kSonyVendor = 0x054C;
// Enough for both layouts with a short head, as the later one ends at 8 + 2. The longer ones are
// checked against their own offsets.
constexpr size_t kShortestReport = 10;
constexpr int64_t kReportLifeNs = 2'000'000'000;
// What the raw input functions return on failure, which is -1 as an unsigned number.
constexpr UINT kFailed = ~UINT{0};

constexpr uint16_t kUp = XINPUT_GAMEPAD_DPAD_UP, kDown = XINPUT_GAMEPAD_DPAD_DOWN;
constexpr uint16_t kLeft = XINPUT_GAMEPAD_DPAD_LEFT, kRight = XINPUT_GAMEPAD_DPAD_RIGHT;

// Each is the first of two bytes.
struct ReportLayout {
  size_t stick_at;
  size_t buttons_at;
};

// A report that came over the air has an id of its own and a longer head.
ReportLayout LayoutOf(uint16_t product, uint8_t report_id) {
  const bool is_newer_pad = product == 0x0CE6 || product == 0x0DF2;
  if (is_newer_pad) return report_id == 0x31 ? ReportLayout{2, 9} : ReportLayout{1, 8};
  return report_id == 0x11 ? ReportLayout{3, 7} : ReportLayout{1, 5};
}

// The low four bits are a hat that turns clockwise from the top.
uint16_t DecodeButtons(unsigned bits) {
  // The entries from 8 on are zero, so a hat at rest or out of range gives no direction.
  constexpr uint16_t kHat[16] = {kUp,   kUp | kRight,  kRight, kDown | kRight,
                                 kDown, kDown | kLeft, kLeft,  kUp | kLeft};
  // Bits without an entry, such as 0x0400 and 0x0800, are dropped.
  constexpr std::pair<unsigned, uint16_t> kButtons[] = {{0x0010, XINPUT_GAMEPAD_X},
                                                        {0x0020, XINPUT_GAMEPAD_A},
                                                        {0x0040, XINPUT_GAMEPAD_B},
                                                        {0x0080, XINPUT_GAMEPAD_Y},
                                                        {0x0100, XINPUT_GAMEPAD_LEFT_SHOULDER},
                                                        {0x0200, XINPUT_GAMEPAD_RIGHT_SHOULDER},
                                                        {0x1000, XINPUT_GAMEPAD_BACK},
                                                        {0x2000, XINPUT_GAMEPAD_START},
                                                        {0x4000, XINPUT_GAMEPAD_LEFT_THUMB},
                                                        {0x8000, XINPUT_GAMEPAD_RIGHT_THUMB}};
  uint16_t buttons = kHat[bits & 0xF];
  for (const auto& [bit, button] : kButtons) {
    if (bits & bit) buttons |= button;
  }
  return buttons;
}

int32_t DirectionOfByte(uint8_t position) {
  // 0 to 69 gives -1, 70 to 185 gives 0, and 186 to 255 gives +1.
  constexpr uint8_t kFirstAtRest = 70, kLastAtRest = 185;
  return (position > kLastAtRest) - (position < kFirstAtRest);
}

int32_t DirectionOfAxis(SHORT position) {
  // The threshold itself is still at rest: 16000 gives 0 and 16001 gives +1.
  constexpr SHORT kThreshold = 16'000;
  return (position > kThreshold) - (position < -kThreshold);
}

uint16_t StickAsButtons(const PadState& pad) {
  return (pad.stick_y > 0 ? kUp : 0) | (pad.stick_y < 0 ? kDown : 0) |
         (pad.stick_x < 0 ? kLeft : 0) | (pad.stick_x > 0 ? kRight : 0);
}

// Empty when it cannot be read.
std::vector<uint8_t> ReadRawInput(HRAWINPUT input) {
  // The first call only asks for the size. If the second one fails or copies another amount, the
  // result is empty.
  UINT size = 0;
  if (GetRawInputData(input, RID_INPUT, nullptr, &size, sizeof(RAWINPUTHEADER)) == kFailed)
    return {};
  std::vector<uint8_t> bytes(size);
  const UINT copied =
      GetRawInputData(input, RID_INPUT, bytes.data(), &size, sizeof(RAWINPUTHEADER));
  return copied == bytes.size() ? bytes : std::vector<uint8_t>();
}

std::optional<uint16_t> SonyProductOf(HANDLE device) {
  // Windows wants cbSize set before the call. The hid part is valid only for a HID device, which
  // OnRawInput makes sure of beforehand.
  RID_DEVICE_INFO information{.cbSize = sizeof information};
  UINT size = sizeof information;
  if (GetRawInputDeviceInfoW(device, RIDI_DEVICEINFO, &information, &size) == kFailed ||
      information.hid.dwVendorId != kSonyVendor) {
    return std::nullopt;
  }
  return static_cast<uint16_t>(information.hid.dwProductId);
}

}  // namespace

std::optional<PadState> DecodeSonyReport(uint16_t product, std::span<const uint8_t> report) {
  if (report.size() < kShortestReport) return std::nullopt;
  const auto [stick_at, buttons_at] = LayoutOf(product, report[0]);
  if (report.size() < buttons_at + 2) return std::nullopt;
  // The first byte is the low one: 0x28 and 0x01 make 0x0128. The raw vertical axis grows
  // downwards, hence the minus.
  return PadState{.buttons = DecodeButtons(report[buttons_at] | report[buttons_at + 1] << 8),
                  .stick_x = DirectionOfByte(report[stick_at]),
                  .stick_y = -DirectionOfByte(report[stick_at + 1])};
}

void Controller::RequestRawInput(HWND window) {
  constexpr WORD kDesktopPage = 1, kJoystick = 4, kGamePad = 5;
  const RAWINPUTDEVICE devices[] = {{kDesktopPage, kJoystick, RIDEV_INPUTSINK, window},
                                    {kDesktopPage, kGamePad, RIDEV_INPUTSINK, window}};
  RegisterRawInputDevices(devices, std::size(devices), sizeof devices[0]);
}

void Controller::OnRawInput(HRAWINPUT input, int64_t now_ns) {
  constexpr size_t kReportsAt = offsetof(RAWINPUT, data.hid.bRawData);
  const std::vector<uint8_t> bytes = ReadRawInput(input);
  if (bytes.size() < kReportsAt) return;
  RAWINPUT head{};
  // Copied out because the byte buffer is not a RAWINPUT object. Only the part before the reports
  // is filled in.
  std::memcpy(&head, bytes.data(), kReportsAt);
  if (head.header.dwType != RIM_TYPEHID) return;
  const std::optional<uint16_t> product = SonyProductOf(head.header.hDevice);
  if (!product) return;

  const size_t report_size = head.data.hid.dwSizeHid;
  auto rest = std::span(bytes).subspan(kReportsAt);
  // One message may hold several reports, and the last that can be decoded wins. The size check
  // ends the loop if there are fewer bytes than the count promises.
  for (DWORD i = 0; i < head.data.hid.dwCount && rest.size() >= report_size; ++i) {
    if (const auto state = DecodeSonyReport(*product, rest.first(report_size))) {
      hid_state_ = state;
      hid_report_ns_ = now_ns;
    }
    rest = rest.subspan(report_size);
  }
}

PadState Controller::Read(int64_t now_ns) const {
  if (XINPUT_STATE state; XInputGetState(0, &state) == ERROR_SUCCESS) {
    return {state.Gamepad.wButtons, DirectionOfAxis(state.Gamepad.sThumbLX),
            DirectionOfAxis(state.Gamepad.sThumbLY)};
  }
  // A pad that has sent nothing for two seconds counts as released, so one that was unplugged does
  // not hold its buttons down for ever.
  return hid_state_ && now_ns - hid_report_ns_ < kReportLifeNs ? *hid_state_ : PadState{};
}

uint16_t Controller::TakePresses(int64_t now_ns) {
  const PadState pad = Read(now_ns);
  const PadState previous = std::exchange(previous_, pad);
  // Buttons and stick are compared apart, so pushing the stick down while the D-pad is held down
  // is still a press. A stick thrown from left to right at once gives right.
  return (pad.buttons & ~previous.buttons) | (StickAsButtons(pad) & ~StickAsButtons(previous));
}

}  // namespace veyra
