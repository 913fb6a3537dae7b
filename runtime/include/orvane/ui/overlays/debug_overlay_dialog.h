// Shows how fast the game runs, and which build this is. The application owns it.
#pragma once

#include <orvane/ui/guest_frame_meter.h>
#include <orvane/ui/imgui_dialog.h>

#include <functional>
#include <utility>

namespace orvane::ui {

class DebugOverlayDialog final : public ImGuiDialog {
 public:
  using StatisticsCallback = std::function<graphics::GuestFrameStats()>;

  // The callback may be empty.
  DebugOverlayDialog(ImGuiDrawer* drawer, StatisticsCallback get_statistics)
      : ImGuiDialog(drawer), get_statistics_(std::move(get_statistics)) {}

 private:
  void OnDraw(ImGuiIO& io) override;

  const StatisticsCallback get_statistics_;
};

}  // namespace orvane::ui
