// A heap in the save stream: for each page its table entry and, when it is committed, its bytes.
#include <orvane/core/log.h>
#include <orvane/platform/byte_stream.h>
#include <orvane/platform/host_memory.h>
#include <orvane/system/heap.h>

#include <algorithm>

namespace orvane::memory {
namespace {

// Streams come from files: an entry must not lead out of the table.
bool IsValid(const PageEntry& entry, uint32_t page, uint32_t page_count) {
  // A free entry refers to no region, so its other fields do not matter. Any other must have its
  // page inside its region and the region inside the table: for page 1 of 64, base 1 with 3 pages
  // passes, but with 64 pages it would end at 65.
  if (entry.state == 0) return true;
  const uint64_t end = entry.base_page + entry.region_page_count;
  return entry.state != PageEntry::kStateCommitted && entry.base_page <= page && page < end &&
         end <= page_count;
}

}  // namespace

bool BaseHeap::Save(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "Heap {:08X}-{:08X}", heap_base_, heap_base_ + (heap_size_ - 1));
  std::lock_guard lock(heap_mutex_);
  for (uint32_t page = 0; page < TotalPageCount() && stream->ok(); ++page) {
    const PageEntry& entry = page_table_[page];
    stream->Write(entry);
    if (!entry.is_committed()) continue;
    uint8_t* const bytes = HostPage(page);
    PageAccess access;
    // The page may be closed to reading, so it is opened for the copy and then gets its former
    // access back.
    if (!memory::Protect(bytes, page_size_, PageAccess::kReadWrite, &access)) return false;
    stream->Write(bytes, page_size_);
    memory::Protect(bytes, page_size_, access);
  }
  return stream->ok();
}

bool BaseHeap::Restore(stream::ByteStream* stream) {
  log::Debug(log::sys_category(), "Heap {:08X}-{:08X}", heap_base_, heap_base_ + (heap_size_ - 1));
  std::lock_guard lock(heap_mutex_);

  // All of it must be sound before anything changes.
  stream::ByteStream ahead(stream->data(), stream->data_length(), stream->offset());
  // Reads through a second stream over the same data, which leaves the caller's stream at its
  // start if an entry is refused.
  for (uint32_t page = 0; page < TotalPageCount(); ++page) {
    const auto entry = ahead.Read<PageEntry>();
    if (!ahead.ok() || !IsValid(entry, page, TotalPageCount())) return false;
    if (!entry.is_committed()) continue;
    if (ahead.data_length() - ahead.offset() < page_size_) return false;
    ahead.Advance(page_size_);
  }

  for (uint32_t page = 0; page < TotalPageCount(); ++page) {
    if (!RestorePage(page, stream)) return false;
  }
  unreserved_page_count_ = CountFreePages();
  remnants_end_ = TotalPageCount();  // wherever they are
  return true;
}

// Expects the lock to be held by Restore. A committed page is opened for writing first, filled,
// and only then given its stored protection, which may forbid writing.
bool BaseHeap::RestorePage(uint32_t page, stream::ByteStream* stream) {
  PageEntry& entry = page_table_[page];
  entry = stream->Read<PageEntry>();
  entry.state != 0 ? taken_.Set({page, 1}) : taken_.Clear({page, 1});
  if (!entry.is_committed()) return true;
  if (!CommitOnHost({page, 1}, MemoryProtect::kReadWrite)) return false;
  stream->Read(HostPage(page), page_size_);
  return ProtectOnHost({page, 1}, static_cast<MemoryProtect>(entry.current_protect));
}

}  // namespace orvane::memory
