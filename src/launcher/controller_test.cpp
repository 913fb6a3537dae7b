/*
 * Checks the decoding of raw reports by a table and the presses by a virtual pad and by raw input
 * sent to a hidden window. Times are passed in as plain numbers, so nothing waits for a real
 * clock. The stick and button checks run in sequence, as each press depends on the state before
 * it.
 */
#include "launcher/controller.h"

#include <gtest/gtest.h>

#include <vector>

#include "launcher/testing/test_launcher.h"
#include "testing/virtual_pad.h"
#include "user/input.h"

namespace veyra {
namespace {

TEST(SonyReport, IsDecodedByProductAndFirstByte) {
  // In the first row, 0x31 puts the stick at 2 and the buttons at 9. There 0x0128 is a hat at
  // rest, A and the left shoulder, so 0x1100. The third is the same with the last byte cut off. In
  // the fourth and sixth, the id is the other pad's and means the short head.
  const struct {
    int line;
    uint16_t product;
    std::vector<uint8_t> report;
    std::optional<PadState> state;
  } kCases[] = {
      {__LINE__, 0x0CE6, {0x31, 0, 69, 186, 0, 0, 0, 0, 0, 0x28, 0x01}, {{0x1100, -1, -1}}},
      {__LINE__, 0x0DF2, {0x31, 0, 70, 185, 0, 0, 0, 0, 0, 0x41, 0x0E}, {{0x2209, 0, 0}}},
      {__LINE__, 0x0CE6, {0x31, 0, 128, 128, 0, 0, 0, 0, 0, 0x28}, {}},
      {__LINE__, 0x0CE6, {0x11, 186, 69, 0, 0, 0, 0, 0, 0x13, 0x10}, {{0x402A, 1, 1}}},
      {__LINE__, 0x05C4, {0x11, 0, 0, 255, 128, 0, 0, 0x85, 0x20, 0}, {{0x8016, 1, 0}}},
      {__LINE__, 0x05C4, {0x31, 128, 0, 0, 0, 0x07, 0x40, 0, 0, 0}, {{0x0045, 0, 1}}},
      {__LINE__, 0x05C4, {0x01, 128, 128, 0, 0, 0x0F, 0x80, 0, 0, 0}, {{0x0080, 0, 0}}},
      {__LINE__, 0x05C4, {0x01, 128, 128, 0, 0, 0x28, 0, 0, 0}, {}},
  };
  for (const auto& row : kCases) {
    EXPECT_EQ(DecodeSonyReport(row.product, row.report), row.state) << "line " << row.line;
  }
}

TEST(Controller, AHeldButtonOrStickIsOnePress) {
  orvane::testing::VirtualPad pad;
  Controller controller;
  pad.Press(SDL_GAMEPAD_BUTTON_DPAD_DOWN);
  EXPECT_EQ(controller.TakePresses(0), kDown);
  EXPECT_EQ(controller.TakePresses(0), 0);
  // Each move starts from the one before: 32767 is the same push held on, and -20000 counts again
  // because -16000 was at rest.
  const struct {
    int16_t position;
    uint16_t presses;
  } kMoves[] = {{16000, 0},      {16001, kRight}, {32767, 0},
                {-16001, kLeft}, {-16000, 0},     {-20000, kLeft}};
  for (const auto& [position, presses] : kMoves) {
    pad.Move(SDL_GAMEPAD_AXIS_LEFTX, position);
    EXPECT_EQ(controller.TakePresses(0), presses) << position;
  }
  pad.Move(SDL_GAMEPAD_AXIS_LEFTY, 30000);  // down, for SDL
  EXPECT_EQ(controller.TakePresses(0), kDown);
}

TEST(Controller, RawReportsCountWhileFreshAndWithoutXInput) {
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Raw"};
  RegisterClassExW(&description);
  const HWND window =
      CreateWindowExW(0, u"Raw", u"", WS_POPUP, 0, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
  Controller::RequestRawInput(window);
  Controller controller;
  const auto report_b_then_a = [&](DWORD vendor) {
    // Two reports in one message, B and then A, of which the later must win.
    const BYTE reports[] = {1, 128, 128, 0, 0, 0x48, 0, 0, 0, 0,
                            1, 128, 128, 0, 0, 0x28, 0, 0, 0, 0};
    compat::ReportRawInput({vendor, 0x05C4, 0, 1, 5}, reports, 10);
    MSG message;
    ASSERT_TRUE(PeekMessageW(&message, window, WM_INPUT, WM_INPUT, PM_REMOVE));
    controller.OnRawInput(reinterpret_cast<HRAWINPUT>(message.lParam), 0);
  };

  report_b_then_a(0x1234);
  EXPECT_EQ(controller.TakePresses(0), 0);
  report_b_then_a(0x054C);
  {
    // While XInput has a pad, the raw report is passed over, though it is fresh.
    const orvane::testing::VirtualPad pad;
    EXPECT_EQ(controller.TakePresses(0), 0);
  }
  // A report exactly two seconds old is too old. The time then goes back by a nanosecond to show
  // that the limit is sharp, and A counts as new because the call before saw nothing.
  EXPECT_EQ(controller.TakePresses(2'000'000'000), 0);
  EXPECT_EQ(controller.TakePresses(1'999'999'999), kA);
  DestroyWindow(window);
}

}  // namespace
}  // namespace veyra
