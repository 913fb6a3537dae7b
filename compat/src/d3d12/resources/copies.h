// Moves and clears memory. Whatever does not fit is reported and left undone.
#pragma once

#include <d3d12.h>

#include <span>

#include "descriptors.h"
#include "resource.h"

namespace compat::d3d12 {

void CopyBuffer(Resource& destination, uint64_t destination_offset, Resource& source,
                uint64_t source_offset, uint64_t size);
void CopyAll(Resource& destination, Resource& source);
// Without a box the whole subresource.
void CopyTexture(const D3D12_TEXTURE_COPY_LOCATION& destination, uint32_t x, uint32_t y, uint32_t z,
                 const D3D12_TEXTURE_COPY_LOCATION& source, const D3D12_BOX* box);

// Without rectangles everything.
void ClearColor(const TargetView& target, const float color[4], std::span<const D3D12_RECT> rects);
void ClearDepthStencil(const TargetView& target, D3D12_CLEAR_FLAGS flags, float depth,
                       uint8_t stencil, std::span<const D3D12_RECT> rects);
void ClearView(const Descriptor& view, const uint32_t values[4], std::span<const D3D12_RECT> rects);

// See ID3D12Device::GetCopyableFootprints.
void FindFootprints(const D3D12_RESOURCE_DESC& description, uint32_t first, uint32_t count,
                    uint64_t base_offset, D3D12_PLACED_SUBRESOURCE_FOOTPRINT* layouts,
                    UINT* row_counts, UINT64* row_sizes, UINT64* total_size);

}  // namespace compat::d3d12
