// How the registers of translated guest shaders are fed: two root signatures in all with bindless
// resources, one for each count of textures and samplers without. Get is for any thread.
#pragma once

#include <orvane/ui/d3d12/d3d12_api.h>

#include <cstdint>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace orvane::ui::d3d12 {
class D3D12Provider;
}
namespace orvane::graphics {
class DxbcShader;
}

namespace orvane::graphics::d3d12 {

// What changes most often comes first.
struct RootParameterBindless {
  enum : uint32_t {
    kFetchConstants,
    kFloatConstantsVertex,
    kFloatConstantsPixel,
    kDescriptorIndicesPixel,
    kDescriptorIndicesVertex,
    kSystemConstants,
    kBoolLoopConstants,
    kSharedMemory,
    kSamplerHeap,
    kViewHeap,
    kCount
  };
};

struct RootParameterBindful {
  enum : uint32_t {
    kFetchConstants,
    kFloatConstantsVertex,
    kFloatConstantsPixel,
    kSystemConstants,
    kBoolLoopConstants,
    kSharedMemoryAndEdram,
    // The tables of textures and samplers follow, those that are not empty.
    kBaseCount
  };
};

struct BindingCounts {
  // Null has none.
  static BindingCounts Of(const DxbcShader* vertex_shader, const DxbcShader* pixel_shader);

  uint32_t textures_pixel;
  uint32_t samplers_pixel;
  uint32_t textures_vertex;
  uint32_t samplers_vertex;
};

struct RootBindfulExtraParameterIndices {
  std::optional<uint32_t> textures_pixel;
  std::optional<uint32_t> samplers_pixel;
  std::optional<uint32_t> textures_vertex;
  std::optional<uint32_t> samplers_vertex;
  uint32_t parameter_count;
};
RootBindfulExtraParameterIndices GetRootBindfulExtraParameterIndices(const BindingCounts& counts);

class RootSignatures {
 public:
  RootSignatures(const ui::d3d12::D3D12Provider& provider, bool bindless,
                 bool pixel_shader_interlock)
      : provider_(provider), bindless_(bindless), pixel_shader_interlock_(pixel_shader_interlock) {}

  // Both log why they failed.
  bool Initialize();
  ID3D12RootSignature* Get(const DxbcShader* vertex_shader, const DxbcShader* pixel_shader,
                           bool tessellated);

 private:
  using Signature = ComPtr<ID3D12RootSignature>;

  Signature CreateBindless(D3D12_SHADER_VISIBILITY vertex_stage) const;
  Signature CreateBindful(const BindingCounts& counts, D3D12_SHADER_VISIBILITY vertex_stage) const;

  const ui::d3d12::D3D12Provider& provider_;
  const bool bindless_;
  const bool pixel_shader_interlock_;
  Signature root_signature_bindless_vs_;
  Signature root_signature_bindless_ds_;
  std::mutex bindful_mutex_;
  std::unordered_map<uint32_t, Signature> bindful_;
};

}  // namespace orvane::graphics::d3d12
