/*
 * Keeps the newest formatted log lines in a ring of fixed size, from which readers take copies,
 * oldest first; writers and readers share one lock, and the sequence number also counts lines that
 * have been overwritten since.
 */
#include <orvane/core/log_capture_sink.h>

#include <algorithm>
#include <utility>

namespace orvane {

void LogCaptureSink::sink_it_(const spdlog::details::log_msg& message) {
  spdlog::memory_buf_t line;
  formatter_->format(message, line);
  std::string text(line.data(), line.size());
  text.erase(text.find_last_not_of("\r\n") + 1);
  Entry entry{static_cast<LogLevel>(message.level),
              std::string(message.logger_name.data(), message.logger_name.size()), std::move(text)};

  std::lock_guard guard(ring_lock_);
  entries_[head_] = std::move(entry);
  head_ = (head_ + 1) % kCapacity;
  count_ = std::min(count_ + 1, kCapacity);
  ++sequence_;
}

void LogCaptureSink::Snapshot(std::vector<Entry>& out) const {
  std::lock_guard guard(ring_lock_);
  out.clear();
  out.reserve(count_);
  // Until the ring is full the oldest line is at 0; after that it is the one that head_ would
  // overwrite next.
  const size_t oldest = count_ < kCapacity ? 0 : head_;
  for (size_t i = 0; i < count_; ++i) out.push_back(entries_[(oldest + i) % kCapacity]);
}

uint64_t LogCaptureSink::sequence() const {
  std::lock_guard guard(ring_lock_);
  return sequence_;
}

}  // namespace orvane
