// Presenting to a real window, from another thread than the one that mistreats it.
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <thread>

#include "d3d12/dxgi/testing/presenting_window.h"
#include "testing/long_tests.h"
#include "user/rectangles.h"
#include "user/x11/testing/test_desktop.h"

namespace compat {
namespace {

// The upper half of a frame has its number for a colour, the lower half that number's opposite.
constexpr uint32_t kOpposite = 0xFFFFFF;

class FramePresenter {
 public:
  void PresentTo(HWND window) {
    RECT client;
    // A window that is minimised or gone is still presented to, as by a thread that has not heard.
    if (GetClientRect(window, &client) && client.right != 0 &&
        (window != window_ || !AreEqual(client, area_)) &&
        presentation_.Connect(window, {client.right, client.bottom})) {
      window_ = window;
      area_ = client;
    }
    const uint32_t number = count + 1;
    presentation_.Fill(area_, number);
    presentation_.Fill({0, area_.bottom / 2, area_.right, area_.bottom}, number ^ kOpposite);
    EXPECT_EQ(presentation_.Present(), S_OK);
    count = number;
  }

  std::atomic<uint32_t> count = 0;

 private:
  testing::Presentation presentation_;
  HWND window_ = nullptr;
  RECT area_{};
};

TEST(DesktopPresent, LastFrameShowsWhateverHappenedToTheWindow) {
  const TestDesktop desktop;
  std::atomic<HWND> window = testing::OpenWindow(u"Frames", {320, 200});
  FramePresenter presenter;
  presenter.PresentTo(window);
  std::jthread thread([&](std::stop_token stop) {
    while (!stop.stop_requested()) presenter.PresentTo(window);
  });

  std::mt19937 random(5);
  const auto length = [&] { return static_cast<int>(100 + random() % 400); };
  for (int round = 0; round < orvane::testing::Rounds(400, 4000); ++round) {
    switch (random() % 6) {
      case 0:
        DestroyWindow(window);
        window = testing::OpenWindow(u"Frames", {length(), length()});
        break;
      case 1:
        ShowWindow(window, SW_MINIMIZE);
        break;
      case 2:
        ShowWindow(window, SW_RESTORE);
        break;
      default:
        SetWindowPos(window, HWND_TOP, 0, 0, length(), length(), SWP_NOMOVE);
    }
    ASSERT_TRUE(Await([&, before = presenter.count.load()] { return presenter.count > before; }));
  }
  ShowWindow(window, SW_RESTORE);
  SetWindowPos(window, HWND_TOP, 50, 60, 601, 400, 0);
  TestDesktop::WindowId id = 0;
  ASSERT_TRUE(Await([&] {
    id = desktop.FindWindow("Frames");
    return AreEqual(desktop.BoundsOf(id), {50, 60, 651, 460});
  }));
  ASSERT_TRUE(Await([&, before = presenter.count.load()] { return presenter.count > before + 1; }));
  thread = {};

  std::vector<uint32_t> expected(601 * 200, 0xFF000000 | presenter.count);
  expected.resize(601 * 400, expected[0] ^ kOpposite);
  EXPECT_TRUE(Await([&] { return desktop.Screenshot(id).pixels == expected; }));
  DestroyWindow(window);
}

}  // namespace
}  // namespace compat
