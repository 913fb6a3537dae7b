// The overlays that the user opens with a key. They show nothing until the real ones are there, but
// can be made as those will be.
#pragma once

#include <orvane/core/log_capture_sink.h>

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>

namespace orvane::ui {

class ImGuiDrawer;

// How fast the game runs.
class DebugOverlayDialog {
 public:
  struct FrameStatistics {
    double frame_time_ms = 0;
    double fps = 0;
    uint64_t swap_count = 0;
  };
  using StatisticsCallback = std::function<FrameStatistics()>;

  DebugOverlayDialog(ImGuiDrawer*, StatisticsCallback) {}
};

// The latest lines of the log.
class ConsoleDialog {
 public:
  ConsoleDialog(ImGuiDrawer*, std::shared_ptr<LogCaptureSink>) {}
};

// The configuration variables, which it saves to the file.
class SettingsDialog {
 public:
  SettingsDialog(ImGuiDrawer*, std::filesystem::path) {}
};

}  // namespace orvane::ui
