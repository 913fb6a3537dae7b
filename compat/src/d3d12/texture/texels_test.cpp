// All instruction sets give the same texels, bit for bit, and single ones are those that the list
// of formats describes.
#include "texels.h"

#include <gtest/gtest.h>
#include <wrl/client.h>

#include <bit>
#include <cstring>
#include <random>

#include "d3d12/resources/descriptors.h"
#include "d3d12/resources/formats.h"
#include "d3d12/resources/resource.h"

namespace compat::d3d12 {
namespace {

constexpr int kLanes = 16;

struct Lanes {
  alignas(64) float values[kLanes];
};

constexpr DXGI_FORMAT kFormats[] = {
#define X(name, family, numbers, layout) DXGI_FORMAT_##name,
    COMPAT_TEXEL_FORMATS(X)
#undef X
};

uint32_t Bits(float value) {
  return std::bit_cast<uint32_t>(value);
}

TEST(Texels, LoadAsTheirFormatSays) {
  std::mt19937 random(5);
  const D3D12_HEAP_PROPERTIES heap = {.Type = D3D12_HEAP_TYPE_DEFAULT};
  int format_count = 0;
  for (const DXGI_FORMAT name : kFormats) {
    const Format& format = *FindFormat(name);
    // Some formats are for buffers only.
    if (!format.decode || format.is_integer() || !FindFormat(format.family)) continue;
    const D3D12_RESOURCE_DESC description = {.Dimension = D3D12_RESOURCE_DIMENSION_TEXTURE2D,
                                             .Width = kLanes,
                                             .Height = 8,
                                             .DepthOrArraySize = 1,
                                             .MipLevels = 1,
                                             .Format = format.family,
                                             .SampleDesc = {1, 0}};
    Microsoft::WRL::ComPtr<ID3D12Resource> texture;
    ASSERT_EQ(Resource::Create(&heap, &description, D3D12_RESOURCE_STATE_COPY_DEST, nullptr,
                               IID_PPV_ARGS(&texture)),
              S_OK);
    Resource& resource = *Resource::From(texture.Get());
    for (uint64_t i = 0; i < resource.size(); ++i) {
      resource.data()[i] = static_cast<uint8_t>(random());
    }
    D3D12_SHADER_RESOURCE_VIEW_DESC view{};
    view.Format = name;
    view.ViewDimension = D3D12_SRV_DIMENSION_TEXTURE2D;
    view.Shader4ComponentMapping = D3D12_DEFAULT_SHADER_4_COMPONENT_MAPPING;
    view.Texture2D.MipLevels = 1;
    const Descriptor descriptor = MakeShaderResourceView(&resource, &view);
    const auto* const texture_view = std::get_if<TextureView>(&descriptor);
    if (!texture_view) continue;  // Depth is seen through formats of its own.
    ++format_count;
    for (const shader::InstructionSet set : shader::AvailableInstructionSets()) {
      for (uint32_t row = 0; row < 8; ++row) {
        alignas(64) uint32_t coordinates[4][kLanes]{};
        Lanes texels[4];
        TexelRequest request{};
        request.view = texture_view;
        request.lanes = 0xFFFF;
        request.level_numbers = coordinates[3];
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
          coordinates[0][lane] = lane;
          coordinates[1][lane] = row;
        }
        for (int i = 0; i < 3; ++i) {
          request.coordinates[i] = reinterpret_cast<const float*>(coordinates[i]);
        }
        for (int i = 0; i < 4; ++i) request.texels[i] = texels[i].values;
        TexelsOf(set).load(request);
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
          Components expected;
          format.decode(resource.data() + (row * kLanes + lane) * format.block_size, expected);
          for (int i = 0; i < 4; ++i) {
            ASSERT_EQ(expected[i], Bits(texels[i].values[lane]))
                << format.name << " component " << i << " set " << static_cast<int>(set);
          }
        }
      }
    }
  }
  EXPECT_GT(format_count, 15);
}

TEST(Texels, ArePackedAsTheirFormatSays) {
  std::mt19937 random(6);
  const uint32_t special[] = {0,          0x80000000, Bits(1.0f), Bits(-1.0f),   0x7FC00000,
                              0x7F800000, 0xFF800000, Bits(0.5f), Bits(65520.0f)};
  for (const DXGI_FORMAT name : kFormats) {
    const Format& format = *FindFormat(name);
    if (!format.encode) continue;
    for (int round = 0; round < 64; ++round) {
      Lanes components[4];
      const float* places[4];
      for (int i = 0; i < 4; ++i) {
        places[i] = components[i].values;
        for (float& value : components[i].values) {
          const uint32_t number = random();
          const uint32_t word = number % 4 == 0       ? special[number / 4 % std::size(special)]
                                : format.is_integer() ? number >> (number % 31)
                                                      : Bits(static_cast<float>(number) / 3e9f);
          value = std::bit_cast<float>(word);
        }
      }
      for (const shader::InstructionSet set : shader::AvailableInstructionSets()) {
        PackedTexels packed;
        TexelsOf(set).pack(name, places, packed);
        for (int lane = 0; lane < kLanes; ++lane) {
          Components values;
          for (int i = 0; i < 4; ++i) values[i] = Bits(components[i].values[lane]);
          uint8_t expected[16]{};
          uint8_t texel[16]{};
          format.encode(values, expected);
          StoreTexel(packed, lane, format.block_size, texel);
          ASSERT_EQ(std::memcmp(expected, texel, sizeof texel), 0)
              << format.name << " set " << static_cast<int>(set) << std::hex << " from "
              << values[0] << " " << values[1] << " " << values[2] << " " << values[3];
        }
      }
    }
  }
}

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
