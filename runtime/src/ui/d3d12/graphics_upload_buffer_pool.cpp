/*
 * Hands out aligned ranges from one current page, moving a cursor forward until a request no
 * longer fits. The page is then flushed and retired, and the next one comes from the page list or
 * the subclass. The cursor is 0 whenever there is no current page.
 */
#include <orvane/platform/bits.h>
#include <orvane/ui/graphics_upload_buffer_pool.h>

#include <algorithm>
#include <utility>

namespace orvane::ui {

void GraphicsUploadBufferPool::ClearCache() {
  pages_.Clear();
  current_page_used_ = 0;
}

GraphicsUploadBufferPool::PageRange GraphicsUploadBufferPool::RequestPage(uint64_t submission,
                                                                          size_t size,
                                                                          size_t alignment) {
  alignment = std::max<size_t>(alignment, 1);
  if (size > page_size_) return {};  // before rounding, which could wrap
  size = AlignUp(size, alignment);
  if (size > page_size_) return {};

  // With 100 bytes used, 300 bytes aligned to 256 become 512 at offset 256, and the cursor moves
  // to 768.
  if (AlignUp(current_page_used_, alignment) + size > page_size_) RetireCurrentPage();
  if (!pages_.has_current()) {
    std::unique_ptr<Page> page = CreatePageImplementation();
    if (!page) return {};
    pages_.Add(std::move(page));
  }
  pages_.UseCurrent(submission);
  const size_t offset = AlignUp(current_page_used_, alignment);
  current_page_used_ = offset + size;
  return {pages_.current().get(), offset, size};
}

GraphicsUploadBufferPool::PageRange GraphicsUploadBufferPool::RequestPartialPage(
    uint64_t submission, size_t size, size_t alignment) {
  alignment = std::max<size_t>(alignment, 1);
  size = std::min(AlignUp(std::min(size, page_size_), alignment), page_size_);
  const size_t offset = AlignUp(current_page_used_, alignment);
  // If one aligned unit still fits, the request shrinks to the room left. Otherwise it keeps its
  // size and RequestPage starts a new page.
  if (offset + alignment <= page_size_) {
    size = std::min(size, (page_size_ - offset) / alignment * alignment);
  }
  return RequestPage(submission, size, alignment);
}

void GraphicsUploadBufferPool::RetireCurrentPage() {
  // Flushing comes first, while current() is still this page.
  FlushPageWrites(*pages_.current(), 0, std::exchange(current_page_used_, 0));
  pages_.RetireCurrent();
}

}  // namespace orvane::ui
