/*
 * Shows unlocked achievements one after another in a small window at the bottom of the picture. A
 * request is passed to the UI thread as a task, which creates the one dialog or adds to the queue
 * of the dialog already there. On each draw the dialog drops an entry whose time is up, shows the
 * next, and closes once none is left. The pointer to the dialog and its queue have no lock, so
 * Show must stay on the UI thread.
 */
#include "achievement_toast.h"

#include <orvane/system/runtime.h>
#include <orvane/ui/imgui_dialog.h>
#include <orvane/ui/imgui_names.h>
#include <orvane/ui/windowed_app_context.h>

#include <chrono>
#include <deque>

namespace orvane::kernel::xam {
namespace {

constexpr std::chrono::seconds kTimeShown{5};
constexpr float kBottomMargin = 34;
constexpr float kTextLeft = 74;
constexpr ImU32 kBadgeColor = IM_COL32(0x4E, 0xA6, 0x3A, 0xFF);
constexpr ImU32 kRingColor = IM_COL32(0xF5, 0xF8, 0xF5, 0xFF);
constexpr ImGuiWindowFlags kWindowFlags =
    ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoInputs |
    ImGuiWindowFlags_NoFocusOnAppearing;

// There is at most one. Achievements that come together take turns in it.
class AchievementToast final : public ui::ImGuiDialog {
 public:
  static void Show(ui::ImGuiDrawer* drawer, const AchievementMetadata& achievement) {
    if (!current_) current_ = new AchievementToast(drawer);  // deletes itself
    current_->achievements_.push_back(achievement);
  }
  // Clearing the pointer lets the next achievement open a new dialog instead of using a deleted
  // one.
  ~AchievementToast() override { current_ = nullptr; }

 private:
  explicit AchievementToast(ui::ImGuiDrawer* drawer) : ImGuiDialog(drawer) {}

  void OnDraw(ImGuiIO& io) override {
    // The clock restarts with every change, so each entry gets its full time. Of three that come
    // together, the second appears after about 5 seconds and the third after about 10.
    if (const auto now = std::chrono::steady_clock::now(); now - shown_at_ > kTimeShown) {
      achievements_.pop_front();
      shown_at_ = now;
    }
    if (achievements_.empty()) {
      Close();
      return;
    }
    const auto& [name, score] = achievements_.front();
    // The pivot puts the middle of the window's lower edge at this point: (640, 686) in a picture
    // of 1280 by 720.
    ImGui::SetNextWindowPos({io.DisplaySize.x * 0.5f, io.DisplaySize.y - kBottomMargin},
                            ImGuiCond_Always, {0.5f, 1.0f});
    ImGui::SetNextWindowSize({430, 74}, ImGuiCond_Always);
    ImGui::SetNextWindowBgAlpha(0.94f);
    if (ImGui::Begin("##achievement_toast", nullptr, kWindowFlags)) {
      const ImVec2 badge = {ImGui::GetWindowPos().x + 38, ImGui::GetWindowPos().y + 37};
      ImGui::GetWindowDrawList()->AddCircleFilled(badge, 21, kBadgeColor);
      ImGui::GetWindowDrawList()->AddCircle(badge, 12, kRingColor, 0, 3);
      ImGui::SetCursorPos({kTextLeft, 12});
      ImGui::TextUnformatted("Achievement unlocked");
      ImGui::SetCursorPos({kTextLeft, 38});
      ImGui::Text("%uG  %s", score, name.empty() ? "Achievement" : name.c_str());
    }
    // ImGui wants End for every Begin, even one that returned false.
    ImGui::End();
  }

  static inline AchievementToast* current_ = nullptr;
  std::deque<AchievementMetadata> achievements_;  // the one that shows first
  std::chrono::steady_clock::time_point shown_at_ = std::chrono::steady_clock::now();
};

}  // namespace

void ShowAchievementToast(Runtime* runtime, const AchievementMetadata& achievement) {
  if (!runtime || !runtime->app_context() || !runtime->imgui_drawer()) return;
  // The achievement is captured by value, as the caller's reference may be gone when the task
  // runs.
  runtime->app_context()->CallInUIThreadDeferred([achievement] {
    // Looked up again: the application may have been taken down while this waited.
    const Runtime* const current = Runtime::GetInstance();
    if (!current || !current->imgui_drawer()) return;
    AchievementToast::Show(current->imgui_drawer(), achievement);
  });
}

}  // namespace orvane::kernel::xam
