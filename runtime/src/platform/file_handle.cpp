#include <fmt/format.h>
#include <orvane/core/log.h>
#include <orvane/platform/filesystem.h>
#include <windows.h>

#include <algorithm>

#include "core/wide_path.h"

namespace orvane::filesystem {
namespace {

DWORD CountOf(uint64_t length) {
  return static_cast<DWORD>(std::min<uint64_t>(length, 0xFFFFFFFF));
}

OVERLAPPED PositionOf(uint64_t offset) {
  OVERLAPPED position = {};
  position.Offset = static_cast<DWORD>(offset);
  position.OffsetHigh = static_cast<DWORD>(offset >> 32);
  return position;
}

class Win32FileHandle : public FileHandle {
 public:
  Win32FileHandle(const std::filesystem::path& path, HANDLE file) : FileHandle(path), file_(file) {}
  ~Win32FileHandle() override { CloseHandle(file_); }

  bool Read(uint64_t file_offset, void* buffer, uint64_t length,
            uint64_t* out_bytes_read) override {
    *out_bytes_read = 0;
    OVERLAPPED position = PositionOf(file_offset);
    DWORD count = 0;
    if (ReadFile(file_, buffer, CountOf(length), &count, &position)) {
      *out_bytes_read = count;
      return true;
    }
    if (GetLastError() == ERROR_NOACCESS) {
      log::Warn(log::core_category(),
                "Win32FileHandle::Read(..., {}, 0x{:X}, ...) returned ERROR_NOACCESS. Read-only "
                "memory?",
                fmt::ptr(buffer), length);
    }
    return false;
  }

  bool Write(uint64_t file_offset, const void* buffer, uint64_t length,
             uint64_t* out_bytes_written) override {
    *out_bytes_written = 0;
    OVERLAPPED position = PositionOf(file_offset);
    DWORD count = 0;
    if (!WriteFile(file_, buffer, CountOf(length), &count, &position)) return false;
    *out_bytes_written = count;
    return true;
  }

  bool SetLength(uint64_t length) override {
    const LARGE_INTEGER end = {.QuadPart = static_cast<LONGLONG>(length)};
    return SetFilePointerEx(file_, end, nullptr, FILE_BEGIN) && SetEndOfFile(file_);
  }

  bool Flush() override { return FlushFileBuffers(file_); }

 private:
  HANDLE file_;
};

}  // namespace

std::unique_ptr<FileHandle> FileHandle::OpenExisting(const std::filesystem::path& path,
                                                     uint32_t desired_access) {
  constexpr DWORD kGenericRights = GENERIC_READ | GENERIC_WRITE | GENERIC_EXECUTE;
  constexpr DWORD kDataRights = FILE_READ_DATA | FILE_WRITE_DATA | FILE_APPEND_DATA;
  DWORD access = desired_access & (kGenericRights | kDataRights);
  if (desired_access & GENERIC_ALL) access |= GENERIC_READ | GENERIC_WRITE;
  DWORD flags = FILE_FLAG_BACKUP_SEMANTICS | FILE_ATTRIBUTE_NORMAL;
  if ((access & ~GENERIC_EXECUTE) == GENERIC_READ) flags |= FILE_FLAG_RANDOM_ACCESS;
  const HANDLE file =
      CreateFileW(WidePath(path).c_str(), access, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                  OPEN_EXISTING, flags, nullptr);
  if (file == INVALID_HANDLE_VALUE) return nullptr;
  return std::make_unique<Win32FileHandle>(path, file);
}

}  // namespace orvane::filesystem
