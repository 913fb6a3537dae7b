// An open file of a host path device, read with the patches that are registered for it.
#pragma once

#include <orvane/filesystem/file.h>
#include <orvane/platform/filesystem.h>

#include <memory>
#include <string>

namespace orvane::filesystem {

class HostPathFile final : public File {
 public:
  HostPathFile(uint32_t desired_access, Entry* entry, std::unique_ptr<FileHandle> handle);

  X_STATUS ReadSync(void* buffer, size_t length, uint64_t byte_offset,
                    size_t* out_bytes_read) override;
  X_STATUS WriteSync(const void* buffer, size_t length, uint64_t byte_offset,
                     size_t* out_bytes_written) override;
  X_STATUS SetLength(uint64_t length) override;

 private:
  const std::unique_ptr<FileHandle> handle_;
  const std::string patch_key_;
};

}  // namespace orvane::filesystem
