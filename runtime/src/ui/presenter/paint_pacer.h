// Keeps dialogs, which ask for one paint after the other, to the rate of the window's monitor. A
// thread of its own counts the vertical blanks, and sleeps while nothing is to be paced.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

namespace orvane::ui {

class PaintPacer {
 public:
  ~PaintPacer();

  // The next paint does not wait, nor does one that waits now. From any thread.
  void LetNextPaintPass();

  // The rest is for the UI thread.

  void Start();
  HMONITOR monitor() const { return monitor_; }
  // Null for none.
  void SetMonitor(HMONITOR monitor);
  void SetPacing(bool is_pacing);
  // Returns at once when there has been a vertical blank since the last paced paint.
  void WaitForUIPaintTick();

 private:
  void UITickThreadMain();
  bool IsTicking() const { return is_pacing_ && output_; }
  ComPtr<IDXGIOutput> FindDxgiOutputForMonitor() const;

  HMONITOR monitor_ = nullptr;
  ComPtr<IDXGIFactory1> factory_;

  std::mutex mutex_;
  std::condition_variable wake_thread_;
  std::condition_variable wake_painter_;
  ComPtr<IDXGIOutput> output_;
  bool is_pacing_ = false;
  bool is_shut_down_ = false;
  bool lets_next_paint_pass_ = false;
  uint64_t tick_ = 1;
  uint64_t last_paced_tick_ = 0;

  std::jthread thread_;
};

}  // namespace orvane::ui
