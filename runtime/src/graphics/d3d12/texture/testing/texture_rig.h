// For tests and benchmarks: the texture cache and its shared memory on a strict device, without the
// rest of the backend. A frame is open from the start.
#pragma once

#include <orvane/graphics/d3d12/d3d12_shared_memory.h>
#include <orvane/graphics/d3d12/texture/d3d12_texture_cache.h>
#include <orvane/graphics/trace_writer.h>

#include "graphics/d3d12/services/testing/test_services.h"
#include "graphics/d3d12/texture/d3d12_texture.h"
#include "graphics/d3d12/texture/testing/texture_model.h"
#include "graphics/pipeline/texture/testing/guest_textures.h"

namespace orvane::graphics::d3d12 {

// All subresources; none without a texture. Both wait for the GPU.
std::vector<LevelImage> DownloadTexture(D3D12CommandServices& services,
                                        TextureCache::Texture* texture);
std::vector<LevelImage> DownloadCopySource(D3D12CommandServices& services,
                                           ID3D12Resource* resource);

struct TextureRigOptions {
  bool bindless = true;
  uint32_t scale_x = 1, scale_y = 1;
  compat::DeviceFaults faults = {};
};

class TextureRig {
 public:
  explicit TextureRig(const TextureRigOptions& options = {});
  ~TextureRig();

  void NextFrame();
  // What a draw does that uses fetch constant 0.
  const TextureCache::FetchBinding& Bind(const xenos::TextureFetchConstant& fetch);
  const TextureCache::FetchBinding& Bind(const GuestTexture& texture) {
    return Bind(texture.fetch());
  }
  // Random data for the texture, put where it is loaded from: as if by the game or by a resolve.
  TextureModel Store(TextureKey key);
  // Into the current scaled range, and into shared memory, as resolves do it.
  void WriteScaledRange(const Bytes& bytes);
  void WriteSharedMemory(uint32_t address, const Bytes& bytes);

  std::vector<LevelImage> Download(TextureCache::Texture* texture) {
    return DownloadTexture(services, texture);
  }

  const TextureRigOptions options;
  std::mt19937 random{1};
  TextureMemory memory;
  RegisterFile registers;
  TraceWriter trace_writer{memory.physical_membase()};
  TestServices services;
  D3D12SharedMemory shared_memory{services, memory, trace_writer};
  std::unique_ptr<D3D12TextureCache> cache;

 private:
  void Store(TextureKey key, uint32_t address, const Bytes& bytes);
  // One that takes copies after the next barriers.
  void Upload(const Bytes& bytes, ID3D12Resource* buffer, uint64_t offset);
};

}  // namespace orvane::graphics::d3d12
