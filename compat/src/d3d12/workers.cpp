/*
 * Hands the tasks of a job to a fixed set of threads and to the caller, who works along as worker
 * 0. RunTasks publishes a job, all take numbers from one shared cursor, and whoever finishes the
 * last task wakes the caller.
 */
#include "workers.h"

#include <immintrin.h>

#include <algorithm>

#include "float_mode.h"
#include "kernel/threads/affinity.h"

namespace compat::d3d12 {
namespace {

constexpr uint32_t kEnd = 1u << 31;

// The next job often follows within microseconds; waking a thread takes longer.
constexpr int kSpins = 2000;

// Returns when the value is another.
uint32_t AwaitChange(const std::atomic<uint32_t>& value, uint32_t known) {
  for (int i = 0; i < kSpins; ++i) {
    const uint32_t found = value.load(std::memory_order_acquire);
    if (found != known) return found;
    _mm_pause();
  }
  value.wait(known, std::memory_order_acquire);
  return value.load(std::memory_order_acquire);
}

}  // namespace

Workers::Workers(int count) {
  if (count <= 0) count = static_cast<int>(std::max(std::thread::hardware_concurrency(), 1u));
  // Numbers start at 1, as 0 is the caller.
  for (int i = 1; i < count; ++i) threads_.emplace_back(&Workers::Work, this, i);
}

Workers::~Workers() {
  job_number_.fetch_or(kEnd, std::memory_order_release);
  job_number_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void Workers::RunTasks(uint32_t task_count, Function function, void* context) {
  const FloatMode float_mode;
  if (task_count <= 1 || threads_.empty()) {
    for (uint32_t i = 0; i < task_count; ++i) function(context, 0, i);
    return;
  }
  function_ = function;
  context_ = context;
  unfinished_.store(task_count, std::memory_order_relaxed);
  // Goes last of the job's fields: a thread still looping from the job before may take a task at
  // once, without waiting for job_number_.
  cursor_.store(Pack({0, task_count}), std::memory_order_release);
  // The mask lets the number wrap to 0 without ever setting the bit that ends the threads.
  job_number_.store((job_number_.load(std::memory_order_relaxed) + 1) & ~kEnd,
                    std::memory_order_release);
  job_number_.notify_all();
  WorkAlong(0);
  uint32_t unfinished = unfinished_.load(std::memory_order_acquire);
  while (unfinished) unfinished = AwaitChange(unfinished_, unfinished);
}

void Workers::WorkAlong(int worker) {
  for (;;) {
    const uint64_t taken = cursor_.fetch_add(1, std::memory_order_acquire);
    const auto number = static_cast<uint32_t>(taken);
    // The upper half is the end. Latecomers push the lower half past it, which does no harm, as
    // the next job stores both anew.
    if (number >= taken >> 32) return;
    function_(context_, worker, number);
    // Counted after the call, so the caller's context outlives every use.
    if (unfinished_.fetch_sub(1, std::memory_order_acq_rel) == 1) unfinished_.notify_all();
  }
}

void Workers::Work(int worker) {
  RunOnAllProcessors();
  const FloatMode float_mode;
  uint32_t job = 0;
  for (;;) {
    job = AwaitChange(job_number_, job);
    if (job & kEnd) return;
    WorkAlong(worker);
  }
}

}  // namespace compat::d3d12
