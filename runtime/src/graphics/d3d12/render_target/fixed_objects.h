// What the parts of the render target cache have in common when they make their objects.
#pragma once

#include <orvane/core/log.h>
#include <orvane/graphics/d3d12/services/render_target_settings.h>
#include <orvane/ui/d3d12/d3d12_api.h>

#include <span>
#include <string_view>
#include <vector>

namespace orvane::ui::d3d12 {
class D3D12Provider;
}

namespace orvane::graphics::d3d12 {

// An error line of the cache. Returns false.
template <typename... Args>
bool Fail(log::Format<std::type_identity_t<Args>...> format, Args&&... args) {
  const std::string text = fmt::vformat(format.format, fmt::make_format_args(args...));
  log::Write(log::gpu_category(), LogLevel::kError, format.where, "D3D12RenderTargetCache: {}",
             fmt::make_format_args(text));
  return false;
}

void SetName(ID3D12Object* object, std::string_view name);

// Root constants, or a table of one view.
struct RootBinding {
  enum Kind { kConstants, kSrv, kUav };

  Kind kind;
  uint32_t register_index;
  uint32_t word_count = 1;
};

// These give null on failure, without a message.
ComPtr<ID3D12RootSignature> CreateRootSignature(
    const ui::d3d12::D3D12Provider& provider, const std::vector<RootBinding>& bindings,
    D3D12_SHADER_VISIBILITY visibility = D3D12_SHADER_VISIBILITY_ALL,
    D3D12_ROOT_SIGNATURE_FLAGS flags = D3D12_ROOT_SIGNATURE_FLAG_NONE);
ComPtr<ID3D12PipelineState> CreateComputePipeline(const ui::d3d12::D3D12Provider& provider,
                                                  std::span<const uint8_t> shader,
                                                  ID3D12RootSignature* root_signature,
                                                  std::string_view name);
// With the samples that the host has for the guest's.
ComPtr<ID3D12PipelineState> CreateGraphicsPipeline(const ui::d3d12::D3D12Provider& provider,
                                                   D3D12_GRAPHICS_PIPELINE_STATE_DESC description,
                                                   const RenderTargetSettings& settings,
                                                   xenos::MsaaSamples msaa);

inline std::span<const uint8_t> AsBytes(const std::vector<uint32_t>& words) {
  return {reinterpret_cast<const uint8_t*>(words.data()), words.size() * sizeof(uint32_t)};
}

}  // namespace orvane::graphics::d3d12
