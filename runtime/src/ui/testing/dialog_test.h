// An ImGui drawer on a window of 1280 x 720 without a device, and a user for its dialogs.
#pragma once

#include <gmock/gmock.h>
#include <imgui.h>
#include <imgui_internal.h>
#include <orvane/core/cvar.h>
#include <orvane/ui/imgui_dialog.h>
#include <orvane/ui/imgui_drawer.h>

#include <functional>
#include <string>
#include <string_view>

#include "ui/testing/fake_presenter.h"
#include "ui/testing/paint_loop.h"
#include "ui/win32/testing/recorded_window.h"

namespace orvane::testing {

struct FunctionDialog final : ui::ImGuiDialog {
  explicit FunctionDialog(
      ui::ImGuiDrawer* drawer, std::function<void()> function = [] {})
      : ImGuiDialog(drawer), draw(std::move(function)) {}
  void OnDraw(ImGuiIO&) override { draw(); }
  void OnClose() override { close(); }
  bool IsIdle() const override { return is_idle; }

  bool is_idle = false;
  std::function<void()> draw;
  std::function<void()> close = [] {};
};

class DialogTest : public ::testing::Test {
 protected:
  static constexpr WPARAM kEnter = 0x0D, kEscape = 0x1B, kHome = 0x24, kLeft = 0x25, kUp = 0x26,
                          kF5 = 0x74;

  DialogTest() {
    window_->Open();
    drawer_.SetImmediateDrawer(&immediate_drawer_);
  }
  ~DialogTest() override { cvar::ResetAllFlags(); }

  void Frame() {
    ui::UIDrawContext context(presenter_, 1280, 720);
    drawer_.Draw(context);
  }
  // Until ImGui has taken all input and has shown what follows from it.
  void Settle() {
    do {
      Frame();
    } while (!ImGui::GetCurrentContext()->InputEventsQueue.empty());
    for (int i = 0; i < 3; ++i) Frame();
  }

  // How often the window is painted before it rests, as far as `limit`.
  size_t CountPaints(size_t limit) {
    presenter_.TakePaints();
    for (size_t i = 0; i < limit && DispatchOnePaint(); ++i) {
    }
    return presenter_.TakePaints().size();
  }

  void Send(UINT message, WPARAM wparam = 0, ImVec2 at = {}) {
    SendMessageW(window_.hwnd(), message, wparam, MAKELPARAM(int(at.x), int(at.y)));
  }
  // These are over before the next frame begins.
  void Press(WPARAM key) {
    Send(WM_KEYDOWN, key);
    Send(WM_KEYUP, key);
    Settle();
  }
  // A key that has been down since before, with its text.
  void SendRepeated(WPARAM key) {
    constexpr LPARAM kWasDown = 1 << 30;
    SendMessageW(window_.hwnd(), WM_KEYDOWN, key, kWasDown);
    SendMessageW(window_.hwnd(), WM_CHAR, key, kWasDown);
    Settle();
  }
  void Type(std::u16string_view text) {
    for (const char16_t unit : text) Send(WM_CHAR, unit);
    Settle();
  }
  void Click(ImVec2 at) {
    Send(WM_LBUTTONDOWN, 0, at);
    Send(WM_LBUTTONUP, 0, at);
    Settle();
  }
  void SelectAll() {
    Send(WM_KEYDOWN, VK_CONTROL);
    Press('A');
    Send(WM_KEYUP, VK_CONTROL);
    Settle();
  }

  // The one whose name contains the text; children come after their parent.
  static ImGuiWindow& WindowWith(std::string_view text) {
    for (ImGuiWindow* const window : ImGui::GetCurrentContext()->Windows) {
      if (std::string_view(window->Name).find(text) != std::string_view::npos) return *window;
    }
    throw std::runtime_error("no window with " + std::string(text));
  }

  ui::testing::RecordedWindow window_{"Dialogs", 1280, 720};
  FakePresenter presenter_;
  FakeImmediateDrawer immediate_drawer_;
  ui::ImGuiDrawer drawer_{window_.operator->(), 64};
};

}  // namespace orvane::testing
