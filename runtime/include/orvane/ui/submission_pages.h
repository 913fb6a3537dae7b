// Pages of something that the processor writes and the GPU reads later. Each remembers the last
// submission that used it, and is written again only when that has completed. One thread at a time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <utility>

namespace orvane::ui {

template <typename Page>
class SubmissionPages {
 public:
  bool has_current() const { return !writable_.empty(); }
  // The page that is being filled.
  const Page& current() const { return writable_.front().page; }
  size_t size() const { return writable_.size() + submitted_.size(); }

  void Add(Page page) { writable_.push_back({std::move(page)}); }
  void UseCurrent(uint64_t submission) { writable_.front().last_submission = submission; }
  // The next writable page, if there is one, becomes the current one.
  void RetireCurrent() { MoveFirst(writable_, submitted_); }

  void Reclaim(uint64_t completed_submission) {
    while (!submitted_.empty() && submitted_.front().last_submission <= completed_submission) {
      MoveFirst(submitted_, writable_);
    }
  }
  // All submissions have completed, and numbers start over.
  void ChangeSubmissionTimeline() {
    Reclaim(UINT64_MAX);
    for (Entry& entry : writable_) entry.last_submission = 0;
  }
  void Clear() {
    writable_.clear();
    submitted_.clear();
  }

 private:
  struct Entry {
    Page page;
    uint64_t last_submission = 0;
  };

  static void MoveFirst(std::deque<Entry>& from, std::deque<Entry>& to) {
    to.push_back(std::move(from.front()));
    from.pop_front();
  }

  std::deque<Entry> writable_;
  std::deque<Entry> submitted_;  // the oldest first
};

}  // namespace orvane::ui
