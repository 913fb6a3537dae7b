// The descriptions that tests of the device write again and again.
#pragma once

#include <d3d12.h>
#include <wrl/client.h>

#include <cstdint>

namespace orvane::graphics::d3d12 {

using Microsoft::WRL::ComPtr;
using Resource = ComPtr<ID3D12Resource>;

// Throws the reason of a failure.
void CheckResult(HRESULT result);

D3D12_RESOURCE_DESC BufferDescription(uint64_t size,
                                      D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE);
D3D12_RESOURCE_DESC TextureDescription(uint32_t width, uint32_t height, DXGI_FORMAT format,
                                       D3D12_RESOURCE_FLAGS flags = D3D12_RESOURCE_FLAG_NONE);
D3D12_SAMPLER_DESC SamplerDescription(D3D12_FILTER filter, D3D12_TEXTURE_ADDRESS_MODE mode);

}  // namespace orvane::graphics::d3d12
