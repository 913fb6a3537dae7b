/*
 * Creates mappings of files or of anonymous memory and puts views of them into the address space.
 * The create calls check the protection, obtain a descriptor and hand it to a FileMapping, which
 * closes it at the end; the view calls check rights and range before AddressSpace does the
 * mapping. A mapping made with reserved pages also keeps a flag for each page and a list of its
 * views, so that a commit through one view opens the page in the others. Flags and list are shared
 * state and need the address space's lock.
 */
#include "file_mapping.h"

#include <fcntl.h>
#include <memoryapi.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <optional>

#include "address_space.h"
#include "kernel/files/file.h"
#include "kernel/result.h"

namespace compat {

FileMapping::FileMapping(int descriptor, uint64_t size, DWORD protect, Pages pages)
    : descriptor_(descriptor),
      size_(size),
      protect_(protect),
      committed_(pages == Pages::kReserved ? RoundUp(size, kPageSize) / kPageSize : 0) {}

FileMapping::~FileMapping() {
  close(descriptor_);
}

template <typename Function>
bool FileMapping::ForEachRun(bool committed, size_t first, size_t end, Function function) {
  const auto at = [&](size_t page) { return committed_.begin() + static_cast<ptrdiff_t>(page); };
  while (first < end) {
    const auto start = std::find(at(first), at(end), committed);
    if (start == at(end)) break;
    const auto stop = std::find(start, at(end), !committed);
    if (!function(static_cast<size_t>(start - at(0)), static_cast<size_t>(stop - start))) {
      return false;
    }
    first = static_cast<size_t>(stop - at(0));
  }
  return true;
}

bool FileMapping::AddView(Region* view) {
  const auto access = static_cast<PageState>(view->protect());
  const size_t base = view->first_mapping_page();
  const bool opened = commits_pages()
                          ? ForEachRun(true, base, base + view->page_count(),
                                       [&](size_t page, size_t count) {
                                         // The run is counted from the start of the mapping, the
                                         // view from its own first page. For a view that begins at
                                         // page 16, a run at page 18 starts at its page 2.
                                         return view->SetState(page - base, count, access);
                                       })
                          : view->SetState(0, view->page_count(), access);
  // A view that could not be opened is not entered, so later commits do not reach it.
  if (opened) views_.push_back(view);
  return opened;
}

void FileMapping::RemoveView(Region* view) {
  // The list does not own the views, so a view has to be taken out before it is destroyed, or the
  // next commit would use a dangling pointer.
  std::erase(views_, view);
}

bool FileMapping::Commit(Region* through, size_t first, size_t count, PageState state) {
  // From pages of the view to pages of the mapping: first 2 and count 3 in a view that begins at
  // page 16 give the pages 18 up to, but not including, 21.
  const size_t begin = through->first_mapping_page() + first;
  const size_t end = begin + count;

  // Gives the run the state in the view that it is committed through, and the view's own access, or
  // none, in the others.
  const auto set_in_all_views = [&](size_t page, size_t run, PageState own, bool open) {
    bool all_set = true;
    for (Region* view : views_) {
      const size_t view_begin = view->first_mapping_page();
      // The part of the run that this view shows. For the pages 18 to 20 and a view of 4 pages
      // from 20 on, that is one page, the view's first.
      const size_t from = std::max(page, view_begin);
      const size_t to = std::min(page + run, view_begin + view->page_count());
      if (from >= to) continue;
      const PageState others = open ? static_cast<PageState>(view->protect()) : kUncommitted;
      all_set &= view->SetState(from - view_begin, to - from, view == through ? own : others);
    }
    return all_set;
  };

  // Only pages that are not committed yet are opened in all views. Those that are committed
  // already keep their access in the other views.
  const bool committed = ForEachRun(false, begin, end, [&](size_t page, size_t run) {
    return set_in_all_views(page, run, state, true);
  });
  // Sets the whole range in the view itself, including pages that were committed before and now
  // only change their access.
  if (committed && through->SetState(first, count, state)) {
    // The flags change last. Until then they still tell which pages are new, and the way back
    // below depends on that.
    std::fill_n(committed_.begin() + static_cast<ptrdiff_t>(begin), count, 1);
    return true;
  }
  // Finds the same runs as the first pass, as no flag has changed, and closes them again in every
  // view.
  ForEachRun(false, begin, end, [&](size_t page, size_t run) {
    set_in_all_views(page, run, kUncommitted, false);
    return true;
  });
  return false;
}

namespace {

// The part of a mapping's protection that a view is made with; nothing without a right to look.
std::optional<DWORD> ViewProtection(DWORD access) {
  const bool execute = access & FILE_MAP_EXECUTE;
  // The right to write comes first and includes reading. The right to execute alone gives no
  // protection at all, and MapViewOfFileEx refuses it.
  if (access & FILE_MAP_WRITE) return execute ? PAGE_EXECUTE_READWRITE : PAGE_READWRITE;
  if (access & FILE_MAP_READ) return execute ? PAGE_EXECUTE_READ : PAGE_READONLY;
  return std::nullopt;
}

// Compares the whole value, so a protection with any further flag in it is refused as well.
bool IsMappingProtection(DWORD protect) {
  return protect == PAGE_READONLY || protect == PAGE_READWRITE || protect == PAGE_EXECUTE_READ ||
         protect == PAGE_EXECUTE_READWRITE;
}

// The error, or 0 with the mapping.
DWORD MapMemory(uint64_t size, DWORD protect, bool reserve, std::shared_ptr<FileMapping>* out) {
  if (size == 0) return ERROR_INVALID_PARAMETER;
  size = RoundUp(size, kPageSize);
  const int descriptor = memfd_create("", MFD_CLOEXEC);
  if (descriptor < 0) return ERROR_NOT_ENOUGH_MEMORY;
  *out = std::make_shared<FileMapping>(
      descriptor, size, protect,
      reserve ? FileMapping::Pages::kReserved : FileMapping::Pages::kCommitted);
  // The mapping owns the descriptor already, so when this fails the descriptor is closed along
  // with the caller's last reference.
  return ftruncate(descriptor, static_cast<off_t>(size)) == 0 ? ERROR_SUCCESS
                                                              : ERROR_NOT_ENOUGH_MEMORY;
}

DWORD MapFile(const File& file, uint64_t size, DWORD protect, std::shared_ptr<FileMapping>* out) {
  // Writable views need a file opened for writing, and reading is required in either case.
  const bool writes = HostAccess(static_cast<PageState>(protect)) & PROT_WRITE;
  if (!file.can_read() || (writes && !file.can_write())) return ERROR_ACCESS_DENIED;
  const std::optional<uint64_t> file_size = file.Size();
  if (!file_size) return ERROR_INVALID_HANDLE;
  // A size of 0 stands for the whole file, which is why an empty file cannot be mapped without
  // naming a size.
  if (size == 0) size = *file_size;
  if (size == 0) return ERROR_FILE_INVALID;
  if (size > *file_size) {
    // A mapping that only reads must not make the file grow.
    if (!writes) return ERROR_NOT_ENOUGH_MEMORY;
    // With its blocks, or writing to the view could find the disk full when it is too late to tell.
    if (posix_fallocate(file.descriptor(), static_cast<off_t>(*file_size),
                        static_cast<off_t>(size - *file_size)) != 0) {
      return ERROR_DISK_FULL;
    }
  }
  // A descriptor of its own lets the mapping outlive the handle of the file.
  const int descriptor = fcntl(file.descriptor(), F_DUPFD_CLOEXEC, 0);
  if (descriptor < 0) return ERROR_TOO_MANY_OPEN_FILES;
  *out = std::make_shared<FileMapping>(descriptor, size, protect, FileMapping::Pages::kCommitted);
  return ERROR_SUCCESS;
}

}  // namespace
}  // namespace compat

