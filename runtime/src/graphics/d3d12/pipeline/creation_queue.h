// Pipelines that wait to be created, the most urgent first, and the "D3D12 Pipelines" threads that
// take them. The pipeline cache owns the queue and calls it on "GPU Commands".
#pragma once

#include <orvane/graphics/d3d12/pipeline/pipeline.h>

#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <queue>
#include <vector>

#include "cache_thread.h"

namespace orvane::graphics::d3d12 {

class CreationQueue {
 public:
  explicit CreationQueue(std::function<void(Pipeline&)> create) : create_(std::move(create)) {}
  ~CreationQueue() { Shutdown(); }

  size_t thread_count() const { return threads_.size(); }
  // Threads that are too many finish the pipeline that they are at.
  void SetThreadCount(size_t count);
  // Ends the threads and forgets what is queued.
  void Shutdown();

  void Push(Pipeline& pipeline);
  // Creates pipelines on the calling thread until none is queued.
  void DrainCreationQueue();
  // The same, and waits for those that the threads are at.
  void Finish();
  bool is_busy() const;

 private:
  struct IsLessUrgent {
    bool operator()(const Pipeline* a, const Pipeline* b) const {
      return a->priority < b->priority;
    }
  };

  void PipelineCreationThread(size_t index);
  // Lets go of the lock meanwhile.
  void CreateNext(std::unique_lock<std::mutex>& guard);

  const std::function<void(Pipeline&)> create_;
  std::vector<std::unique_ptr<CacheThread>> threads_;

  mutable std::mutex lock_;
  std::condition_variable has_work_;
  std::condition_variable is_idle_;
  std::priority_queue<Pipeline*, std::vector<Pipeline*>, IsLessUrgent> queued_;
  size_t busy_count_ = 0;
  size_t wanted_thread_count_ = 0;  // threads from this index on end
};

}  // namespace orvane::graphics::d3d12
