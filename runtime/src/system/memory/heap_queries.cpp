// Protections of pages, and answers about them.
#include <orvane/core/log.h>
#include <orvane/platform/host_memory.h>
#include <orvane/system/heap.h>

#include <algorithm>
#include <string>

namespace orvane::memory {
namespace {

// Page entries give their bit fields out as plain 64-bit numbers; this restores the type and
// checks nothing.
constexpr MemoryProtect Stored(uint64_t protect) {
  return static_cast<MemoryProtect>(protect);
}

}  // namespace

// All checks come before the host call, and the table is written last, so a request that a check
// refuses changes nothing. The range has to be committed and inside one region, and it widens to
// the pages it touches: 0x1000 bytes from 0x80001005 cover pages 1 and 2 of a heap at 0x80000000
// with 4 KiB pages.
bool BaseHeap::Protect(uint32_t address, uint32_t size, MemoryProtect protect,
                       MemoryProtect* old_protect) {
  if (size == 0) {
    log::Error(log::sys_category(), "BaseHeap::Protect failed due to zero size");
    return false;
  }
  if (!Holds(address)) {
    log::Error(log::sys_category(),
               "BaseHeap::Protect failed due to out-of-bounds base address {:08X}", address);
    return false;
  }
  // A subtraction, because address + size could wrap. With 64 pages of 4 KiB, a size of 0xFFFFFFFF
  // from the base is compared with 0x40000 and refused.
  if (size > heap_size_ - (address - heap_base_)) {
    log::Error(log::sys_category(),
               "BaseHeap::Protect failed due to out-of-bounds range ({:08X} bytes from {:08x})",
               size, address);
    return false;
  }
  const uint32_t first = PageAt(address);
  // Goes by the last byte, so that a range ending exactly on a page boundary does not take in the
  // next page. The size is not zero here, or size - 1 would wrap.
  const uint32_t end = PageAt(address + (size - 1)) + 1;

  // Held from the checks to the update of the table, or another thread could release the pages in
  // between.
  std::lock_guard lock(heap_mutex_);
  for (uint32_t page = first; page < end; ++page) {
    if (page_table_[page].base_page != page_table_[first].base_page) {
      log::Error(log::sys_category(), "BaseHeap::Protect failed due to request spanning regions");
      return false;
    }
    if (!page_table_[page].is_committed()) {
      log::Error(log::sys_category(), "BaseHeap::Protect failed due to uncommitted page");
      return false;
    }
  }
  const Pages pages = {first, end - first};
  // The host can protect only whole pages of its own, and those may be larger than the heap's.
  if (!AreWholeHostPages(pages)) {
    log::Warn(log::sys_category(), "BaseHeap::Protect: ignoring request as not 4k page aligned");
    return false;
  }
  if (!ProtectOnHost(pages, protect)) {
    log::Error(log::sys_category(), "BaseHeap::Protect failed due to host VirtualProtect failure");
    return false;
  }
  // In the host's terms, which know nothing of caching.
  if (old_protect) {
    *old_protect =
        PageAccessToProtect(ProtectToPageAccess(Stored(page_table_[first].current_protect)));
  }
  // Has to follow the reading of old_protect, which comes from the first page alone, even if later
  // pages had another protection. The allocation_protect of the entries stays as it was.
  for (uint32_t page = first; page < end; ++page) {
    page_table_[page].current_protect = static_cast<uint32_t>(protect);
  }
  return true;
}

// The output is kNone after a failure. Unlike the old value that Protect hands out, the answer
// keeps the caching bits.
bool BaseHeap::QueryProtect(uint32_t address, MemoryProtect* out_protect) {
  *out_protect = MemoryProtect::kNone;
  if (!Holds(address)) {
    log::Error(log::sys_category(), "BaseHeap::QueryProtect base page out of range");
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  *out_protect = Stored(page_table_[PageAt(address)].current_protect);
  return true;
}

// Describes the run of like pages from the page of the address onward, not the whole region. If
// pages 8 to 15 are reserved and 9 and 10 committed, page 9 gives a region_size of two pages and
// an allocation_size of eight. After a failure out_info is untouched.
bool BaseHeap::QueryRegionInfo(uint32_t address, HeapRegionInfo* out_info) {
  if (!Holds(address)) {
    log::Error(log::sys_category(), "BaseHeap::QueryRegionInfo base page out of range");
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  const uint32_t first = PageAt(address);
  const PageEntry& entry = page_table_[first];
  // Stops at the first page that differs or at end, so end must not lie before first.
  const auto length_while = [&](uint32_t end, auto is_alike) {
    const auto begin = page_table_.begin() + first;
    const auto run_end = std::find_if_not(begin, page_table_.begin() + end, is_alike);
    return static_cast<uint32_t>(run_end - begin) << page_size_shift_;
  };
  *out_info = {.base_address = address};
  // A free page belongs to no allocation; just the length of the free run is filled in.
  if (entry.state == 0) {
    out_info->region_size =
        length_while(TotalPageCount(), [](const PageEntry& other) { return other.state == 0; });
    return true;
  }
  const auto base = static_cast<uint32_t>(entry.base_page);
  const auto count = static_cast<uint32_t>(entry.region_page_count);
  out_info->allocation_base = heap_base_ + (base << page_size_shift_);
  out_info->allocation_protect = Stored(entry.allocation_protect);
  out_info->allocation_size = count << page_size_shift_;
  // The minimum keeps the iterator inside the table. base_page is compared as well, because a
  // later allocation may have taken pages out of the middle of this region.
  out_info->region_size =
      length_while(std::min(base + count, TotalPageCount()), [&](const PageEntry& other) {
        return other.base_page == entry.base_page && other.state == entry.state &&
               other.current_protect == entry.current_protect;
      });
  out_info->state = static_cast<uint32_t>(entry.state);
  out_info->protect = Stored(entry.current_protect);
  return true;
}

// Passes a copy, since QueryBaseAndSize overwrites the address it is given.
bool BaseHeap::QuerySize(uint32_t address, uint32_t* out_size) {
  uint32_t region_address = address;
  return QueryBaseAndSize(&region_address, out_size);
}

// The base comes back as an offset from the start of the heap: a region at page 5 with 4 KiB pages
// gives 0x5000, wherever the heap lies.
bool BaseHeap::QueryBaseAndSize(uint32_t* in_out_address, uint32_t* out_size) {
  *out_size = 0;
  if (!Holds(*in_out_address)) {
    log::Error(log::sys_category(), "BaseHeap::QuerySize base page out of range");
    return false;
  }
  std::lock_guard lock(heap_mutex_);
  const PageEntry& entry = page_table_[PageAt(*in_out_address)];
  *in_out_address = static_cast<uint32_t>(entry.base_page) << page_size_shift_;
  *out_size = static_cast<uint32_t>(entry.region_page_count) << page_size_shift_;
  return true;
}

// Gives the weakest access found in the range, whose end is inclusive. std::min relies on
// PageAccess being ordered from no access over reading to writing.
PageAccess BaseHeap::QueryRangeAccess(uint32_t start, uint32_t end) {
  if (end < start || !Holds(start) || !Holds(end)) return PageAccess::kNoAccess;
  std::lock_guard lock(heap_mutex_);
  PageAccess access = PageAccess::kReadWrite;
  for (uint32_t page = PageAt(start); page <= PageAt(end); ++page) {
    const PageEntry& entry = page_table_[page];
    if (!entry.is_committed()) return PageAccess::kNoAccess;  // the host has no memory there
    access = std::min(access, ProtectToPageAccess(Stored(entry.current_protect)));
  }
  return access;
}

uint32_t BaseHeap::CountFreePages() {
  std::lock_guard lock(heap_mutex_);
  return CountFree({0, TotalPageCount()});
}

// Resets the bookkeeping only; the bytes and the host's protections stay. The table, taken_ and
// the free count describe the same pages and have to change together.
void BaseHeap::ClearPageTable() {
  std::lock_guard lock(heap_mutex_);
  std::ranges::fill(page_table_, PageEntry{});
  taken_.Clear({0, TotalPageCount()});
  unreserved_page_count_ = TotalPageCount();
  remnants_end_ = 0;
}

void BaseHeap::DumpMap() {
  const std::string line(66, '-');
  std::lock_guard lock(heap_mutex_);
  const LogCategoryId category = log::sys_category();
  const uint32_t last_address = heap_base_ + (heap_size_ - 1);
  log::Error(category, "{}", line);
  log::Error(category, "Heap: {:08X}-{:08X}", heap_base_, last_address);
  log::Error(category, "{}", line);
  log::Error(category, "            Heap Base: {:08X}", heap_base_);
  log::Error(category, "            Heap Size: {0} ({0:08X})", heap_size_);
  log::Error(category, "            Page Size: {0} ({0:08X})", page_size_);
  log::Error(category, "           Page Count: {}", TotalPageCount());
  log::Error(category, "  Host Address Offset: {0} ({0:08X})", host_address_offset_);
  for (uint32_t page = 0; page < TotalPageCount();) {
    const PageEntry entry = page_table_[page];
    const uint32_t first = page;
    // Free pages are grouped by state, taken ones by region. A region that is partly committed is
    // therefore one line, labelled after its first page.
    while (page < TotalPageCount() &&
           (entry.state == 0 ? page_table_[page].state == 0
                             : Belongs(page, static_cast<uint32_t>(entry.base_page)))) {
      ++page;
    }
    const uint32_t count = page - first;
    const uint32_t bytes = count << page_size_shift_;
    const uint32_t start = heap_base_ + (first << page_size_shift_);
    const MemoryProtect protect = Stored(entry.current_protect);
    if (entry.state != 0) {
      log::Error(category, "  {:08X}-{:08X} {:6d}p {:10d}b {} {}{}", start, start + bytes, count,
                 bytes, entry.is_committed() ? "COM" : "RES",
                 Has(protect, MemoryProtect::kRead) ? 'R' : ' ',
                 Has(protect, MemoryProtect::kWrite) ? 'W' : ' ');
    } else if (page < TotalPageCount()) {
      log::Error(category, "  {:08X}-{:08X} {:6d}p {:10d}b unreserved", start, start + bytes, count,
                 bytes);
    } else {
      // A free run that reaches the end of the heap shows the last address itself, where the other
      // lines show the address after the run.
      log::Error(category, "  {:08X}-{:08X} - {} unreserved pages)", start, last_address, count);
    }
  }
}

}  // namespace orvane::memory
