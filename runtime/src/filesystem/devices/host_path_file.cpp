/*
 * Transfers data between a guest file and an open host handle, checking the access rights before
 * each transfer and patching what was read. The counts are set to 0 first, so a failure reports no
 * bytes.
 */
#include "filesystem/devices/host_path_file.h"

#include <orvane/filesystem/entry.h>
#include <orvane/filesystem/read_patch.h>

namespace orvane::filesystem {

// handle_ has to be declared before patch_key_, which is made from its path.
HostPathFile::HostPathFile(uint32_t desired_access, Entry* entry,
                           std::unique_ptr<FileHandle> handle)
    : File(desired_access, entry),
      handle_(std::move(handle)),
      patch_key_(ReadPatchKey(handle_->path())) {}

X_STATUS HostPathFile::ReadSync(void* buffer, size_t length, uint64_t byte_offset,
                                size_t* out_bytes_read) {
  *out_bytes_read = 0;
  if (!AllowsReading(desired_access())) return X_STATUS_ACCESS_DENIED;
  uint64_t count = 0;
  if (!handle_->Read(byte_offset, buffer, length, &count)) {
    // With four bytes in the file, a failed read at offset 4 is its end, and one at 3 an error.
    return byte_offset >= entry()->size() ? X_STATUS_END_OF_FILE : X_STATUS_UNSUCCESSFUL;
  }
  if (const auto patches = FindReadPatchSet(patch_key_)) {
    // Bounded by count, as the buffer holds nothing read beyond it.
    ApplyReadPatchSet(*patches, byte_offset, buffer, count);
  }
  *out_bytes_read = count;
  return X_STATUS_SUCCESS;
}

X_STATUS HostPathFile::WriteSync(const void* buffer, size_t length, uint64_t byte_offset,
                                 size_t* out_bytes_written) {
  *out_bytes_written = 0;
  if (!AllowsWriting(desired_access())) return X_STATUS_ACCESS_DENIED;
  uint64_t count = 0;
  if (!handle_->Write(byte_offset, buffer, length, &count)) return X_STATUS_UNSUCCESSFUL;
  *out_bytes_written = count;
  return X_STATUS_SUCCESS;
}

X_STATUS HostPathFile::SetLength(uint64_t length) {
  if (!AllowsWriting(desired_access())) return X_STATUS_ACCESS_DENIED;
  return handle_->SetLength(length) ? X_STATUS_SUCCESS : X_STATUS_UNSUCCESSFUL;
}

}  // namespace orvane::filesystem
