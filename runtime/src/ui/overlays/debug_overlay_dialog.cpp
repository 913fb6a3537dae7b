/*
 * Draws a small window with the guest's frame rate and, in every frame, a half-transparent build
 * text centred near the bottom of the screen. The text takes no input, so clicks go through it.
 */
#include <orvane/ui/imgui_names.h>
#include <orvane/ui/overlays/debug_overlay_dialog.h>

namespace orvane::ui {
namespace {

constexpr char kBuild[] = "build: orvanekit-v0.8.0.0-dev.unknown-win-amd64-Release@20260728_2200";

void DrawWatermark(ImVec2 display) {
  constexpr float kBottomMargin = 0.03f;
  constexpr ImGuiWindowFlags kOnlyText =
      ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_AlwaysAutoResize |
      ImGuiWindowFlags_NoBackground | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoInputs |
      ImGuiWindowFlags_NoFocusOnAppearing;
  const ImVec2 text = ImGui::CalcTextSize(kBuild);
  // The text begins one padding inside its window. For a display of 1000, a text of 400 and a
  // padding of 8, the window goes to 292 and the text to 300.
  ImGui::SetNextWindowPos({(display.x - text.x) / 2 - ImGui::GetStyle().WindowPadding.x,
                           display.y - text.y - kBottomMargin * display.y});
  ImGui::PushStyleColor(ImGuiCol_Text, ImVec4(1, 1, 1, 0.5f));
  if (ImGui::Begin("##watermark", nullptr, kOnlyText)) ImGui::TextUnformatted(kBuild);
  ImGui::End();
  ImGui::PopStyleColor();
}

}  // namespace

void DebugOverlayDialog::OnDraw(ImGuiIO& io) {
  ImGui::SetNextWindowPos({10, 10}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowSize({220, 60}, ImGuiCond_FirstUseEver);
  ImGui::SetNextWindowBgAlpha(0.5f);
  // Begin comes first in the condition because it must run in any case, to match the End below.
  if (ImGui::Begin("Debug##overlay", nullptr, ImGuiWindowFlags_NoCollapse) && get_statistics_) {
    if (const graphics::GuestFrameStats frames = get_statistics_(); frames.swap_count != 0) {
      ImGui::Text("Guest: %.1f FPS (%.2f ms)", frames.fps, frames.frame_time_ms);
    }
  }
  ImGui::End();
  DrawWatermark(io.DisplaySize);
}

}  // namespace orvane::ui
