/*
 * A display without a screen: one fixed monitor, windows and cursors that go nowhere, and message
 * boxes printed to stderr and answered with IDOK at once.
 */
#include <cstdio>

#include "display.h"
#include "kernel/text.h"

namespace compat {
namespace {

class HeadlessDisplay final : public Display {
 public:
  std::vector<Monitor> Monitors() override {
    constexpr RECT kBounds{0, 0, 1920, 1080};
    return {{.bounds = kBounds, .work_area = kBounds, .dpi = 96}};
  }
  void Show(HWND, const Appearance&) override {}
  void Remove(HWND) override {}
  void ShowCursor(bool) override {}

  int ShowMessageBox(const std::u16string& text, const std::u16string& caption, UINT) override {
    std::fprintf(stderr, "%s: %s\n", ToUtf8(caption).c_str(), ToUtf8(text).c_str());
    return IDOK;
  }
};

}  // namespace

std::unique_ptr<Display> MakeHeadlessDisplay() {
  return std::make_unique<HeadlessDisplay>();
}

Display& display() {
  // Released and never deleted, so it outlives other statics' destructors. The first call creates
  // it.
  static Display& instance = *MakeHeadlessDisplay().release();
  return instance;
}

}  // namespace compat
