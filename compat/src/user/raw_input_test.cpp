/*
 * Registers one hidden window for two usages, reports input for three, and follows the single
 * message that results back to its bytes and its device. The handle in that message leads to the
 * stored input, and the header of the input leads to the device, so each step needs the one
 * before.
 */
#include <gtest/gtest.h>

#include <cstring>

#include "input.h"

namespace compat {
namespace {

TEST(RawInput, ReachesTheWindowThatAskedForItsUsage) {
  const WNDCLASSEXW description{
      .cbSize = sizeof description, .lpfnWndProc = &DefWindowProcW, .lpszClassName = u"Raw"};
  RegisterClassExW(&description);
  const HWND window =
      CreateWindowExW(0, u"Raw", u"", WS_POPUP, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
  // Background input needs a window to go to.
  const RAWINPUTDEVICE without_target{1, 6, RIDEV_INPUTSINK, nullptr};
  EXPECT_FALSE(RegisterRawInputDevices(&without_target, 1, sizeof without_target));
  const RAWINPUTDEVICE wanted[] = {{1, 4, 0, window}, {1, 5, RIDEV_INPUTSINK, window}};
  ASSERT_TRUE(RegisterRawInputDevices(wanted, 2, sizeof wanted[0]));

  // The first wants the focus, which a hidden window lacks; nobody wants the last.
  const BYTE reports[] = {1, 2, 3, 4, 5, 6};
  for (const WORD usage : {WORD{4}, WORD{5}, WORD{6}})
    ReportRawInput({7, 8, 0, 1, usage}, reports, 3);
  MSG message, another;
  ASSERT_TRUE(PeekMessageW(&message, window, WM_INPUT, WM_INPUT, PM_REMOVE));
  EXPECT_FALSE(PeekMessageW(&another, window, WM_INPUT, WM_INPUT, PM_REMOVE));

  const auto handle = reinterpret_cast<HRAWINPUT>(message.lParam);
  RAWINPUT input;
  // One byte short of the 38 needed: 32 of head and 6 of reports.
  UINT size = 37;
  EXPECT_EQ(GetRawInputData(handle, RID_INPUT, &input, &size, 24), ~0u);
  EXPECT_EQ(GetRawInputData(handle, RID_INPUT, nullptr, &size, 24), 0u);
  ASSERT_EQ(size, 38u);
  // Inputs are numbered from 1, so null finds none.
  EXPECT_EQ(GetRawInputData(nullptr, RID_INPUT, &input, &size, 24), ~0u);
  ASSERT_EQ(GetRawInputData(handle, RID_INPUT, &input, &size, 24), 38u);
  EXPECT_EQ(input.data.hid.dwCount, 2u);
  // The reports follow a header of 24 bytes and two numbers of 4 bytes each.
  EXPECT_EQ(std::memcmp(reinterpret_cast<BYTE*>(&input) + 32, reports, 6), 0);

  RID_DEVICE_INFO device;
  size = sizeof device;
  ASSERT_EQ(GetRawInputDeviceInfoW(input.header.hDevice, RIDI_DEVICEINFO, &device, &size), 32u);
  EXPECT_EQ(device.hid, (RID_DEVICE_INFO_HID{7, 8, 0, 1, 5}));
  DestroyWindow(window);
}

}  // namespace
}  // namespace compat
