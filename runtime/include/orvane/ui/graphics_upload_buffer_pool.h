// Memory through which data goes to the GPU, handed out front to back from pages that are used
// again when the GPU has read them. Belongs to one user of a queue, and to one thread at a time.
#pragma once

#include <orvane/ui/submission_pages.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace orvane::ui {

class GraphicsUploadBufferPool {
 public:
  static constexpr size_t kDefaultPageSize = 2 << 20;

  virtual ~GraphicsUploadBufferPool() = default;

  // Once per submission or frame, before the requests.
  void Reclaim(uint64_t completed_submission) { pages_.Reclaim(completed_submission); }
  // These two are for when the GPU has finished everything. One starts the submission numbers over,
  // the other gives all memory back.
  void ChangeSubmissionTimeline() { pages_.ChangeSubmissionTimeline(); }
  void ClearCache();

  size_t page_size() const { return page_size_; }
  size_t page_count() const { return pages_.size(); }

 protected:
  struct Page {
    virtual ~Page() = default;
  };
  struct PageRange {
    Page* page = nullptr;  // null on failure
    size_t offset = 0;
    size_t size = 0;  // a multiple of the alignment
  };

  explicit GraphicsUploadBufferPool(size_t page_size) : page_size_(page_size) {}

  // Alignments are powers of two, or 0 for none.
  PageRange RequestPage(uint64_t submission, size_t size, size_t alignment);
  PageRange RequestPartialPage(uint64_t submission, size_t size, size_t alignment);

  // Null on failure.
  virtual std::unique_ptr<Page> CreatePageImplementation() = 0;
  // For memory whose writes the GPU does not see by itself.
  virtual void FlushPageWrites(Page& /*page*/, size_t /*offset*/, size_t /*size*/) {}

 private:
  void RetireCurrentPage();

  const size_t page_size_;
  SubmissionPages<std::unique_ptr<Page>> pages_;
  size_t current_page_used_ = 0;
};

}  // namespace orvane::ui
