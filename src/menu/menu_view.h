// Draws the menu, inside a frame of Dear ImGui. It changes nothing but its own animations.
#pragma once

#include <orvane/ui/guest_frame_meter.h>

#include <array>
#include <cstdint>

#include "menu/menu_state.h"

struct ImGuiIO;

namespace veyra {

// The small window in the corner, for when the menu is closed.
void DrawFpsOverlay(const orvane::graphics::GuestFrameStats& stats);

class MenuView {
 public:
  explicit MenuView(const MenuState& state) : state_(state) {}

  void RestartAnimations() { open_fade_ = tab_fade_ = 0; }
  void DrawMenuWindow(const ImGuiIO& io, const orvane::graphics::GuestFrameStats& stats);

 private:
  static constexpr int kFpsHistoryLength = 120;

  void Animate(float seconds);
  void DrawHeader(const orvane::graphics::GuestFrameStats& stats) const;
  void DrawTabBar(int tabs_per_row) const;
  void DrawOptionsPanel() const;
  void DrawOptionRow(size_t row) const;
  void DrawDetailsPanel() const;
  void DrawPerformanceCard(float width) const;
  void DrawStatusBar() const;
  void DrawDropdown() const;

  const MenuState& state_;
  MenuTab drawn_tab_ = state_.tab();
  // Both go from 0 to 1.
  float open_fade_ = 0;
  float tab_fade_ = 0;
  float animation_clock_ = 0;  // seconds

  // A sample for each frame in which the menu was drawn.
  std::array<float, kFpsHistoryLength> fps_history_{};
  uint64_t fps_sample_count_ = 0;
};

}  // namespace veyra
