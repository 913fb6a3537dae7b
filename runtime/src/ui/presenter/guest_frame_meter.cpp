/*
 * Turns the times of guest swaps into the last frame time and a rate averaged over windows of at
 * least one second; until a window ends, stats() gives the previous rate.
 */
#include <orvane/ui/guest_frame_meter.h>

namespace orvane::graphics {

void GuestFrameMeter::RecordSwap(uint64_t now, uint64_t ticks_per_second) {
  if (ticks_per_second == 0) return;
  const auto frequency = static_cast<double>(ticks_per_second);
  ++swap_count_;
  if (last_swap_ != 0) {
    frame_time_us_ = static_cast<uint64_t>(static_cast<double>(now - last_swap_) * 1e6 / frequency);
  }
  last_swap_ = now;

  if (window_start_ == 0) window_start_ = now;
  ++swaps_in_window_;
  const uint64_t elapsed = now - window_start_;
  if (elapsed < ticks_per_second) return;
  // Kept in thousandths: 60 swaps in 1001 ticks at 1000 per second give 59940, which stats()
  // returns as 59.94.
  frames_per_kilosecond_ = static_cast<uint64_t>(static_cast<double>(swaps_in_window_) * frequency /
                                                 static_cast<double>(elapsed) * 1000);
  window_start_ = now;
  swaps_in_window_ = 0;
}

GuestFrameStats GuestFrameMeter::stats() const {
  return {.frame_time_ms = static_cast<double>(frame_time_us_) / 1000,
          .fps = static_cast<double>(frames_per_kilosecond_) / 1000,
          .swap_count = swap_count_};
}

}  // namespace orvane::graphics
