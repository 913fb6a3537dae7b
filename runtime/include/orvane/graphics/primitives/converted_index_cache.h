// What the primitive processor has made of guest index buffers in this frame, so that several
// passes over a mesh convert it once. A write of the guest to a buffer drops its entries.
//
// Used on the GPU's own thread; writes are reported by whichever thread makes them, with the global
// critical region held. So guest memory is never called with the cache's mutex held.
#pragma once

#include <orvane/graphics/registers/xenos.h>
#include <orvane/platform/page_bitmap.h>

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

namespace orvane::memory {
class Memory;
}

namespace orvane::graphics {

enum class IndexBufferSource : uint32_t {
  kNone = 0,
  kGuestMemory = 1,  // The shared memory, at the guest's address.
  kConverted = 2,    // The handle is the backend's, for this frame.
  // The handle is an offset in the built-in index buffer.
  kBuiltinForAutoIndexed = 3,
  kBuiltinForGuestIndexed = 4,  // The vertex shader reads the guest's indices itself.
};

// Everything that a conversion depends on.
struct ConvertedIndexKey {
  bool operator==(const ConvertedIndexKey&) const = default;
  uint32_t size_bytes() const { return count * xenos::GetIndexSize(format); }

  uint32_t base;
  uint32_t count;
  xenos::IndexFormat format;
  xenos::Endian endian;
  std::optional<uint32_t> reset_index;  // In the byte order of the buffer.
  xenos::PrimitiveType converted_type = xenos::PrimitiveType::kNone;
  bool is_cut_to_24_bits = false;
};

// The part of a host draw that it decides.
struct ConvertedIndexEntry {
  uint32_t host_vertex_count;
  IndexBufferSource index_buffer_source;
  xenos::IndexFormat index_format;
  xenos::Endian shader_index_endian;
  bool primitive_restart;
  bool is_line_list;  // Several line loops, which a single strip would join.
  size_t index_buffer_handle;
};

class ConvertedIndexCache {
 public:
  // One use of the cache. After a miss the indices are watched, so they are read only now. The
  // result is stored at the end, unless the guest has written them meanwhile.
  class CacheLookup {
   public:
    CacheLookup(ConvertedIndexCache& cache, const ConvertedIndexKey& key);
    ~CacheLookup();
    CacheLookup(const CacheLookup&) = delete;
    CacheLookup& operator=(const CacheLookup&) = delete;

    // What was found, or is to be stored.
    std::optional<ConvertedIndexEntry> result;

   private:
    ConvertedIndexCache& cache_;
    bool has_missed_ = false;
  };

  explicit ConvertedIndexCache(memory::Memory& memory);
  ~ConvertedIndexCache() { Shutdown(); }

  // Returns the start and length of what needs no watching any more.
  std::pair<uint32_t, uint32_t> Invalidate(uint32_t start, uint32_t length, bool exact_range);
  void Clear();
  // Stops listening to guest memory too, until the next miss.
  void Shutdown();

 private:
  struct Hash {
    size_t operator()(const ConvertedIndexKey& key) const;
  };

  static std::pair<uint32_t, uint32_t> MemoryInvalidationCallbackThunk(void* context,
                                                                       uint32_t start,
                                                                       uint32_t length,
                                                                       bool exact_range);
  void Watch(const ConvertedIndexKey& key);
  void Store(const ConvertedIndexKey& key, const ConvertedIndexEntry& entry);

  memory::Memory& memory_;
  void* memory_watch_ = nullptr;

  std::mutex mutex_;  // Guards the rest.
  std::unordered_map<ConvertedIndexKey, ConvertedIndexEntry, Hash> entries_;
  // For each 256 KiB of guest memory, the entries with indices there.
  std::vector<std::vector<ConvertedIndexKey>> buckets_;
  PageBitmap occupied_buckets_;
  std::optional<ConvertedIndexKey> in_progress_;
};

}  // namespace orvane::graphics
