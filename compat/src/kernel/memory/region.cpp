#include "region.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstring>

#include "file_mapping.h"

namespace compat {

int HostAccess(PageState state) {
  switch (state) {  // a guard page lets nobody in until its alarm has gone off
    case PAGE_READONLY:
      return PROT_READ;
    case PAGE_READWRITE:
      return PROT_READ | PROT_WRITE;
    case PAGE_EXECUTE_READ:
      return PROT_READ | PROT_EXEC;
    case PAGE_EXECUTE_READWRITE:
      return PROT_READ | PROT_WRITE | PROT_EXEC;
    default:
      return PROT_NONE;
  }
}

Region::Region(uintptr_t base, size_t size, DWORD protect, std::shared_ptr<FileMapping> mapping,
               uint64_t mapping_offset)
    : base_(base),
      protect_(protect),
      mapping_(std::move(mapping)),
      first_mapping_page_(mapping_offset / kPageSize),
      pages_(RoundUp(size, kPageSize) / kPageSize, kUncommitted) {}

size_t Region::RunLength(size_t first, size_t limit) const {
  // Comparing the table with itself, one page on, is the fastest way over long runs.
  const size_t last = first + limit - 1;
  size_t page = first;
  for (size_t block : {size_t{8192}, size_t{128}, size_t{1}}) {
    while (page + block <= last && std::memcmp(&pages_[page], &pages_[page + 1], block) == 0) {
      page += block;
    }
  }
  return page + 1 - first;
}

bool Region::IsCommitted(size_t first, size_t count) const {
  return !std::memchr(&pages_[first], kUncommitted, count);
}

bool Region::SetState(size_t first, size_t count, PageState state) {
  if (pages_[first] == state && RunLength(first, count) == count) return true;
  if (ProtectOnHost(first, count, state)) {
    std::memset(&pages_[first], state, count);
    return true;
  }
  // The system went from page to page until it had no mappings left. Put back what it changed: a
  // run that cannot be put back has changed as a whole, and then the table has to say so.
  const size_t end = first + count;
  for (size_t page = first; page < end;) {
    const size_t run = RunLength(page, end - page);
    if (!ProtectOnHost(page, run, pages_[page])) std::memset(&pages_[page], state, run);
    page += run;
  }
  return false;
}

bool Region::ProtectOnHost(size_t first, size_t count, PageState state) {
  return mprotect(reinterpret_cast<void*>(base_ + first * kPageSize), count * kPageSize,
                  HostAccess(state)) == 0;
}

}  // namespace compat
