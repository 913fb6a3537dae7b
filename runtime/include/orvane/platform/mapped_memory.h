// Files seen as memory: one that exists, and a row of new ones that a writer fills. A MappedMemory
// has one user at a time; the writer may be called from any thread.
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <memory>

namespace orvane::memory {

class MappedMemory {
 public:
  enum class Mode : uint32_t { kRead = 0, kReadWrite = 1 };

  // The data start at the allocation granule that holds the offset: the byte asked for is
  // offset % AllocationGranularity() bytes into them. A length of 0 reaches to the file's end; a
  // longer one makes a writable file longer. Null on failure.
  static std::unique_ptr<MappedMemory> Open(const std::filesystem::path& path, Mode mode,
                                            uint64_t offset = 0, uint64_t length = 0);

  virtual ~MappedMemory() = default;
  MappedMemory(const MappedMemory&) = delete;
  MappedMemory& operator=(const MappedMemory&) = delete;

  uint8_t* data() const { return data_; }
  uint64_t size() const { return size_; }

  // Cuts the file to the size unless it is 0.
  virtual void Close(uint64_t truncate_size = 0) = 0;
  virtual void Flush() = 0;
  // Shows another part of the same mapping; the data are null when that fails.
  virtual bool Remap(uint64_t offset, uint64_t length) = 0;

 protected:
  MappedMemory() = default;

  uint8_t* data_ = nullptr;
  uint64_t size_ = 0;
};

// Hands out room in files that it maps one after the other: base.0, base.1 and so on. They keep
// their full size on the disk.
class ChunkedMappedMemoryWriter {
 public:
  // The chunk size is rounded up to the allocation granularity. Low address space is for readers
  // that keep 32-bit pointers: there, only one chunk can be open.
  static std::unique_ptr<ChunkedMappedMemoryWriter> Open(const std::filesystem::path& path,
                                                         uint64_t chunk_size,
                                                         bool low_address_space = false);

  virtual ~ChunkedMappedMemoryWriter() = default;
  ChunkedMappedMemoryWriter(const ChunkedMappedMemoryWriter&) = delete;
  ChunkedMappedMemoryWriter& operator=(const ChunkedMappedMemoryWriter&) = delete;

  // Room for the bytes in one piece, or null.
  virtual uint8_t* Allocate(uint64_t length) = 0;
  virtual void Flush() = 0;
  // Only what was handed out since the last time.
  virtual void FlushNew() = 0;

 protected:
  explicit ChunkedMappedMemoryWriter(std::filesystem::path path) : path_(std::move(path)) {}

  std::filesystem::path path_;
};

}  // namespace orvane::memory
