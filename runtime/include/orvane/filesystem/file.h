// An open file or folder of the virtual file system. Every transfer names its own offset, so any
// thread may call any operation. The file keeps its entry alive, also when the device leaves.
#pragma once

#include <orvane/core/x_status.h>

#include <cstddef>
#include <cstdint>
#include <memory>

namespace orvane::filesystem {

class Device;
class Entry;

// Rights as the console's calls ask for them.
inline constexpr uint32_t kAccessReadData = 0x00000001;
inline constexpr uint32_t kAccessWriteData = 0x00000002;
inline constexpr uint32_t kAccessAppendData = 0x00000004;
inline constexpr uint32_t kAccessGenericAll = 0x10000000;
inline constexpr uint32_t kAccessGenericWrite = 0x40000000;
inline constexpr uint32_t kAccessGenericRead = 0x80000000;

constexpr bool AllowsReading(uint32_t desired_access) {
  return desired_access & (kAccessReadData | kAccessGenericAll | kAccessGenericRead);
}
constexpr bool AllowsWriting(uint32_t desired_access) {
  return desired_access &
         (kAccessWriteData | kAccessAppendData | kAccessGenericAll | kAccessGenericWrite);
}

class File {
 public:
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  // Closes and deletes the file.
  void Destroy() { delete this; }

  uint32_t desired_access() const { return desired_access_; }
  Entry* entry() const { return entry_; }

  // X_STATUS_END_OF_FILE when nothing is left from the offset on, X_STATUS_ACCESS_DENIED when the
  // file is not open for this.
  virtual X_STATUS ReadSync(void* buffer, size_t length, uint64_t byte_offset,
                            size_t* out_bytes_read) = 0;
  virtual X_STATUS WriteSync(const void* buffer, size_t length, uint64_t byte_offset,
                             size_t* out_bytes_written) = 0;
  virtual X_STATUS SetLength(uint64_t length) = 0;

 protected:
  File(uint32_t desired_access, Entry* entry);
  virtual ~File();

 private:
  const uint32_t desired_access_;
  Entry* const entry_;
  const std::shared_ptr<Device> device_;
};

}  // namespace orvane::filesystem
