// Keeps front buffers in BMP files, as they are before the gamma ramp, when the configuration asks
// for it. For the "GPU Commands" thread.
#pragma once

#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <filesystem>
#include <optional>

#include "graphics/d3d12/commands/readback/readback_cache.h"

namespace orvane::graphics::d3d12 {

class SwapCapture {
 public:
  explicit SwapCapture(D3D12CommandServices& services) : services_(services) {}

  // For every swap, in its open submission: records the copy when a capture is due.
  void Record(const D3D12TextureCache::SwapTexture& source);
  // After the swap: waits for a copy that was recorded, and writes the file.
  void Finish();

 private:
  struct Capture {
    ReadbackBuffer buffer;
    D3D12_PLACED_SUBRESOURCE_FOOTPRINT layout;
    std::filesystem::path path;
  };

  bool IsDue();

  D3D12CommandServices& services_;
  uint64_t eligible_swaps_ = 0;
  std::optional<uint64_t> due_swap_;  // Not known before the first.
  int32_t capture_count_ = 0;
  std::optional<Capture> recorded_;
};

}  // namespace orvane::graphics::d3d12
