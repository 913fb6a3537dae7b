/*
 * Wraps the D3D12 calls that make root signatures and pipelines, so that callers give only what
 * differs between them. A failure comes back as null, and the callers report it with their own
 * text. The position of a binding in the list becomes its root parameter index, which the callers
 * use when they set arguments.
 */
#include "fixed_objects.h"

#include <orvane/platform/string.h>
#include <orvane/ui/d3d12/d3d12_provider.h>
#include <orvane/ui/d3d12/d3d12_util.h>

namespace orvane::graphics::d3d12 {

namespace util = ui::d3d12::util;

void SetName(ID3D12Object* object, std::string_view name) {
  object->SetName(string::ToUtf16(name).c_str());
}

ComPtr<ID3D12RootSignature> CreateRootSignature(const ui::d3d12::D3D12Provider& provider,
                                                const std::vector<RootBinding>& bindings,
                                                D3D12_SHADER_VISIBILITY visibility,
                                                D3D12_ROOT_SIGNATURE_FLAGS flags) {
  // Both vectors get their full size at once because the table parameters point into the ranges:
  // growth during the loop would leave those pointers dangling. They must also live until the
  // signature is created.
  std::vector<D3D12_DESCRIPTOR_RANGE> ranges(bindings.size());
  std::vector<D3D12_ROOT_PARAMETER> parameters(bindings.size());
  for (size_t i = 0; i < bindings.size(); ++i) {
    const RootBinding& binding = bindings[i];
    // A constants binding gets a range as well, which no parameter points to. This keeps one index
    // for both vectors.
    ranges[i] = {.RangeType = binding.kind == RootBinding::kSrv ? D3D12_DESCRIPTOR_RANGE_TYPE_SRV
                                                                : D3D12_DESCRIPTOR_RANGE_TYPE_UAV,
                 .NumDescriptors = 1,
                 .BaseShaderRegister = binding.register_index};
    parameters[i] =
        binding.kind == RootBinding::kConstants
            ? util::RootConstants(binding.register_index, binding.word_count, visibility)
            : util::RootTable(&ranges[i], visibility);
  }
  return util::CreateRootSignature(provider, {.NumParameters = static_cast<UINT>(parameters.size()),
                                              .pParameters = parameters.data(),
                                              .Flags = flags});
}

ComPtr<ID3D12PipelineState> CreateComputePipeline(const ui::d3d12::D3D12Provider& provider,
                                                  std::span<const uint8_t> shader,
                                                  ID3D12RootSignature* root_signature,
                                                  std::string_view name) {
  ComPtr<ID3D12PipelineState> pipeline = util::CreateComputePipeline(
      provider.GetDevice(), shader.data(), shader.size(), root_signature);
  // Naming goes through the object, so a null pipeline has to skip it.
  if (pipeline) SetName(pipeline.Get(), name);
  return pipeline;
}

ComPtr<ID3D12PipelineState> CreateGraphicsPipeline(const ui::d3d12::D3D12Provider& provider,
                                                   D3D12_GRAPHICS_PIPELINE_STATE_DESC description,
                                                   const RenderTargetSettings& settings,
                                                   xenos::MsaaSamples msaa) {
  // The description is a copy, so a caller can pass the same one for each sample count.
  description.SampleDesc.Count = settings.GetHostSampleCount(msaa);
  description.SampleMask = settings.GetHostSampleMask(msaa);
  ComPtr<ID3D12PipelineState> pipeline;
  // The result code is not needed: on failure the pointer stays null, and that is what the caller
  // tests.
  provider.GetDevice()->CreateGraphicsPipelineState(&description, IID_PPV_ARGS(&pipeline));
  return pipeline;
}

}  // namespace orvane::graphics::d3d12
