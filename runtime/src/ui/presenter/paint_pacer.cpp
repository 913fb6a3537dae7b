/*
 * Lets a paced paint through once the tick thread has counted a new vertical blank. The mutex
 * guards what the two threads share; monitor_ and factory_ are used without it and so belong to
 * the UI thread. If no output is found or its wait fails, paints are not held.
 */
#include "ui/presenter/paint_pacer.h"

#include <orvane/core/log.h>

#include <algorithm>
#include <utility>

namespace orvane::ui {

PaintPacer::~PaintPacer() {
  // thread_ is declared last, so it is joined first, after this lock is released and while the
  // mutex and conditions still exist.
  const std::lock_guard lock(mutex_);
  is_shut_down_ = true;
  wake_thread_.notify_one();
}

void PaintPacer::LetNextPaintPass() {
  const std::lock_guard lock(mutex_);
  lets_next_paint_pass_ = true;
  wake_painter_.notify_one();
}

void PaintPacer::Start() {
  thread_ = std::jthread(&PaintPacer::UITickThreadMain, this);
}

void PaintPacer::SetMonitor(HMONITOR monitor) {
  monitor_ = monitor;
  // A factory knows only the monitors that were there when it was made.
  if ((!factory_ || !factory_->IsCurrent()) &&
      FAILED(CreateDXGIFactory1(IID_PPV_ARGS(&factory_)))) {
    log::Error(log::core_category(), "Presenter: Failed to create a DXGI factory");
  }
  ComPtr<IDXGIOutput> output = FindDxgiOutputForMonitor();
  const std::lock_guard lock(mutex_);
  output_.Swap(output);
  wake_thread_.notify_one();
}

void PaintPacer::SetPacing(bool is_pacing) {
  const std::lock_guard lock(mutex_);
  if (std::exchange(is_pacing_, is_pacing) != is_pacing) wake_thread_.notify_one();
}

void PaintPacer::WaitForUIPaintTick() {
  std::unique_lock lock(mutex_);
  if (!is_pacing_) return;
  // If tick 10 was the last paced and a painter that began waiting then wakes only at 14, 11 is
  // recorded, and the next paint goes at once.
  const uint64_t first_tick = tick_;
  wake_painter_.wait(
      lock, [this] { return lets_next_paint_pass_ || !IsTicking() || tick_ > last_paced_tick_; });
  if (std::exchange(lets_next_paint_pass_, false) || !IsTicking()) return;
  // Woken late, this paint does not use up the ticks that it has slept through.
  last_paced_tick_ = std::min(tick_, first_tick + 1);
}

void PaintPacer::UITickThreadMain() {
  std::unique_lock lock(mutex_);
  for (;;) {
    wake_thread_.wait(lock, [this] { return is_shut_down_ || IsTicking(); });
    if (is_shut_down_) return;
    const ComPtr<IDXGIOutput> output = output_;
    // The wait can last a whole refresh, and the other methods need the mutex meanwhile.
    lock.unlock();
    const bool has_ticked = SUCCEEDED(output->WaitForVBlank());
    lock.lock();
    if (has_ticked) {
      ++tick_;
    } else if (output_ == output) {
      // Makes IsTicking false, which frees the painter and lets this thread sleep until SetMonitor
      // brings another output.
      output_.Reset();
    }
    wake_painter_.notify_one();
  }
}

ComPtr<IDXGIOutput> PaintPacer::FindDxgiOutputForMonitor() const {
  if (!factory_ || !monitor_) return nullptr;
  ComPtr<IDXGIAdapter1> adapter;
  ComPtr<IDXGIOutput> output;
  for (UINT i = 0; SUCCEEDED(factory_->EnumAdapters1(i, &adapter)); ++i) {
    for (UINT j = 0; SUCCEEDED(adapter->EnumOutputs(j, &output)); ++j) {
      DXGI_OUTPUT_DESC description;
      if (SUCCEEDED(output->GetDesc(&description)) && description.Monitor == monitor_) {
        return output;
      }
    }
  }
  return nullptr;
}

}  // namespace orvane::ui
