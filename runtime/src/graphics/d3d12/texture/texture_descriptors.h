// Where the views of textures are kept: in the command processor's bindless heap or, without one,
// in pages of our own from which they are copied for each draw. The texture cache owns it.
#pragma once

#include <orvane/graphics/registers/microcode.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstdint>
#include <optional>
#include <vector>

namespace orvane::graphics::d3d12 {

class D3D12CommandServices;

constexpr UINT ComponentMapping(uint32_t swizzle) {
  return swizzle | D3D12_SHADER_COMPONENT_MAPPING_ALWAYS_SET_BIT_AVOIDING_ZEROMEM_MISTAKES;
}

// A view of all levels and layers. 1D and 2D are both arrays of 2D textures.
D3D12_SHADER_RESOURCE_VIEW_DESC DescribeTextureView(TextureDimension dimension, DXGI_FORMAT format,
                                                    uint32_t swizzle, uint32_t level_count,
                                                    uint32_t array_size);

class TextureDescriptors {
 public:
  TextureDescriptors(D3D12CommandServices& command_processor, bool bindless)
      : command_processor_(command_processor), bindless_(bindless) {}
  bool Initialize();

  // Logs why there is none.
  std::optional<uint32_t> Allocate();
  // The GPU must be done with it.
  void ReleaseTextureDescriptor(uint32_t index);
  // When all have been released.
  void ReleasePages();
  uint32_t count() const { return count_; }

  D3D12_CPU_DESCRIPTOR_HANDLE GetTextureDescriptorCpuHandle(uint32_t index) const;
  // Views that read as zeros.
  D3D12_CPU_DESCRIPTOR_HANDLE GetNullCpuHandle(TextureDimension dimension) const;
  static uint32_t GetNullBindlessIndex(TextureDimension dimension);

 private:
  static constexpr uint32_t kPageSize = 65536;

  struct Heap {
    ComPtr<ID3D12DescriptorHeap> heap;
    D3D12_CPU_DESCRIPTOR_HANDLE start;
  };

  std::optional<Heap> CreateHeap(uint32_t size) const;
  std::optional<uint32_t> AllocateBindless();
  std::optional<uint32_t> AllocateFromPages();

  D3D12CommandServices& command_processor_;
  const bool bindless_;
  uint32_t count_ = 0;
  std::optional<Heap> null_views_;

  std::vector<Heap> pages_;
  std::vector<uint32_t> free_indices_;
  uint32_t first_unused_index_ = 0;
};

}  // namespace orvane::graphics::d3d12
