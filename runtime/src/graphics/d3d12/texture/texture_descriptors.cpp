/*
 * Hands out indices for texture views and turns them into CPU handles. Depending on the mode, an
 * index belongs to the command processor's bindless heap or to pages that are added as needed,
 * where released indices are used again before new ones. A separate small heap holds a null view
 * for each kind of dimension; Initialize must have succeeded before its handles are asked for.
 */
#include "graphics/d3d12/texture/texture_descriptors.h"

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/services/command_services.h>
#include <orvane/graphics/pipeline/texture/texture_cache.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

#include <iterator>

namespace orvane::graphics::d3d12 {

namespace {

// In our heap as in the bindless one.
constexpr TextureDimension kNullViews[] = {TextureDimension::k2D, TextureDimension::k3D,
                                           TextureDimension::kCube};

// Must match the order of kNullViews. 1D has no entry of its own and falls to slot 0 with 2D.
uint32_t NullViewSlot(TextureDimension dimension) {
  return dimension == TextureDimension::kCube ? 2 : dimension == TextureDimension::k3D ? 1 : 0;
}

}  // namespace

D3D12_SHADER_RESOURCE_VIEW_DESC DescribeTextureView(TextureDimension dimension, DXGI_FORMAT format,
                                                    uint32_t swizzle, uint32_t level_count,
                                                    uint32_t array_size) {
  // Members left out are zero, so the view starts at the first level and layer. The array size
  // matters only for the last branch.
  D3D12_SHADER_RESOURCE_VIEW_DESC view{.Format = format,
                                       .Shader4ComponentMapping = ComponentMapping(swizzle)};
  if (dimension == TextureDimension::k3D) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE3D;
    view.Texture3D = {.MipLevels = level_count};
  } else if (dimension == TextureDimension::kCube) {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURECUBE;
    view.TextureCube = {.MipLevels = level_count};
  } else {
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2DARRAY;
    view.Texture2DArray = {.MipLevels = level_count, .ArraySize = array_size};
  }
  return view;
}

bool TextureDescriptors::Initialize() {
  null_views_ = CreateHeap(std::size(kNullViews));
  if (!null_views_) {
    log::Error(log::gpu_category(),
               "D3D12TextureCache: Failed to create the descriptor heap for null SRVs");
    return false;
  }
  for (const TextureDimension dimension : kNullViews) {
    // Without a resource, the description is all that the device has to go by, so it needs a real
    // format and dimension even though nothing is read.
    const D3D12_SHADER_RESOURCE_VIEW_DESC view = DescribeTextureView(
        dimension, DXGI_FORMAT_R8G8B8A8_UNORM, TextureCache::kSwizzleAllZero, 1, 1);
    command_processor_.GetD3D12Provider().GetDevice()->CreateShaderResourceView(
        nullptr, &view, GetNullCpuHandle(dimension));
  }
  return true;
}

std::optional<TextureDescriptors::Heap> TextureDescriptors::CreateHeap(uint32_t size) const {
  const ComPtr<ID3D12DescriptorHeap> heap =
      ui::d3d12::util::CreateDescriptorHeap(command_processor_.GetD3D12Provider().GetDevice(),
                                            D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, size);
  if (!heap) return std::nullopt;
  return Heap{heap, heap->GetCPUDescriptorHandleForHeapStart()};
}

std::optional<uint32_t> TextureDescriptors::Allocate() {
  const std::optional<uint32_t> index = bindless_ ? AllocateBindless() : AllocateFromPages();
  // Counted only on success, so that each count has an index whose release takes it back.
  if (index) ++count_;
  return index;
}

std::optional<uint32_t> TextureDescriptors::AllocateBindless() {
  const uint32_t index = command_processor_.AllocateBindlessViewDescriptor();
  if (index != D3D12CommandServices::kNoDescriptor) return index;
  log::Error(log::gpu_category(),
             "Failed to create a texture descriptor - no free bindless view descriptors");
  return std::nullopt;
}

std::optional<uint32_t> TextureDescriptors::AllocateFromPages() {
  if (!free_indices_.empty()) {
    const uint32_t index = free_indices_.back();
    free_indices_.pop_back();
    return index;
  }
  // True also at the very start, when both sides are 0, so the first page is made on first use.
  // With one page, indices 0 to 65535 exist; 65536 calls for a second page and becomes its slot 0.
  // If the heap can't be made, nothing has changed and a later call tries again.
  if (first_unused_index_ == pages_.size() * kPageSize) {
    const std::optional<Heap> page = CreateHeap(kPageSize);
    if (!page) {
      log::Error(log::gpu_category(),
                 "D3D12TextureCache: Failed to create a texture descriptor - couldn't create a "
                 "descriptor cache heap");
      return std::nullopt;
    }
    pages_.push_back(*page);
  }
  return first_unused_index_++;
}

void TextureDescriptors::ReleaseTextureDescriptor(uint32_t index) {
  --count_;
  if (bindless_) {
    command_processor_.ReleaseBindlessViewDescriptor(index);
  } else {
    // The very next allocation may return this index. Releasing it twice would give one slot to
    // two views.
    free_indices_.push_back(index);
  }
}

void TextureDescriptors::ReleasePages() {
  // Indices start from 0 again, so one kept from before would point past the pages or at another's
  // view. The null views have their own heap and stay.
  pages_.clear();
  free_indices_.clear();
  first_unused_index_ = 0;
}

D3D12_CPU_DESCRIPTOR_HANDLE TextureDescriptors::GetTextureDescriptorCpuHandle(
    uint32_t index) const {
  if (bindless_) return command_processor_.GetBindlessViewHandlePair(index).cpu;
  // Index 65540 is slot 4 of page 1. Pages are only appended while indices are in use, so the
  // handle for an index doesn't change.
  return command_processor_.GetD3D12Provider().OffsetViewDescriptor(pages_[index / kPageSize].start,
                                                                    index % kPageSize);
}

D3D12_CPU_DESCRIPTOR_HANDLE TextureDescriptors::GetNullCpuHandle(TextureDimension dimension) const {
  return command_processor_.GetD3D12Provider().OffsetViewDescriptor(null_views_->start,
                                                                    NullViewSlot(dimension));
}

uint32_t TextureDescriptors::GetNullBindlessIndex(TextureDimension dimension) {
  // Relies on the bindless heap having its null views side by side in the order of kNullViews,
  // with the 2D array first.
  return static_cast<uint32_t>(SystemBindlessView::kNullTexture2DArray) + NullViewSlot(dimension);
}

}  // namespace orvane::graphics::d3d12
