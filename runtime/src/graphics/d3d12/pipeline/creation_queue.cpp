/*
 * Hands pipelines to worker threads through a priority queue under lock_. Workers and draining
 * callers both go through CreateNext, which runs create_ with the lock released. busy_count_
 * covers pipelines that have left the queue but are not finished.
 */
#include "creation_queue.h"

namespace orvane::graphics::d3d12 {

void CreationQueue::SetThreadCount(size_t count) {
  {
    std::lock_guard guard(lock_);
    wanted_thread_count_ = count;
  }
  // Waiting threads must wake to see that their index is now too high, as removing one from
  // threads_ waits for its end.
  has_work_.notify_all();
  while (threads_.size() > count) threads_.pop_back();
  while (threads_.size() < count) {
    auto thread = CacheThread::Start(
        "D3D12 Pipelines", [this, index = threads_.size()] { PipelineCreationThread(index); });
    if (!thread) break;
    threads_.push_back(std::move(thread));
  }
}

void CreationQueue::Shutdown() {
  SetThreadCount(0);
  queued_ = {};
}

void CreationQueue::Push(Pipeline& pipeline) {
  {
    std::lock_guard guard(lock_);
    queued_.push(&pipeline);
  }
  has_work_.notify_one();
}

void CreationQueue::DrainCreationQueue() {
  std::unique_lock guard(lock_);
  while (!queued_.empty()) CreateNext(guard);
}

void CreationQueue::Finish() {
  DrainCreationQueue();
  std::unique_lock guard(lock_);
  is_idle_.wait(guard, [this] { return busy_count_ == 0; });
}

bool CreationQueue::is_busy() const {
  std::lock_guard guard(lock_);
  return !queued_.empty() || busy_count_;
}

void CreationQueue::PipelineCreationThread(size_t index) {
  std::unique_lock guard(lock_);
  while (index < wanted_thread_count_) {
    if (queued_.empty()) {
      has_work_.wait(guard);
    } else {
      CreateNext(guard);
    }
  }
}

void CreationQueue::CreateNext(std::unique_lock<std::mutex>& guard) {
  Pipeline& pipeline = *queued_.top();
  queued_.pop();
  // Raised before the lock goes, so that Finish can't take a popped pipeline for a finished one.
  ++busy_count_;
  guard.unlock();
  create_(pipeline);
  guard.lock();
  if (--busy_count_ == 0) is_idle_.notify_all();
}

}  // namespace orvane::graphics::d3d12