// Mappings are private to this process whatever their name: nobody else may open the memory.
HANDLE CreateFileMappingW(HANDLE file_handle, SECURITY_ATTRIBUTES*, DWORD protect,
                          DWORD maximum_size_high, DWORD maximum_size_low, LPCWSTR) {
  using namespace compat;
  const DWORD page_protect = protect & ~(SEC_RESERVE | SEC_COMMIT);
  // The two halves form one number: high 1 and low 0x1000 give 0x100001000.
  const uint64_t size = uint64_t{maximum_size_high} << 32 | maximum_size_low;
  const bool reserve = protect & SEC_RESERVE;
  // The upper limit matters because sizes are later cast to the signed off_t, where anything
  // larger would turn negative.
  if (!IsMappingProtection(page_protect) || (reserve && protect & SEC_COMMIT) ||
      size > uint64_t{INT64_MAX}) {
    Report(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  std::shared_ptr<FileMapping> mapping;
  DWORD error;
  if (file_handle == INVALID_HANDLE_VALUE) {
    error = MapMemory(size, page_protect, reserve, &mapping);
  } else {
    const auto file = FindObject<File>(file_handle);
    if (!file) return nullptr;
    error = MapFile(*file, size, page_protect, &mapping);
  }
  // After an error the mapping, if there is one, dies with this last reference and no handle is
  // made.
  return Report(error) ? OpenHandle(std::move(mapping)) : nullptr;
}

HANDLE CreateFileMappingA(HANDLE file, SECURITY_ATTRIBUTES* security, DWORD protect,
                          DWORD maximum_size_high, DWORD maximum_size_low, LPCSTR) {
  // The name can be dropped without converting it, as the wide version makes no use of its own.
  return CreateFileMappingW(file, security, protect, maximum_size_high, maximum_size_low, nullptr);
}

LPVOID MapViewOfFileEx(HANDLE mapping_handle, DWORD access, DWORD offset_high, DWORD offset_low,
                       SIZE_T size, LPVOID address) {
  using namespace compat;
  const auto mapping = FindObject<FileMapping>(mapping_handle);
  if (!mapping) return nullptr;
  const std::optional<DWORD> protect = ViewProtection(access);
  const uint64_t offset = uint64_t{offset_high} << 32 | offset_low;
  DWORD error = ERROR_SUCCESS;
  // Carries the wanted address in and the real one out. Null becomes 0, which passes the alignment
  // check.
  uintptr_t view = reinterpret_cast<uintptr_t>(address);
  if (!protect) {
    error = ERROR_INVALID_PARAMETER;
  } else if (!Allows(mapping->protect(), *protect)) {
    error = ERROR_ACCESS_DENIED;
  } else if (offset % kAllocationGranularity != 0 || view % kAllocationGranularity != 0) {
    error = ERROR_MAPPED_ALIGNMENT;
  } else if (offset >= mapping->size() || size > mapping->size() - offset) {
    error = ERROR_ACCESS_DENIED;
  } else {
    // Size 0 asks for everything from the offset to the end, which is at least one byte after the
    // check above.
    if (size == 0) size = mapping->size() - offset;
    error = AddressSpace::Get().Map(mapping, offset, size, *protect, &view);
  }
  return Report(error) ? reinterpret_cast<void*>(view) : nullptr;
}

LPVOID MapViewOfFile(HANDLE mapping, DWORD access, DWORD offset_high, DWORD offset_low,
                     SIZE_T size) {
  return MapViewOfFileEx(mapping, access, offset_high, offset_low, size, nullptr);
}

BOOL UnmapViewOfFile(LPCVOID address) {
  using namespace compat;
  return Report(AddressSpace::Get().Unmap(reinterpret_cast<uintptr_t>(address)));
}

BOOL FlushViewOfFile(LPCVOID address, SIZE_T size) {
  using namespace compat;
  return Report(AddressSpace::Get().Flush(reinterpret_cast<uintptr_t>(address), size));
}
