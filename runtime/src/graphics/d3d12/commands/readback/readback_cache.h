// Buffers through which the processor reads what the GPU has written: a pair for each range of
// guest memory, so that one can be read while the other is filled. For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/util/draw_util.h>

#include <unordered_map>
#include <vector>

namespace orvane::graphics::d3d12 {

// Small ones in small steps.
uint64_t RoundReadbackSize(uint64_t size);

// Mapped for all its life.
struct ReadbackBuffer {
  // Without a resource when none could be made; without bytes when it could not be mapped either.
  static ReadbackBuffer Create(const ui::d3d12::D3D12Provider& provider, uint64_t capacity);

  ComPtr<ID3D12Resource> resource;
  const uint8_t* bytes = nullptr;
  uint64_t capacity = 0;
};

struct ReadbackCacheEntry {
  struct Slot {
    ReadbackBuffer buffer;
    uint64_t submission = 0;  // That of the last copy into it; 0 before the first.
    // Of a memory export: what that copy held.
    std::vector<draw_util::MemExportRange> ranges;
  };

  Slot& current() { return slots[current_slot]; }
  const Slot& previous() const { return slots[current_slot ^ 1]; }
  void Flip() { current_slot ^= 1; }

  Slot slots[2];
  uint32_t current_slot = 0;
  uint64_t last_used_frame = 0;
};

class ReadbackCache {
 public:
  explicit ReadbackCache(D3D12CommandServices& services) : services_(services) {}

  // A new entry has no buffers yet.
  ReadbackCacheEntry& Use(uint32_t start, uint32_t length);
  // When a frame begins: drops the entries that are too old or too many.
  void TrimReadbackCache();

 private:
  D3D12CommandServices& services_;
  std::unordered_map<uint64_t, ReadbackCacheEntry> entries_;
};

}  // namespace orvane::graphics::d3d12
