/*
 * Hands out room in memory-mapped files on Windows. The writer keeps a list of chunks, each a file
 * mapped at its full size; Allocate takes from the last one and starts another when the remainder
 * is too short. Room once handed out does not move, as the views stay mapped until the writer is
 * destroyed. One mutex guards the list and the counters inside the chunks, so several threads may
 * allocate and flush.
 */
#include <orvane/core/log.h>
#include <orvane/platform/host_memory.h>
#include <orvane/platform/mapped_memory.h>
#include <windows.h>

#include <mutex>
#include <string>
#include <vector>

#include "core/wide_path.h"

namespace orvane::memory {
namespace {

class Win32ChunkedMappedMemoryWriter : public ChunkedMappedMemoryWriter {
 public:
  Win32ChunkedMappedMemoryWriter(const std::filesystem::path& path, uint64_t chunk_size,
                                 bool low_address_space)
      : ChunkedMappedMemoryWriter(path),
        chunk_size_(chunk_size),
        low_address_space_(low_address_space) {}

  ~Win32ChunkedMappedMemoryWriter() override {
    std::lock_guard guard(mutex_);
    chunks_.clear();
  }

  uint8_t* Allocate(uint64_t length) override {
    std::lock_guard guard(mutex_);
    if (!chunks_.empty()) {
      if (uint8_t* room = chunks_.back()->Take(length)) return room;
    }
    auto chunk = std::make_unique<Chunk>(chunk_size_);
    std::filesystem::path path = path_;
    // The chunk's number replaces the extension: trace.bin leads to trace.0, then trace.1.
    path.replace_extension("." + std::to_string(chunks_.size()));
    // On failure the chunk is dropped before it joins the list, and its destructor closes whatever
    // was opened.
    if (!chunk->Open(path, low_address_space_)) return nullptr;
    chunks_.push_back(std::move(chunk));
    return chunks_.back()->Take(length);
  }

  void Flush() override {
    std::lock_guard guard(mutex_);
    for (const auto& chunk : chunks_) chunk->Flush();
  }
  void FlushNew() override {
    std::lock_guard guard(mutex_);
    for (const auto& chunk : chunks_) chunk->FlushNew();
  }

 private:
  class Chunk {
   public:
    explicit Chunk(uint64_t capacity) : capacity_(capacity) {}
    ~Chunk() {
      // Undoes Open in reverse order. The members' starting values show how far it came, so a
      // chunk that opened only in part is released as well.
      if (data_) UnmapViewOfFile(data_);
      if (mapping_) CloseHandle(mapping_);
      if (file_ != INVALID_HANDLE_VALUE) CloseHandle(file_);
    }
    Chunk(const Chunk&) = delete;
    Chunk& operator=(const Chunk&) = delete;

    bool Open(const std::filesystem::path& path, bool low_address_space) {
      file_ = CreateFileW(WidePath(path).c_str(), GENERIC_READ | GENERIC_WRITE, FILE_SHARE_READ,
                          nullptr, CREATE_ALWAYS, FILE_ATTRIBUTE_NORMAL, nullptr);
      if (file_ == INVALID_HANDLE_VALUE) return false;
      // The size goes in as two 32-bit halves, and the new, empty file grows to it.
      mapping_ = CreateFileMappingA(file_, nullptr, PAGE_READWRITE, DWORD(capacity_ >> 32),
                                    DWORD(capacity_), nullptr);
      if (!mapping_) return false;
      void* const address = low_address_space ? reinterpret_cast<void*>(kLowAddress) : nullptr;
      data_ = static_cast<uint8_t*>(
          MapViewOfFileEx(mapping_, FILE_MAP_READ | FILE_MAP_WRITE, 0, 0, capacity_, address));
      if (!data_ && low_address_space) {
        log::Error(log::core_category(), "Unable to find space for mapping");
      }
      return data_ != nullptr;
    }

    uint8_t* Take(uint64_t length) {
      // used_ never exceeds capacity_, so this difference cannot wrap, whereas used_ + length
      // could.
      if (length > capacity_ - used_) return nullptr;
      uint8_t* const room = data_ + used_;
      used_ += length;
      return room;
    }

    // A length of 0 would mean everything up to the end.
    void Flush() {
      if (used_ != 0) FlushViewOfFile(data_, used_);
    }
    void FlushNew() {
      if (used_ != flushed_) FlushViewOfFile(data_ + flushed_, used_ - flushed_);
      // Only FlushNew moves this mark, so a Flush in between does not shorten what the next
      // FlushNew writes.
      flushed_ = used_;
    }

   private:
    static constexpr uintptr_t kLowAddress = 0x10000000;

    HANDLE file_ = INVALID_HANDLE_VALUE;
    HANDLE mapping_ = nullptr;
    uint8_t* data_ = nullptr;
    uint64_t used_ = 0;
    uint64_t capacity_;
    uint64_t flushed_ = 0;
  };

  const uint64_t chunk_size_;
  const bool low_address_space_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<Chunk>> chunks_;
};

}  // namespace

std::unique_ptr<ChunkedMappedMemoryWriter> ChunkedMappedMemoryWriter::Open(
    const std::filesystem::path& path, uint64_t chunk_size, bool low_address_space) {
  const uint64_t granule = AllocationGranularity();
  // Rounds up to whole granules without a sum that could wrap: with granules of 64 KiB, 100,000
  // bytes take 2, or 131,072 bytes. A size of 0 gets one granule, because an empty file cannot be
  // mapped.
  const uint64_t granules = chunk_size == 0 ? 1 : (chunk_size - 1) / granule + 1;
  return std::make_unique<Win32ChunkedMappedMemoryWriter>(path, granules * granule,
                                                          low_address_space);
}

}  // namespace orvane::memory
