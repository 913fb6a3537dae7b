// How fast the game swaps, for the overlays. One thread records; any may read, and may then see
// figures of two neighbouring swaps together.
#pragma once

#include <atomic>
#include <cstdint>

namespace orvane::graphics {

struct GuestFrameStats {
  double frame_time_ms = 0;  // between the last two swaps
  double fps = 0;            // over the last whole second or more
  uint64_t swap_count = 0;
};

class GuestFrameMeter {
 public:
  void RecordSwap(uint64_t now, uint64_t ticks_per_second);
  GuestFrameStats stats() const;

 private:
  std::atomic<uint64_t> swap_count_{0};
  std::atomic<uint64_t> frame_time_us_{0};
  std::atomic<uint64_t> frames_per_kilosecond_{0};
  uint64_t last_swap_ = 0;
  uint64_t window_start_ = 0;
  uint64_t swaps_in_window_ = 0;
};

}  // namespace orvane::graphics
