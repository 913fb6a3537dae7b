// The latest lines of the log at the bottom of the window, with a command line that shows and sets
// configuration variables. The application owns it.
#pragma once

#include <orvane/ui/imgui_dialog.h>

#include <array>
#include <memory>

namespace orvane {
class LogCaptureSink;
}

namespace orvane::ui {

class Console;

class ConsoleDialog final : public ImGuiDialog {
 public:
  ConsoleDialog(ImGuiDrawer* drawer, std::shared_ptr<LogCaptureSink> sink);
  ~ConsoleDialog() override;

 private:
  void OnDraw(ImGuiIO& io) override;
  void DrawFilters();
  void DrawLines();
  void DrawCommandLine();

  const std::unique_ptr<Console> console_;
  std::array<char, 512> command_{};
  bool wants_focus_ = true;
  bool wants_bottom_ = true;
};

}  // namespace orvane::ui
