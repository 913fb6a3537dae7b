/*
 * Shows a part of an existing file as memory. Open picks the flags for the mode, opens the file
 * and hands it to a Win32MappedMemory, whose Map creates the mapping once. Remap then places a
 * view on it, and can be called again to move that view within the mapped size. A failure in Open
 * destroys the object, which closes whatever was opened.
 */
#include <orvane/platform/host_memory.h>
#include <orvane/platform/mapped_memory.h>
#include <windows.h>

#include "core/wide_path.h"

namespace orvane::memory {
namespace {

// Owns the file handle, the mapping and at most one view at a time.
class Win32MappedMemory : public MappedMemory {
 public:
  Win32MappedMemory(HANDLE file, DWORD view_access) : file_(file), view_access_(view_access) {}
  ~Win32MappedMemory() override { CloseAll(0); }

  // Makes the mapping, of the whole file when the length is 0, and shows its part from the offset.
  bool Map(DWORD protection, uint64_t offset, uint64_t length) {
    // Keeps offset + length from wrapping to a small size.
    if (length > UINT64_MAX - offset) return false;
    mapping_size_ = length == 0 ? 0 : offset + length;
    mapping_ = CreateFileMappingW(file_, nullptr, protection, DWORD(mapping_size_ >> 32),
                                  DWORD(mapping_size_), nullptr);
    if (!mapping_) return false;
    LARGE_INTEGER file_size;
    // A size of 0 asked Windows for the whole file; the real size is needed as the end of views
    // with length 0. If it cannot be read, such a view is refused.
    if (mapping_size_ == 0 && GetFileSizeEx(file_, &file_size)) {
      mapping_size_ = static_cast<uint64_t>(file_size.QuadPart);
    }
    return Remap(offset, length);
  }

  void Close(uint64_t truncate_size) override { CloseAll(truncate_size); }

  void Flush() override {
    if (data_) FlushViewOfFile(data_, size_);
  }

  bool Remap(uint64_t offset, uint64_t length) override {
    // The old view goes first, so after a failed call there is no data at all.
    Unmap();
    if (!mapping_ || length > UINT64_MAX - offset) return false;
    // Views must start at a multiple of the granularity, so data begins at or before the requested
    // offset. Offset 0x12345 with length 0x100 shows 0x10000 to 0x12445, a size of 0x2445.
    const uint64_t start = offset - offset % AllocationGranularity();
    const uint64_t end = length == 0 ? mapping_size_ : offset + length;
    // Also keeps a size of 0 from reaching MapViewOfFile, which would take it as the rest of the
    // mapping.
    if (start >= end) return false;
    data_ = static_cast<uint8_t*>(
        MapViewOfFile(mapping_, view_access_, DWORD(start >> 32), DWORD(start), end - start));
    size_ = data_ ? end - start : 0;
    return data_ != nullptr;
  }

 private:
  void Unmap() {
    if (data_) UnmapViewOfFile(data_);
    data_ = nullptr;
    size_ = 0;
  }

  // View and mapping must be gone before the file is cut, because Windows refuses to shorten a
  // file that is still mapped. A truncate_size of 0 keeps the length.
  void CloseAll(uint64_t truncate_size) {
    Unmap();
    if (mapping_) CloseHandle(mapping_);
    mapping_ = nullptr;
    // Lets the destructor run after an explicit Close without closing the handle twice.
    if (file_ == INVALID_HANDLE_VALUE) return;
    if (truncate_size != 0) {
      const LARGE_INTEGER end = {.QuadPart = static_cast<LONGLONG>(truncate_size)};
      if (SetFilePointerEx(file_, end, nullptr, FILE_BEGIN)) SetEndOfFile(file_);
    }
    CloseHandle(file_);
    file_ = INVALID_HANDLE_VALUE;
  }

  HANDLE file_;
  HANDLE mapping_ = nullptr;
  uint64_t mapping_size_ = 0;
  DWORD view_access_;
};

struct ModeFlags {
  DWORD file_access, share_mode, protection, view_access;
};

}  // namespace

std::unique_ptr<MappedMemory> MappedMemory::Open(const std::filesystem::path& path, Mode mode,
                                                 uint64_t offset, uint64_t length) {
  ModeFlags flags;
  switch (mode) {
    case Mode::kRead:
      // Readers share the file with other readers; the read-write mode below shares it with
      // nobody.
      flags = {GENERIC_READ, FILE_SHARE_READ, PAGE_READONLY, FILE_MAP_READ};
      break;
    case Mode::kReadWrite:
      flags = {GENERIC_READ | GENERIC_WRITE, 0, PAGE_READWRITE, FILE_MAP_READ | FILE_MAP_WRITE};
      break;
    default:
      return nullptr;
  }
  const HANDLE file = CreateFileW(WidePath(path).c_str(), flags.file_access, flags.share_mode,
                                  nullptr, OPEN_EXISTING, FILE_ATTRIBUTE_NORMAL, nullptr);
  if (file == INVALID_HANDLE_VALUE) return nullptr;
  auto memory = std::make_unique<Win32MappedMemory>(file, flags.view_access);
  if (!memory->Map(flags.protection, offset, length)) return nullptr;
  return memory;
}

}  // namespace orvane::memory
