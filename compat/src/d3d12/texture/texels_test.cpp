// Both instruction sets give the same texels, bit for bit.
#include "texels.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "../descriptors.h"
#include "../resource.h"

namespace compat::d3d12 {
namespace {

constexpr int kLanes = 16;

struct Lanes {
  alignas(64) float values[kLanes];
};

TEST(Sampling, IsTheSameOnEveryProcessor) {
  std::mt19937 random(4);
  const auto number = [&](float limit) {
    return (static_cast<float>(random() % 65536) / 32768 - 1) * limit;
  };
  const D3D12_HEAP_PROPERTIES heap = {.Type = D3D12_HEAP_TYPE_DEFAULT};
  for (const DXGI_FORMAT format :
       {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R16_FLOAT,
        DXGI_FORMAT_R16G16B16A16_SNORM, DXGI_FORMAT_B5G6R5_UNORM, DXGI_FORMAT_BC3_UNORM,
        DXGI_FORMAT_R32G32B32A32_FLOAT}) {
    for (const auto dimension : {D3D12_SRV_DIMENSION_TEXTURE2DARRAY, D3D12_SRV_DIMENSION_TEXTURE3D,
                                 D3D12_SRV_DIMENSION_TEXTURECUBE}) {
      const bool is_3d = dimension == D3D12_SRV_DIMENSION_TEXTURE3D;
      const D3D12_RESOURCE_DESC description = {
          .Dimension =
              is_3d ? D3D12_RESOURCE_DIMENSION_TEXTURE3D : D3D12_RESOURCE_DIMENSION_TEXTURE2D,
          .Width = 32,
          .Height = 32,
          .DepthOrArraySize = 6,
          .MipLevels = 4,
          .Format = format,
          .SampleDesc = {1, 0}};
      ID3D12Resource* texture = nullptr;
      ASSERT_EQ(Resource::Create(&heap, &description, D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                                 IID_PPV_ARGS(&texture)),
                S_OK);
      Resource& resource = *Resource::From(texture);
      // No infinities where there are floats.
      for (uint64_t i = 0; i < resource.size(); ++i) {
        resource.data()[i] = static_cast<uint8_t>(random() & (i % 2 ? 0x3F : 0xFF));
      }
      D3D12_SHADER_RESOURCE_VIEW_DESC view{};
      view.Format = format;
      view.ViewDimension = dimension;
      view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
      view.Texture2DArray = {0, ~0u, 0, ~0u, 0, 0};
      const Descriptor descriptor = MakeShaderResourceView(&resource, &view);
      for (int round = 0; round < 100; ++round) {
        D3D12_SAMPLER_DESC sampler_description{};
        sampler_description.Filter =
            round % 3 ? static_cast<D3D12_FILTER>(round % 2 * 0x15) : D3D12_FILTER_ANISOTROPIC;
        sampler_description.AddressU = sampler_description.AddressV = sampler_description.AddressW =
            static_cast<D3D12_TEXTURE_ADDRESS_MODE>(1 + round % 5);
        sampler_description.MaxAnisotropy = 8;
        sampler_description.MaxLOD = 100;
        const shader::Sampler sampler = MakeSampler(sampler_description);
        Lanes coordinates[3], level, x_gradients[3], y_gradients[3], texels[2][4]{};
        for (int lane = 0; lane < kLanes; ++lane) {
          level.values[lane] = number(4);
          for (int i = 0; i < 3; ++i) {
            coordinates[i].values[lane] = number(3);
            x_gradients[i].values[lane] = number(0.3f);
            y_gradients[i].values[lane] = number(0.3f);
          }
        }
        TexelRequest request{};
        request.view = &std::get<TextureView>(descriptor);
        request.sampler = &sampler;
        request.lanes = 0xFFFF;
        request.level = round % 4 ? nullptr : level.values;
        for (int i = 0; i < 3; ++i) {
          request.coordinates[i] = coordinates[i].values;
          request.x_gradients[i] = x_gradients[i].values;
          request.y_gradients[i] = y_gradients[i].values;
        }
        for (int i = 0; i < 4; ++i) request.texels[i] = texels[0][i].values;
        Sse41Texels().sample(request);
        for (int i = 0; i < 4; ++i) request.texels[i] = texels[1][i].values;
        for (const shader::InstructionSet set : shader::AvailableInstructionSets()) {
          TexelsOf(set).sample(request);
          ASSERT_EQ(std::memcmp(texels[0], texels[1], sizeof texels[0]), 0)
              << FormatName(format) << " dimension " << dimension << " round " << round << " set "
              << static_cast<int>(set);
        }
      }
      texture->Release();
    }
  }
}

}  // namespace
}  // namespace compat::d3d12
