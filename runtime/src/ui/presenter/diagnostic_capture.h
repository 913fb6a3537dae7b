// Keeps one frame of a run that nobody watches in a file, if the configuration names one.
#pragma once

#include <orvane/ui/guest_output.h>

#include <chrono>
#include <filesystem>
#include <mutex>
#include <optional>

namespace orvane::ui {

class Presenter;

// Uncompressed, with 32 bits per pixel. Makes the folders that the path lacks.
bool WriteBmpFile(const CapturedImage& image, const std::filesystem::path& path);

class DiagnosticCapture {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  // After every paint, from whichever thread has painted. Tries once, when the delay has passed
  // since the first call that found a path.
  void CaptureGuestOutputForDiagnostics(Presenter& presenter,
                                        TimePoint now = std::chrono::steady_clock::now());

 private:
  bool TakeTheTurn(TimePoint now);

  std::mutex mutex_;
  std::optional<TimePoint> deadline_;
  bool has_tried_ = false;
};

}  // namespace orvane::ui
